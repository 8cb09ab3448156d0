/** Small settings of a view that outlive the page. A browser that stores nothing keeps them until the page is closed. */

export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

export function store(key: string, value: string | null): void {
  try {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  } catch {
    // Nothing to do about it, and nothing is lost that the user made.
  }
}
