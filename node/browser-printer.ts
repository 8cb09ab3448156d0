import { setTimeout as delay } from 'node:timers/promises';
import type { Browser } from 'playwright-core';
import { messageOf } from './failure.ts';
import { installedBrowser } from './installed-browser.ts';
import { type PrintingAnswer, printTimeoutMs } from './print-in-browser.ts';

/** The program behind `printInBrowser`. It prints the one document it is sent, answers and exits. */

const MARGINS = { top: '18mm', right: '16mm', bottom: '20mm', left: '16mm' };
const CLOSING_MS = 3_000;
const FOOTER =
  '<div style="width:100%;padding:0 16mm;text-align:right;font-size:7px;color:#999">' +
  '<span class="pageNumber"></span> / <span class="totalPages"></span></div>';

let browser: Browser | undefined;

process.once('message', async (html: string) => {
  // The caller has its answer or is gone.
  process.once('disconnect', async () => {
    // When it is killed, the browser leaves a folder with a socket behind. That happens only if it doesn't close in time.
    await Promise.race([browser?.close(), delay(CLOSING_MS)]).catch(() => {});
    process.exit();
  });
  const answer: PrintingAnswer = await printed(html).then(
    (pdf) => ({ pdf }),
    (error) => ({ error: messageOf(error) }),
  );
  process.send?.(answer, () => process.disconnect());
});

async function printed(html: string): Promise<Uint8Array> {
  const timeoutMs = printTimeoutMs(html);
  browser = await startBrowser(timeoutMs);
  const timeout = delay(timeoutMs).then(() => {
    throw new Error('PDF rendering timed out');
  });
  return Promise.race([print(browser, html), timeout]);
}

async function startBrowser(timeout: number): Promise<Browser> {
  const { chromium } = await import('playwright-core');
  const executablePath = installedBrowser();
  // A value that isn't a command may name a release channel, and the library knows where those are installed.
  const browser = executablePath ? { executablePath } : { channel: process.env.BRELK_BROWSER_CHANNEL || 'chrome' };
  const launch = (chromiumSandbox: boolean) =>
    chromium.launch({
      ...browser,
      chromiumSandbox,
      // Prefetches and preconnects bypass the routes set on the page, so no host name may resolve at all.
      args: ['--host-resolver-rules=MAP * ~NOTFOUND'],
      timeout,
    });
  // Root and many containers can't use the sandbox, but a browser without one still prints.
  return launch(process.getuid?.() !== 0)
    .catch(() => launch(false))
    .catch((error) => {
      if (executablePath || process.env.BRELK_BROWSER_CHANNEL) throw error;
      throw new Error('No browser to print with was found. Install Chromium, Chrome or Edge.');
    });
}

/**
 * The document comes from an agent, so its scripts don't run, and it can reach neither the network nor a file. Even
 * without scripts it could send the browser to another page, which would then be printed as the report.
 */
async function print(browser: Browser, html: string): Promise<Uint8Array> {
  const context = await browser.newContext({ javaScriptEnabled: false });
  await context.route('**/*', (route) =>
    /^(about|data):/.test(route.request().url()) ? route.continue() : route.abort('aborted'),
  );
  const page = await context.newPage();
  const hasLeft = new Promise<never>((_, reject) => {
    page.on('framenavigated', (frame) => {
      if (frame === page.mainFrame()) reject(new Error('The document leads away from itself and can not be printed'));
    });
  });
  hasLeft.catch(() => {});
  // No limit here: the whole print job already has one.
  await page.setContent(html, { waitUntil: 'load', timeout: 0 });
  await page.emulateMedia({ media: 'print' });
  const printing = page.pdf({
    format: 'A4',
    printBackground: true,
    displayHeaderFooter: true,
    headerTemplate: '<span></span>',
    footerTemplate: FOOTER,
    margin: MARGINS,
  });
  return Promise.race([hasLeft, printing]);
}
