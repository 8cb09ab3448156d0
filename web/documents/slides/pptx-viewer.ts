/*
 * Opens a presentation as a column of empty pages and fills each with its drawn slide when the
 * view comes near it. The file is read once into a source whose charts are swapped for markers,
 * and each drawn slide gets its charts back before it is corrected in the page. The view decides
 * when slides are drawn and when notes are fetched.
 */
import { unzipSync } from 'fflate';
import type { OfficeArchive } from '../office/office-archive.ts';
import type { OfficeCallbacks, OfficeViewerHandle } from '../office/office-viewer.ts';
import { attributeIn, readXml } from '../office/office-xml.ts';
import { createPaperFrame, PaperView, release } from '../office/paper-view.ts';
import { withCharts } from './slide-charts.ts';
import { mendDrawing } from './slide-drawing.ts';
import { drawSlide } from './slide-letters.ts';
import { notesOfSlide } from './slide-notes.ts';
import { readSlides } from './slide-source.ts';
import { EMU_PER_PIXEL } from './slide-text.ts';

export async function openPptx(
  container: HTMLElement,
  bytes: Uint8Array<ArrayBuffer>,
  archive: OfficeArchive,
  { onError, onPosition, onNotes }: OfficeCallbacks,
): Promise<OfficeViewerHandle> {
  const { source, draw: drawCharts } = withCharts(await readSlides(unzipSync(bytes)));
  const { width = 9_144_000, height = 6_858_000 } = source.presentation.slideSize ?? {};
  const presentation = (await readXml(archive, 'ppt/presentation.xml')).documentElement;
  const firstNumber = Number(attributeIn(presentation, 'firstSlideNum') ?? 1);
  const { document, main } = await createPaperFrame(container);
  const pages = source.slides.map(() => {
    const page = document.createElement('div');
    page.className = 'sheet';
    page.style.width = `${width / EMU_PER_PIXEL}px`;
    page.style.height = `${height / EMU_PER_PIXEL}px`;
    return page;
  });
  main.append(...pages);

  // The promise is stored while the drawing still runs, so scrolling and a request for all text
  // share one drawing per slide.
  const drawings = new Map<number, Promise<void>>();
  function show(index: number): Promise<void> {
    const drawing = drawings.get(index) ?? draw(index);
    drawings.set(index, drawing);
    return drawing;
  }
  async function draw(index: number): Promise<void> {
    const svg = await drawSlide(source, index, firstNumber + index);
    const page = pages[index];
    if (!page) return;
    // The ids of colours and clip paths are the same on every slide, so make them unique.
    page.innerHTML = drawCharts(svg).replace(/(\bid="|url\(#|href="#)/g, `$1s${index}-`);
    // This needs the slide to be in the page already, because it measures shapes and letters
    // there.
    mendDrawing(page);
    for (const link of page.querySelectorAll('a')) release(link);
  }

  let front = 0;
  const view = new PaperView(main, pages, {
    async blocks() {
      // The text elements exist only once every slide is drawn, so the query has to wait for the
      // whole loop.
      for (const index of pages.keys()) await show(index);
      return main.querySelectorAll('text');
    },
    onShow(first, last) {
      // One slide on either side is drawn ahead: if indexes 3 to 5 are in view, 2 to 6 are drawn.
      for (let index = Math.max(0, first - 1); index <= Math.min(last + 1, pages.length - 1); index += 1) {
        show(index).catch(onError);
      }
    },
    onPosition(position) {
      onPosition(position);
      if (position.current === front) return;
      front = position.current;
      const path = source.slides[front - 1]?.partPath;
      if (!path) return;
      notesOfSlide(archive, path).then((notes) => {
        // Notes may arrive after the reader has moved on, and those of a former slide must not
        // replace the current ones.
        if (position.current === front) onNotes(notes);
      }, onError);
    },
    largestFit: 4,
  });
  return { format: 'pptx', ...view.handle(), goToSlide: (slide) => view.goTo(slide) };
}
