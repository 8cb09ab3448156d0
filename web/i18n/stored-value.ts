/** What a view keeps beyond its page. In a browser that stores nothing it lasts until the page is closed. */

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
    // Nothing to do about it: who stores a value also holds it while the page is open.
  }
}
