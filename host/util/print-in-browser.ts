import type { Browser } from 'playwright-core';
import { childEnvironment } from './child-environment.ts';
import { installedBrowser } from './installed-browser.ts';

/** Printing takes longer only when something hangs. */
export const PRINT_TIMEOUT_MS = 30_000;
const MARGINS = { top: '18mm', right: '16mm', bottom: '20mm', left: '16mm' };
const FOOTER =
  '<div style="width:100%;padding:0 16mm;text-align:right;font-size:7px;color:#999">' +
  '<span class="pageNumber"></span> / <span class="totalPages"></span></div>';

/** Prints an HTML document to an A4 PDF, in an installed browser that is started for it and sees nothing of the user's own. */
export async function printInBrowser(html: string): Promise<Uint8Array> {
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
  const executablePath = installedBrowser();
  // What is no command may be a release channel, which the library knows the places of.
  const browser = executablePath ? { executablePath } : { channel: process.env.BRELK_BROWSER_CHANNEL || 'chrome' };
  const launch = (chromiumSandbox: boolean) =>
    chromium.launch({
      ...browser,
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
