import { type DxfTokens, dxfTokens } from './dxf-tokens.ts';

/**
 * A record of a DXF file, such as an entity, a table entry or the head of a block, with everything that belongs to it.
 */
export class DxfRecord {
  readonly type: string;
  readonly codes: number[] = [];
  readonly values: string[] = [];
  /** The vertices of a polyline or the attributes of an insertion. */
  readonly children: DxfRecord[] = [];

  constructor(type: string) {
    this.type = type;
  }

  text(code: number, missing = ''): string {
    const index = this.codes.indexOf(code);
    return index < 0 ? missing : (this.values[index] ?? missing);
  }

  number(code: number, missing = 0): number {
    const index = this.codes.indexOf(code);
    const value = index < 0 ? Number.NaN : Number(this.values[index]);
    return Number.isFinite(value) ? value : missing;
  }

  has(code: number): boolean {
    return this.codes.includes(code);
  }

  /** Returns every value with this code, in order. */
  numbers(code: number): number[] {
    return this.codes.flatMap((found, index) => (found === code ? [Number(this.values[index])] : []));
  }

  point(code = 10): [number, number] {
    return [this.number(code), this.number(code + 10)];
  }

  get handle(): string {
    return this.text(5).trim().toUpperCase();
  }

  get layer(): string {
    return this.text(8, '0');
  }
}

interface DxfLayer {
  name: string;
  /** Red, green and blue in one number. */
  color: number;
  /** Whether it is stored both as colour 7 and as true white. */
  isWhiteSeven: boolean;
  isOn: boolean;
  isFrozen: boolean;
  isLocked: boolean;
  lineType: string;
  opacity: number;
}

export interface DxfBlock {
  base: [number, number];
  entities: DxfRecord[];
  /** Whether the block stands for another file, which has the content. */
  isExternal: boolean;
}

/** What entities refer to. The tables are complete before the first entity is passed on. */
export interface DxfTables {
  /** The header's variables, whose names include the dollar sign. */
  header: Map<string, string>;
  /** By the layer's name in capitals, since entities may spell it differently. */
  layers: Map<string, DxfLayer>;
  /** The lengths of dashes, gaps (negative) and dots (zero), by the line type's name in capitals. */
  lineTypes: Map<string, number[]>;
  blocks: Map<string, DxfBlock>;
  /** Names of blocks by the handles of their records. */
  blockNames: Map<string, string>;
  dimensionStyles: Map<string, { arrow: number; scale: number }>;
  /** The places in the drawing order of entities that somebody has moved there, by their handles. These come last. */
  sortHandles: Map<number, number>;
}

/** Truncated files are refused, because half a drawing can look like a whole one. */
const CUT_OFF = 'The DXF file is incomplete: it ends in the middle. Save or copy it again.';
/** Begins the data in which a layer keeps its transparency. */
const TRANSPARENCY = 'AcCmTransparency';
/** Marks references and overlays. */
const EXTERNAL = 4 | 8;
const CONTAINERS: Record<string, string> = { POLYLINE: 'VERTEX', INSERT: 'ATTRIB' };
/** Begins an object inside an entity, such as the columns of a text. It uses the entity's codes for something else. */
const EMBEDDED_OBJECT = 101;

/**
 * Reads the file once and passes on the model's entities one by one, so that the records of a 50 MB drawing are never
 * all in memory.
 */
export function readDxf(
  bytes: Uint8Array,
  colorOf: (index: number) => number,
  entity: (record: DxfRecord, tables: DxfTables) => void,
): DxfTables {
  const tokens = dxfTokens(bytes);
  const tables: DxfTables = {
    header: new Map(),
    layers: new Map(),
    lineTypes: new Map(),
    blocks: new Map(),
    blockNames: new Map(),
    dimensionStyles: new Map(),
    sortHandles: new Map(),
  };
  let hasSections = false;
  while (tokens.next()) {
    if (tokens.code !== 0 || tokens.value.trim() !== 'SECTION' || !tokens.next()) continue;
    hasSections = true;
    const section = tokens.value.trim();
    if (section === 'HEADER') readHeader(tokens, tables.header);
    else if (section === 'TABLES') for (const record of records(tokens)) addTableEntry(record, tables, colorOf);
    else if (section === 'BLOCKS') readBlocks(tokens, tables.blocks);
    else if (section === 'ENTITIES') for (const record of records(tokens)) entity(record, tables);
    else if (section === 'OBJECTS') readSortHandles(tokens, tables.sortHandles);
  }
  if (!hasSections) throw new Error('Not a DXF file');
  return tables;
}

function readHeader(tokens: DxfTokens, header: Map<string, string>): void {
  let name = '';
  while (tokens.next()) {
    if (tokens.code === 0 && tokens.value.trim() === 'ENDSEC') return;
    if (tokens.code === 9) name = tokens.value.trim();
    else if (!header.has(name)) header.set(name, tokens.value.trim());
  }
  throw new Error(CUT_OFF);
}

/** Yields the records up to the end of the section, each with its children. */
function* records(tokens: DxfTokens): Generator<DxfRecord> {
  let current: DxfRecord | undefined;
  let owner: DxfRecord | undefined;
  while (tokens.next()) {
    if (tokens.code !== 0) {
      if (tokens.code === EMBEDDED_OBJECT) current = undefined;
      current?.codes.push(tokens.code);
      current?.values.push(tokens.value);
      continue;
    }
    const type = tokens.value.trim();
    if (owner && type === CONTAINERS[owner.type]) {
      current = new DxfRecord(type);
      owner.children.push(current);
      continue;
    }
    if (type === 'SEQEND') {
      // Nothing needs the members of this record.
      current = undefined;
      continue;
    }
    if (owner) yield owner;
    owner = undefined;
    if (type === 'ENDSEC') return;
    current = new DxfRecord(type);
    owner = current;
  }
  throw new Error(CUT_OFF);
}

function addTableEntry(record: DxfRecord, tables: DxfTables, colorOf: (index: number) => number): void {
  const { layers, lineTypes, blockNames, dimensionStyles } = tables;
  const name = record.text(2);
  if (record.type === 'BLOCK_RECORD') blockNames.set(record.handle, name.toUpperCase());
  if (record.type === 'DIMSTYLE') {
    dimensionStyles.set(name.toUpperCase(), { arrow: record.number(41, 2.5), scale: record.number(40, 1) || 1 });
  }
  if (record.type === 'LTYPE') lineTypes.set(name.toUpperCase(), record.numbers(49));
  if (record.type !== 'LAYER') return;
  const index = record.number(62, 7);
  const flags = record.number(70);
  const transparency = record.values.indexOf(TRANSPARENCY);
  layers.set(name.toUpperCase(), {
    name,
    color: record.has(420) ? record.number(420) : colorOf(Math.abs(index)),
    isWhiteSeven: Math.abs(index) === 7 && record.number(420) === 0xffffff,
    isOn: index >= 0,
    isFrozen: (flags & 1) !== 0,
    isLocked: (flags & 4) !== 0,
    lineType: record.text(6, 'CONTINUOUS'),
    opacity: opacityOf(transparency < 0 ? 0 : Number(record.values[transparency + 1])) ?? 1,
  });
}

/** Returns a share, or nothing if an entity takes it from its layer or from the insertion around it. */
export function opacityOf(transparency: number): number | undefined {
  return transparency >>> 24 === 2 ? (transparency & 255) / 255 : undefined;
}

/** A drawing is complete without this section, so the file may end in it. */
function readSortHandles(tokens: DxfTokens, sortHandles: Map<number, number>): void {
  let type = '';
  let entity = Number.NaN;
  while (type !== 'ENDSEC' && tokens.next()) {
    if (tokens.code === 0) {
      type = tokens.value.trim();
      entity = Number.NaN;
    } else if (type !== 'SORTENTSTABLE') continue;
    else if (tokens.code === 331) entity = Number.parseInt(tokens.value, 16);
    else if (tokens.code === 5) sortHandles.set(entity, Number.parseInt(tokens.value, 16));
  }
}

function readBlocks(tokens: DxfTokens, blocks: Map<string, DxfBlock>): void {
  let block: DxfBlock | undefined;
  for (const record of records(tokens)) {
    if (record.type === 'BLOCK') {
      block = { base: record.point(), entities: [], isExternal: (record.number(70) & EXTERNAL) !== 0 };
      blocks.set(record.text(2).toUpperCase(), block);
    } else if (record.type === 'ENDBLK') block = undefined;
    else block?.entities.push(record);
  }
}
