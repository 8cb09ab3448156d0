const FIRST_MS = 1_000;
const LONGEST_MS = 10_000;

/** How long to wait after this many failures in a row: 1, 2, 4 and 8 seconds, then always 10. */
export function retryDelay(failures: number): number {
  return Math.min(LONGEST_MS, FIRST_MS * 2 ** (failures - 1));
}
