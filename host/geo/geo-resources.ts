/*
 * Finds published GeoJSON files in the workspace, checks them against their manifests, and hands
 * them to host code as one buffer or to the page over HTTP. Both ways start with locate, which
 * settles the paths, the manifest and the size, and both ask assertGeoResourceAccess whether this
 * conversation published exactly that digest. The content then flows through provedBlocks, which
 * hashes it on the way. Access rests on two records: the session's stored entries and an in-memory
 * map that rememberPublishedGeoResource fills from tool events.
 */
import { createHash } from 'node:crypto';
import { createReadStream, readFileSync, realpathSync, statSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { RESOURCE_ID_RE } from '../../contracts/geo.ts';
import { digest, integer, matching, members } from '../../contracts/parser-kit.ts';
import { Failure } from '../../node/failure.ts';
import { isWithin } from '../../node/path.ts';
import { writeJson } from '../http/answers.ts';
import { type ResourceRoute, requestedResource, writeResourceFailure } from '../http/conversation-resource.ts';
import type { ResultKind } from '../sessions/result-copies.ts';
import type { GeoSession } from '../sessions/session-geo.ts';
import { FileDigests } from '../util/file-digests.ts';
import { hasGeo } from './geo-checks.ts';

/**
 * The GeoJSON files that an agent publishes for its maps. The host never writes one. A conversation can read only the
 * versions that it has published itself, and a file that no longer matches its manifest can't be read at all.
 */

export type GeoResourceManifest = JsonRecord & { resourceId: string; sha256: string; bytes: number };

export const GEO_RESULTS: ResultKind = { records: '.brelk/geo-resources' };
/**
 * This is 104,857,600 bytes, and a file of exactly that size still passes.
 */
const MAXIMUM_BYTES = 100 * 1024 * 1024;
/**
 * The groups are the conversation, the resource and the part, so
 * /api/conversations/c1/geo-resources/r1/data gives c1, r1 and data.
 */
const ROUTE = /^\/api\/conversations\/([^/]+)\/geo-resources\/([^/]+)\/(manifest|data)$/;

/**
 * A tool result has to name only the id and the digest. The manifest, checked by the next parser,
 * must also give the size, which locate compares with the file.
 */
const published = members({ resourceId: matching(RESOURCE_ID_RE, 68), sha256: digest });
const described = members({ resourceId: matching(RESOURCE_ID_RE, 68), sha256: digest, bytes: integer(0) });

const digests = new FileDigests();
/** What a running agent has published since its start. Its history contains the same a moment later. */
const publications = new WeakMap<GeoSession, Map<string, string>>();

/**
 * Ignores every event except a successful end of publish_geodata whose details hold a valid
 * reference.
 */
export function rememberPublishedGeoResource(session: GeoSession, event: JsonRecord): void {
  if (event.type !== 'tool_execution_end' || event.toolName !== 'publish_geodata' || event.isError) return;
  const reference = publicationOf(asRecord(event.result)?.details);
  if (!reference) return;
  const known = publications.get(session) ?? new Map<string, string>();
  // Publishing the same id again replaces its digest in this map. The earlier version stays
  // readable through the session's entries, if they contain its result.
  publications.set(session, known.set(reference.resourceId, reference.sha256));
}

function publicationOf(details: unknown): { resourceId: string; sha256: string } | undefined {
  const { kind, resource } = asRecord(details) ?? {};
  return kind === 'brelk-geo-resource' ? published(resource) : undefined;
}

/** Throws unless the conversation has published this version of the resource. */
export function assertGeoResourceAccess(session: GeoSession, resourceId: string, sha256: string): void {
  // This is a function so that the history is searched only when the session has maps at all, and
  // only after the quick look into the map has failed. The id and the digest must both match:
  // having published one version gives no access to another.
  const isPublished = () =>
    publications.get(session)?.get(resourceId) === sha256 ||
    session.entries.some(({ message }) => {
      const { role, toolName, isError, details } = asRecord(message) ?? {};
      if (role !== 'toolResult' || toolName !== 'publish_geodata' || isError) return false;
      const reference = publicationOf(details);
      return reference?.resourceId === resourceId && reference.sha256 === sha256;
    });
  if (hasGeo(session) && isPublished()) return;
  throw new Failure('This conversation has no authorized publication of this geo resource.', {
    code: 'resource_forbidden',
    status: 403,
  });
}

function refuse(message: string, status: number, code = 'geo_resource_invalid'): Failure {
  return new Failure(message, { status, code });
}

function assertUnchanged(sha256: string, manifest: GeoResourceManifest): void {
  if (sha256 !== manifest.sha256) throw refuse('Geo resource integrity check failed', 409, 'resource_changed');
}

/** Returns the manifest and the path of a resource after checking the size of its data. */
function locate(cwd: string, resourceId: string): { manifest: GeoResourceManifest; dataPath: string } {
  // The id is checked before it is joined to a path.
  if (!RESOURCE_ID_RE.test(resourceId)) throw refuse('Invalid geo resource id', 400);
  // Each step is resolved to its real location, so the comparisons below see where links actually
  // lead. A data.geojson that links to a file outside its own folder resolves there and is
  // refused. realpathSync throws if a step doesn't exist.
  const workspace = realpathSync(cwd);
  const root = realpathSync(join(workspace, GEO_RESULTS.records));
  const folder = realpathSync(join(root, resourceId));
  const manifestPath = realpathSync(join(folder, 'manifest.json'));
  const dataPath = realpathSync(join(folder, 'data.geojson'));
  const isInPlace =
    isWithin(workspace, root) && isWithin(root, folder) && isWithin(folder, manifestPath) && isWithin(folder, dataPath);
  if (!isInPlace) throw refuse('Geo resource path is not allowed', 403);

  const manifest = asRecord(JSON.parse(readFileSync(manifestPath, 'utf8')));
  const description = described(manifest);
  // The manifest must name the folder that it lies in, so a manifest copied from another resource
  // is refused.
  if (!manifest || description?.resourceId !== resourceId) {
    throw refuse('Geo resource manifest is invalid', 409, 'resource_changed');
  }
  const info = statSync(dataPath);
  if (!info.isFile()) throw refuse('Geo resource is not a file', 403);
  if (info.size > MAXIMUM_BYTES) throw refuse('Geo resource exceeds 100 MB', 413);
  // Comparing sizes is cheap and catches many changes before any hashing. readVerifiedGeoResource
  // also relies on it, because it allocates its buffer from the manifest's size.
  if (info.size !== description.bytes) throw refuse('Geo resource integrity check failed', 409, 'resource_changed');
  // The checked fields come last, so they win over the raw ones, while the manifest's other fields
  // are kept.
  return { manifest: { ...manifest, ...description }, dataPath };
}

/**
 * Yields the data block by block. The last block comes only after the whole content has been checked against the
 * manifest.
 */
async function* provedBlocks(dataPath: string, manifest: GeoResourceManifest): AsyncGenerator<Buffer> {
  const hash = createHash('sha256');
  let last: Buffer | undefined;
  for await (const block of createReadStream(dataPath) as AsyncIterable<Buffer>) {
    hash.update(block);
    // Each block waits until the next one arrives. With blocks A, B and C, A goes out when B is
    // read and B when C is read, but C only after the digest matches. On a mismatch the reader
    // gets A and B and then an error, never the complete data. An empty file yields nothing, but
    // its digest is still compared.
    if (last) yield last;
    last = block;
  }
  assertUnchanged(hash.digest('hex'), manifest);
  if (last) yield last;
}

/** Returns the complete data of a resource that the conversation may read. */
export async function readVerifiedGeoResource(
  session: GeoSession,
  resourceId: string,
): Promise<{ manifest: GeoResourceManifest; buffer: Buffer }> {
  const { manifest, dataPath } = locate(session.cwd, resourceId);
  assertGeoResourceAccess(session, resourceId, manifest.sha256);
  // This memory isn't cleared first. That is acceptable because the buffer is returned only after
  // the loop has ended, which means that the digest matched and the data filled it. If the file
  // grows in the meantime, copy stops at the buffer's end and the digest check throws.
  const buffer = Buffer.allocUnsafeSlow(manifest.bytes);
  let length = 0;
  for await (const block of provedBlocks(dataPath, manifest)) length += block.copy(buffer, length);
  return { manifest, buffer };
}

export interface GeoResourceAccess {
  getSession(conversationId: string): GeoSession | null | undefined;
}

/** Serves the sources of the map. When the map asks for one again, it sends the digest that it has. */
export function geoResourceRoute(access: GeoResourceAccess): ResourceRoute {
  return (req, res, path) => {
    const [, conversation = '', resource = '', part = ''] = ROUTE.exec(path) ?? [];
    // A path that doesn't match leaves the part empty. Returning undefined instead of a promise
    // tells the caller that this route doesn't answer the request.
    if (!part || req.method !== 'GET') return undefined;
    return serveGeoResource(req, res, { conversation, resource, part }, access);
  };
}

async function serveGeoResource(
  req: IncomingMessage,
  res: ServerResponse,
  segments: { conversation: string; resource: string; part: string },
  { getSession }: GeoResourceAccess,
): Promise<void> {
  const found = requestedResource(res, { kind: 'geo', ...segments, idPattern: RESOURCE_ID_RE, getSession });
  if (!found) return;
  const { session, resourceId } = found;
  try {
    const { manifest, dataPath } = locate(session.cwd, resourceId);
    // The digest is compared before any header goes out, because a failure can no longer change
    // the status once a 200 has been sent.
    assertUnchanged(await digests.of(dataPath), manifest);
    assertGeoResourceAccess(session, resourceId, manifest.sha256);
    const headers = { ETag: `"${manifest.sha256}"` };
    // This comes after the access check, so even a 304 is sent only to a conversation that
    // published this version. The header must equal the quoted digest exactly, and any other form
    // gets the full answer.
    if (req.headers['if-none-match'] === headers.ETag) {
      res.writeHead(304, headers);
      res.end();
    } else if (segments.part === 'manifest') writeJson(res, 200, manifest, headers);
    else {
      res.writeHead(200, {
        ...headers,
        'Content-Type': 'application/geo+json; charset=utf-8',
        'Content-Length': manifest.bytes,
        'X-Content-Type-Options': 'nosniff',
      });
      // The content is hashed again while it is sent, because the file can change after the check
      // above. In that case the last block is withheld and the pipeline fails.
      await pipeline(provedBlocks(dataPath, manifest), res);
    }
  } catch (error) {
    writeResourceFailure(res, error, 'geo');
  }
}
