import { existsSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';
import type { Browser, LaunchOptions } from 'playwright-core';
import { askDesktopShell, type DesktopMessageChannel, desktopMessageChannel } from '../desktop-messages.ts';
import { childEnvironment } from '../util/child-environment.ts';
import { documentHtml } from './print-document.ts';

/** Prints a report to an A4 PDF: in the desktop shell when it started this host, else in an installed browser. */

const PRINT_TIMEOUT_MS = 30_000;
const MARGINS = { top: '18mm', right: '16mm', bottom: '20mm', left: '16mm' };
const FOOTER =
  '<div style="width:100%;padding-right:16mm;text-align:right;font-size:8px;color:#7a828c">' +
  '<span class="pageNumber"></span> / <span class="totalPages"></span></div>';
/** The browsers that can print, in the order of preference. */
const BROWSERS = ['google-chrome', 'google-chrome-stable', 'chromium', 'chromium-browser', 'microsoft-edge'];

export async function renderReportPdf(title: string, reportHtml: string): Promise<Uint8Array> {
  const html = documentHtml(title, reportHtml);
  const channel = process.env.BRELK_DESKTOP === '1' ? desktopMessageChannel() : undefined;
  return channel ? printInDesktopShell(channel, title, html) : printInBrowser(html);
}

async function printInDesktopShell(channel: DesktopMessageChannel, title: string, html: string): Promise<Uint8Array> {
  const request = { type: 'orbanquel-pdf-request', title, html };
  const reply = await askDesktopShell(channel, request, 'orbanquel-pdf-response', PRINT_TIMEOUT_MS);
  if (!reply) throw new Error('Desktop PDF rendering timed out');
  if (reply.ok === true && typeof reply.data === 'string' && reply.data) return Buffer.from(reply.data, 'base64');
  throw new Error(typeof reply.error === 'string' && reply.error ? reply.error : 'Desktop PDF rendering failed');
}

async function printInBrowser(html: string): Promise<Uint8Array> {
  const browser = await startBrowser();
  let timer: NodeJS.Timeout | undefined;
  try {
    return await Promise.race([
      print(browser, html),
      new Promise<never>((_, reject) => {
        timer = setTimeout(() => reject(new Error('PDF rendering timed out')), PRINT_TIMEOUT_MS);
      }),
    ]);
  } finally {
    clearTimeout(timer);
    // Not awaited: a browser that hangs takes long to die, and the caller has its answer.
    browser.close().catch(() => {});
  }
}

async function startBrowser(): Promise<Browser> {
  const { chromium } = await import('playwright-core');
  const launch = (chromiumSandbox: boolean) =>
    chromium.launch({
      ...installedBrowser(),
      chromiumSandbox,
      // What a browser fetches or connects to ahead of a need passes the page's routes by.
      args: ['--host-resolver-rules=MAP * ~NOTFOUND'],
      timeout: PRINT_TIMEOUT_MS,
      env: childEnvironment(),
      // The host stops in its own order; the library would end the process as soon as its browser is gone.
      handleSIGINT: false,
      handleSIGTERM: false,
      handleSIGHUP: false,
    });
  // Root and many containers can't have the sandbox, and a browser without one still prints.
  return launch(process.getuid?.() !== 0).catch(() => launch(false));
}

/** The document comes from an agent: its scripts don't run, and it reaches neither the network nor a file. */
async function print(browser: Browser, html: string): Promise<Uint8Array> {
  const context = await browser.newContext({ javaScriptEnabled: false });
  await context.route('**/*', (route) =>
    /^(about|data):/.test(route.request().url()) ? route.continue() : route.abort(),
  );
  const page = await context.newPage();
  await page.setContent(html, { waitUntil: 'load' });
  await page.emulateMedia({ media: 'print' });
  return page.pdf({
    format: 'A4',
    printBackground: true,
    displayHeaderFooter: true,
    headerTemplate: '<span></span>',
    footerTemplate: FOOTER,
    margin: MARGINS,
  });
}

/** `BRELK_BROWSER_CHANNEL` names a browser by its release channel, its command or its path. */
function installedBrowser(): LaunchOptions {
  const wanted = process.env.BRELK_BROWSER_CHANNEL;
  const executablePath = (wanted ? [wanted] : BROWSERS).map(findCommand).find(Boolean);
  return executablePath ? { executablePath } : { channel: wanted || 'chrome' };
}

function findCommand(command: string): string | undefined {
  if (isAbsolute(command)) return command;
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  return folders.map((folder) => join(folder, command)).find((file) => existsSync(file));
}
