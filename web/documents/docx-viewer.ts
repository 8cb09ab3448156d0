import { type Options, parseAsync, renderDocument } from 'docx-preview';
import type { OfficeCallbacks, OfficeViewerHandle } from './office-viewer.ts';
import { markPageNumbers, writePageNumbers } from './page-numbers.ts';
import { paginate } from './paginate.ts';
import { createPaperFrame, PaperView } from './paper-view.ts';
import { applyWordStyles, narrowestText, repairWordPages, WORD_FONTS } from './word-repairs.ts';

const OPTIONS: Partial<Options> = {
  inWrapper: false,
  // Pages are cut where they are full; where another program cut them with other fonts says nothing here.
  ignoreLastRenderedPageBreak: true,
  renderComments: true,
  // Tabulators reach their stops.
  experimental: true,
  // Whole web pages inside of a document.
  renderAltChunks: false,
  // Addresses of pictures would have to be given back one by one.
  useBase64URL: true,
};

const TABULATORS_MS = 500;

const STYLE = `
main:not([style]) { visibility: hidden; }

.docx { font-family: "Microsoft YaHei", "PingFang SC", "Noto Sans CJK SC", sans-serif; }
.docx ol, .docx ul { margin: 0; }
:is(header, footer) p:has(.docx-tab-stop) span { white-space: pre; }
`;

export async function openDocx(
  container: HTMLElement,
  bytes: Uint8Array<ArrayBuffer>,
  { onPosition }: OfficeCallbacks,
): Promise<OfficeViewerHandle> {
  const parsed = await parseAsync(new Blob([bytes]), OPTIONS);
  const styles = parsed.stylesPart?.styles ?? [];
  const { body } = parsed.documentPart;
  const textWidth = narrowestText(body);
  applyWordStyles(body, styles, textWidth);
  for (const { rootElement } of parsed.parts) {
    if (!/^(?:header|footer)$/.test(rootElement?.type)) continue;
    markPageNumbers(rootElement);
    applyWordStyles(rootElement, styles, textWidth);
  }
  const nodes = await renderDocument(parsed, OPTIONS);
  const { document, main } = await createPaperFrame(container);
  const style = document.createElement('style');
  style.textContent = WORD_FONTS + STYLE;
  document.head.append(style);
  main.append(...nodes);
  repairWordPages(main);
  await document.fonts.ready;
  if (main.querySelector('.docx-tab-stop')) {
    // The library measures them so long after it has drawn, and must not find the pages cut and scaled. This timer began later.
    await new Promise((resolve) => setTimeout(resolve, TABULATORS_MS));
  }
  const pages = paginate([...main.querySelectorAll<HTMLElement>(':scope > section')]);
  writePageNumbers(pages);
  for (const page of pages) page.classList.add('sheet');
  const view = new PaperView(main, pages, {
    blocks: () => main.querySelectorAll('p'),
    onPosition,
    largestFit: 1.25,
  });
  return { format: 'docx', ...view.handle(), goToPage: (page) => view.goTo(page) };
}
