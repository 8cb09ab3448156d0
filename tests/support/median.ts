/** Returns the middle one of repeated measurements, which a single slow run doesn't change. */
export function median(values: readonly number[]): number {
  return values.toSorted((first, second) => first - second)[Math.floor(values.length / 2)] ?? 0;
}
