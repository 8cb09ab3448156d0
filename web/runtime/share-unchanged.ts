/**
 * `next` with every part that equals the one in `previous` taken over from there. The host sends whole records again and
 * again; what hasn't changed in them stays the same object, and views that show only this are not drawn anew.
 */
export function shareUnchanged<Value>(previous: unknown, next: Value): Value {
  if (Object.is(previous, next) || !isPlain(previous) || !isPlain(next)) return next;
  if (Array.isArray(previous) !== Array.isArray(next)) return next;
  const before = previous as Record<string, unknown>;
  const after = next as Record<string, unknown>;
  const keys = Object.keys(after);
  let isEqual = keys.length === Object.keys(before).length;
  const shared: Record<string, unknown> | unknown[] = Array.isArray(next) ? [] : {};
  for (const key of keys) {
    const value = shareUnchanged(before[key], after[key]);
    (shared as Record<string, unknown>)[key] = value;
    isEqual &&= Object.is(value, before[key]) && Object.hasOwn(before, key);
  }
  return (isEqual ? previous : shared) as Value;
}

function isPlain(value: unknown): value is object {
  return typeof value === 'object' && value !== null;
}
