import { type PptxSourceModel, readPptx } from '@pptx-glimpse/document';
import { strFromU8, strToU8, zipSync } from 'fflate';
import { escapeHtml } from '../../shared/escape-html.ts';
import { metafileToSvg } from '../office/metafile.ts';
import { damaged, type OfficeArchive } from '../office/office-archive.ts';
import { readXml, relationsOf } from '../office/office-xml.ts';
import { mendColors } from './slide-colors.ts';
import { writeFormulas } from './slide-formulas.ts';
import { replaceFrames } from './slide-frames.ts';
import { withoutGroups } from './slide-groups.ts';
import { markNumbers } from './slide-numbers.ts';
import { withOverflow } from './slide-overflow.ts';
import { RELATIONSHIPS, SlidePart } from './slide-part.ts';
import { withInheritance } from './slide-placeholders.ts';
import { mendShapes, removeHidden } from './slide-shapes.ts';
import { withRowHeights } from './slide-table-heights.ts';
import { styleTables } from './slide-table-styles.ts';

const CONTENT_TYPES = '[Content_Types].xml';
/** The size of text in tables, in hundredths of a point, for presentations that state none. */
const USUAL_SIZE = '1800';
/** How long reading slides may keep the page from answering. */
const PATIENCE_MS = 50;
const SLIDES = /^ppt\/slide(?:s|Layouts|Masters)\/[^/]+\.xml$/i;

/** Reads the slides of a package, after rewriting whatever the slide library would ignore. */
export async function readSlides(written: Readonly<Record<string, Uint8Array>>): Promise<PptxSourceModel> {
  const parts = withUsualNames(written);
  const archive = archiveOf(parts);
  // The library skips slides that it can't read, and nobody would notice that they are missing.
  for (const [, path] of await relationsOf(archive, 'ppt/presentation.xml', 'slide')) {
    if (!(await archive.bytes(path))) throw damaged();
  }
  const styles = await readXml(archive, 'ppt/tableStyles.xml');
  const letters = (await readXml(archive, 'ppt/presentation.xml')).querySelector('defaultTextStyle > lvl1pPr > defRPr');
  const mended: Record<string, Uint8Array> = { ...parts };
  drawMetafiles(mended);
  let answered = performance.now();
  for (const path of Object.keys(parts)) {
    if (!SLIDES.test(path)) continue;
    if (performance.now() - answered > PATIENCE_MS) {
      await new Promise((resolve) => setTimeout(resolve));
      answered = performance.now();
    }
    const slide = await SlidePart.open(archive, path);
    if (slide.document.getElementsByTagName('parsererror').length > 0) throw damaged();
    removeHidden(slide);
    writeFormulas(slide);
    await replaceFrames(slide);
    mendShapes(slide);
    markNumbers(slide);
    styleTables(slide, styles, letters?.getAttribute('sz') ?? USUAL_SIZE);
    mendColors(slide);
    fadePictures(slide, mended);
    for (const [name, text] of Object.entries(slide.written())) mended[name] = strToU8(text);
  }
  const corrections = [withoutGroups, withInheritance, withRowHeights, withOverflow];
  return corrections.reduce((source, correct) => correct(source), readPptx(zipSync(mended, { level: 0 })));
}

/** Converts the pictures in which Windows programs show embedded objects, because the library can draw few of them. */
function drawMetafiles(parts: Record<string, Uint8Array>): void {
  for (const [path, bytes] of Object.entries(parts)) {
    const svg = /\.emf$/i.test(path) ? metafileToSvg(bytes) : undefined;
    if (svg) writePicture(parts, path, svg);
  }
}

/** Puts faded pictures into drawings that show them as they should look. The library would draw them at full strength. */
function fadePictures(slide: SlidePart, parts: Record<string, Uint8Array>): void {
  for (const fading of slide.all('alphaModFix')) {
    const { parentElement: picture } = fading;
    const id = picture?.getAttributeNS(RELATIONSHIPS, 'embed');
    const [, path = ''] = slide.relations.find(([known]) => known === id) ?? [];
    const bytes = parts[path];
    const opacity = Number(fading.getAttribute('amt') ?? 100_000) / 100_000;
    const isDrawing = bytes?.[0] === '<'.charCodeAt(0) || /\.svg$/i.test(path);
    // The library says where it can't draw a picture.
    const isUnknown = !isDrawing && /\.(?:emf|wmf)$/i.test(path);
    if (!picture || !bytes || opacity === 1 || isUnknown) continue;
    const faded = `${path}-${opacity}.svg`;
    if (!parts[faded]) {
      // Browsers recognise all other kinds by their content.
      const type = isDrawing ? 'svg+xml' : 'png';
      const size = 'width="1" height="1" preserveAspectRatio="none"';
      const image = `<image ${size} opacity="${opacity}" href="data:image/${type};base64,${btoa(strFromU8(bytes, true))}"/>`;
      writePicture(parts, faded, `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1 1" ${size}>${image}</svg>`);
    }
    picture.setAttributeNS(RELATIONSHIPS, 'r:embed', slide.link(faded));
  }
}

function writePicture(parts: Record<string, Uint8Array>, path: string, svg: string): void {
  parts[path] = strToU8(svg);
  const type = `<Override PartName="/${escapeHtml(path)}" ContentType="image/svg+xml"/>`;
  const known = new TextDecoder().decode(parts[CONTENT_TYPES]);
  parts[CONTENT_TYPES] = strToU8(known.replace(/<\/(?:\w+:)?Types>/, `${type}$&`));
}

/** The strict form of the format has other names for the same things. */
function withUsualNames(parts: Readonly<Record<string, Uint8Array>>): Readonly<Record<string, Uint8Array>> {
  const decoder = new TextDecoder();
  const isStrict = decoder.decode(parts['_rels/.rels']).includes('http://purl.oclc.org/ooxml/');
  if (!isStrict) return parts;
  return Object.fromEntries(
    Object.entries(parts).map(([path, bytes]) => {
      if (!/\.(?:xml|rels)$/i.test(path)) return [path, bytes];
      const text = decoder
        .decode(bytes)
        .replace(/http:\/\/purl\.oclc\.org\/ooxml\/(\w+)\/([\w/]+)/g, 'http://schemas.openxmlformats.org/$1/2006/$2');
      return [path, strToU8(text)];
    }),
  );
}

function archiveOf(parts: Readonly<Record<string, Uint8Array>>): OfficeArchive {
  const known = new Map(Object.entries(parts).map(([path, bytes]) => [path.toLowerCase(), bytes]));
  const bytes = async (path: string) => known.get(path.toLowerCase()) as Uint8Array<ArrayBuffer> | undefined;
  return {
    bytes,
    async text(path) {
      const content = await bytes(path);
      return content && new TextDecoder().decode(content);
    },
  };
}
