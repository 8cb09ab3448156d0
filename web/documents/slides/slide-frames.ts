/*
 * Rewrites parts of a slide's XML that the library can't draw into plain shapes, groups and
 * pictures that it can. Frames come first, then pictures, then form fields. A diagram or embedded
 * object is looked up through the slide's relations, and its stored drawing or picture is placed
 * where the frame was. What comes from another part is rebuilt in the slide's namespace, and its
 * pictures are linked to the slide. If nothing usable is found but the position is known, a dashed
 * box takes the place.
 */
import { i18n } from '../../i18n/i18n.ts';
import { escapeHtml } from '../../shared/escape-html.ts';
import { overlaysOf } from '../charts/chart-overlays.ts';
import { childOf, readXml, relationsOf } from '../office/office-xml.ts';
import { MAIN, PRESENTATION, RELATIONSHIPS, type SlidePart } from './slide-part.ts';
import { isReadable } from './slide-shapes.ts';

/**
 * Replaces diagrams, embedded sheets and form fields by the drawing or picture of them that the file contains. If there
 * is none, the slide says that something is missing, and shows its text.
 */

const DIAGRAM_DRAWING = 'http://schemas.microsoft.com/office/drawing/2008/diagram';
const CHART_DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006/chartDrawing';
const MOST_TEXTS = 40;
/** Pictures that no browser shows. */
const UNREADABLE = /\.(?:pct|pict|tiff?|wdp|jxr|eps|pdf)$/i;

/**
 * Changes the slide in place. The stored fallbacks have to be unpacked first, so that the later
 * steps also see the frames and pictures inside them.
 */
export async function replaceFrames(slide: SlidePart): Promise<void> {
  for (const choice of slide.all('AlternateContent')) {
    // Within a shape, the library reads neither form.
    const usual = childOf(choice, 'Fallback');
    if (usual && /^(?:pic|sp)$/.test(choice.parentElement?.localName ?? '')) choice.replaceWith(...usual.children);
  }
  for (const frame of slide.all('graphicFrame')) {
    const data = frame.getElementsByTagNameNS('*', 'graphicData')[0];
    const has = (name: string) => (data?.getElementsByTagNameNS('*', name).length ?? 0) > 0;
    // The overlays follow their chart in the document, which puts them above it, since later
    // shapes are drawn on top.
    if (has('chart')) frame.after(...(await overlaysIn(slide, frame)));
    // Tables and charts stay as they are, because they are handled elsewhere or by the library.
    if (!data || has('tbl') || has('chart')) continue;
    const isDiagram = has('relIds');
    // If only newer programs can draw something, the file also contains another form of it.
    if (!isDiagram && !has('oleObj') && frame.parentElement?.localName === 'Choice') continue;
    const place = placeOf(frame);
    const replacement = isDiagram ? await diagramOf(slide, frame, place) : await pictureOf(slide, frame, place);
    if (replacement) frame.replaceWith(replacement);
  }
  // Pictures taken out of frames above are in the slide by now, so this check covers them too.
  for (const picture of slide.all('pic')) {
    // Linked pictures are never loaded, because a stranger's file decides where they come from.
    const blip = picture.getElementsByTagNameNS(MAIN, 'blip')[0];
    const id = blip?.getAttributeNS(RELATIONSHIPS, 'embed');
    const isElsewhere = blip?.hasAttributeNS(RELATIONSHIPS, 'link') && !id;
    const [, path = ''] = slide.relations.find(([known]) => known === id) ?? [];
    const place = (isElsewhere || UNREADABLE.test(path)) && placeOf(childOf(picture, 'spPr'));
    // Without a position of its own, a picture is left alone, since the box wouldn't know where to
    // go.
    if (place) picture.replaceWith(missing(slide, place, []));
  }
  const [tree] = slide.all('spTree');
  // Keyed by name, so that a control written twice, as in both forms of alternate content, adds
  // only one picture. The last one counts.
  const controls = new Map(slide.all('control').map((control) => [control.getAttribute('name'), control]));
  for (const control of controls.values()) {
    const [picture] = control.getElementsByTagNameNS(PRESENTATION, 'pic');
    if (picture) tree?.append(picture);
  }
}

/** Returns the position of a frame in the form that shapes use. */
function placeOf(frame: Element | undefined): string {
  // Only the offset and size are carried over. Missing numbers become 0, and a frame without any
  // position gives an empty string, which callers take as a sign that nothing can be placed.
  const place = childOf(frame, 'xfrm');
  const part = (name: string, ...values: string[]) => {
    const element = childOf(place, name);
    return `<a:${name} ${values.map((value) => `${value}="${Number(element?.getAttribute(value) ?? 0)}"`).join(' ')}/>`;
  };
  return place ? part('off', 'x', 'y') + part('ext', 'cx', 'cy') : '';
}

async function diagramOf(slide: SlidePart, frame: Element, place: string): Promise<Element | undefined> {
  if (!place) return undefined;
  // The way to the drawing has several steps: the frame names the data part, the data part names a
  // relation of the slide, and that relation leads to the drawing.
  const id = frame.getElementsByTagNameNS('*', 'relIds')[0]?.getAttributeNS(RELATIONSHIPS, 'dm');
  const [, dataPath = ''] = slide.relations.find(([known]) => known === id) ?? [];
  const data = await readXml(slide.archive, dataPath);
  const drawingId = data.getElementsByTagNameNS(DIAGRAM_DRAWING, 'dataModelExt')[0]?.getAttribute('relId');
  const drawings = slide.relations.filter(([, , type]) => type.endsWith('/diagramDrawing'));
  // If the diagram names no drawing, it can only be a single one.
  const own = drawingId ? drawings.find(([known]) => known === drawingId) : drawings.length === 1 && drawings[0];
  const [, path = ''] = own || [];
  const drawing = await readXml(slide.archive, path);
  // The properties of the tree itself are dropped, because the new group below brings its own.
  const shapes = [...(drawing.getElementsByTagNameNS(DIAGRAM_DRAWING, 'spTree')[0]?.children ?? [])].filter(
    ({ localName }) => !localName.startsWith('nv') && !localName.endsWith('Pr'),
  );
  if (shapes.length === 0) return missing(slide, place, textsOf(data));

  // The group's inner area starts at 0,0 and is as large as the group, so shapes keep their size
  // and are only moved. In a diagram at x 914,400, a shape at x 100,000 lands at 1,014,400.
  const inner = place
    .replace('<a:off', '<a:chOff')
    .replace('<a:ext', '<a:chExt')
    .replace(/ [xy]="-?\d+"/g, (part) => `${part.slice(0, 3)}"0"`);
  const group = slide.element(
    `<p:grpSp><p:nvGrpSpPr><p:cNvPr id="0" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr><a:xfrm>${place}${inner}</a:xfrm></p:grpSpPr></p:grpSp>`,
  );
  for (const shape of shapes) group.append(...apart(slide, asSlideElement(slide.document, shape)));
  // Picture ids in the drawing count only within that part. On the slide, the same id could mean
  // another file, so each picture gets a link of the slide's own.
  const pictures = new Map((await relationsOf(slide.archive, path, 'image')).map(([known, target]) => [known, target]));
  for (const blip of group.getElementsByTagNameNS('*', 'blip')) {
    const target = pictures.get(blip.getAttributeNS(RELATIONSHIPS, 'embed') ?? '');
    if (target) blip.setAttributeNS(RELATIONSHIPS, 'r:embed', slide.link(target));
  }
  return group;
}

/** Returns what lies on a chart, in its place on the slide. */
async function overlaysIn(slide: SlidePart, frame: Element): Promise<Element[]> {
  const id = frame.getElementsByTagNameNS('*', 'chart')[0]?.getAttributeNS(RELATIONSHIPS, 'id');
  const [, chart = ''] = slide.relations.find(([known]) => known === id) ?? [];
  const numbers = (name: string, ...values: string[]) =>
    values.map((value) => Number(childOf(childOf(frame, 'xfrm'), name)?.getAttribute(value) ?? 0));
  // The frame's offset is added to each overlay's place in the chart: a chart at x 1,000,000 with
  // an overlay 250,000 from its left edge gives 1,250,000.
  const [x = 0, y = 0] = numbers('off', 'x', 'y');
  const [width = 0, height = 0] = numbers('ext', 'cx', 'cy');
  return (await overlaysOf(slide.archive, chart, { width, height })).map(({ shape, own }) => {
    const copy = asSlideElement(slide.document, shape);
    const look = childOf(copy, 'spPr') ?? childOf(copy, 'grpSpPr');
    const transform = childOf(look, 'xfrm') ?? slide.element('<a:xfrm/>');
    look?.prepend(transform);
    // Only the outer position is replaced. A group keeps its inner area, so its children are
    // scaled to the new size.
    for (const name of ['off', 'ext']) childOf(transform, name)?.remove();
    transform.prepend(
      slide.element(`<a:off x="${Math.round(x + own.left)}" y="${Math.round(y + own.top)}"/>`),
      slide.element(`<a:ext cx="${Math.round(own.width)}" cy="${Math.round(own.height)}"/>`),
    );
    return copy;
  });
}

/** Diagrams and charts use namespaces of their own for shapes. */
function asSlideElement(document: Document, element: Element): Element {
  // Elements of other namespaces, such as fills and outlines, are copied whole. Only those named
  // for diagrams or charts are rebuilt, and the recursion goes through their child elements.
  if (element.namespaceURI !== DIAGRAM_DRAWING && element.namespaceURI !== CHART_DRAWING)
    return document.importNode(element, true);
  const copy = document.createElementNS(PRESENTATION, `p:${element.localName}`);
  for (const { name, value } of element.attributes) if (!name.startsWith('xmlns')) copy.setAttribute(name, value);
  copy.append(...Array.from(element.children, (child) => asSlideElement(document, child)));
  return copy;
}

/** The text of a diagram's shape may have its own position. It then becomes a second shape. */
function apart(slide: SlidePart, shape: Element): Element[] {
  const place = childOf(shape, 'txXfrm');
  const text = childOf(shape, 'txBody');
  if (!place || !text) return [shape];
  // Removed before the copy is made, so that neither shape keeps an element that slides don't
  // have.
  place.remove();
  const words = shape.cloneNode(true) as Element;
  // From here on, the first shape has the look and the copy has the words.
  text.remove();
  const look = slide.element(
    '<p:spPr><a:xfrm/><a:prstGeom prst="rect"><a:avLst/></a:prstGeom><a:noFill/><a:ln><a:noFill/></a:ln><a:effectLst/></p:spPr>',
  );
  const { firstElementChild: transform } = look;
  // The text is turned along with its shape, and then by its own angle.
  const turns = [childOf(childOf(shape, 'spPr'), 'xfrm'), place].map((one) => Number(one?.getAttribute('rot') ?? 0));
  // Angles are in 60,000ths of a degree. A shape turned by 5,400,000 whose text is turned by
  // -5,400,000 gives 0, so the words stand upright.
  transform?.setAttribute('rot', String(turns.reduce((sum, turn) => sum + turn, 0)));
  transform?.append(...place.children);
  if (!isReadable(shape)) childOf(words, 'style')?.remove();
  // The new properties switch off fill, line and effects. Otherwise the copy could paint the
  // shape's look a second time, over the first.
  childOf(words, 'spPr')?.replaceWith(look);
  return [shape, words];
}

/**
 * Prefers the picture inside the frame, then the one in the older drawing, then the box that says
 * something is missing.
 */
async function pictureOf(slide: SlidePart, frame: Element, place: string): Promise<Element | undefined> {
  const [picture] = frame.getElementsByTagNameNS(PRESENTATION, 'pic');
  if (picture) {
    // The frame decides the position, so the picture's own is overwritten if both are known.
    const former = childOf(childOf(picture, 'spPr'), 'xfrm');
    if (place && former) former.replaceWith(slide.element(`<a:xfrm>${place}</a:xfrm>`));
    return picture;
  }
  if (!place) return undefined;
  const id = frame.getElementsByTagNameNS('*', 'oleObj')[0]?.getAttribute('spid');
  const path = id && (await olderPicture(slide, id));
  if (!path) return missing(slide, place, []);
  return slide.element(
    `<p:pic><p:nvPicPr><p:cNvPr id="0" name=""/><p:cNvPicPr/><p:nvPr/></p:nvPicPr><p:blipFill><a:blip r:embed="${slide.link(path)}"/><a:stretch><a:fillRect/></a:stretch></p:blipFill><p:spPr><a:xfrm>${place}</a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr></p:pic>`,
  );
}

/** Older programs store the picture in a separate drawing that belongs to the slide. */
async function olderPicture(slide: SlidePart, shape: string): Promise<string | undefined> {
  const [, drawing = ''] = slide.relations.find(([, , type]) => type.endsWith('/vmlDrawing')) ?? [];
  const shapes = [...(await readXml(slide.archive, drawing)).getElementsByTagNameNS('*', 'shape')];
  const own = shapes.find((element) => element.getAttribute('o:spid') === shape || element.id === shape);
  const image = own?.getElementsByTagNameNS('*', 'imagedata')[0];
  const id = image?.getAttribute('o:relid');
  // The id belongs to the relations of the older drawing, not to those of the slide.
  return (await relationsOf(slide.archive, drawing, 'image')).find(([known]) => known === id)?.[1];
}

/**
 * Keeps the points that carry content. One without a type counts as a node, which is why the
 * pattern also accepts an empty string. Blank texts are dropped before the limit applies, so they
 * don't use it up.
 */
function textsOf(data: Document): string[] {
  return Array.from(data.getElementsByTagNameNS('*', 'pt'))
    .filter((point) => /^(?:node|asst|)$/.test(point.getAttribute('type') ?? ''))
    .map((point) => Array.from(point.getElementsByTagNameNS(MAIN, 't'), ({ textContent }) => textContent).join(''))
    .filter((text) => text.trim())
    .slice(0, MOST_TEXTS);
}

/**
 * Needs a position that isn't empty. Sizes are in hundredths of a point: up to 12 texts are
 * written at 14 points, and more than that at 10. Texts are escaped because they become part of
 * XML that is parsed.
 */
function missing(slide: SlidePart, place: string, texts: readonly string[]): Element {
  const paragraph = (text: string, size: number, color: string) =>
    `<a:p><a:pPr algn="ctr"/><a:r><a:rPr sz="${size}"><a:solidFill><a:schemeClr val="${color}"/></a:solidFill></a:rPr><a:t>${escapeHtml(text)}</a:t></a:r></a:p>`;
  const paragraphs = [
    paragraph(i18n.t('office.notDrawn'), 1_200, 'tx2'),
    ...texts.map((text) => paragraph(text, texts.length > 12 ? 1_000 : 1_400, 'tx1')),
  ];
  return slide.element(
    `<p:sp><p:nvSpPr><p:cNvPr id="0" name=""/><p:cNvSpPr txBox="1"/><p:nvPr/></p:nvSpPr><p:spPr><a:xfrm>${place}</a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom><a:noFill/><a:ln w="9525"><a:solidFill><a:srgbClr val="A0A0A0"/></a:solidFill><a:prstDash val="dash"/></a:ln></p:spPr><p:txBody><a:bodyPr anchor="ctr"/>${paragraphs.join('')}</p:txBody></p:sp>`,
  );
}
