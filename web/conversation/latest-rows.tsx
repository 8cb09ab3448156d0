import { type ReactNode, useEffect, useRef, useState } from 'react';

/** How many rows of a long conversation are drawn at first, and with every look further up. */
const PAGE_ROWS = 60;

/** The latest rows; the earlier ones are drawn as the user comes near them. Those that are drawn stay, whatever follows. */
export function LatestRows<Row>({
  rows,
  draw,
}: {
  rows: readonly Row[];
  draw: (row: Row, isLast: boolean) => ReactNode;
}) {
  const [shown, setShown] = useState({ start: 0, end: 0 });
  const isOtherPart = rows.length <= shown.start || rows.length > shown.end + PAGE_ROWS;
  // Of a long conversation the earlier rows come later: what is drawn by then stays.
  const drawn = Math.max(PAGE_ROWS, shown.end - shown.start);
  const start = isOtherPart ? Math.max(0, rows.length - drawn) : shown.start;
  if (start !== shown.start || rows.length !== shown.end) setShown({ start, end: rows.length });
  const showEarlier = () => setShown((former) => ({ ...former, start: Math.max(0, former.start - PAGE_ROWS) }));
  return (
    <>
      {start > 0 && <EarlierRows key={start} onSeen={showEarlier} />}
      {rows.slice(start).map((row, index) => draw(row, start + index === rows.length - 1))}
    </>
  );
}

/** Stands where the drawn rows begin. */
function EarlierRows({ onSeen }: { onSeen: () => void }) {
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!element.current) return;
    const root = element.current.closest('.thread-viewport');
    const look = ([entry]: IntersectionObserverEntry[]) => {
      if (!entry?.isIntersecting) return;
      // Browsers hold a text in its place while rows come in above it, but not at the very top: one page would draw the next.
      if (root?.scrollTop === 0) root.scrollTop = 1;
      onSeen();
    };
    const observer = new IntersectionObserver(look, { root, rootMargin: '1000px 0px 0px' });
    observer.observe(element.current);
    return () => observer.disconnect();
  }, []);
  return <div ref={element} className="earlier-rows" />;
}
