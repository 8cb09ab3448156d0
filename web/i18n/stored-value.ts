/** Values that outlive the page. If the browser can't store anything, they last only until the page is closed. */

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
    // Callers keep the value themselves while the page is open, so nothing is lost yet.
  }
}

/**
 * What the user has begun in this window. Other windows may show the same conversation, and must not replace it. A new
 * window begins with the latest value of them all.
 */
export function readOwn(key: string): string | null {
  try {
    return sessionStorage.getItem(key) ?? readStored(key);
  } catch {
    return readStored(key);
  }
}

export function storeOwn(key: string, value: string | null): void {
  store(key, value);
  try {
    // Without an entry, the value of another window would come back.
    sessionStorage.setItem(key, value ?? '');
  } catch {
    // As above.
  }
}

/** Returns an empty list if there is none, or if it is damaged. */
export function readOwnList<Item>(key: string): readonly Item[] {
  try {
    const list: unknown = JSON.parse(readOwn(key) || '[]');
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}

export function storeOwnList(key: string, list: readonly unknown[]): void {
  storeOwn(key, list.length > 0 ? JSON.stringify(list) : null);
}
