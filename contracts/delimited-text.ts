type Delimiter = '\t' | ';' | ',' | '|';

/** If several would do, the first one is right: columns between semicolons often contain decimal commas. */
const DELIMITERS: readonly Delimiter[] = ['\t', ';', ',', '|'];
const EXAMINED_LINES = 30;
const LINE_END = /\r\n?|\n/g;

/**
 * Reads a text table as spreadsheet programs do. Its first row is as long as the longest one, so that it tells how many
 * columns there are. The others end with their last cell. Rows without any text are left out.
 */
export function parseTable(text: string): string[][] {
  const [announcement = '', named] = /^"?sep=([\t;,|])"?(?:\r\n?|\n)/i.exec(text) ?? [];
  const content = text.slice(announcement.length);
  const rows = parseDelimited(content, (named as Delimiter | undefined) ?? delimiterOf(content));
  const columns = rows.reduce((longest, row) => Math.max(longest, row.length), 0);
  const [header] = rows;
  if (header && hasRowNumbers(rows)) header.unshift('');
  while (header && header.length < columns) header.push('');
  return rows;
}

/** Statistics programs number the rows of a table, but give that column no name. The others would have wrong ones. */
function hasRowNumbers([header = [], ...rows]: readonly (readonly string[])[]): boolean {
  return (
    rows.length > 1 &&
    rows.every((row, index) => row.length === header.length + 1 && row[0] === String(index + 1)) &&
    rows.some((row) => row.at(-1) !== '')
  );
}

/** Returns what splits the first lines most evenly. */
function delimiterOf(text: string): Delimiter {
  const { index: end } = [...text.slice(0, 100_000).matchAll(LINE_END)][EXAMINED_LINES] ?? {};
  const beginning = text.slice(0, end);
  let best: { delimiter: Delimiter; even: number } = { delimiter: ',', even: 0 };
  for (const delimiter of DELIMITERS) {
    const lengths = parseDelimited(beginning, delimiter).map(({ length }) => length);
    const even = Math.max(
      0,
      ...lengths.filter((length) => length > 1).map((length) => lengths.filter((other) => other === length).length),
    );
    if (even > best.even) best = { delimiter, even };
  }
  return best.delimiter;
}

/** A quote only opens a cell. Anywhere else, it is an inch mark. If it never closes, the cell takes the rest. */
function parseDelimited(text: string, delimiter: Delimiter): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = '';
  let isNew = true;
  let isQuoted = false;
  const endCell = () => {
    row.push(cell);
    cell = '';
    isNew = true;
  };
  const endRow = () => {
    endCell();
    if (row.some((value) => value !== '')) rows.push(row);
    row = [];
  };
  for (let index = 0; index < text.length; index += 1) {
    const character = text[index];
    if (isQuoted) {
      if (character !== '"') cell += character;
      else if (text[index + 1] === '"') {
        cell += '"';
        index += 1;
      } else isQuoted = false;
    } else if (character === '"' && isNew) {
      isQuoted = true;
      isNew = false;
    } else if (character === delimiter) endCell();
    else if (character === '\n' || character === '\r') {
      if (character === '\r' && text[index + 1] === '\n') index += 1;
      endRow();
    } else {
      cell += character;
      isNew = false;
    }
  }
  endRow();
  return rows;
}
