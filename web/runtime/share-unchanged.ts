/**
 * Returns `next`, but reuses every part of `previous` that is equal. The host keeps sending whole records. With
 * unchanged parts staying the same objects, views that show only those don't render again.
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
