import type { OfficeArchive } from './office-archive.ts';

/** Reads an XML part of an Office file. A missing part becomes an empty document. */
export async function readXml(archive: OfficeArchive, path: string): Promise<Document> {
  return parseXml((await archive.text(path)) ?? '<none/>');
}

export function parseXml(xml: string): Document {
  return new DOMParser().parseFromString(xml, 'application/xml');
}

export function childOf(parent: Element | undefined, name: string): Element | undefined {
  return [...(parent?.children ?? [])].find(({ localName }) => localName === name);
}

/** Returns the parts that a part of the package refers to, with their paths in the package. */
export async function relationsOf(
  archive: OfficeArchive,
  part: string,
  kind = '',
): Promise<(readonly [id: string, path: string, type: string])[]> {
  const [, folder = '', name = ''] = /^(.*\/)([^/]+)$/.exec(part) ?? [];
  const relations = (await readXml(archive, `${folder}_rels/${name}.rels`)).querySelectorAll('Relationship');
  return [...relations].flatMap((relation) => {
    const [id = '', target = '', type = ''] = ['Id', 'Target', 'Type'].map((name) => relation.getAttribute(name) ?? '');
    if ((kind && !type.endsWith(`/${kind}`)) || relation.getAttribute('TargetMode') === 'External') return [];
    return [[id, decodeURIComponent(new URL(target, `http://package/${folder}`).pathname.slice(1)), type] as const];
  });
}
