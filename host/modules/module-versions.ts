/** Returns the numbers in a version. Parts that aren't numbers count as 0, so "1.2.3-beta.4" gives 1, 2, 3, 0, 4. */
export function versionParts(version: string): number[] {
  return version.split(/[.+-]/).map((part) => {
    const number = Number(part);
    return Number.isFinite(number) ? number : 0;
  });
}

/** Returns a negative number if the first version is older. If all numbers are equal, the texts decide. */
export function compareVersions(first: string, second: string): number {
  const [left, right] = [versionParts(first), versionParts(second)];
  for (let index = 0; index < Math.max(left.length, right.length); index += 1) {
    const difference = (left[index] ?? 0) - (right[index] ?? 0);
    if (difference !== 0) return difference;
  }
  return first.localeCompare(second);
}

/** Returns the newest version of each module, in the order in which the modules first occur. */
export function newestOf<Entry extends { id: string; version: string }>(entries: readonly Entry[]): Entry[] {
  const newest = new Map<string, Entry>();
  for (const entry of entries) {
    const best = newest.get(entry.id);
    if (!best || compareVersions(best.version, entry.version) < 0) newest.set(entry.id, entry);
  }
  return [...newest.values()];
}
