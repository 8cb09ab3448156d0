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

/** Returns an empty list if there is none, or if it is damaged. */
export function readStoredList<Item>(key: string): readonly Item[] {
  try {
    const list: unknown = JSON.parse(readStored(key) ?? '[]');
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}

export function storeList(key: string, list: readonly unknown[]): void {
  store(key, list.length > 0 ? JSON.stringify(list) : null);
}
