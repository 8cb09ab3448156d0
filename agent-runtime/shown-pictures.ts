import type { ImagePart, TextPart } from '../contracts/extension.ts';
import { oversizeOf, pictureType } from '../node/picture.ts';
import type { Message } from './messages.ts';
import type { ContextRow } from './model-context.ts';

/**
 * Decides which pictures stay in the context, and replaces every other one with a line of text. A single picture that
 * the service doesn't accept would make it refuse the whole conversation, for good.
 */

export interface PictureRules {
  /** Whether the model can see pictures at all. */
  isSeen: boolean;
  /** Returns the data of pictures that are too large for the history. */
  dataOf: (part: ImagePart) => string | undefined;
  /** The rows whose pictures the service has refused. */
  refusedRows: ReadonlySet<string | undefined>;
}

type CheckedPicture = ImagePart & { data: string };

/** Services accept larger pictures only in requests with few of them. */
const FEW = 20;
const LONGEST_SIDE_OF_MANY = 2_000;
/** The limit for all pictures of a request together, in characters of Base64. */
const LONGEST_DATA = 16 * 1024 * 1024;

const GONE = note('A picture that is no longer at hand; read its file again');

export function showPictures(rows: readonly ContextRow[], rules: PictureRules): ContextRow[] {
  const shown = new Map<ImagePart, CheckedPicture | TextPart>();
  for (const { id, message } of rows) {
    for (const part of picturesOf(message)) {
      shown.set(part, rules.refusedRows.has(id) ? note('A picture that the service refused') : examine(part, rules));
    }
  }
  const pictures = () => [...shown].flatMap(([part, picture]) => (picture.type === 'image' ? { part, picture } : []));
  if (pictures().length > FEW) {
    for (const { part, picture } of pictures()) shown.set(part, withinSide(picture, LONGEST_SIDE_OF_MANY));
  }
  const lengths = pictures().map(({ picture }) => picture.data.length);
  for (const { part } of pictures().slice(0, countBeyond(lengths))) shown.set(part, GONE);
  return shown.size === 0 ? [...rows] : rows.map((row) => ({ ...row, message: replace(row.message, shown) }));
}

export function picturesOf({ content }: Message): ImagePart[] {
  return typeof content === 'string' ? [] : content.filter((part) => part.type === 'image');
}

function examine(part: ImagePart, { isSeen, dataOf }: PictureRules): CheckedPicture | TextPart {
  if (!isSeen) return note('A picture; this model reads text only');
  const data = dataOf(part);
  if (data === undefined) return GONE;
  // The history contains whatever a browser called an image, so the type is determined from the data.
  const mimeType = pictureType(Buffer.from(data.slice(0, 16), 'base64'));
  if (!mimeType) return note('A picture of a kind that models do not see. Make a copy as PNG and read that');
  return withinSide({ type: 'image', data, mimeType });
}

function withinSide(picture: CheckedPicture, longestSide?: number): CheckedPicture | TextPart {
  const oversize = oversizeOf(Buffer.from(picture.data, 'base64'), longestSide);
  return oversize ? note(`A picture that ${oversize}. Make a smaller copy and read that`) : picture;
}

/**
 * Returns how many of the oldest pictures must go to make the request fit. The number grows in large steps, because
 * each change makes the service read the conversation again.
 */
function countBeyond(lengths: readonly number[]): number {
  let count = 0;
  let total = 0;
  for (const length of lengths) {
    total += length;
    if (total <= LONGEST_DATA) continue;
    while (total > LONGEST_DATA / 2) total -= lengths[count++] ?? 0;
  }
  return count;
}

function note(text: string): TextPart {
  return { type: 'text', text: `[${text}]` };
}

function replace(message: Message, shown: ReadonlyMap<ImagePart, ImagePart | TextPart>): Message {
  if (message.role === 'assistant' || typeof message.content === 'string') return message;
  return { ...message, content: message.content.map((part) => (part.type === 'image' && shown.get(part)) || part) };
}
