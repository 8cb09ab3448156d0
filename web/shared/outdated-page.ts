import { i18n } from '../i18n/i18n.ts';

/** Thrown where code is missing because the workbench was updated while this page was open. Only loading it anew helps. */
export class OutdatedPage extends Error {}

/** What to tell the user when a part of the page's code could not be fetched. */
export async function whyCodeIsMissing(cause: unknown): Promise<unknown> {
  if (await isPageOutdated()) return new OutdatedPage();
  // The browser names an address that says nothing to anybody.
  const isHostThere = await fetch('/', { cache: 'no-store' }).then(Boolean, () => false);
  return isHostThere ? cause : new Error(i18n.t('app.error.unreachable'));
}

/** Whether the host serves another workbench by now than the one that this page began with. */
export async function isPageOutdated(): Promise<boolean> {
  const entry = document.querySelector<HTMLScriptElement>('script[type="module"][src]');
  if (!entry) return false;
  try {
    const answer = await fetch('/', { cache: 'no-store' });
    return answer.ok && !(await answer.text()).includes(new URL(entry.src).pathname);
  } catch {
    return false;
  }
}
