import type { OfficeArchive } from './office-archive.ts';

/** Reads an XML part of an Office file. A missing part becomes an empty document. */
export async function readXml(archive: OfficeArchive, path: string): Promise<Document> {
  return parseXml((await archive.text(path)) ?? '<none/>');
}

export function parseXml(xml: string): Document {
  return new DOMParser().parseFromString(xml, 'application/xml');
}

/** Elements and attributes are found by their names alone, because every program writes its own prefixes. */
export function childrenOf(parent: Element | undefined, name: string): Element[] {
  return [...(parent?.children ?? [])].filter(({ localName }) => localName === name);
}

export function childOf(parent: Element | undefined, name: string): Element | undefined {
  return childrenOf(parent, name)[0];
}

export function attributeIn(element: Element | undefined, name: string): string | undefined {
  return [...(element?.attributes ?? [])].find(({ localName }) => localName === name)?.value;
}

/** Returns the value of a setting, which has an element of its own. */
export function settingOf(parent: Element | undefined, name: string): string | undefined {
  return attributeIn(childOf(parent, name), 'val');
}

/** Whether a setting is there and isn't switched off. */
export function isOn(setting: Element | undefined): boolean {
  return setting !== undefined && !/^(?:0|false|off)$/.test(attributeIn(setting, 'val') ?? '');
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
