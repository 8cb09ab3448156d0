import { mkdirSync } from 'node:fs';
import { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium } from 'playwright-core';
import { createServer } from 'vite';
import { programFile } from '../../scripts/programs.mjs';

/**
 * Takes pictures of the trial page, with one file for each piece, theme, language and width:
 * `node tests/web/look.mjs <folder> <piece>[:<theme>[:<language>[:<width>]]] …`. Without a theme or a language, it
 * takes a picture in each.
 */
const [folder = 'pictures', ...wishes] = process.argv.slice(2);
const server = await createServer({ configFile: fileURLToPath(new URL('trial/vite.config.ts', import.meta.url)) });
await server.listen();
const browser = await chromium.launch({ executablePath: programFile('browser') });
mkdirSync(folder, { recursive: true });
try {
  for (const wish of wishes) {
    const [piece, theme, language, width] = wish.split(':');
    for (const colours of theme ? [theme] : ['sand', 'light', 'dark'])
      for (const words of language ? [language] : ['zh-CN', 'en-US']) await take(piece, colours, words, width ?? 800);
  }
} finally {
  await browser.close();
  await server.close();
}

async function take(piece, theme, language, width) {
  const page = await browser.newPage({ viewport: { width: Number(width), height: 640 } });
  page.on('pageerror', (error) => console.error(`${piece}: ${error.message}`));
  page.on('console', (message) => message.type() === 'error' && console.error(`${piece}: ${message.text()}`));
  const query = new URLSearchParams({ piece, theme, language });
  await page.goto(`${server.resolvedUrls?.local[0]}tests/web/trial/index.html?${query}`);
  await page.waitForSelector('main > *, [role="dialog"]');
  await page.waitForLoadState('networkidle');
  await page.evaluate(() => document.fonts.ready);
  await page.evaluate(() =>
    Promise.all(document.getAnimations().map((animation) => animation.finished.catch(() => {}))),
  );
  const file = resolve(folder, `${piece}-${theme}-${language}-${width}.png`);
  await page.screenshot({ path: file, fullPage: true });
  await page.close();
  console.log(file);
}
