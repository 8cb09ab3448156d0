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
  await Promise.all(
    [...article.querySelectorAll('img')].map(async (image, index) => {
      const address = image.getAttribute('src');
      if (!address || address.startsWith('data:')) return;
      const name = pictureName(image) || String(index + 1);
      const failure = new Error(i18n.t('document.pictureMissing', { name }));
      copies[index]?.setAttribute('src', await imageAsDataUrl(image, failure));
    }),
  );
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

/** Enough for the width of a printed page. Otherwise a report's photographs could be more than the printer accepts. */
const MAXIMUM_PIXELS = 3_000_000;

/** Returns the image as it is shown or, if the page may not read that, as it is downloaded. */
export async function imageAsDataUrl(image: HTMLImageElement, failure: Error): Promise<string> {
  const { complete, naturalWidth, naturalHeight } = image;
  const scale = Math.sqrt(MAXIMUM_PIXELS / (naturalWidth * naturalHeight));
  if (complete && naturalWidth && naturalHeight && scale >= 1) {
    try {
      const canvas = document.createElement('canvas');
      canvas.width = naturalWidth;
      canvas.height = naturalHeight;
      const context = canvas.getContext('2d');
      if (!context) throw new Error('Canvas is unavailable');
      context.drawImage(image, 0, 0);
      return canvas.toDataURL();
    } catch {
      // Images from other origins can't be read.
    }
  }
  const response = await fetch(image.src);
  if (!response.ok) throw failure;
  const fetched = await response.blob();
  const isPhotograph = scale < 1 && /jpeg|png|webp/.test(fetched.type);
  const picture = isPhotograph ? await smallerPicture(fetched, naturalWidth * scale, naturalHeight * scale) : fetched;
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(new Error(i18n.t('workspace.imageConvertFailed')));
    reader.readAsDataURL(picture);
  });
}

/** Resizes the image in the background, so that the page isn't blocked. */
async function smallerPicture(picture: Blob, width: number, height: number): Promise<Blob> {
  const size = { resizeWidth: Math.round(width), resizeHeight: Math.round(height) };
  const bitmap = await createImageBitmap(picture, { ...size, resizeQuality: 'medium' });
  const canvas = new OffscreenCanvas(bitmap.width, bitmap.height);
  const context = canvas.getContext('2d');
  if (!context) return picture;
  context.fillStyle = '#fff';
  context.fillRect(0, 0, bitmap.width, bitmap.height);
  context.drawImage(bitmap, 0, 0);
  bitmap.close();
  return canvas.convertToBlob({ type: 'image/jpeg', quality: 0.88 });
}
