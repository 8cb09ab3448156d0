import type { ParseResult } from './diagnostic.ts';
import {
  complete,
  distinct,
  Fields,
  type Findings,
  fault,
  identified,
  matching,
  members,
  oneOf,
  parse,
  present,
  type Reader,
  record,
  text,
} from './parser-kit.ts';

/**
 * What a conversation is about, and which versions of which modules it uses. The host stores the task without
 * interpreting it.
 */

export const SESSION_PROFILE_SCHEMA_VERSION = 1;
export const SESSION_TASK_KINDS = ['data-query', 'spatial-analysis', 'assurance-analysis', 'report'] as const;
export const SESSION_OUTPUT_KINDS = ['answer', 'table', 'map', 'report'] as const;

export interface SessionProfileV1 {
  schemaVersion: 1;
  task: SessionTask;
  modules: ModuleSelection;
}

export interface SessionTask {
  kind: (typeof SESSION_TASK_KINDS)[number];
  city?: string;
  project?: string;
  timeRange?: TaskTimeRange;
  spatialScope?: { label: string };
  /** The results that the user wants, in the user's order. */
  expectedOutputs: (typeof SESSION_OUTPUT_KINDS)[number][];
}

/** As the user entered it. */
export interface TaskTimeRange {
  start: string;
  end: string;
  /** An IANA time zone with its region, such as "Asia/Shanghai". */
  timezone: string;
}

export interface ModuleSelection {
  /** "compat-default" if nobody chose the modules and they were derived. */
  selectionMode: 'explicit' | 'compat-default';
  selected: SelectedModule[];
}

export interface SelectedModule {
  id: string;
  version: string;
}

export function defaultSessionProfile(
  selected: SelectedModule[] = [],
  selectionMode: ModuleSelection['selectionMode'] = 'explicit',
): SessionProfileV1 {
  return {
    schemaVersion: SESSION_PROFILE_SCHEMA_VERSION,
    task: { kind: 'data-query', expectedOutputs: ['answer'] },
    modules: { selectionMode, selected },
  };
}

export function parseSessionProfileStructured(value: unknown): ParseResult<SessionProfileV1> {
  return parse<SessionProfileV1>((findings) => {
    const profile = record(value, 'profile', findings, fault('invalid_type', 'Session profile must be an object.'));
    if (!profile) return undefined;
    checkSchemaVersion(profile, SESSION_PROFILE_SCHEMA_VERSION, 'Unsupported session profile schemaVersion.');
    const task = member(profile, 'task', findings);
    const modules = member(profile, 'modules', findings);
    const kind = task.required('kind', oneOf(SESSION_TASK_KINDS), fault('unsupported_value', 'Unsupported task kind.'));
    const expectedOutputs = task.required(
      'expectedOutputs',
      outputs,
      fault('invalid_type', 'expectedOutputs must contain unique supported outputs.'),
    );
    const selectionMode = modules.required(
      'selectionMode',
      oneOf(['explicit', 'compat-default']),
      fault('unsupported_value', 'selectionMode must be explicit or compat-default.'),
    );
    const selected = identified(modules, 'selected', members<SelectedModule>({ id: text(200), version: text(100) }), {
      list: fault('invalid_type', 'selected must be an array.'),
      element: fault('invalid_type', 'Each selected Module requires a unique id and version.'),
    });
    const range = task.optional(
      'timeRange',
      timeRange,
      fault('invalid_type', 'timeRange requires ordered ISO dates and an IANA timezone.'),
    );
    const spatialScope = task.optional(
      'spatialScope',
      members<{ label: string }>({ label: text(500) }),
      fault('invalid_type', 'spatialScope.label is required.'),
    );
    const required = complete({ kind, expectedOutputs, selectionMode, selected });
    return (
      required && {
        schemaVersion: SESSION_PROFILE_SCHEMA_VERSION,
        task: {
          kind: required.kind,
          ...present({
            city: text(200)(task.raw('city')),
            project: text(300)(task.raw('project')),
            timeRange: range,
            spatialScope,
          }),
          expectedOutputs: required.expectedOutputs,
        },
        modules: { selectionMode: required.selectionMode, selected: required.selected },
      }
    );
  });
}

/** Reports any version other than the supported one. For records whose version is a whole number. */
export function checkSchemaVersion(fields: Fields, expected: number, message: string): void {
  const received = fields.raw('schemaVersion');
  if (received === expected) return;
  const isPlain = typeof received === 'string' || typeof received === 'number';
  fields.findings.add({
    code: 'unknown_schema_version',
    path: fields.at('schemaVersion'),
    message,
    expected,
    received: isPlain ? received : String(received),
  });
}

/** If the member is missing, that is reported, and so is everything that it should contain. */
function member(profile: Fields, key: string, findings: Findings): Fields {
  const found = record(profile.raw(key), profile.at(key), findings, fault('invalid_type', `${key} must be an object.`));
  return found ?? new Fields({}, profile.at(key), findings);
}

const outputs: Reader<SessionTask['expectedOutputs']> = (value) => {
  const found = distinct(oneOf(SESSION_OUTPUT_KINDS))(value);
  return found?.length ? found : undefined;
};

const ENTERED_DATE = /^\d{4}-\d\d-\d\d(?:T\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:\d\d)?)?$/;
const ZONE = /^[A-Za-z_]+(?:\/[A-Za-z0-9_+-]+)+$/;

const enteredDate = matching(ENTERED_DATE, 80);
const rangeMembers = members<TaskTimeRange>({ start: enteredDate, end: enteredDate, timezone: matching(ZONE, 100) });

function timeRange(value: unknown): TaskTimeRange | undefined {
  const range = rangeMembers(value);
  return range && instant(range.start) <= instant(range.end) ? range : undefined;
}

/** Only used to compare the two ends: without a time zone of their own, both are read in the same one. */
function instant(date: string): number {
  if (!date.includes('T')) return Date.parse(date);
  return Date.parse(/(?:Z|[+-]\d\d:\d\d)$/.test(date) ? date : `${date}Z`);
}
