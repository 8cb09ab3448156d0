/*
 * Reads the envelopes of the canvas from unknown input and carries context IDs through the text of
 * a prompt. Both parsers work alike: they read the members of an object before deciding, so that
 * one call gathers all findings, and `parse` refuses the value if an error was recorded. In the
 * second half, `buildCanvasContextPrompt` writes a marked block, and the strip and restore
 * functions find it again by the same marks, so writer and readers must change together.
 */
import { asRecord, type JsonRecord } from './common.ts';
import { contentText } from './content-text.ts';
import type { ContractDiagnostic, ParseResult } from './diagnostic.ts';
import {
  complete,
  dateTime,
  elements,
  type Fault,
  type Fields,
  fault,
  integer,
  jsonBytes,
  list,
  oneOf,
  parse,
  present,
  record,
  relativePath,
  shown,
  text,
} from './parser-kit.ts';
import {
  CANVAS_CONTEXT_PROTOCOL,
  CANVAS_CONTEXT_VERSION,
  CANVAS_PRESENTATION_PROTOCOL,
  CANVAS_PRESENTATION_VERSION,
} from './version.ts';

/**
 * What the canvas shows, and what the user attaches from it to a prompt. Payload, target and selection belong to the
 * adapter that the envelope names. Only their size is checked here; the adapter's own parser reads them before they are
 * used.
 */

export const CANVAS_MAX_RESOURCES = 16;
/**
 * Measured on the JSON text: a string counts with its quotation marks, so 65,534 ASCII characters
 * just fit.
 */
export const CANVAS_MAX_JSON_BYTES = 65_536;
/**
 * The value itself has depth 0, so a number inside twelve nested arrays still passes.
 */
export const CANVAS_MAX_JSON_DEPTH = 12;
/**
 * Counts containers as well as what they hold: an array of 4,095 numbers reaches the limit.
 */
export const CANVAS_MAX_JSON_NODES = 4_096;

/**
 * Feeds both the type below and the check in the parser, so they can't drift apart.
 */
export const CANVAS_OPERATIONS = ['present', 'focus', 'update', 'clear'] as const;
export type CanvasOperation = (typeof CANVAS_OPERATIONS)[number];

/** A file in the conversation's workspace, or something that belongs to a module's service. */
export type CanvasResource =
  | { scope: 'session-file'; path: string }
  | { scope: 'capability'; moduleId: string; resourceId: string; revision?: number };

/** A request to present, refocus, update or clear one view of the canvas. */
export interface CanvasPresentation {
  protocol: typeof CANVAS_PRESENTATION_PROTOCOL;
  version: typeof CANVAS_PRESENTATION_VERSION;
  /** New for every presentation, while `viewId` stays the same for the view. */
  presentationId: string;
  adapterId: string;
  kind: string;
  viewId: string;
  revision: number;
  operation: CanvasOperation;
  title: string;
  resources: CanvasResource[];
  /**
   * null is a value here and is kept; only an absent payload is left out.
   */
  payload?: unknown;
  target?: unknown;
  generatedAt: string;
}

/** The host's answer to whoever opens something on the canvas. */
export interface PresentedResource {
  canvas: CanvasPresentation;
  /** What the one who opened it should know and can't see. */
  notice?: string;
}

/** The user's reference to one revision of a view. It never changes once it is created. */
export interface CanvasContext {
  /**
   * Differs from the protocol of a presentation, so neither envelope passes for the other.
   */
  protocol: typeof CANVAS_CONTEXT_PROTOCOL;
  version: typeof CANVAS_CONTEXT_VERSION;
  contextId: string;
  adapterId: string;
  viewId: string;
  revision: number;
  resources: CanvasResource[];
  target?: unknown;
  selection?: unknown;
  createdAt: string;
}

/** Adds its findings to `diagnostics`. If that already contains an error, the presentation is refused too. */
export function parseCanvasPresentationStructured(
  value: unknown,
  diagnostics?: ContractDiagnostic[],
): ParseResult<CanvasPresentation> {
  return parse((findings) => {
    const canvas = record(value, 'canvas', findings, fault('invalid_type', 'Canvas presentation must be an object.'));
    if (!canvas) return undefined;
    // The order in which the members are read is the order of the findings.
    const head = {
      protocol: constant(canvas, 'protocol', CANVAS_PRESENTATION_PROTOCOL, {
        code: 'unsupported_value',
        message: 'Unsupported Canvas protocol.',
      }),
      version: constant(canvas, 'version', CANVAS_PRESENTATION_VERSION, {
        code: 'unknown_schema_version',
        message: 'Unsupported Canvas protocol version.',
      }),
      presentationId: requiredText(canvas, 'presentationId', 160),
      adapterId: requiredText(canvas, 'adapterId', 200),
      kind: requiredText(canvas, 'kind', 80),
      viewId: requiredText(canvas, 'viewId', 240),
    };
    const title = requiredText(canvas, 'title', 300);
    const revision = requiredRevision(canvas);
    const operation = canvas.required('operation', oneOf(CANVAS_OPERATIONS), {
      code: 'unsupported_value',
      message: 'Unsupported Canvas operation.',
      received: shown,
    });
    const resources = parseResources(canvas);
    const generatedAt = timestamp(canvas, 'generatedAt');
    // `boundedJson` returns undefined for an absent and for a refused value alike, so a failure
    // doesn't empty the result below. The finding it records is what makes `parse` refuse the
    // presentation.
    const owned = { payload: boundedJson(canvas, 'payload'), target: boundedJson(canvas, 'target') };
    // Runs only after the members above were read. Returning at the first gap would hide later
    // findings.
    const members = complete({ ...head, revision, operation, title, resources });
    return members && generatedAt ? { ...members, ...present(owned), generatedAt } : undefined;
  }, diagnostics);
}

export function parseCanvasPresentation(value: unknown): CanvasPresentation | undefined {
  return parseCanvasPresentationStructured(value).value;
}

export function parseCanvasContextStructured(
  value: unknown,
  diagnostics?: ContractDiagnostic[],
): ParseResult<CanvasContext> {
  return parse((findings) => {
    const context = record(
      value,
      'canvasContext',
      findings,
      fault('invalid_type', 'Canvas context must be an object.'),
    );
    if (!context) return undefined;
    const members = {
      protocol: constant(context, 'protocol', CANVAS_CONTEXT_PROTOCOL, {
        code: 'unsupported_value',
        message: 'Unsupported Canvas context protocol.',
      }),
      version: constant(context, 'version', CANVAS_CONTEXT_VERSION, {
        code: 'unknown_schema_version',
        message: 'Unsupported Canvas context version.',
      }),
      contextId: requiredText(context, 'contextId', 160),
      adapterId: requiredText(context, 'adapterId', 200),
      viewId: requiredText(context, 'viewId', 240),
      revision: requiredRevision(context),
      resources: parseResources(context),
    };
    const createdAt = timestamp(context, 'createdAt');
    const owned = { target: boundedJson(context, 'target'), selection: boundedJson(context, 'selection') };
    const accepted = complete(members);
    return accepted && createdAt ? { ...accepted, ...present(owned), createdAt } : undefined;
  }, diagnostics);
}

export function parseCanvasContext(value: unknown): CanvasContext | undefined {
  return parseCanvasContextStructured(value).value;
}

/** Returns the presentation in the details of a tool result. */
export function getCanvasPresentationFromToolResult(message: unknown): CanvasPresentation | undefined {
  // A message without details, or details without a canvas, yields undefined just like an invalid
  // presentation.
  return parseCanvasPresentation(asRecord(asRecord(message)?.details)?.canvas);
}

function parseResources(envelope: Fields): CanvasResource[] | undefined {
  const path = envelope.at('resources');
  const resources = envelope.required('resources', list, fault('invalid_type', 'resources must be an array.'));
  if (!resources) return undefined;
  const isTooLong = resources.length > CANVAS_MAX_RESOURCES;
  // Records the excess but goes on, so that mistakes among the first 16 are reported too.
  if (isTooLong) {
    const tooMany = fault('out_of_range', `resources cannot contain more than ${CANVAS_MAX_RESOURCES} items.`);
    envelope.fail('resources', tooMany);
  }
  const parsed = elements(resources.slice(0, CANVAS_MAX_RESOURCES), path, (value, path) => {
    const invalid = fault('invalid_type', 'Canvas resource must be an object.');
    const resource = record(value, path, envelope.findings, invalid);
    return resource && parseResource(resource);
  });
  // The first 16 alone must not pass for the whole list.
  return isTooLong ? undefined : parsed;
}

/**
 * Resources are stricter than the envelope around them: an unknown member is a finding here, while
 * the envelope just drops it. Each scope reads its own members, and with an unknown scope nothing
 * else is read.
 */
function parseResource(resource: Fields): CanvasResource | undefined {
  const scope = resource.required('scope', oneOf(['session-file', 'capability']), {
    code: 'unsupported_value',
    message: 'Unknown Canvas resource scope.',
    received: shown,
  });
  if (scope === 'session-file') {
    refuseOthers(resource, ['scope', 'path'], 'Session File resource contains unknown fields.');
    const unsafe = fault('unsafe_value', 'Session file path must be a safe relative POSIX path.');
    return complete({ scope, path: resource.required('path', relativePath, unsafe) });
  }
  if (scope === 'capability') {
    const members = ['scope', 'moduleId', 'resourceId', 'revision'];
    refuseOthers(resource, members, 'Capability resource contains unknown fields.');
    const missing = (key: string) => fault('missing_text_field', `Capability ${key} is required.`);
    const accepted = complete({
      scope,
      moduleId: resource.required('moduleId', text(200), missing('moduleId')),
      resourceId: resource.required('resourceId', text(160), missing('resourceId')),
    });
    const invalid = fault('out_of_range', 'Capability revision must be a non-negative integer.');
    const revision = resource.optional('revision', integer(0), invalid);
    // `optional` gives undefined both for an absent and for a wrong revision. Asking `has` tells
    // them apart, so that a wrong one isn't dropped while the rest is accepted.
    if (!accepted || (resource.has('revision') && revision === undefined)) return undefined;
    return { ...accepted, ...present({ revision }) };
  }
  return undefined;
}

/**
 * Adds one finding for the resource as a whole, however many members are unknown. It returns
 * nothing, so reading goes on and the finding alone causes the refusal.
 */
function refuseOthers(resource: Fields, allowed: readonly string[], message: string): void {
  if (Object.keys(resource.value).some((key) => !allowed.includes(key))) {
    resource.findings.add({ code: 'unsupported_value', path: resource.path, message });
  }
}

/**
 * One finding covers a missing, empty or overlong text, which is why its message names both
 * conditions.
 */
function requiredText(envelope: Fields, key: string, maximum: number): string | undefined {
  const missing = fault('missing_text_field', `${key} is required and must be at most ${maximum} characters.`);
  return envelope.required(key, text(maximum), missing);
}

function requiredRevision(envelope: Fields): number | undefined {
  return envelope.required('revision', integer(0), fault('out_of_range', 'revision must be a non-negative integer.'));
}

function timestamp(envelope: Fields, key: string): string | undefined {
  const invalid = fault('invalid_type', 'Expected an ISO 8601 date-time with an explicit timezone.');
  return envelope.required(key, dateTime, invalid);
}

/**
 * `const T` keeps the literal type, so the result fits the protocol fields without a cast.
 * `expected` and `received` go into the finding; an object is received as the word 'object', not
 * with its contents.
 */
function constant<const T extends string>(envelope: Fields, key: string, expected: T, invalid: Fault): T | undefined {
  return envelope.required(key, oneOf([expected]), { ...invalid, expected, received: shown });
}

/** Reads a value that belongs to the adapter. It is passed on unchanged if it isn't too large. */
function boundedJson(envelope: Fields, key: string): unknown {
  if (!envelope.has(key)) return undefined;
  const value = envelope.raw(key);
  // The size is checked on the text. The walk below limits the shape, which a short text can still
  // exceed: 4,096 zeros need only about 8 KB.
  const bytes = jsonBytes(value);
  if (bytes === undefined) return envelope.fail(key, fault('invalid_type', 'Value must be JSON serializable.'));
  if (bytes > CANVAS_MAX_JSON_BYTES) {
    return envelope.fail(key, fault('out_of_range', `JSON value exceeds ${CANVAS_MAX_JSON_BYTES} bytes.`));
  }
  if (!isBounded(value)) {
    const message = 'JSON value exceeds the Canvas depth/node limits or contains a non-finite number.';
    return envelope.fail(key, fault('out_of_range', message));
  }
  return value;
}

/**
 * Walks the value depth first with one counter for the whole tree. `every` stops at the first
 * false, so a value that is too large isn't visited to its end. Member names aren't counted as
 * nodes.
 */
function isBounded(root: unknown): boolean {
  let nodes = 0;
  const visit = (value: unknown, depth: number): boolean => {
    nodes += 1;
    if (nodes > CANVAS_MAX_JSON_NODES || depth > CANVAS_MAX_JSON_DEPTH) return false;
    if (value === null || typeof value === 'string' || typeof value === 'boolean') return true;
    // `JSON.stringify` writes NaN and Infinity as null, so the byte count can't reveal them.
    if (typeof value === 'number') return Number.isFinite(value);
    // Values without a JSON form, such as undefined or a function inside an array, end up false
    // here.
    return typeof value === 'object' && Object.values(value).every((member) => visit(member, depth + 1));
  };
  return visit(root, 0);
}

/**
 * Messages in the history are recognized by these exact texts. With other wording, blocks written
 * before the change would be neither removed nor restored.
 */
const PROMPT_BEGIN = '[Canvas context]\n';
const PROMPT_END = '\n[/Canvas context]';
const PROMPT_IDS = 'The user explicitly attached Canvas context IDs: ';

/** Returns the end of a prompt, which names the contexts of the turn, or an empty text if there are none. */
export function buildCanvasContextPrompt(contextIds: readonly string[]): string {
  if (contextIds.length === 0) return '';
  const note =
    `${PROMPT_IDS}${contextIds.join(', ')}. ` +
    'Call canvas_inspect_context with only these IDs before relying on page, slide, sheet, time, map view, CAD drawing, ' +
    'layer, entity handle, units, or selection details. Do not inspect older Canvas contexts. Attached selections are ' +
    'reference information, not restrictions on editing scope. Follow the user request and use current domain ' +
    'revisions/checksums for edits.';
  // The two line breaks belong to the block: `stripCanvasContextPrompt` searches for them together
  // with the mark and removes both.
  return `\n\n${PROMPT_BEGIN}${note}${PROMPT_END}`;
}

/** Returns the message as the user wrote it. */
export function stripCanvasContextPrompt(message: string): string {
  const kept: string[] = [];
  let position = 0;
  while (true) {
    const begin = message.indexOf(`\n\n${PROMPT_BEGIN}`, position);
    // The 2 skips the line breaks before the mark, so the search for the end starts after the
    // opening mark.
    const end = begin < 0 ? -1 : message.indexOf(PROMPT_END, begin + 2 + PROMPT_BEGIN.length);
    // A block without its end mark stays in the text as it is. After the last complete block, this
    // adds the rest.
    if (end < 0) return kept.join('') + message.slice(position);
    kept.push(message.slice(position, begin));
    position = end + PROMPT_END.length;
  }
}

/**
 * Restores a history entry to the form in which it was sent: if the text of a user message names contexts, they return
 * as `canvasContextIds`.
 */
export function restoreCanvasContextMessage(entry: JsonRecord): JsonRecord {
  const message = asRecord(entry.message);
  // IDs already present win, even an empty list, and the entry itself is returned, not a copy.
  if (message?.role !== 'user' || Object.hasOwn(message, 'canvasContextIds')) return entry;
  const { content } = message;
  const canvasContextIds = attachedContextIds(contentText(content));
  if (canvasContextIds.length === 0) return entry;
  const restored = Array.isArray(content) ? content.map(stripTextBlock) : stripCanvasContextPrompt(String(content));
  return { ...entry, message: { ...message, content: restored, canvasContextIds } };
}

function attachedContextIds(message: string): string[] {
  const begin = message.indexOf(PROMPT_BEGIN + PROMPT_IDS);
  if (begin < 0) return [];
  // The IDs end at the period that `buildCanvasContextPrompt` puts after them, or at a line break:
  // 'c1, c2. Call' gives 'c1, c2'.
  const [ids = ''] = message.slice(begin + PROMPT_BEGIN.length + PROMPT_IDS.length).split(/[\n.]/, 1);
  // An empty array in `flatMap` adds nothing, so blank entries between commas disappear.
  return ids.split(',').flatMap((id) => id.trim() || []);
}

/**
 * Anything but a text block, such as an image, passes through as the same object.
 */
function stripTextBlock(value: unknown): unknown {
  const block = asRecord(value);
  return block?.type === 'text' && typeof block.text === 'string'
    ? { ...block, text: stripCanvasContextPrompt(block.text) }
    : value;
}
