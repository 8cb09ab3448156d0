import { existsSync } from 'node:fs';
import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright-core';
import { afterAll } from 'vitest';
import { programFile } from '../../scripts/programs.mjs';

const WORKBENCH = new URL('../../dist/web/index.html', import.meta.url);

let browser: Promise<Browser> | undefined;
afterAll(async () => (await browser)?.close());

/** Opens a page in a new profile. If something doesn't appear in it within 40 seconds, the test fails. */
export async function newPage(options: BrowserContextOptions = {}): Promise<Page> {
  // Without it, every page would be waited for in vain.
  if (!existsSync(WORKBENCH)) throw new Error('There is no workbench to test. Run `npm run build` first.');
  browser ??= chromium.launch({ executablePath: programFile('browser') });
  const page = await (await browser).newPage({
    locale: 'en-US',
    viewport: { width: 1280, height: 800 },
    ...options,
  });
  page.setDefaultTimeout(40_000);
  return page;
}
