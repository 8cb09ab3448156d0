import { asFiniteNumber, asInteger, asRecord, asString, type JsonRecord } from './common.ts';
import { type ContractDiagnostic, diagnostic, type ParseResult } from './diagnostic.ts';

/**
 * The functions with which every contract parser is written, so that a parser reads like the record that it checks,
 * with one line for each member. `Findings` collects what is wrong. `Fields` reads the members of one record and knows
 * its path.
 *
 *     export function parseMarkerStructured(value: unknown): ParseResult<Marker> {
 *       return parse((findings) => {
 *         const marker = record(value, 'marker', findings, { code: 'invalid_type', message: 'Marker must be an object.' });
 *         const id = marker?.required('id', text(200), { code: 'missing_text_field', message: 'id is required.' });
 *         const note = marker?.optional('note', text(500), { code: 'invalid_type', message: 'note must be a text.' });
 *         return id === undefined ? undefined : { id, ...present({ note }) };
 *       });
 *     }
 */

/** Returns the value if it has the required form, and nothing otherwise. */
export type Reader<T> = (value: unknown) => T | undefined;

/** A reader that reports its findings itself, because it distinguishes several faults. */
export type Rule<T> = (value: unknown, path: string, findings: Findings) => T | undefined;

/** What to report if a value has the wrong form. */
export interface Fault {
  code: string;
  message: string;
  /** Reported as the supported value. */
  expected?: number | string;
  /** If set, the value that was found is reported, or what this function makes of it. */
  received?: boolean | ((value: unknown) => unknown);
  /** Whether to report the fault for the record instead of its member. */
  atRecord?: boolean;
}

/** Creates a fault that only needs its text. */
export function fault(code: string, message: string): Fault {
  return { code, message };
}

/**
 * Thrown by `Findings` that stop at the first error, and always caught in `parseFirst`. There is only one such error:
 * whole histories are searched with parsers that refuse nearly every entry, and creating an error each time would cost
 * a stack trace.
 */
const STOP = new Error('The parser ended at its first finding.');

/**
 * `Miss` is what a reader returns after a finding: `undefined`, or `never` in a parser that has already stopped, so
 * that required members need no further check.
 */
export class Findings<Miss extends undefined = undefined> {
  readonly list: ContractDiagnostic[];
  private readonly stopsAtFirst: boolean;

  constructor(list: ContractDiagnostic[] = [], stopsAtFirst = false) {
    this.list = list;
    this.stopsAtFirst = stopsAtFirst;
  }

  add(finding: Parameters<typeof diagnostic>[0]): void {
    this.list.push(diagnostic(finding));
    if (this.stopsAtFirst && finding.severity !== 'warning') throw STOP;
  }

  /** Reports `fault` at `path`, including the value that was found if the fault asks for it. */
  report(fault: Fault, path: string, value: unknown): Miss {
    this.add({
      code: fault.code,
      path,
      message: fault.message,
      ...(fault.expected === undefined ? {} : { expected: fault.expected }),
      ...(fault.received ? { received: typeof fault.received === 'function' ? fault.received(value) : value } : {}),
    });
    return undefined as Miss;
  }

  /** Returns the value that another parser accepted, or takes over its findings. */
  adopt<T>(other: ParseResult<T>): T | Miss {
    for (const finding of other.diagnostics) this.list.push(finding);
    if (other.ok && other.value !== undefined) return other.value;
    if (this.stopsAtFirst) throw STOP;
    return undefined as Miss;
  }

  get hasError(): boolean {
    return this.list.some((finding) => finding.severity === 'error');
  }
}

/** Runs a parser that reports all findings. The value counts only if there was no error. */
export function parse<T>(build: (findings: Findings) => T | undefined, list?: ContractDiagnostic[]): ParseResult<T> {
  const findings = new Findings(list);
  return result(build(findings), findings);
}

/** Runs a parser that stops at its first error. */
export function parseFirst<T>(build: (findings: Findings<never>) => T | undefined): ParseResult<T> {
  const findings = new Findings<never>([], true);
  try {
    return result(build(findings), findings);
  } catch (error) {
    if (error === STOP) return result<T>(undefined, findings);
    throw error;
  }
}

function result<T>(value: T | undefined, findings: Findings<undefined>): ParseResult<T> {
  const isAccepted = value !== undefined && !findings.hasError;
  return { ok: isAccepted, value: isAccepted ? value : undefined, diagnostics: findings.list };
}

/** The members of one JSON object, read as parts of its path. Inherited members don't count. */
export class Fields<Miss extends undefined = undefined> {
  readonly value: JsonRecord;
  readonly path: string;
  readonly findings: Findings<Miss>;

  constructor(value: JsonRecord, path: string, findings: Findings<Miss>) {
    this.value = value;
    this.path = path;
    this.findings = findings;
  }

  has(key: string): boolean {
    return Object.hasOwn(this.value, key);
  }

  /** Returns the member as it is, or undefined if it is absent or inherited. */
  raw(key: string): unknown {
    return this.has(key) ? this.value[key] : undefined;
  }

  required<T>(key: string, read: Reader<T>, fault: Fault): T | Miss {
    const found = read(this.raw(key));
    return found === undefined ? this.fail(key, fault) : found;
  }

  /** Returns nothing for an absent member, without a finding. A member that is null or undefined counts as present. */
  optional<T>(key: string, read: Reader<T>, fault: Fault): T | undefined {
    return this.has(key) ? this.required(key, read, fault) : undefined;
  }

  check<T>(key: string, rule: Rule<T>): T | undefined {
    return rule(this.raw(key), this.at(key), this.findings);
  }

  /** Returns nothing for an absent member, without a finding. */
  checkOptional<T>(key: string, rule: Rule<T>): T | undefined {
    return this.has(key) ? this.check(key, rule) : undefined;
  }

  /** Like `complete`, but also returns nothing if a member named in `optional` is present and was refused. */
  complete<const T extends object>(members: T): Complete<T, never> | undefined;
  complete<const T extends object, const Optional extends keyof T>(
    members: T,
    optional: readonly Optional[],
  ): Complete<T, Optional> | undefined;
  complete(members: object, optional: readonly string[] = []): object | undefined {
    const isRefused = Object.entries(members).some(([key, value]) => value === undefined && this.has(key));
    return isRefused ? undefined : complete(members, optional as never[]);
  }

  fail(key: string, fault: Fault): Miss {
    return this.findings.report(fault, fault.atRecord ? this.path : this.at(key), this.raw(key));
  }

  at(key: string): string {
    return `${this.path}.${key}`;
  }

  /** Reports each member that isn't in `allowed`, in the record's own order. */
  refuseUnknown(allowed: readonly string[], fault: Fault | ((key: string) => Fault)): void {
    for (const key of Object.keys(this.value)) {
      if (!allowed.includes(key)) this.fail(key, typeof fault === 'function' ? fault(key) : fault);
    }
  }
}

/** Turns a reader that has only one fault into a rule. */
export function rule<T>(read: Reader<T>, fault: Fault): Rule<T> {
  return (value, path, findings) => {
    const found = read(value);
    return found === undefined ? findings.report(fault, path, value) : found;
  };
}

/** Returns the fields of a JSON object, or reports the fault at its path. */
export function record<Miss extends undefined>(
  value: unknown,
  path: string,
  findings: Findings<Miss>,
  fault: Fault,
): Fields<Miss> | Miss {
  const found = asRecord(value);
  return found ? new Fields(found, path, findings) : findings.report(fault, path, value);
}

/** Reads each element under its own path. Returns nothing if any of them was refused. */
export function elements<T>(
  list: readonly unknown[],
  path: string,
  read: (value: unknown, path: string, index: number) => T | undefined,
): T[] | undefined {
  const accepted: T[] = [];
  list.forEach((value, index) => {
    const found = read(value, `${path}[${index}]`, index);
    if (found !== undefined) accepted.push(found);
  });
  return accepted.length === list.length ? accepted : undefined;
}

/**
 * Reads a list of records, each of which needs an id of its own. A record without one, or with another fault, is
 * reported with its index.
 */
export function identified<T extends { id: string }>(
  fields: Fields,
  key: string,
  read: Reader<T>,
  faults: { list: Fault; element: Fault },
): T[] | undefined {
  const known = new Set<string>();
  const values = fields.required(key, list, faults.list);
  return (
    values &&
    elements(values, fields.at(key), (value, path) => {
      const found = read(value);
      if (!found || known.has(found.id)) return fields.findings.report(faults.element, path, value);
      known.add(found.id);
      return found;
    })
  );
}

/** Returns the members that have a value, so that optional members are absent instead of undefined. */
export function present<T extends object>(members: T): { [K in keyof T]?: Exclude<T[K], undefined> } {
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined)) as never;
}

/**
 * Returns the members if all of them were accepted; those named in `optional` may lack a value. A parser that reports
 * all findings ends with this.
 */
export function complete<const T extends object>(members: T): Complete<T, never> | undefined;
export function complete<const T extends object, const Optional extends keyof T>(
  members: T,
  optional: readonly Optional[],
): Complete<T, Optional> | undefined;
export function complete(members: object, optional: readonly string[] = []): object | undefined {
  const accepted = Object.entries(members).filter(([key, value]) => value !== undefined || !optional.includes(key));
  return accepted.some(([, value]) => value === undefined) ? undefined : Object.fromEntries(accepted);
}

type Complete<T, Optional extends keyof T> = {
  -readonly [K in Exclude<keyof T, Optional>]: Exclude<T[K], undefined>;
} & { -readonly [K in Optional]?: Exclude<T[K], undefined> };

/** Describes a value that may be large: a text or a number is returned as it is, and of anything else only its type. */
export function shown(value: unknown): unknown {
  return typeof value === 'string' || typeof value === 'number' ? value : typeof value;
}

/** Accepts a text of 1 to `maximum` characters. */
export function text(maximum: number = Number.POSITIVE_INFINITY): Reader<string> {
  return (value) => asString(value, maximum) || undefined;
}

export function matching(pattern: RegExp, maximum: number): Reader<string> {
  return (value) => {
    const found = asString(value, maximum);
    return found !== undefined && pattern.test(found) ? found : undefined;
  };
}

export function oneOf<const T extends string | number | boolean | null>(values: readonly T[]): Reader<T> {
  return (value) => (values.includes(value as T) ? (value as T) : undefined);
}

export function integer(minimum: number, maximum: number = Number.MAX_SAFE_INTEGER): Reader<number> {
  return (value) => {
    const found = asInteger(value);
    return found !== undefined && found >= minimum && found <= maximum ? found : undefined;
  };
}

/** Accepts a SHA-256 digest in lower-case hexadecimal. */
export const digest = matching(/^[0-9a-f]{64}$/, 64);

/** Accepts a path of at most 1,000 characters with forward slashes that can't lead out of its folder. */
export function relativePath(value: unknown): string | undefined {
  const path = text(1_000)(value);
  if (path === undefined || /^[A-Za-z]:|[\\\0]/.test(path)) return undefined;
  return path.split('/').some((segment) => segment === '' || segment === '.' || segment === '..') ? undefined : path;
}

const DATE_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d{1,3})?(?:Z|[+-]\d\d:\d\d)$/;

/** Accepts an ISO 8601 date and time with an explicit time zone. */
export function dateTime(value: unknown): string | undefined {
  const found = matching(DATE_TIME, 64)(value);
  return found !== undefined && !Number.isNaN(Date.parse(found)) ? found : undefined;
}

/** Accepts any text, even an empty one. */
export function anyText(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

export function finite(minimum: number = -Infinity, maximum: number = Infinity): Reader<number> {
  return (value) => {
    const found = asFiniteNumber(value);
    return found !== undefined && found >= minimum && found <= maximum ? found : undefined;
  };
}

export const positive = finite(Number.MIN_VALUE);

export function boolean(value: unknown): boolean | undefined {
  return typeof value === 'boolean' ? value : undefined;
}

export function list(value: unknown): unknown[] | undefined {
  return Array.isArray(value) ? value : undefined;
}

/** Accepts a list of at most `maximum` elements that all have the required form. */
export function listOf<T>(read: Reader<T>, maximum: number = Number.POSITIVE_INFINITY): Reader<T[]> {
  return (value) => {
    if (!Array.isArray(value) || value.length > maximum) return undefined;
    const found: T[] = [];
    for (const element of value) {
      const accepted = read(element);
      if (accepted === undefined) return undefined;
      found.push(accepted);
    }
    return found;
  };
}

/** Accepts a list in which no text or number occurs twice. */
export function distinct<T>(read: Reader<T>, maximum?: number): Reader<T[]> {
  const readList = listOf(read, maximum);
  return (value) => {
    const found = readList(value);
    return found && new Set(found).size === found.length ? found : undefined;
  };
}

export function nullable<T>(read: Reader<T>): Reader<T | null> {
  return (value) => (value === null ? null : read(value));
}

/** Accepts exactly two finite numbers. */
export function pair(value: unknown): [number, number] | undefined {
  const [first, second, ...rest] = listOf(finite(), 2)(value) ?? [];
  return first === undefined || second === undefined || rest.length > 0 ? undefined : [first, second];
}

type Readers<T> = { [K in keyof T]: Reader<T[K]> };

/**
 * Accepts a record with exactly these members, each in its required form, and rebuilds it in this order. Members of
 * `optional` may be absent. Use it in parsers that only accept or refuse, without findings.
 */
export function shape<Required extends object, Optional extends object = Record<never, never>>(
  required: Readers<Required>,
  optional?: Readers<Optional>,
): Reader<Required & Partial<Optional>> {
  const read = members(required, optional);
  const known = new Set(Object.keys({ ...required, ...optional }));
  return (value) => (Object.keys(asRecord(value) ?? {}).every((key) => known.has(key)) ? read(value) : undefined);
}

/** Like `shape`, but members without a reader are left out instead of refused. */
export function members<Required extends object, Optional extends object = Record<never, never>>(
  required: Readers<Required>,
  optional?: Readers<Optional>,
): Reader<Required & Partial<Optional>> {
  const readers = Object.entries<Reader<unknown>>({ ...required, ...optional });
  return (value) => {
    const found = asRecord(value);
    if (!found) return undefined;
    const accepted: JsonRecord = {};
    for (const [key, read] of readers) {
      const isPresent = Object.hasOwn(found, key);
      const member = isPresent ? read(found[key]) : undefined;
      if (member !== undefined) accepted[key] = member;
      else if (isPresent || Object.hasOwn(required, key)) return undefined;
    }
    return accepted as Required & Partial<Optional>;
  };
}

/** Returns the size of a value's compact JSON text in UTF-8, or nothing if the value has none. */
export function jsonBytes(value: unknown): number | undefined {
  try {
    const json: string | undefined = JSON.stringify(value);
    return json === undefined ? undefined : new TextEncoder().encode(json).length;
  } catch {
    return undefined;
  }
}
