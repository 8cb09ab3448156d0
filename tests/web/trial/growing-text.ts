/*
 * Replays the streaming of a Markdown text into one set of elements and checks each step. A pass
 * draws the growing chunks, then finishes a copy of them and compares its HTML with that of the
 * whole chunk. `settled` carries what `drawMarkdown` returned for a chunk into its next draw.
 */
import { drawMarkdown, type SettledMarkdown } from '../../../web/markdown/growing-markdown.ts';
import { markdownChunks } from '../../../web/markdown/markdown.ts';
import { messageHtml, safeContent } from '../../../web/markdown/safe-markdown.ts';

/**
 * Lets a text grow letter by letter. Returns the lengths at which it looks different from the same text drawn at once.
 */
export function growthFaults(text: string) {
  const answer = document.body.appendChild(document.createElement('div'));
  const settled: SettledMarkdown[] = [];
  const faults: object[] = [];
  for (let end = 1; end <= text.length; end++) {
    const written = text.slice(0, end);
    const growing = markdownChunks(written, true);
    growing.forEach((chunk, index) => {
      const element = answer.children[index] ?? answer.appendChild(document.createElement('div'));
      const isLast = index === growing.length - 1;
      settled[index] = drawMarkdown(element, chunk, isLast, messageHtml, settled[index]);
    });
    const word = document.createTreeWalker(answer, NodeFilter.SHOW_TEXT).nextNode();
    // Selects both characters once the first text node is exactly this word. `selected` reports
    // what remains after the last letter.
    if (word?.textContent === '延误') getSelection()?.setBaseAndExtent(word, 0, word, 2);

    markdownChunks(written).forEach((chunk, index) => {
      // Finishes a clone, so that the live elements stay in their growing state for the next
      // letter.
      const ended = (answer.children[index] ?? document.createElement('div')).cloneNode(true) as Element;
      drawMarkdown(ended, chunk, false, messageHtml, settled[index]);
      const whole = document.createElement('div');
      whole.append(safeContent(messageHtml(chunk)));
      if (ended.innerHTML !== whole.innerHTML) faults.push({ chunk, ended: ended.innerHTML, whole: whole.innerHTML });
    });
  }
  return { faults: faults.slice(0, 3), selected: getSelection()?.toString() };
}
