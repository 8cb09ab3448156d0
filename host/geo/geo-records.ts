/*
 * Keeps a conversation's map records as small JSON files below its geo-interactions folder, with
 * one subfolder for each place and each question. Which files exist is itself the state: a place
 * exists once its context.json does, and a question is open while it has a request.json but no
 * response.json. The readers match an id against its pattern before it becomes part of a path,
 * then run the stored JSON through the contract parsers. References from messages to places live
 * in a file of their own, and they are joined to the entries again by timestamp and text.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { type JsonRecord, parseJsonRecord } from '../../contracts/common.ts';
import {
  type GeoClientContext,
  type GeoInteractionRequest,
  type GeoInteractionResponse,
  parseGeoClientContextStructured,
  parseGeoInteractionRequestStructured,
  parseGeoInteractionResponseStructured,
} from '../../contracts/geo-interaction.ts';
import { messageText } from '../../contracts/message-text.ts';
import { matching } from '../../contracts/parser-kit.ts';
import { Failure } from '../../node/failure.ts';
import { readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { MessageRefs, withMessageIds } from '../sessions/message-refs.ts';
import type { GeoMessageRef, GeoSession } from '../sessions/session-geo.ts';
import { type ConversationScope, conversationStatePath } from '../util/workspace-metadata.ts';

/**
 * What a conversation stores about its maps: the places that the user picked, the agent's questions with their answers,
 * and which message named which places. Places and answers are written once and never changed.
 */

export interface GeoContextProvenance {
  sourceKind: 'resource';
  geoResourceId: string;
  sha256: string;
  bytes: number;
  /** Where each feature has its id. */
  idStrategy: { kind: 'id-field'; field: string } | { kind: 'feature-id' };
}

/**
 * The provenance is a separate file on disk, and the field is left out when a place was stored
 * without one.
 */
export interface StoredGeoContext {
  context: GeoClientContext;
  provenance?: GeoContextProvenance;
}

/**
 * The pattern allows no dots or slashes, so a matching id is always a single folder name. The
 * longest id has 7 characters of prefix and 64 more, which makes the 71 that is passed to the
 * message references below.
 */
const CONTEXT_ID = /^geoctx_[A-Za-z0-9_-]{12,64}$/;
const REQUEST_ID = /^georeq_[A-Za-z0-9_-]{12,64}$/;
const messageRefs = new MessageRefs('geo-interactions/message-refs.json', 'contextIds', matching(CONTEXT_ID, 71));

function statePath(scope: ConversationScope, path: string): string {
  return conversationStatePath(scope, `geo-interactions/${path}`);
}

function read(scope: ConversationScope, path: string): JsonRecord | undefined {
  return readJsonObject(statePath(scope, path), undefined);
}

/** File managers leave files of their own among the records. */
function folderNames(scope: ConversationScope, folder: 'contexts' | 'requests', id: RegExp): string[] {
  const path = statePath(scope, folder);
  // A conversation without records has no such folder, and readdirSync would throw for it, so a
  // missing folder counts as empty.
  return existsSync(path) ? readdirSync(path).filter((name) => id.test(name)) : [];
}

// --- Places ---

export function countGeoContexts(scope: ConversationScope): number {
  // Counts folders by their names and opens none of them, so the cost doesn't depend on what the
  // records contain.
  return folderNames(scope, 'contexts', CONTEXT_ID).length;
}

/**
 * Looks for context.json and not for the folder, because that file is written last and marks a
 * complete place.
 */
export function hasGeoContext(scope: ConversationScope, contextId: string): boolean {
  return existsSync(statePath(scope, `contexts/${contextId}/context.json`));
}

export function writeGeoContext(scope: ConversationScope, { context, provenance }: StoredGeoContext): void {
  const folder = `contexts/${context.contextId}`;
  // The context is written last. A place exists only with it, so a place never lacks its origin.
  if (provenance) writeJsonAtomic(statePath(scope, `${folder}/provenance.json`), provenance);
  writeJsonAtomic(statePath(scope, `${folder}/context.json`), context);
}

export function readGeoContext(scope: ConversationScope, contextId: string): StoredGeoContext {
  // This check must come before the read, because the id becomes part of the path.
  if (!CONTEXT_ID.test(contextId)) throw new Failure('Invalid Geo Context id.');
  const stored = read(scope, `contexts/${contextId}/context.json`);
  if (!stored) throw new Failure('Geo Context not found.', { status: 404 });
  const { value: context } = parseGeoClientContextStructured(stored);
  // A missing place gives 404, while one that exists but no longer parses gives 409, so a caller
  // can tell the two apart.
  if (!context) throw new Failure('Stored Geo Context is invalid.', { status: 409 });
  const provenance = read(scope, `contexts/${contextId}/provenance.json`);
  // The provenance is cast and not parsed, so its shape rests on what writeGeoContext stored. The
  // spread leaves the key out altogether when there is none.
  return { context, ...(provenance && { provenance: provenance as unknown as GeoContextProvenance }) };
}

// --- Questions ---

export function writeGeoRequest(scope: ConversationScope, request: GeoInteractionRequest): void {
  writeJsonAtomic(statePath(scope, `requests/${request.requestId}/request.json`), request);
}

/**
 * Gives undefined both for a malformed id and for a record that the parser rejects, so a caller
 * can't tell these apart.
 */
export function readGeoRequest(scope: ConversationScope, requestId: string): GeoInteractionRequest | undefined {
  if (!REQUEST_ID.test(requestId)) return undefined;
  return parseGeoInteractionRequestStructured(read(scope, `requests/${requestId}/request.json`)).value;
}

export function writeGeoResponse(scope: ConversationScope, response: GeoInteractionResponse): void {
  writeJsonAtomic(statePath(scope, `requests/${response.requestId}/response.json`), response);
}

export function readGeoResponse(scope: ConversationScope, requestId: string): GeoInteractionResponse | undefined {
  if (!REQUEST_ID.test(requestId)) return undefined;
  const stored = read(scope, `requests/${requestId}/response.json`);
  if (!stored) return undefined;
  const { value: response } = parseGeoInteractionResponseStructured(stored);
  // Unlike an unreadable question, an unreadable answer throws. Returning undefined would make an
  // answered question look open.
  if (response) return response;
  throw new Failure('Stored Geo response is invalid.', { status: 409 });
}

/**
 * Returns the newest question without an answer. Damaged records are skipped, because they must not prevent the
 * conversation from opening.
 */
export function latestUnansweredGeoRequest(scope: ConversationScope): GeoInteractionRequest | undefined {
  let latest: GeoInteractionRequest | undefined;
  for (const requestId of folderNames(scope, 'requests', REQUEST_ID)) {
    const [request, response] = ['request', 'response'].map((name) =>
      statePath(scope, `requests/${requestId}/${name}.json`),
    ) as [string, string];
    // The mere presence of response.json closes a question. Its content isn't read here, so a
    // damaged answer doesn't open the question again.
    if (existsSync(response) || !existsSync(request)) continue;
    const stored = parseJsonRecord(readFileSync(request, 'utf8'));
    const { value } = parseGeoInteractionRequestStructured(stored);
    // The times are compared as text, which gives the right order only while all of them share one
    // sortable format, such as ISO in UTC. The empty string sorts before every other text, so the
    // first valid question is taken, and of two with equal times the one read first stays.
    if (value && value.createdAt > (latest?.createdAt ?? '')) latest = value;
  }
  return latest;
}

// --- Messages and their places ---

export function readMessageRefs(directory: string, conversationId: string): GeoMessageRef[] {
  return messageRefs.read({ cwd: directory, conversationId });
}

export function recordMessageRefs(session: GeoSession, ref: GeoMessageRef): void {
  // Messages that name no places leave no reference behind.
  if (ref.contextIds.length > 0) messageRefs.record(session, ref);
}

/** Returns the entries, adding the ids of places to messages that lack them. */
export function applyGeoMessageRefs(entries: readonly JsonRecord[], refs: readonly GeoMessageRef[]): JsonRecord[] {
  const byTime = new Map<string, GeoMessageRef[]>();
  for (const ref of refs) {
    const time = String(ref.timestamp);
    // A reference without a timestamp can't be matched and is dropped. Keys are text, so a
    // timestamp of 1700 and one of "1700" meet under the same key.
    if (ref.timestamp !== undefined) byTime.set(time, [...(byTime.get(time) ?? []), ref]);
  }
  // Even with nothing to add, the caller gets a new array and not its own.
  if (byTime.size === 0) return [...entries];
  return withMessageIds(entries, 'geoContextIds', ({ timestamp, content }) => {
    const candidates = timestamp === undefined ? undefined : byTime.get(String(timestamp));
    // Two messages can share a timestamp, so the text decides between them. If both agree, the
    // first reference recorded wins.
    return candidates?.find(({ text }) => text === messageText(content))?.contextIds;
  });
}
