/** Readers for single values. Each returns the value if it has the required form, and nothing otherwise. */

export type JsonRecord = Record<string, unknown>;

/** Returns the value if it is a JSON object. Lists and null aren't. */
export function asRecord(value: unknown): JsonRecord | undefined {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as JsonRecord) : undefined;
}

/** Returns the JSON object in the text, or nothing for any other text. */
export function parseJsonRecord(text: string | undefined): JsonRecord | undefined {
  if (text === undefined) return undefined;
  try {
    return asRecord(JSON.parse(text));
  } catch {
    return undefined;
  }
}

/** Returns a text of at most `maximum` UTF-16 units. It is never trimmed or cut. */
export function asString(value: unknown, maximum: number): string | undefined {
  return typeof value === 'string' && value.length <= maximum ? value : undefined;
}

export function isFilledText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

/** Returns the first of the values that is a text, even an empty one. */
export function firstText(...values: unknown[]): string | undefined {
  return values.find((value) => typeof value === 'string');
}

/** Returns the texts in a list. Anything else has none. */
export function textsIn(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === 'string') : [];
}

export function asInteger(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isInteger(value) ? value : undefined;
}

export function asFiniteNumber(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined;
}

export function asPositiveInteger(value: unknown): number | undefined {
  const number = asInteger(value);
  return number !== undefined && number >= 1 ? number : undefined;
}
