/*
 * Checks the stored manifest of a managed drawing and its list of revisions. The members are read
 * in three groups, joined into one object and tested for completeness; only then are the revision
 * numbers compared with each other and with `currentRevision`. That last comparison adds findings
 * but does not change the object that is returned.
 */
import { asRecord, type JsonRecord } from '../common.ts';
import type { ContractDiagnostic, ParseResult } from '../diagnostic.ts';
import { type Fields, fault, parse, record } from '../parser-kit.ts';
import { CAD_DRAWING_PROTOCOL, CAD_DRAWING_VERSION } from '../version.ts';
import { type CadTarget, parseTarget } from './cad-operations.ts';
import { type CadSourceRef, declaredUnits, parseSourceRefs } from './cad-records.ts';
import type { CadUnits } from './cad-types.ts';
import {
  checkProtocol,
  optionalInteger,
  optionalText,
  parseFileId,
  parsePath,
  parseRecordList,
  parseSha256,
  parseTimestamp,
  requiredInteger,
  requiredText,
} from './cad-validation.ts';

const MAX_REVISIONS = 10_000;

/** The authoritative record of a managed drawing. A revision exists if, and only if, it is listed here. */
export interface CadDrawingManifest {
  protocol: typeof CAD_DRAWING_PROTOCOL;
  version: typeof CAD_DRAWING_VERSION;
  drawingId: string;
  fileId: string;
  title: string;
  /** The number of the last revision. */
  currentRevision: number;
  /** In the order of their creation. No revision is ever changed or removed. */
  revisions: CadRevision[];
  /** Null if the drawing declares none. */
  units: CadUnits | null;
  sourceCrs?: string;
  target?: CadTarget;
  transform?: JsonRecord;
  sourceRefs?: CadSourceRef[];
  createdAt: string;
  updatedAt: string;
}

/**
 * The order of the list matters, not only its content: the last entry has to be the current
 * revision, and the numbers have to rise from entry to entry.
 */
export interface CadRevision {
  revision: number;
  path: string;
  sha256: string;
  bytes: number;
  /**
   * There are three states here: absent says nothing about this revision, null says that no units
   * are declared, and a value names them.
   */
  units?: CadUnits | null;
  /** The digest of the previous revision. */
  parentSha256?: string;
  operationCount?: number;
  createdAt: string;
}

export function parseCadDrawingManifestStructured(
  value: unknown,
  diagnostics?: ContractDiagnostic[],
): ParseResult<CadDrawingManifest> {
  return parse((findings) => {
    const invalid = fault('invalid_type', 'CAD drawing manifest must be an object.');
    const manifest = record(value, 'cad', findings, invalid);
    if (!manifest) return undefined;
    // The groups are read in the order head, rest, revisions, which is also the order in which
    // their rules run. The joined object places `revisions` between the other two.
    const head = {
      ...checkProtocol(manifest, CAD_DRAWING_PROTOCOL, CAD_DRAWING_VERSION),
      drawingId: requiredText(manifest, 'drawingId', 64),
      fileId: manifest.check('fileId', parseFileId),
      title: requiredText(manifest, 'title', 300),
      currentRevision: requiredInteger(manifest, 'currentRevision'),
    };
    // `units` must be present even when there are none to declare. Testing with `has` separates an
    // explicit null, which is accepted, from a missing member, which is a fault.
    const rest = {
      units: manifest.has('units')
        ? declaredUnits(manifest)
        : manifest.fail('units', fault('missing_required_field', 'units is required.')),
      sourceCrs: optionalText(manifest, 'sourceCrs', 120),
      target: manifest.checkOptional('target', parseTarget),
      transform: manifest.optional('transform', asRecord, fault('invalid_type', 'transform must be an object.')),
      sourceRefs: manifest.checkOptional('sourceRefs', parseSourceRefs),
      createdAt: manifest.check('createdAt', parseTimestamp),
      updatedAt: manifest.check('updatedAt', parseTimestamp),
    };
    const revisions = manifest.check('revisions', parseRevisions);
    // `units` is left out of this list on purpose of the rule above: null counts as a value,
    // whereas undefined makes the manifest incomplete.
    const optional = ['sourceCrs', 'target', 'transform', 'sourceRefs'] as const;
    const accepted = manifest.complete({ ...head, revisions, ...rest }, optional);
    // The order can be checked only on a complete manifest, since it needs both the list and
    // `currentRevision`. A violation is visible through the finding alone, because `accepted` is
    // returned either way.
    if (accepted) checkOrder(accepted, manifest);
    return accepted;
  }, diagnostics);
}

/**
 * The final argument sets the smallest length to 1, so an accepted manifest has a last revision to
 * compare with.
 */
const parseRevisions = parseRecordList<CadRevision>(
  MAX_REVISIONS,
  { list: `revisions must contain 1..${MAX_REVISIONS} items.`, item: 'Invalid CAD revision record.' },
  (entry) =>
    entry.complete(
      {
        revision: requiredInteger(entry, 'revision'),
        path: entry.check('path', parsePath('.dxf')),
        sha256: entry.check('sha256', parseSha256),
        bytes: requiredInteger(entry, 'bytes'),
        units: entry.has('units') ? declaredUnits(entry) : undefined,
        parentSha256: entry.checkOptional('parentSha256', parseSha256),
        operationCount: optionalInteger(entry, 'operationCount'),
        createdAt: entry.check('createdAt', parseTimestamp),
      },
      ['units', 'parentSha256', 'operationCount'],
    ),
  1,
);

function checkOrder({ currentRevision, revisions }: CadDrawingManifest, manifest: Fields): void {
  const outOfRange = (message: string) => fault('out_of_range', message);
  // A wrong current revision ends the check, so the order of the list is not reported in the same
  // run.
  if (revisions.at(-1)?.revision !== currentRevision) {
    manifest.fail('currentRevision', outOfRange('currentRevision must equal the last revision.'));
    return;
  }
  // Finds the first entry that does not exceed the one before it. For 1, 2, 2 that is index 2,
  // reported as `revisions[2].revision`. Gaps are allowed, so 1, 3 passes. The first entry has no
  // predecessor and is compared with -1, which lets a list start at 0.
  const late = revisions.findIndex(({ revision }, index) => revision <= (revisions[index - 1]?.revision ?? -1));
  if (late >= 0) manifest.fail(`revisions[${late}].revision`, outOfRange('revisions must be strictly increasing.'));
}
