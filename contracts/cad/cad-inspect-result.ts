/*
 * Checks an untyped inspect result and rebuilds it as a typed one. The entry function reads the
 * protocol pair, the summary, the warnings and the optional lists first, and turns to `drawing`
 * after those have been accepted. Each list has its own record rule with a size limit and two
 * messages, one for the list and one for a bad item. Entities take a second step: their plain
 * members must be accepted before their geometry is read.
 */
import { asRecord } from '../common.ts';
import type { ContractDiagnostic, ParseResult } from '../diagnostic.ts';
import {
  boolean,
  complete,
  Fields,
  fault,
  integer,
  matching,
  members,
  oneOf,
  parse,
  present,
  type Rule,
  record,
  text,
} from '../parser-kit.ts';
import { CAD_PROTOCOL, CAD_VERSION } from '../version.ts';
import { type CadGeometry, parseCadGeometry } from './cad-geometry.ts';
import { type CadTarget, parseTarget } from './cad-operations.ts';
import { type CadDiagnostic, parseDiagnosticList } from './cad-records.ts';
import {
  CAD_ENTITY_TYPES,
  CAD_MAX_HANDLES,
  CAD_MAX_TEXT_LENGTH,
  type CadEntityType,
  type CadExtents,
  type CadUnits,
} from './cad-types.ts';
import {
  checkProtocol,
  HANDLE,
  optionalText,
  parseExtents,
  parseFileId,
  parseLayerName,
  parseRecordList,
  parseSha256,
  parseUnits,
  requiredInteger,
} from './cad-validation.ts';

/** The content of a drawing, as the CAD engine found it. */

const MAX_LISTED = 1_000;

/**
 * Along with the protocol pair, `summary` and `warnings` are required. A section that the result
 * does not carry is left undefined, which is not the same as an empty list.
 */
export interface CadInspectResult {
  /** The managed revision that was inspected. */
  drawing?: CadInspectDrawing;
  protocol: typeof CAD_PROTOCOL;
  version: typeof CAD_VERSION;
  summary: CadInspectSummary;
  layers?: CadLayer[];
  entities?: CadEntity[];
  blocks?: CadBlock[];
  textStyles?: CadTextStyle[];
  /** The cursor for the next page of entities. */
  nextCursor?: string;
  warnings: CadDiagnostic[];
}

export interface CadInspectDrawing {
  fileId: string;
  revision: number;
  sha256: string;
  sourceCrs?: string;
  target?: CadTarget;
}

export interface CadInspectSummary {
  /** Null if the drawing declares none. */
  units: CadUnits | null;
  /** Null if the drawing is empty. */
  extents: CadExtents | null;
  layerCount: number;
  entityCount: number;
  blockCount: number;
  sha256?: string;
}

export interface CadLayer {
  name: string;
  entityCount: number;
  /** The colour's number in the DXF palette. */
  color: number;
  linetype: string;
}

export interface CadEntity {
  handle: string;
  type: CadEntityType;
  layer: string;
  bounds?: CadExtents;
  text?: string;
  geometry?: CadGeometry;
  geometryTruncated?: true;
}

export interface CadBlock {
  name: string;
  entityCount: number;
}

export interface CadTextStyle {
  name: string;
  font: string;
}

export function parseCadInspectResultStructured(
  value: unknown,
  diagnostics?: ContractDiagnostic[],
): ParseResult<CadInspectResult> {
  return parse((findings) => {
    const result = record(value, 'cad', findings, fault('invalid_type', 'CAD inspect result must be an object.'));
    if (!result) return undefined;
    // The names in the second argument may be undefined without spoiling the result. If one of the
    // other members is undefined, nothing is accepted.
    const accepted = result.complete(
      {
        ...checkProtocol(result, CAD_PROTOCOL, CAD_VERSION),
        summary: result.check('summary', parseSummary),
        layers: result.checkOptional('layers', parseLayers),
        entities: result.checkOptional('entities', parseEntities),
        blocks: result.checkOptional('blocks', parseBlocks),
        textStyles: result.checkOptional('textStyles', parseTextStyles),
        nextCursor: optionalText(result, 'nextCursor', 160),
        warnings: result.check('warnings', parseDiagnosticList),
      },
      ['layers', 'entities', 'blocks', 'textStyles', 'nextCursor'],
    );
    // This general fault comes on top of whatever the rules of the single members have reported.
    if (!accepted) return findings.report(fault('invalid_type', 'Invalid CAD inspect result.'), result.path, value);
    // `drawing` stays out of the completeness check above: if it is absent or unreadable, the
    // other sections are still returned, just without it.
    return { ...present({ drawing: result.checkOptional('drawing', parseInspectDrawing) }), ...accepted };
  }, diagnostics);
}

/**
 * A value that is not a record returns undefined without a finding from this rule. The missing
 * summary then makes the whole result fail in the caller.
 */
const parseSummary: Rule<CadInspectSummary> = (value, path, findings) => {
  const found = asRecord(value);
  if (!found) return undefined;
  const summary = new Fields(found, path, findings);
  const count = (key: string) => integer(0)(summary.raw(key));
  // Null is a real answer for units and extents, so it skips their rules and is kept. A missing
  // member is undefined, not null, so it goes to the rule and does not pass as "none declared".
  return summary.complete(
    {
      units: summary.raw('units') === null ? null : summary.check('units', parseUnits),
      extents: summary.raw('extents') === null ? null : summary.check('extents', parseExtents),
      layerCount: count('layerCount'),
      entityCount: count('entityCount'),
      blockCount: count('blockCount'),
      sha256: summary.checkOptional('sha256', parseSha256),
    },
    ['sha256'],
  );
};

const parseInspectDrawing: Rule<CadInspectDrawing> = (value, path, findings) => {
  const drawing = record(value, path, findings, fault('invalid_type', 'drawing must be an object.'));
  if (!drawing) return undefined;
  // If a drawing lacks a member, the engine writes an empty value.
  const hasValue = (key: string) => Boolean(drawing.raw(key));
  // An empty string or null in `sourceCrs` or `target` therefore counts as absent and is not
  // reported. An empty object is truthy, so `target: {}` still goes to `parseTarget` and is judged
  // there.
  return complete(
    {
      fileId: drawing.check('fileId', parseFileId),
      revision: requiredInteger(drawing, 'revision'),
      sha256: drawing.check('sha256', parseSha256),
      sourceCrs: hasValue('sourceCrs') ? optionalText(drawing, 'sourceCrs', 120) : undefined,
      target: hasValue('target') ? drawing.check('target', parseTarget) : undefined,
    },
    ['sourceCrs', 'target'],
  );
};

/**
 * The colour must be a whole number from 0 to 256. The two ends are included because DXF uses them
 * for "by block" and "by layer".
 */
export const parseLayers: Rule<CadLayer[]> = parseRecordList(
  MAX_LISTED,
  { list: `layers must be an array with at most ${MAX_LISTED} items.`, item: 'Invalid CAD layer record.' },
  (layer) =>
    layer.complete({
      name: layer.check('name', parseLayerName),
      entityCount: integer(0)(layer.raw('entityCount')),
      color: integer(0, 256)(layer.raw('color')),
      linetype: text(120)(layer.raw('linetype')),
    }),
);

/**
 * The record rule is built anew on each call because its item reader needs the path of this list,
 * which is known only here.
 */
export const parseEntities: Rule<CadEntity[]> = (value, path, findings) => {
  const list = `entities must contain at most ${CAD_MAX_HANDLES} items.`;
  const messages = { list, item: 'Invalid CAD entity record.' };
  return parseRecordList(CAD_MAX_HANDLES, messages, (entity) => readEntity(entity, path))(value, path, findings);
};

function readEntity(entity: Fields, listPath: string): CadEntity | undefined {
  const accepted = entity.complete(
    {
      handle: matching(HANDLE, 16)(entity.raw('handle')),
      type: oneOf(CAD_ENTITY_TYPES)(entity.raw('type')),
      layer: entity.check('layer', parseLayerName),
      bounds: entity.checkOptional('bounds', parseExtents),
      text: text(CAD_MAX_TEXT_LENGTH)(entity.raw('text')),
    },
    ['bounds', 'text'],
  );
  // An entity that fails on its plain members is dropped here, before its geometry is looked at,
  // so it produces no findings about geometry.
  if (!accepted) return undefined;
  // Unreadable geometry does not cost the entity its place: it is returned without `geometry`,
  // next to the finding.
  const geometry = entity.checkOptional('geometry', parseCadGeometry);
  // There are three outcomes: an absent flag gives false, a boolean gives itself, and anything
  // else gives undefined, which is reported below under the path of the list instead of that of
  // the entity.
  const isTruncated = entity.has('geometryTruncated') ? boolean(entity.raw('geometryTruncated')) : false;
  if (isTruncated === undefined) {
    const message = 'geometryTruncated must be boolean.';
    entity.findings.add({ code: 'invalid_type', path: listPath, message });
  }
  // The flag is written only when it is true, as its type demands. An explicit false and an absent
  // flag give the same entity.
  return { ...accepted, ...present({ geometry }), ...(isTruncated ? { geometryTruncated: true } : {}) };
}

/**
 * This reader takes the raw value and gets no findings object, so a bad member shows up only as an
 * undefined record, for which the list rule has its item message.
 */
const block = members({ name: text(255), entityCount: integer(0) });
export const parseBlocks: Rule<CadBlock[]> = parseRecordList(
  MAX_LISTED,
  { list: `blocks must be an array with at most ${MAX_LISTED} items.`, item: 'Invalid CAD block record.' },
  ({ value }) => block(value),
);

const textStyle = members({ name: text(255), font: text(255) });
export const parseTextStyles: Rule<CadTextStyle[]> = parseRecordList(
  MAX_LISTED,
  { list: `textStyles must be an array with at most ${MAX_LISTED} items.`, item: 'Invalid CAD text style record.' },
  ({ value }) => textStyle(value),
);
