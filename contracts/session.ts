import { asRecord, type JsonRecord } from './common.ts';
import type { ParseResult } from './diagnostic.ts';
import {
  type GeoInteractionRequest,
  type GeoScreenshotRequest,
  parseGeoInteractionRequestStructured,
  parseGeoScreenshotRequestStructured,
} from './geo-interaction.ts';
import { type Fields, fault, integer, list, parseFirst, present, record, text } from './parser-kit.ts';
import { SESSION_SNAPSHOT_SCHEMA_VERSION } from './version.ts';

/** What a conversation shows: the current branch of its history, together with the clock of the host that read it. */

export interface SessionSnapshot {
  schemaVersion: number;
  /** The current branch, in file order. */
  entries: JsonRecord[];
  /** How many earlier entries were left out. */
  earlierEntries?: number;
  /** The run of the host in which the snapshot was taken, and how many broadcasts it had sent by then. */
  hostGeneration?: string;
  revision?: number;
  geoInteraction?: SessionGeoInteraction;
}

/** The state of a conversation that has a map. */
export interface SessionGeoInteraction {
  contextCount: number;
  waitingRequest?: GeoInteractionRequest;
  waitingScreenshotRequest?: GeoScreenshotRequest;
}

/**
 * Returns the branch that ends at the last entry of a history. If a conversation was rewound, its abandoned branches
 * are still in the same file and are left out here. Entries without an id are outside the tree and belong to every
 * branch.
 */
export function selectCurrentSessionBranch(history: readonly unknown[]): JsonRecord[] {
  const entries = history.flatMap((value) => {
    const entry = asRecord(value);
    return entry && entry.type !== 'session' ? [entry] : [];
  });
  const identified = entries.filter(hasId);
  const places = new Map(identified.map(({ id }, place) => [id, place]));
  const branch = new Set<unknown>();
  for (let place = identified.length - 1; ; ) {
    const entry = identified[place];
    if (!entry || branch.has(entry.id)) break;
    branch.add(entry.id);
    const { parentId } = entry;
    // If the parent's line was damaged, the conversation goes on with the one before it.
    place = places.get(parentId) ?? (typeof parentId === 'string' ? place - 1 : -1);
  }
  return entries.filter((entry) => !hasId(entry) || branch.has(entry.id));
}

function hasId(entry: JsonRecord): boolean {
  return typeof entry.id === 'string' && entry.id !== '';
}

export function parseSessionSnapshot(value: unknown): ParseResult<SessionSnapshot> {
  return parseFirst((findings) => {
    const snapshot = record(value, 'session', findings, fault('invalid_type', 'Session snapshot must be an object.'));
    const version = snapshot.raw('schemaVersion');
    if (version !== SESSION_SNAPSHOT_SCHEMA_VERSION) {
      return snapshot.fail('schemaVersion', {
        code: 'unknown_schema_version',
        message: `Unsupported schemaVersion ${JSON.stringify(version)}; expected ${SESSION_SNAPSHOT_SCHEMA_VERSION}.`,
        expected: SESSION_SNAPSHOT_SCHEMA_VERSION,
        received: true,
      });
    }
    const entries = snapshot.required('entries', list, fault('invalid_type', 'entries must be an array.'));
    const clock = {
      hostGeneration: text()(snapshot.raw('hostGeneration')),
      revision: integer(0)(snapshot.raw('revision')),
    };
    if (
      (snapshot.has('hostGeneration') && clock.hostGeneration === undefined) ||
      (snapshot.has('revision') && clock.revision === undefined)
    ) {
      return snapshot.fail(
        'revision',
        fault('invalid_type', 'Snapshot clock must have a generation and non-negative safe integer revision.'),
      );
    }
    const geoInteraction = snapshot.has('geoInteraction') ? parseGeoInteraction(snapshot) : undefined;
    return {
      schemaVersion: version,
      entries: selectCurrentSessionBranch(entries),
      ...present({ ...clock, geoInteraction }),
    };
  });
}

function parseGeoInteraction(snapshot: Fields<never>): SessionGeoInteraction {
  const invalid = fault('invalid_type', 'geoInteraction.contextCount must be a non-negative integer.');
  const geo = record(snapshot.raw('geoInteraction'), snapshot.at('geoInteraction'), snapshot.findings, invalid);
  const contextCount = geo.required('contextCount', integer(0), { ...invalid, atRecord: true });
  const adopt = <T>(key: string, parseRequest: (value: unknown) => ParseResult<T>) =>
    geo.has(key) ? geo.findings.adopt(parseRequest(geo.raw(key))) : undefined;
  return {
    contextCount,
    ...present({
      waitingRequest: adopt('waitingRequest', parseGeoInteractionRequestStructured),
      waitingScreenshotRequest: adopt('waitingScreenshotRequest', parseGeoScreenshotRequestStructured),
    }),
  };
}

/** Returns the lines of a history file with the snapshot's branch. */
export function serializeSessionSnapshot(snapshot: SessionSnapshot): JsonRecord[] {
  return structuredClone(snapshot.entries);
}
