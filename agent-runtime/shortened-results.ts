import type { ToolCallPart, ToolResultMessage } from './messages.ts';

/**
 * Fits the results of one answer into the room that the model's window leaves for them. Nothing else influences this,
 * so a result reads the same in every request.
 */

/** Shorter pieces would say nothing beyond the note that they were cut. */
const SHORTEST = 200;
/** The share of a shortened output that shows its beginning. Its end usually says more. */
const HEAD_SHARE = 0.3;

/** Short results stay as they are, and the long ones share the room that is left. */
export function shortenResults<Row extends { message: ToolResultMessage }>(
  calls: readonly ToolCallPart[],
  rows: Row[],
  room: number,
): Row[] {
  const texts = rows.map(({ message }) => textOf(message));
  const longest = Math.max(
    SHORTEST,
    longestFor(
      texts.map(({ length }) => length),
      room,
    ),
  );
  return rows.map((row, index) => {
    const { [index]: text = '' } = texts;
    if (text.length <= longest) return row;
    const shorter = calls[index]?.name === 'read' ? startOfFile(text, longest, calls[index]) : ends(text, longest);
    const pictures = row.message.content.filter((part) => part.type === 'image');
    return { ...row, message: { ...row.message, content: [{ type: 'text', text: shorter }, ...pictures] } };
  });
}

/** Returns how long each of several texts may be: all that are shorter stay whole, and the others share the rest. */
export function longestFor(lengths: readonly number[], room: number): number {
  let left = room;
  for (const [index, length] of [...lengths].sort((first, second) => first - second).entries()) {
    const share = left / (lengths.length - index);
    if (length > share) return Math.floor(share);
    left -= length;
  }
  return Number.POSITIVE_INFINITY;
}

/** Cuts after a complete line, so that the agent can continue reading from the next one. */
function startOfFile(text: string, length: number, { arguments: { offset } }: ToolCallPart): string {
  const end = text.lastIndexOf('\n', length - 1) + 1;
  if (end === 0) return `${text.slice(0, length)}\n\n[The line goes on. Read the rest of it with a script.]`;
  const start = text.slice(0, end);
  const next = (Number(offset) || 1) + start.split('\n').length - 1;
  return `${start}\n[The file goes on; there is no room for more at once. Continue with offset ${next}.]`;
}

function ends(text: string, length: number): string {
  const head = Math.floor(length * HEAD_SHARE);
  const omitted = text.length - length;
  return `${text.slice(0, head)}\n\n[… ${omitted} characters omitted; there is no room for more at once. Ask for less, or write the output to a file and read that …]\n\n${text.slice(head - length)}`;
}

function textOf({ content }: ToolResultMessage): string {
  return content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n');
}
