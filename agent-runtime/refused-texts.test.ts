import { expect, it } from 'vitest';
import { searchTexts } from './refused-texts.ts';

const TEXTS = Array.from({ length: 100 }, (_, index) => `text ${index}`);

it.each([
  ['one old text', (sent: string[]) => sent.includes('text 70'), ['text 70'], 2],
  ['two texts', (sent: string[]) => sent.includes('text 20') || sent.includes('text 90'), ['text 20', 'text 90'], 2],
  ['two texts together', (sent: string[]) => sent.includes('text 20') && sent.includes('text 90'), ['text 90'], 6],
])('finds %s among many, and has few of the others read for it', (_, isRefused, expected, most) => {
  const search = searchTexts({ known: [], recent: TEXTS, all: TEXTS });
  let read = 0;
  let trial = search.next().value;
  while (trial) {
    const { texts, isProbe } = trial;
    const sent = TEXTS.filter((text) => !texts.includes(text));
    const isAccepted = !isRefused(sent);
    if (isAccepted && !isProbe) break;
    if (isAccepted) read += sent.length;
    trial = search.next(isAccepted).value ?? undefined;
  }
  expect(trial?.texts).toEqual(expected);
  expect(read).toBeLessThan(most * TEXTS.length);
});
