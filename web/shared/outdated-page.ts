/** Thrown where code is missing because the workbench was updated while this page was open. Only loading it anew helps. */
export class OutdatedPage extends Error {}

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
