/** Returns a positive number if the left version is newer. Versions consist of three numbers. */
export function compareReleaseVersions(left: string, right: string): number {
  const others = right.split('.').map(Number);
  const differences = left.split('.').map((part, index) => Number(part) - (others[index] ?? 0));
  return differences.find((difference) => difference !== 0) ?? 0;
}
