/*
 * Checks how titles are cut from messages, and when a stored name is preferred to the first words.
 */
import { expect, it } from 'vitest';
import { deriveSessionName, titleFromMessageContent } from './conversation-title.ts';

// "Hi." ends at index 2, too early for a cut. The repeated word is cut to 57 units, which leaves
// "wo" to drop after eleven whole words.
it.each([
  ["ok so let's go to the station", "So let's go to the station"],
  ['Hi. I need the peak-hour counts for line 2', 'Hi. I need the peak-hour counts for line 2'],
  ['Show me the boarding counts. Then plot them', 'Show me the boarding counts'],
  ['  first line \nsecond line', 'First line'],
  [`${'word '.repeat(20)}`, `Word${' word'.repeat(10)}…`],
  [`${'字'.repeat(56)}😀😀😀`, `${'字'.repeat(56)}…`],
  [' \n', undefined],
])('%s becomes a title', (text, title) => {
  expect(titleFromMessageContent(text)).toBe(title);
  expect(titleFromMessageContent([{ type: 'image' }, { type: 'text', text }])).toBe(title);
});

it('prefers a name that somebody chose', () => {
  const named = (name: string, explicit?: boolean) => ({ type: 'session_info', name, explicit });
  const asked = { type: 'message', message: { role: 'user', content: 'where is line 2' } };
  expect(deriveSessionName([asked, named('Line 2'), named('chat')])).toBe('Line 2');
  expect(deriveSessionName([asked, named('Line 2'), named('chat', true)])).toBe('chat');
  expect(deriveSessionName([asked, named(' Untitled Chat ')])).toBe('Where is line 2');
  expect(deriveSessionName([])).toBeUndefined();
});
