import { memo, type ReactNode, useEffect, useRef, useState } from 'react';

/** How many rows of a long conversation are drawn at first, and each time the user scrolls further up. */
const PAGE_ROWS = 60;

const NO_CUTS: readonly number[] = [];

interface PlacedRow {
  /** The row's place in the transcript. */
  readonly index: number;
}

interface PartProps<Row> {
  readonly rows: readonly Row[];
  /** Must stay the same function unless it draws something different. */
  readonly draw: (row: Row, isLast: boolean) => ReactNode;
  readonly isLast: boolean;
}

/** Draws the latest rows, and earlier ones as the user comes near them. Rows that have been drawn stay. */
export function LatestRows<Row extends PlacedRow>({ rows, draw }: Omit<PartProps<Row>, 'isLast'>) {
  const [shown, setShown] = useState({ start: 0, end: 0, cuts: NO_CUTS });
  const isOtherPart = rows.length <= shown.start || rows.length > shown.end + PAGE_ROWS;
  // The earlier rows of a long conversation load later. Keep what is already drawn when they arrive.
  const drawn = Math.max(PAGE_ROWS, shown.end - shown.start);
  const start = isOtherPart ? Math.max(0, rows.length - drawn) : shown.start;
  const cuts = withCuts(shown.cuts, rows[start]?.index ?? 0, rows.at(-1)?.index ?? 0);
  if (start !== shown.start || rows.length !== shown.end || cuts.join() !== shown.cuts.join()) {
    setShown({ start, end: rows.length, cuts });
  }
  const showEarlier = () => setShown((former) => ({ ...former, start: Math.max(0, former.start - PAGE_ROWS) }));
  const parts = new Map<number, Row[]>();
  for (const row of rows.slice(start)) {
    const cut = cuts.findLast((place) => place <= row.index) ?? 0;
    const others = parts.get(cut);
    if (others) others.push(row);
    else parts.set(cut, [row]);
  }
  return (
    <>
      {start > 0 && <EarlierRows key={start} onSeen={showEarlier} />}
      {[...parts].map(([cut, rowsOfPart]) => (
        <Part key={cut} rows={rowsOfPart} draw={draw} isLast={rowsOfPart.at(-1) === rows.at(-1)} />
      ))}
    </>
  );
}

/**
 * Returns where the parts begin in the transcript. Earlier rows that are added get parts of their own, because browsers
 * keep a visible part in place, but not the rows inside it.
 */
function withCuts(cuts: readonly number[], first: number, last: number): readonly number[] {
  const next = [first, ...cuts.filter((place) => place > first)];
  for (let end = Math.max(...next) + PAGE_ROWS; end <= last; end += PAGE_ROWS) next.push(end);
  return next;
}

/**
 * A group of rows that costs nothing while it is out of view, neither when other rows change nor when the page is laid
 * out.
 */
const Part = memo(PartOfRows, isSamePart) as typeof PartOfRows;

function PartOfRows<Row>({ rows, draw, isLast }: PartProps<Row>) {
  const element = useRef<HTMLDivElement>(null);
  const [height, setHeight] = useState<number>();
  useEffect(() => {
    // Use the real height, because with an estimate the text would jump when it comes into view.
    const observer = new ResizeObserver(([entry]) => {
      setHeight(entry?.contentRect.height);
      observer.disconnect();
    });
    if (element.current) observer.observe(element.current);
    return () => observer.disconnect();
  }, []);
  const isSkipped = height !== undefined && !isLast;
  const style = isSkipped
    ? { contentVisibility: 'auto' as const, containIntrinsicBlockSize: `auto ${height}px` }
    : undefined;
  return (
    <div ref={element} className="thread-part" style={style}>
      {rows.map((row, index) => draw(row, isLast && index === rows.length - 1))}
    </div>
  );
}

function isSamePart<Row>(before: PartProps<Row>, after: PartProps<Row>): boolean {
  return (
    before.draw === after.draw &&
    before.isLast === after.isLast &&
    before.rows.length === after.rows.length &&
    before.rows.every((row, index) => row === after.rows[index])
  );
}

/** Marks where the drawn rows begin. */
function EarlierRows({ onSeen }: { onSeen: () => void }) {
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!element.current) return;
    const root = element.current.closest('.thread-viewport');
    const look = (entries: IntersectionObserverEntry[]) => {
      // A busy page gets several results at once, and only the last one is current.
      if (!entries.at(-1)?.isIntersecting) return;
      // Browsers keep the text in place when rows are added above it, except at the very top. There, each batch of rows
      // would trigger the next one.
      if (root?.scrollTop === 0) root.scrollTop = 1;
      onSeen();
    };
    const observer = new IntersectionObserver(look, { root, rootMargin: '1000px 0px 0px' });
    observer.observe(element.current);
    return () => observer.disconnect();
  }, []);
  return <div ref={element} className="earlier-rows" />;
}
