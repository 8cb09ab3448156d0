/** Numbers in data files that a program would read as something else than they mean. */

/**
 * Whether a number says that there is no value. GIS programs write the lowest or the highest number of a format then,
 * with more or fewer of its digits.
 */
export function isMissingNumber(value: number): boolean {
  const size = Math.abs(value);
  return size >= 1.79e308 || (size >= 3.4e38 && size < 3.41e38);
}

const SPECIAL = /\d{16}|\bNaN\b|\bInfinity\b/;
const TEXT_OR_SPECIAL = /"[^"\\]*(?:\\.[^"\\]*)*"|(?<![\d.eE+-])-?\d{16,}(?![\d.eE])|\bNaN\b|-?\bInfinity\b/g;

/**
 * Returns JSON in which long whole numbers are texts. They are ids, and would otherwise become the ids of others by
 * rounding. Python writes "NaN" for a missing value, which isn't JSON, so that becomes null.
 */
export function preciseJson(json: string): string {
  if (!SPECIAL.test(json)) return json;
  return json.replace(TEXT_OR_SPECIAL, (written) => {
    if (written.startsWith('"')) return written;
    const value = Number(written);
    if (!Number.isFinite(value)) return /\d/.test(written) ? written : 'null';
    return Number.isSafeInteger(value) || isMissingNumber(value) ? written : `"${written}"`;
  });
}
