import type { OfficeArchive } from '../office/office-archive.ts';
import { parseXml, readXml, relationsOf } from '../office/office-xml.ts';

/** A slide, or a part that slides are based on, while it is rewritten for the slide library. */

export const MAIN = 'http://schemas.openxmlformats.org/drawingml/2006/main';
export const PRESENTATION = 'http://schemas.openxmlformats.org/presentationml/2006/main';
export const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006/relationships';

export class SlidePart {
  /** Elements that have been created before. The cells of a table need the same few again and again. */
  private readonly elements = new Map<string, Element>();

  private constructor(
    readonly archive: OfficeArchive,
    readonly path: string,
    readonly document: Document,
    readonly relations: readonly (readonly [id: string, path: string, type: string])[],
    private readonly links: Document,
  ) {}

  static async open(archive: OfficeArchive, path: string): Promise<SlidePart> {
    return new SlidePart(
      archive,
      path,
      await readXml(archive, path),
      await relationsOf(archive, path),
      await readXml(archive, linksOf(path)),
    );
  }

  all(name: string): Element[] {
    return [...this.document.getElementsByTagNameNS('*', name)];
  }

  /** Creates an element for this slide from a text with the usual prefixes. */
  element(xml: string): Element {
    const known = this.elements.get(xml);
    if (known) return known.cloneNode(true) as Element;
    const names = `xmlns:a="${MAIN}" xmlns:p="${PRESENTATION}" xmlns:r="${RELATIONSHIPS}"`;
    const [element] = parseXml(`<none ${names}>${xml}</none>`).documentElement.children;
    if (!element) throw new Error('There is no element');
    const own = this.document.importNode(element, true);
    this.elements.set(xml, own);
    return own.cloneNode(true) as Element;
  }

  /** Lets this slide use a picture that belongs to another part. Returns the id that the picture has here. */
  link(path: string): string {
    const relation = this.links.createElementNS(PACKAGE, 'Relationship');
    const id = `taken${this.links.documentElement.children.length}`;
    relation.setAttribute('Id', id);
    relation.setAttribute('Type', `${RELATIONSHIPS}/image`);
    relation.setAttribute('Target', `/${path}`);
    this.links.documentElement.append(relation);
    return id;
  }

  /** Returns the files of the package that make up this part. */
  written(): Record<string, string> {
    const text = (document: Document) => new XMLSerializer().serializeToString(document);
    return {
      [this.path]: text(this.document),
      ...(this.links.documentElement.localName === 'Relationships' && { [linksOf(this.path)]: text(this.links) }),
    };
  }
}

function linksOf(path: string): string {
  return path.replace(/[^/]+$/, '_rels/$&.rels');
}
