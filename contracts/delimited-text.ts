/**
 * Splits a delimited text into rows, leaving out rows without any text. A double quote may open and close anywhere in a
 * cell. If a quote never closes, the cell takes the rest of the text.
 */
export function parseDelimited(text: string, delimiter: string): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = '';
  let isQuoted = false;
  const endRow = () => {
    row.push(cell);
    if (row.some((value) => value !== '')) rows.push(row);
    row = [];
    cell = '';
  };
  for (let index = 0; index < text.length; index += 1) {
    const character = text[index];
    if (character === '"') {
      if (isQuoted && text[index + 1] === '"') {
        cell += '"';
        index += 1;
      } else {
        isQuoted = !isQuoted;
      }
    } else if (isQuoted || (character !== delimiter && character !== '\n' && character !== '\r')) {
      cell += character;
    } else if (character === delimiter) {
      row.push(cell);
      cell = '';
    } else {
      if (character === '\r' && text[index + 1] === '\n') index += 1;
      endRow();
    }
  }
  endRow();
  return rows;
}
