import { i18n } from '../i18n/i18n.ts';

/** Thrown when code is missing because the workbench was updated while this page was open. Only a reload helps. */
export class OutdatedPage extends Error {}

/** Returns the error to show when part of the page's code couldn't be loaded. */
export async function whyCodeIsMissing(cause: unknown): Promise<unknown> {
  if (await isPageOutdated()) return new OutdatedPage();
  // The browser's own message contains only an address that means nothing to users.
  const isHostThere = await fetch('/', { cache: 'no-store' }).then(Boolean, () => false);
  return isHostThere ? cause : new Error(i18n.t('app.error.unreachable'));
}

/** Whether the host now serves a newer workbench than the one that this page belongs to. */
export async function isPageOutdated(): Promise<boolean> {
  const entry = document.querySelector<HTMLScriptElement>('script[type="module"][src]');
  if (!entry) return false;
  try {
    const answer = await fetch('/', { cache: 'no-store' });
    // The file's name changes with the version, and its folder with the way in which the page was opened.
    return answer.ok && !(await answer.text()).includes(new URL(entry.src).pathname.replace(/.*\//, '/'));
  } catch {
    return false;
  }
}
