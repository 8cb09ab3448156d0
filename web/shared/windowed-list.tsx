import { type ReactNode, type UIEvent, useMemo, useState, useSyncExternalStore } from 'react';

/** Rows are drawn this far beyond the visible area, and are updated after each such distance of scrolling. */
const STEP = 400;

/**
 * A scrolling list that draws only the rows near the visible area, so that five thousand rows cost no more than fifty.
 * Row heights must be known in advance. Whatever is above the rows must be shorter than `STEP`.
 */
export function WindowedList<Row extends { readonly key: string }>({
  rows,
  heightOf,
  above,
  children,
  ...rest
}: {
  rows: readonly Row[];
  heightOf: (row: Row) => number;
  above?: ReactNode;
  children: (row: Row) => ReactNode;
  className?: string;
}) {
  const [top, setTop] = useState(0);
  const windowHeight = useSyncExternalStore(watchWindowSize, () => window.innerHeight);
  const offsets = useMemo(() => {
    let offset = 0;
    return rows.map((row) => {
      offset += heightOf(row);
      return offset;
    });
  }, [rows, heightOf]);

  const height = offsets.at(-1) ?? 0;
  // After a list has become shorter, its new scroll position is reported only later.
  const start = Math.min(top, Math.max(0, height - windowHeight));
  const first = firstBeyond(offsets, start - STEP);
  const last = firstBeyond(offsets, start + windowHeight + 2 * STEP);

  function follow({ currentTarget }: UIEvent<HTMLElement>) {
    setTop(Math.floor(currentTarget.scrollTop / STEP) * STEP);
  }

  return (
    <div {...rest} onScroll={follow}>
      {above}
      <div style={{ height, paddingTop: offsets[first - 1] ?? 0 }}>{rows.slice(first, last + 1).map(children)}</div>
    </div>
  );
}

/** Returns the index of the first row that ends beyond the offset. */
function firstBeyond(offsets: readonly number[], offset: number): number {
  let low = 0;
  let high = offsets.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((offsets[middle] ?? 0) > offset) high = middle;
    else low = middle + 1;
  }
  return low;
}

function watchWindowSize(listener: () => void): () => void {
  window.addEventListener('resize', listener);
  return () => window.removeEventListener('resize', listener);
}
