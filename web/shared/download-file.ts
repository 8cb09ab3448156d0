import { i18n } from '../i18n/i18n.ts';
import { notifyBriefly } from './notices.ts';

const ADDRESS_LIFE_MS = 1_000;

/**
 * Saves a file from the host. The desktop application does this itself, and tells when it is done. Browsers show their
 * downloads themselves. There the link is marked as a download, so that an error of the host becomes a failed download
 * instead of replacing the workbench.
 */
export async function downloadFile(address: string): Promise<void> {
  const { orbanquelDesktop } = window;
  if (orbanquelDesktop) {
    await orbanquelDesktop.download(address);
    notifyBriefly(i18n.t('app.notice.saved'));
    return;
  }
  const link = document.createElement('a');
  link.href = address;
  link.download = '';
  link.click();
}

/**
 * Saves a text from the page as a file. The browser does so by itself, but the desktop application's window has no room
 * in which it could show its downloads.
 */
export function saveText(name: string, text: string, type = 'text/plain'): void {
  const address = URL.createObjectURL(new Blob([text], { type: `${type};charset=utf-8` }));
  const link = document.createElement('a');
  link.href = address;
  link.download = name;
  link.click();
  setTimeout(() => URL.revokeObjectURL(address), ADDRESS_LIFE_MS);
  if (window.orbanquelDesktop) notifyBriefly(i18n.t('app.notice.saved'));
}
