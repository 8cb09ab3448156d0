/*
 * Turns tool names into labels and kinds, and tool arguments and results into text of limited
 * length. Names are normalised first and then looked up, either among exact names or in ordered
 * patterns. A result passes through toolOutputText, which replaces binary blocks before it cuts
 * the whole to its limit; truncateMiddle can then shorten that text further. Failures are sorted
 * by their error details first and by the wording of the last content part second. The functions
 * keep no state between calls.
 */
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { i18n, type Locale } from '../i18n/i18n.ts';
import type { MessageKey } from '../i18n/messages.ts';

/** Names tool calls, and makes their input and output readable at a limited length. */

export const TOOL_OUTPUT_MAX_CHARS = 50_000;
export const TOOL_OUTPUT_PREVIEW_CHARS = 12_000;
export const TOOL_ARGUMENT_PREVIEW_CHARS = 4_000;
/**
 * Shorter text is kept whatever it contains. Encoded data needs more than 2,048 characters besides
 * whitespace to be replaced, while a data URL of an image needs just 2,048 in all.
 */
const BINARY_MIN_CHARS = 2_048;
/**
 * The tail is at most a quarter of the limit, so this value counts for limits of 2,400 and above.
 */
const LONGEST_TAIL = 600;
const IMAGE_PREVIEWS = 3;

const LABELS = [
  ['read', 'conversation.tool.read'],
  ['bash shell command exec', 'conversation.tool.command'],
  ['edit', 'conversation.tool.edit'],
  ['write', 'conversation.tool.write'],
  ['create', 'conversation.tool.create'],
  ['apply_patch', 'conversation.tool.patch'],
  ['brelk_ask_user', 'conversation.tool.ask'],
  ['publish_geodata', 'conversation.tool.publish'],
  ['present_visualization', 'conversation.tool.mapDisplay'],
  ['brelk_resolve_citation', 'conversation.tool.citation'],
] as const satisfies [names: string, label: MessageKey][];

/**
 * Splits each entry into single names, so that bash, shell, command and exec all lead to the same
 * label.
 */
export const TOOL_LABEL_KEYS: ReadonlyMap<string, ToolLabel> = new Map(
  LABELS.flatMap(([names, label]) => names.split(' ').map((name) => [name, label] as const)),
);

/** For all other names, the first match counts. */
const LABEL_RULES = [
  [/task/, 'conversation.tool.task'],
  [/geo|map/, 'conversation.tool.map'],
  [/visualization/, 'conversation.tool.visualization'],
  [/^read_|fetch/, 'conversation.tool.read'],
  [/^(?:write|create)_/, 'conversation.tool.write'],
  [/^edit_|patch/, 'conversation.tool.patch'],
  [/search|find|query/, 'conversation.tool.search'],
  [/ask|input/, 'conversation.tool.ask'],
  [/browser|^web_/, 'conversation.tool.web'],
  [/image/, 'conversation.tool.image'],
] as const satisfies [RegExp, MessageKey][];

type ToolLabel = (typeof LABELS)[number][1] | (typeof LABEL_RULES)[number][1] | 'conversation.tool.general';

/**
 * The order decides: read_task becomes a task, since that pattern comes before the one for read.
 * The patterns for whole words want an underscore or the end after them, so read_file matches and
 * reader doesn't.
 */
const KIND_RULES = [
  [/^(?:bash|shell|command|exec)(?:_|$)/, 'command'],
  [/task/, 'task'],
  [/geo|map|visualization/, 'map'],
  [/^read(?:_|$)/, 'file'],
  [/^(?:write|edit|create|apply_patch)(?:_|$)/, 'write'],
] as const;

export type ToolKind = (typeof KIND_RULES)[number][1] | 'tool';

function normalName(name: string): string {
  return name.trim().toLowerCase().replaceAll('-', '_');
}

export function toolLabel(name: string): ToolLabel {
  const normal = normalName(name);
  const byRule = LABEL_RULES.find(([pattern]) => pattern.test(normal))?.[1];
  // An exact name wins over the patterns: publish_geodata also matches the one for maps, but keeps
  // its own label.
  return TOOL_LABEL_KEYS.get(normal) ?? byRule ?? 'conversation.tool.general';
}

export function toolKind(name: string): ToolKind {
  const normal = normalName(name);
  return KIND_RULES.find(([pattern]) => pattern.test(normal))?.[1] ?? 'tool';
}

export function isReadTool(name: string): boolean {
  // Differs from the kind 'file': read_task counts as a read tool here, although its kind is
  // 'task'.
  return /^read(?:_|$)/.test(normalName(name));
}

const ERROR_KINDS = [
  'brelk-spatial-analysis-error',
  'brelk-cad-error',
  'brelk-citation-error',
  'brelk-module-package-error',
];
const UNKNOWN_CODES = [
  'cad_result_unknown',
  'spatial_result_unknown',
  'citation_result_unknown',
  'module_install_unknown',
];
const CANCELLED_CODES = ['cad_cancelled', 'spatial_cancelled', 'citation_cancelled'];

/** Whether a failed call may still have taken effect, or was ended by the user. */
export function uncertainToolOutcome(result: unknown): 'unknown' | 'cancelled' | undefined {
  const details = asRecord(asRecord(result)?.details);
  if (!details || !ERROR_KINDS.includes(String(details.kind))) return undefined;
  const code = String(asRecord(details.error)?.code);
  if (UNKNOWN_CODES.includes(code)) return 'unknown';
  return CANCELLED_CODES.includes(code) ? 'cancelled' : undefined;
}

/** What the agent writes as the result of calls that the user has stopped or prevented. */
const ENDED_BY_USER = ['[Stopped by the user]', 'Cancelled by the user', 'Skipped: a new message arrived'];
/** What it writes for calls that ended together with the agent. */
const INTERRUPTED = 'Interrupted, the result is unknown';

/** Tells whether an unsuccessful call has failed, or just didn't finish. */
export function failureState(result: unknown): 'error' | 'unknown' | 'cancelled' {
  const uncertain = uncertainToolOutcome(result);
  if (uncertain) return uncertain;
  const content = asRecord(result)?.content;
  // Only the last content part is examined. With no array, no parts or no text, this is an empty
  // string, which leads to 'error'.
  const text = String((Array.isArray(content) && asRecord(content.at(-1))?.text) || '');
  if (text.startsWith(INTERRUPTED)) return 'unknown';
  // Compares the end, so that output which the tool wrote before it was stopped may come first.
  return ENDED_BY_USER.some((words) => text.endsWith(words)) ? 'cancelled' : 'error';
}

/** Returns the argument that best describes the call. */
export function toolSummary(args: JsonRecord): string {
  const telling = [args.path, args.command, args.query, args.url, args.title, args.action];
  return telling.find((value) => typeof value === 'string') ?? '';
}

export function readToolPath(args: JsonRecord): string {
  const source = asRecord(args.sourceInfo)?.path;
  const paths = [args.path, args.filePath, args.file_path, source];
  // An empty path is passed over, so that a later argument can still supply one.
  return paths.find((path): path is string => typeof path === 'string' && path !== '') ?? '';
}

export function baseName(path: string): string {
  return path.replaceAll('\\', '/').split('/').at(-1) || path;
}

export function formatCount(count: number): string {
  if (count < 1_000) return String(count);
  return `${(count / 1_000).toFixed(count < 10_000 ? 1 : 0)}k`;
}

export function toolOutputText(result: unknown, language: Locale): string {
  if (result === undefined || result === null) return '';
  const content = asRecord(result)?.content;
  if (!Array.isArray(content)) return capToolOutput(displayJson(result, language), language);
  const pieces = content.map((part: unknown) => {
    const { type, text } = asRecord(part) ?? {};
    if (type === 'text') return omitBinaryText(String(text ?? ''), language);
    // Image parts become empty and are dropped before joining, so they leave no blank line. Parts
    // of other types are shown as JSON.
    return type === 'image' ? '' : displayJson(part, language);
  });
  return capToolOutput(pieces.filter(Boolean).join('\n'), language);
}

/** Replaces binary data that a tool returned as text, because it would fill the card with unreadable characters. */
export function omitBinaryText(text: string, language: Locale): string {
  if (text.length < BINARY_MIN_CHARS || !isBinaryText(text)) return text;
  const count = text.length.toLocaleString(language);
  return language === 'en-US'
    ? `[Image/binary content omitted: ${count} characters]`
    : `[图片/二进制内容已省略：${count} 字符]`;
}

/** Encoded data is a single block or has long lines, unlike words and columns of numbers. */
const ENCODED = /^\s*(?:[A-Za-z0-9+/=]{40,}\s+)*[A-Za-z0-9+/=]+\s*$/;

function isBinaryText(text: string): boolean {
  if (/^data:image\/[a-z0-9.+-]+;base64,/i.test(text.trimStart())) return true;
  return ENCODED.test(text) && text.replace(/\s/g, '').length > BINARY_MIN_CHARS;
}

export function displayJson(value: unknown, language: Locale): string {
  const seen = new WeakSet<object>();
  try {
    // The replacer sees the root first, so a reference back to it is caught as well. Without the
    // set, a cycle would make JSON.stringify throw, and the whole value would be reduced to
    // String(value).
    const json: string | undefined = JSON.stringify(
      value,
      (_, member: unknown) => {
        if (typeof member === 'string') return omitBinaryText(member, language);
        if (typeof member !== 'object' || member === null) return member;
        if (seen.has(member)) return '[Circular]';
        seen.add(member);
        return member;
      },
      2,
    );
    return json ?? String(value);
  } catch {
    // Reached for example with a bigint, which has no JSON form.
    return omitBinaryText(String(value), language);
  }
}

export function capToolOutput(text: string, language: Locale): string {
  if (text.length <= TOOL_OUTPUT_MAX_CHARS) return text;
  const count = text.length.toLocaleString(language);
  const notice =
    language === 'en-US'
      ? `[Tool output was too long and has been truncated: ${count} characters]`
      : `[工具输出过长，已截断 ${count} 字符]`;
  return `${text.slice(0, TOOL_OUTPUT_MAX_CHARS)}\n\n${notice}`;
}

/** Shortens a long text to its beginning and its end. */
export function truncateMiddle(text: string, limit: number): string {
  if (text.length <= limit) return text;
  // With a limit of 12,000, the first 11,400 and the last 600 characters remain. With 1,000, it is
  // 750 and 250.
  const tail = Math.min(LONGEST_TAIL, Math.floor(limit / 4));
  const notice = i18n.t('conversation.tool.truncated', { count: text.length.toLocaleString(i18n.language) });
  return [text.slice(0, limit - tail), '…', text.slice(-tail), notice].join('\n\n');
}

export function truncateArgs(args: JsonRecord): JsonRecord {
  const entries = Object.entries(args).map(([key, value]) => [
    key,
    typeof value === 'string' ? truncateMiddle(value, TOOL_ARGUMENT_PREVIEW_CHARS) : value,
  ]);
  return Object.fromEntries(entries);
}

/**
 * The extension is captured apart from a query or fragment, which is matched so that the search
 * continues after it, but isn't part of the path.
 */
const IMAGE_ENDING = /(\.(?:png|jpe?g|gif|webp|svg|ico))(?:[?#]\S*)?/gi;

/** Finds the images whose paths appear in an output, each only once. */
export function imagePathsInOutput(output: string): string[] {
  const paths = new Set<string>();
  // Cutting at quotes, angle brackets and line breaks lets a quoted path contain spaces.
  for (const run of output.split(/[\r\n"'`<>]/)) {
    let searched = 0;
    for (const { index, 0: ending, 1: extension = '' } of run.matchAll(IMAGE_ENDING)) {
      // Looks for the first ~ or / since the previous image, so that two paths in one run stay
      // apart. In ' and ~/maps/c.SVG?v=2' the path starts at ~ and ends after .SVG. An ending with
      // neither before it is skipped.
      const start = run.slice(searched, index).search(/[~/]/);
      if (start >= 0) paths.add(run.slice(searched + start, index + extension.length));
      if (paths.size === IMAGE_PREVIEWS) return [...paths];
      searched = index + ending.length;
    }
  }
  return [...paths];
}
