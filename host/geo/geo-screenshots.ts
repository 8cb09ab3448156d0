/*
 * Asks an open page for a picture of the current map and saves what comes back as a PNG in the
 * workspace. The agent's call stores a request for its session, broadcasts it and then waits. An
 * answer from the page, a failure or the end of the wait all lead to finish, which clears the
 * request, releases the waiting call and broadcasts the result. The requests map and the held
 * calls must stay in step, so nothing else should remove a request. saveScreenshot also works
 * without a waiting request.
 */
import { lstatSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { GEO_SCREENSHOT_TIMEOUT_SECONDS, type GeoScreenshotRequest } from '../../contracts/geo-interaction.ts';
import { conflict, Failure } from '../../node/failure.ts';
import type { GeoSession } from '../sessions/session-geo.ts';
import { refusal, requireGeo } from './geo-checks.ts';
import { namedVisualization } from './geo-layers.ts';
import { HeldCalls, lifetime, randomId } from './held-calls.ts';

/**
 * Pictures of a map, which only a page can take. A request for one exists only in memory and ends with the host,
 * because afterwards nobody would collect the picture.
 */

export type GeoScreenshotOutcome =
  | ({ status: 'captured'; relativePath: string } & Omit<SavedPicture, 'path'>)
  | { status: 'failed'; reason: ScreenshotFailure };

interface SavedPicture {
  filename: string;
  path: string;
  bytes: number;
  /** In pixels, by which the agent knows how much room the picture will take in a report. */
  width: number;
  height: number;
}

/**
 * A page may report only the last three of these, which CAPTURE_FAILURES repeats.
 */
type ScreenshotFailure =
  | 'timeout'
  | 'agent_aborted'
  | 'session_closed'
  | 'scene_revision_changed'
  | 'visualization_changed'
  | 'capture_failed';

const MAX_GEO_SCREENSHOT_BYTES = 10 * 1024 * 1024;
const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
/** After the signature come the width and the height, among others. */
const PNG_HEADER_BYTES = 24;
/**
 * The data may be empty as far as this pattern goes. The length check in saveScreenshot refuses
 * that case later.
 */
const PNG_URL = /^data:image\/png;base64,([A-Za-z0-9+/]*={0,2})$/;
const NAMES_A_SECOND = 1_000;
const CAPTURE_FAILURES = ['scene_revision_changed', 'visualization_changed', 'capture_failed'] as const;

export class GeoScreenshots {
  private readonly calls = new HeldCalls<GeoScreenshotOutcome>();
  /** The keys are session ids. */
  private readonly requests = new Map<string, GeoScreenshotRequest>();

  waitingRequest(session: GeoSession): GeoScreenshotRequest | undefined {
    return this.requests.get(session.id);
  }

  /** Waits until a page has taken the picture. */
  async request(session: GeoSession, value: JsonRecord, signal: AbortSignal): Promise<GeoScreenshotOutcome> {
    // All checks come before anything is stored, so a call that was cancelled early or names an
    // outdated map leaves no request behind.
    signal.throwIfAborted();
    requireGeo(session);
    const { visualizationId, sceneRevision } = namedVisualization(session, value);
    // A session can have one waiting request, because the map holds one per session id and a
    // second would replace the first.
    if (this.requests.has(session.id)) {
      const message = 'This session already has a waiting Geo screenshot request.';
      throw conflict('geo_screenshot_already_waiting', message);
    }
    const request: GeoScreenshotRequest = {
      version: 1,
      requestId: randomId('geoshot_'),
      sessionId: session.id,
      visualizationId,
      sceneRevision,
      status: 'waiting',
      ...lifetime(GEO_SCREENSHOT_TIMEOUT_SECONDS),
    };
    // The request is stored before it is announced, because respond accepts only an id that it
    // finds here.
    this.requests.set(session.id, request);
    session.manager.broadcast({ type: 'geo_screenshot_updated', sessionId: session.id, request });
    return this.calls.wait(request, signal, (reason) => {
      // When the wait ends without a picture, this also goes through finish. Otherwise the request
      // would stay in the map and block the session's next one.
      this.finish(session, request, { status: 'failed', reason });
    });
  }

  respond(session: GeoSession, requestId: string, value: unknown): GeoScreenshotOutcome {
    requireGeo(session);
    const request = this.requests.get(session.id);
    // The id is compared as well, so a late answer to an earlier request gets a 404 and can't end
    // the one that is waiting now.
    if (request?.requestId !== requestId) {
      throw new Failure('Waiting Geo screenshot request not found.', { status: 404 });
    }
    const { status, reason, dataUrl } = asRecord(value) ?? {};
    if (status === 'captured') {
      const { visualizationId, sceneRevision } = request;
      // The map and revision come from the stored request and not from the page's answer. If
      // saving throws, finish hasn't run yet, so the request keeps waiting and the page can still
      // answer. The full path is dropped from the outcome, and the filename serves as the relative
      // path because pictures lie directly in the session's directory.
      const { path: _, ...picture } = saveScreenshot(session, { visualizationId, sceneRevision, dataUrl });
      return this.finish(session, request, { status, relativePath: picture.filename, ...picture });
    }
    // Looking the reason up in the list narrows it to a known value. An unknown one ends in the
    // error below, and the request keeps waiting.
    const failure = CAPTURE_FAILURES.find((known) => known === reason);
    if (status === 'failed' && failure) return this.finish(session, request, { status, reason: failure });
    throw new Failure('Browser must return a captured PNG or a supported screenshot failure.');
  }

  /** Ends the waiting request, if there is one. */
  fail(session: GeoSession, reason: ScreenshotFailure): void {
    const request = this.requests.get(session.id);
    if (request) this.finish(session, request, { status: 'failed', reason });
  }

  private finish(
    session: GeoSession,
    { requestId }: GeoScreenshotRequest,
    result: GeoScreenshotOutcome,
  ): GeoScreenshotOutcome {
    // Removed before the waiting call is released, so that a caller which goes on at once can make
    // a new request.
    this.requests.delete(session.id);
    this.calls.complete(requestId, result);
    session.manager.broadcast({ type: 'geo_screenshot_updated', sessionId: session.id, requestId, result });
    return result;
  }
}

/** Saves a picture in the workspace under a name that isn't taken. */
export function saveScreenshot(session: GeoSession, value: unknown): SavedPicture {
  requireGeo(session);
  const picture = asRecord(value) ?? {};
  // Called only for its check: it throws unless the user still sees this map in this revision.
  namedVisualization(session, picture);
  const { dataUrl } = picture;
  const encoded = typeof dataUrl === 'string' ? PNG_URL.exec(dataUrl)?.[1] : undefined;
  if (encoded === undefined) throw new Failure('Map screenshot must be a base64 PNG data URL.');
  const image = Buffer.from(encoded, 'base64');
  // 24 bytes are the least that the size fields need, because the height is read from bytes 20 to
  // 23.
  const isPicture = image.length >= PNG_HEADER_BYTES && image.subarray(0, 8).equals(PNG_SIGNATURE);
  if (!isPicture || image.length > MAX_GEO_SCREENSHOT_BYTES) {
    const limit = MAX_GEO_SCREENSHOT_BYTES / 1024 ** 2;
    throw new Failure(`Map screenshot must be a valid PNG no larger than ${limit} MiB.`, { status: 413 });
  }
  const filename = screenshotName(session.cwd);
  const path = join(session.cwd, filename);
  // The wx flag makes the write fail if the name has been taken since it was chosen, so no file is
  // overwritten. The mode lets only the owner read and write the picture.
  writeFileSync(path, image, { flag: 'wx', mode: 0o600 });
  // The width follows 8 bytes of signature and 8 bytes of chunk length and type, hence offset 16.
  // The bytes 00 00 05 00 give 1280.
  return { filename, path, bytes: image.length, width: image.readUInt32BE(16), height: image.readUInt32BE(20) };
}

function screenshotName(directory: string): string {
  // Cuts the fraction and the zone from the UTC time and removes the separators, so a picture
  // taken at 09:30:15 gets a stamp that ends in -093015. The next one in the same second gets the
  // suffix -2.
  const stamp = new Date().toISOString().slice(0, 19).replace(/[-:]/g, '').replace('T', '-');
  for (let attempt = 1; attempt <= NAMES_A_SECOND; attempt += 1) {
    const name = `map-screenshot-${stamp}${attempt === 1 ? '' : `-${attempt}`}.png`;
    // lstat doesn't follow links, so even a link that leads nowhere counts as a taken name.
    if (!lstatSync(join(directory, name), { throwIfNoEntry: false })) return name;
  }
  throw refusal('Could not allocate a map screenshot filename.');
}
