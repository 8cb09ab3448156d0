import { asFiniteNumber, asRecord, asString, type JsonRecord } from './common.ts';
import type { ParseResult } from './diagnostic.ts';
import {
  anyText,
  boolean,
  digest,
  type Findings,
  fault,
  integer,
  jsonBytes,
  list,
  listOf,
  matching,
  oneOf,
  parseFirst,
  present,
  type Reader,
  relativePath,
  shape,
  text,
} from './parser-kit.ts';
import { CITATION_ENVELOPE_PROTOCOL, CITATION_ENVELOPE_VERSION } from './version.ts';

/**
 * The evidence for what the agent writes: sources identified by their content, and items that point into them. Digests
 * and ids are calculated from the JSON text of these records, so the order of their members must never change.
 */

export const CITATION_INLINE_LIMIT = 262_144;
export const CITATION_REGISTRY_LIMIT = 8_388_608;
export const CITATION_PREVIEW_LIMIT = 2_097_152;
export const CITATION_PREVIEW_ROWS = 200;
export const CITATION_CONTENT_LABELS = {
  excerpt: '原文摘录',
  summary: '知识归纳',
  result: '数据结果',
  'source-only': '出处',
} as const;
export const CITATION_RESOURCE_ERROR_CODES = [
  'content-changed',
  'view-mismatch',
  'missing',
  'forbidden',
  'unsupported',
  'read-failed',
] as const;

export type CitationContentKind = keyof typeof CITATION_CONTENT_LABELS;
export type CitationResourceErrorCode = (typeof CITATION_RESOURCE_ERROR_CODES)[number];
export type CitationCell = string | number | boolean | null;
export type CitationTable = { columns: string[]; rows: CitationCell[][] };
export type CitationInline = string | CitationTable;

/** A file as it was when it was registered. Its path is relative to the workspace or to the named asset. */
export interface CitationFileContent {
  kind: 'file';
  scope: 'session' | 'asset';
  assetId?: string;
  path: string;
  mimeType: string;
  sha256: string;
  size: number;
}

/** A result without a file. Its value stays in the registry, and public copies contain only the digest. */
export interface CitationInlineContent {
  kind: 'inline';
  sha256: string;
  value?: CitationInline;
}

export interface SourceMetadata {
  author?: string[];
  issuer?: string;
  issuedAt?: string;
  standardNumber?: string;
  edition?: string;
  url?: string;
  version?: string;
  timeRange?: string;
  querySummary?: string;
  /** The document type code defined by GB/T 7714. */
  bibliographicType?: string;
}

/** The manifest of the execution that produced an inline result. */
export interface ExecutionReference {
  path: string;
  sha256: string;
  operation: string;
  inputHashes: string[];
}

export interface SourceVersion {
  sourceVersionId: string;
  /** The same for all versions of a source. */
  sourceKey: string;
  title: string;
  acquiredAt: string;
  content: CitationFileContent | CitationInlineContent;
  metadata?: SourceMetadata;
  executionRef?: ExecutionReference;
}

/** The place of an item in its source. Pages, lines and data rows count from 1. */
export type CitationLocator =
  | { kind: 'source' }
  | { kind: 'result'; field: string }
  | {
      kind: 'document';
      page?: number;
      printedPage?: string;
      section?: string;
      nodeId?: string;
      lineStart?: number;
      lineEnd?: number;
    }
  | { kind: 'table'; rowStart?: number; rowEnd?: number; columns?: string[]; sheet?: string; cell?: string };

export interface Evidence {
  evidenceId: string;
  sourceVersionId: string;
  locator: CitationLocator;
  contentKind: CitationContentKind;
  text?: string;
}

export interface CitationEnvelope {
  protocol: typeof CITATION_ENVELOPE_PROTOCOL;
  version: typeof CITATION_ENVELOPE_VERSION;
  sources: SourceVersion[];
  evidence: Evidence[];
  /** Set if more evidence follows after this page of a listing. */
  nextOffset?: number;
}

/** The record that is stored in a workspace. Here every inline source has its value. */
export interface CitationRegistry extends CitationEnvelope {
  schemaVersion: 2;
  /** The registry's own id. In spite of its name it belongs to the workspace, not to a session. */
  sessionId: string;
}

export type CitationPreview =
  | { kind: 'none'; reason: string; code?: CitationResourceErrorCode }
  /** `linesAbove` is the number of lines above those that people look for. */
  | { kind: 'text'; text: string; linesAbove?: number; truncated: boolean }
  | { kind: 'table'; table: CitationTable; rowStart?: number; truncated: boolean };

export interface CitationDetail {
  source: SourceVersion;
  evidence: Evidence;
  preview: CitationPreview;
}

const identifier = matching(/^[A-Za-z0-9_.:-]+$/, 180);
const longText = text(4_000);
const texts = listOf((value) => asString(value, 4_000));
const anything = (value: unknown) => value;

export function citationRelativePath(value: unknown): value is string {
  return relativePath(value) !== undefined;
}

export function isCitationResourceErrorCode(value: unknown): value is CitationResourceErrorCode {
  return oneOf(CITATION_RESOURCE_ERROR_CODES)(value) !== undefined;
}

/** Whether a value can be a source of its own: a text or a table, and small enough to be stored inline. */
export function isCitationInline(value: unknown): value is CitationInline {
  const hasForm = typeof value === 'string' || (isTable(value) && value.columns.length > 0);
  return hasForm && (jsonBytes(value) ?? Infinity) <= CITATION_INLINE_LIMIT;
}

function isTable(value: unknown): value is CitationTable {
  const table = asRecord(value);
  const width = texts(table?.columns)?.length;
  const rows = listOf(listOf(cell), CITATION_PREVIEW_ROWS)(table?.rows);
  return width !== undefined && (rows?.every((row) => row.length === width) ?? false);
}

function cell(value: unknown): CitationCell | undefined {
  return value === null ? null : (anyText(value) ?? boolean(value) ?? asFiniteNumber(value));
}

const SPREADSHEET_CELLS = /^\$?[A-Z]+\$?[1-9]\d*(?::\$?[A-Z]+\$?[1-9]\d*)?$/;

const locators: Record<CitationLocator['kind'], Reader<CitationLocator>> = {
  source: shape({ kind: oneOf(['source']) }),
  result: shape({ kind: oneOf(['result']), field: longText }),
  document: shape(
    { kind: oneOf(['document']) },
    {
      page: integer(1),
      printedPage: longText,
      section: longText,
      nodeId: longText,
      lineStart: integer(1),
      lineEnd: integer(1),
    },
  ),
  table: shape(
    { kind: oneOf(['table']) },
    {
      rowStart: integer(1),
      rowEnd: integer(1),
      columns: texts,
      sheet: longText,
      cell: matching(SPREADSHEET_CELLS, 4_000),
    },
  ),
};

/** Returns the locator with its members in a fixed order, because the ids of evidence are calculated from it. */
export function parseCitationLocator(value: unknown): CitationLocator | undefined {
  const kind = oneOf(['source', 'result', 'document', 'table'])(asRecord(value)?.kind);
  const locator = kind && locators[kind](value);
  if (locator?.kind === 'document') {
    const { lineStart, lineEnd } = locator;
    return Object.keys(locator).length > 1 && isRange(lineStart, lineEnd) ? locator : undefined;
  }
  if (locator?.kind === 'table') {
    const { rowStart, rowEnd, columns, sheet, cell } = locator;
    const hasPlace = Boolean(rowStart || sheet || cell || columns?.length);
    return hasPlace && isRange(rowStart, rowEnd) ? locator : undefined;
  }
  return locator;
}

function isRange(start: number | undefined, end: number | undefined): boolean {
  return end === undefined || (start !== undefined && start <= end);
}

/** Returns a copy that may leave the host, without the value of an inline source. */
export function publicCitationSource(source: SourceVersion): SourceVersion {
  const { content } = source;
  return content.kind === 'inline' ? { ...source, content: { kind: 'inline', sha256: content.sha256 } } : source;
}

export function parseCitationEnvelopeStructured(value: unknown): ParseResult<CitationEnvelope> {
  return parseFirst((findings) => {
    const envelope = asRecord(value);
    const protocol = oneOf([CITATION_ENVELOPE_PROTOCOL])(envelope?.protocol);
    const version = oneOf([CITATION_ENVELOPE_VERSION])(envelope?.version);
    if (!envelope || !protocol || !version) {
      const supported = `${CITATION_ENVELOPE_PROTOCOL} ${CITATION_ENVELOPE_VERSION}`;
      const message = `Unsupported citation format; only ${supported} is supported. Existing files have not been modified.`;
      return refuse(findings, message);
    }
    const received = { sources: list(envelope.sources), evidence: list(envelope.evidence) };
    if (!received.sources || !received.evidence) return refuse(findings, 'sources and evidence must be arrays.');
    const sourceIds = new Set<string>();
    const sources = received.sources.map((source) => parseSource(source, sourceIds, findings));
    const evidenceIds = new Set<string>();
    const evidence = received.evidence.map((item) => {
      const accepted = evidenceItem(item);
      if (!accepted || evidenceIds.has(accepted.evidenceId) || !sourceIds.has(accepted.sourceVersionId)) {
        return refuse(findings, 'Invalid, duplicate or dangling Evidence.');
      }
      evidenceIds.add(accepted.evidenceId);
      return accepted;
    });
    const nextOffset = integer(0)(envelope.nextOffset);
    if (Object.hasOwn(envelope, 'nextOffset') && nextOffset === undefined) {
      return refuse(findings, 'Invalid pagination offset.');
    }
    return { protocol, version, sources, evidence, ...present({ nextOffset }) };
  });
}

export function parseCitationEnvelope(value: unknown): CitationEnvelope | undefined {
  return parseCitationEnvelopeStructured(value).value;
}

export function parseCitationRegistryStructured(value: unknown): ParseResult<CitationRegistry> {
  return parseFirst((findings) => {
    const envelope = findings.adopt(parseCitationEnvelopeStructured(value));
    const { schemaVersion, sessionId } = value as JsonRecord;
    const registryId = identifier(sessionId);
    const isComplete = envelope.sources.every(({ content }) => content.kind === 'file' || content.value !== undefined);
    if (schemaVersion !== 2 || !registryId || !isComplete) {
      const message = 'Unsupported or incomplete Citation registry. Existing files have not been modified.';
      return refuse(findings, message);
    }
    return { ...envelope, schemaVersion, sessionId: registryId };
  });
}

export function parseCitationRegistry(value: unknown): CitationRegistry | undefined {
  return parseCitationRegistryStructured(value).value;
}

/** Reads one evidence item with its source and a preview of the place to which it refers. */
export function parseCitationDetail(value: unknown): CitationDetail | undefined {
  const detail = asRecord(value);
  const envelope = parseCitationEnvelope({
    protocol: CITATION_ENVELOPE_PROTOCOL,
    version: CITATION_ENVELOPE_VERSION,
    sources: [detail?.source],
    evidence: [detail?.evidence],
  });
  const [source] = envelope?.sources ?? [];
  const [evidence] = envelope?.evidence ?? [];
  const preview = parsePreview(asRecord(detail?.preview));
  return source && evidence && preview && { source, evidence, preview };
}

function parsePreview(preview: JsonRecord | undefined): CitationPreview | undefined {
  if (preview?.kind === 'none') {
    const { reason, code } = preview;
    if (typeof reason !== 'string' || (code !== undefined && !isCitationResourceErrorCode(code))) return undefined;
    return { kind: 'none', reason, ...present({ code }) };
  }
  const truncated = boolean(preview?.truncated);
  if (!preview || truncated === undefined) return undefined;
  if (preview.kind === 'text' && typeof preview.text === 'string') {
    const isBounded = new TextEncoder().encode(preview.text).length <= CITATION_PREVIEW_LIMIT;
    const linesAbove = integer(0)(preview.linesAbove);
    return isBounded ? { kind: 'text', text: preview.text, ...present({ linesAbove }), truncated } : undefined;
  }
  if (preview.kind === 'table' && isTable(preview.table)) {
    const isBounded = (jsonBytes(preview.table) ?? Infinity) <= CITATION_PREVIEW_LIMIT;
    const rowStart = integer(1)(preview.rowStart);
    return isBounded ? { kind: 'table', table: preview.table, ...present({ rowStart }), truncated } : undefined;
  }
  return undefined;
}

/** The members that identify a source. The rules for the other members follow, each with a message of its own. */
const sourceFrame = shape(
  {
    sourceVersionId: identifier,
    sourceKey: text(1_500),
    title: text(500),
    acquiredAt: text(80),
    content: (value) => (asRecord(value)?.kind === 'file' ? fileFrame(value) : inlineFrame(value)),
  },
  { metadata: anything, executionRef: anything },
);
const fileFrame = shape(
  { sha256: digest },
  { kind: anything, scope: anything, assetId: anything, path: anything, mimeType: anything, size: anything },
);
const inlineFrame = shape({ sha256: digest }, { kind: anything, value: anything });

const fileContent = shape(
  {
    kind: oneOf(['file']),
    scope: oneOf(['session', 'asset']),
    path: relativePath,
    mimeType: text(180),
    sha256: digest,
    size: integer(0),
  },
  { assetId: identifier },
);
const sourceMetadata = shape(
  {},
  {
    author: texts,
    issuer: longText,
    issuedAt: longText,
    standardNumber: longText,
    edition: longText,
    url: longText,
    version: longText,
    timeRange: longText,
    querySummary: longText,
    bibliographicType: longText,
  },
);
const bibliographicType = oneOf(['S', 'R', 'M', 'J', 'EB/OL', 'DS', 'Z']);
const evidenceItem = shape(
  {
    evidenceId: identifier,
    sourceVersionId: identifier,
    locator: parseCitationLocator,
    contentKind: oneOf(['excerpt', 'summary', 'result', 'source-only']),
  },
  { text: text(16_000) },
);

/** Returns the source exactly as it was received, because the order of its members is part of its identity. */
function parseSource(value: unknown, known: Set<string>, findings: Findings<never>): SourceVersion {
  const source = sourceFrame(value);
  if (!source || known.has(source.sourceVersionId)) return refuse(findings, 'Invalid or duplicate SourceVersion.');
  known.add(source.sourceVersionId);
  const content: JsonRecord = source.content;
  if (content.kind === 'file') {
    const file = fileContent(content);
    if (!file || (file.scope === 'asset') !== (file.assetId !== undefined)) {
      return refuse(findings, 'Invalid controlled file reference.');
    }
  } else if (content.kind !== 'inline' || (Object.hasOwn(content, 'value') && !isCitationInline(content.value))) {
    return refuse(findings, 'Invalid or oversized inline result.');
  }
  if (Object.hasOwn(source, 'metadata')) {
    const metadata = sourceMetadata(source.metadata);
    if (!metadata) return refuse(findings, 'Invalid source metadata.');
    if (metadata.bibliographicType !== undefined && !bibliographicType(metadata.bibliographicType)) {
      return refuse(findings, 'Invalid bibliography type.');
    }
    if (metadata.url !== undefined && !/^https?:\/\//i.test(metadata.url)) {
      return refuse(findings, 'Source URL must be an HTTP(S) URL, not a local path.');
    }
  }
  if (Object.hasOwn(source, 'executionRef') && !isExecutionReference(source.executionRef)) {
    return refuse(findings, 'Invalid execution reference.');
  }
  return value as SourceVersion;
}

function isExecutionReference(value: unknown): value is ExecutionReference {
  const reference = asRecord(value);
  return Boolean(
    relativePath(reference?.path) &&
      digest(reference?.sha256) &&
      text(180)(reference?.operation) &&
      listOf(digest)(reference?.inputHashes),
  );
}

function refuse(findings: Findings<never>, message: string): never {
  return findings.report(fault('invalid_type', message), 'citations', undefined);
}
