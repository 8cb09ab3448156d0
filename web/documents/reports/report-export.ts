import { i18n } from '../../i18n/i18n.ts';
import { browserKernel } from '../../runtime/page.ts';
import { downloadFile } from '../../shared/download-file.ts';
import { printStyles } from './print-styles.ts';
import { fitTables } from './printed-tables.ts';

/** Prints the report as it looks on the screen. The printer can't load anything, so everything is sent along. */
export async function exportReportPdf(article: HTMLElement, title: string): Promise<void> {
  // In a document without a window, images aren't loaded a second time.
  const copy = document.implementation.createHTMLDocument().importNode(article, true);
  // In print, this is an ordinary remark and not a warning.
  for (const mark of copy.querySelectorAll('.citation-unavailable')) mark.replaceWith(`[${mark.textContent}]`);
  fitTables([...article.querySelectorAll('table')], copy.querySelectorAll('table'));
  const copies = copy.querySelectorAll('img');
  const pictures: { copy: HTMLImageElement; content: Blob }[] = [];
  // One after the other, because a page can't hold dozens of unpacked photographs.
  for (const [index, image] of [...article.querySelectorAll('img')].entries()) {
    const address = image.getAttribute('src');
    const copied = copies[index];
    if (!copied || !address || address.startsWith('data:')) continue;
    const name = pictureName(image) || String(index + 1);
    const failure = new Error(i18n.t('document.pictureMissing', { name }));
    pictures.push({ copy: copied, content: await contentOf(image, failure) });
  }
  const share = largestShare(pictures.map(({ content }) => content.size));
  for (const { copy: copied, content } of pictures) {
    copied.setAttribute('src', await asDataUrl(content.size > share ? await smallerPicture(content, share) : content));
  }
  const style = document.createElement('style');
  style.textContent = await printStyles();
  copy.prepend(style);
  const { url } = await browserKernel.commands.report.exportPdf(title, copy.outerHTML);
  await downloadFile(url);
}

/** Returns what the report calls the image, and the name of its file if that is in the workspace. */
export function pictureName({ alt, src, dataset }: HTMLImageElement): string {
  const file = URL.parse(src)?.searchParams.get('path')?.replace(/^.*\//, '');
  return dataset.missing ?? [alt, file].filter(Boolean).join(' · ');
}

/** Enough for the width of a printed page. */
const MAXIMUM_PIXELS = 3_000_000;
/** What all pictures of a report may have together. The printer accepts slightly more. */
const MAXIMUM_BYTES = 26 * 1024 * 1024;

/** Returns the size above which pictures must become smaller, so that all of them together fit. */
function largestShare(sizes: readonly number[]): number {
  let room = MAXIMUM_BYTES;
  for (const [index, size] of sizes.toSorted((one, other) => one - other).entries()) {
    const share = room / (sizes.length - index);
    if (size > share) return share;
    room -= size;
  }
  return Number.POSITIVE_INFINITY;
}

/** Returns the image as it is shown or, if the page may not read that, as it is downloaded. */
async function contentOf(image: HTMLImageElement, failure: Error): Promise<Blob> {
  const { complete, naturalWidth, naturalHeight } = image;
  const scale = Math.sqrt(MAXIMUM_PIXELS / (naturalWidth * naturalHeight));
  if (complete && naturalWidth && naturalHeight && scale >= 1) {
    const canvas = document.createElement('canvas');
    canvas.width = naturalWidth;
    canvas.height = naturalHeight;
    try {
      canvas.getContext('2d')?.drawImage(image, 0, 0);
      const shown = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve));
      if (shown) return shown;
    } catch {
      // Images from other origins can't be read.
    }
  }
  const response = await fetch(image.src);
  if (!response.ok) throw failure;
  const fetched = await response.blob();
  const isPhotograph = scale < 1 && /jpeg|png|webp/.test(fetched.type);
  return isPhotograph ? asPhotograph(fetched, scale) : fetched;
}

/** Pictures of maps and charts that are stored without loss are often small enough as photographs. */
async function smallerPicture(picture: Blob, size: number): Promise<Blob> {
  if (picture.type.includes('svg')) return picture;
  const photograph = picture.type === 'image/jpeg' ? picture : await asPhotograph(picture, 1);
  return photograph.size > size ? asPhotograph(photograph, Math.sqrt(size / photograph.size)) : photograph;
}

/** Converts the image in the background, so that the page isn't blocked. */
async function asPhotograph(picture: Blob, scale: number): Promise<Blob> {
  const whole = await createImageBitmap(picture);
  const canvas = new OffscreenCanvas(Math.round(whole.width * scale), Math.round(whole.height * scale));
  const context = canvas.getContext('2d');
  if (!context) return picture;
  context.fillStyle = '#fff';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.imageSmoothingQuality = 'medium';
  context.drawImage(whole, 0, 0, canvas.width, canvas.height);
  whole.close();
  return canvas.convertToBlob({ type: 'image/jpeg', quality: 0.88 });
}

function asDataUrl(picture: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(new Error(i18n.t('workspace.imageConvertFailed')));
    reader.readAsDataURL(picture);
  });
}
