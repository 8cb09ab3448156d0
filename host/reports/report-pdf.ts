import { printInBrowser, printTimeoutMs } from '../../node/print-in-browser.ts';
import { askDesktopShell, type DesktopMessageChannel, desktopMessageChannel } from '../desktop-messages.ts';
import { documentHtml } from './print-document.ts';

/** Prints a report to an A4 PDF, in the desktop shell if that started this host, otherwise in an installed browser. */
export async function renderReportPdf(title: string, reportHtml: string): Promise<Uint8Array> {
  const html = documentHtml(title, reportHtml);
  const channel = process.env.BRELK_DESKTOP === '1' ? desktopMessageChannel() : undefined;
  return channel ? printInDesktopShell(channel, title, html) : printInBrowser(html);
}

async function printInDesktopShell(channel: DesktopMessageChannel, title: string, html: string): Promise<Uint8Array> {
  const request = { type: 'orbanquel-pdf-request', title, html };
  const reply = await askDesktopShell(channel, request, 'orbanquel-pdf-response', printTimeoutMs(html));
  if (!reply) throw new Error('Desktop PDF rendering timed out');
  if (reply.ok === true && typeof reply.data === 'string' && reply.data) return Buffer.from(reply.data, 'base64');
  throw new Error(typeof reply.error === 'string' && reply.error ? reply.error : 'Desktop PDF rendering failed');
}
