/*
 * Connects HTTP requests to the video service and the files of video resources. Tool calls arrive
 * as POST requests from the agent: the body is read, the session is resolved from it, and the
 * service's result or a mapped error goes back as JSON. Tools that work on video files also run as
 * jobs of the session and receive an abort signal, while a search is called directly. The player
 * takes a separate path that checks method, session, access and manifest in this order before it
 * streams bytes.
 */
import { readFileSync, statSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { parseVideoResourceManifestStructured } from '../../contracts/video-resources.ts';
import { Failure } from '../../node/failure.ts';
import { writeJson } from '../http/answers.ts';
import { type ResourceRoute, requestedResource, writeResourceFailure } from '../http/conversation-resource.ts';
import type { RouteContext, ServerRouter } from '../http/router.ts';
import { sendFile } from '../http/send-file.ts';
import { withRequestSignal } from '../processes/request-signal.ts';
import {
  type ConversationAccess,
  resolveLiveSessionParam,
  resolveServiceSession,
} from '../sessions/conversation-access.ts';
import type { LiveSessionManager } from '../sessions/live-session-manager.ts';
import type { PiRpcSession } from '../sessions/pi-rpc-session.ts';
import { toolInput } from '../sessions/tool-route.ts';
import { RESOURCE_ID_RE, resourcePaths } from './video-resources.ts';
import type { VideoService } from './video-service.ts';

/** How videos leave the host: as JSON for the agent's tools, and as bytes for the player. */

const VIDEO_RESOURCE_ROUTE_RE = /^\/api\/conversations\/([^/]+)\/video-resources\/([^/]+)\/data$/;
const HEADERS = {
  'Content-Type': 'video/mp4',
  'Cache-Control': 'private, no-store',
  'X-Content-Type-Options': 'nosniff',
};

export interface VideoRouteServices extends ConversationAccess {
  sessions: Pick<LiveSessionManager, 'get' | 'runJob'>;
  video: VideoService;
}

export function registerVideoRoutes(router: ServerRouter<VideoRouteServices>): void {
  // Decoding the resource ID within the try block matters: a malformed escape such as `%E0%A4%A`
  // makes `decodeURIComponent` throw, and this way the request still gets a JSON error.
  router.get(/^\/api\/conversations\/([^/]+)\/video-resources\/([^/]+)\/metrics$/, async ({ res, params, deps }) => {
    const session = resolveLiveSessionParam(res, params[0], deps);
    if (!session) return;
    try {
      deps.json(res, 200, await deps.video.metrics(session, decodeURIComponent(params[1] ?? '')));
    } catch (error) {
      deps.json(res, deps.errorStatus(error), { error: deps.errorMessage(error) });
    }
  });
  registerTool(router, 'search', ({ deps }, ...call) => deps.video.search(...call));
  registerJob(router, 'present', (video, ...call) => video.present(...call));
  registerJob(router, 'snapshot', (video, ...call) => video.snapshot(...call));
  registerJob(router, 'clip', (video, ...call) => video.clip(...call));
  registerJob(router, 'sample-frames', (video, ...call) => video.sampleFrames(...call));
}

type RunTool = (context: RouteContext<VideoRouteServices>, session: PiRpcSession, input: JsonRecord) => unknown;
type RunJob = (video: VideoService, session: PiRpcSession, input: JsonRecord, signal: AbortSignal) => Promise<unknown>;

/**
 * Two signals are involved. `gone` belongs to the request and is handed to `runJob`, whereas the
 * work itself listens only to the signal that `runJob` passes in.
 */
function registerJob(router: ServerRouter<VideoRouteServices>, name: string, run: RunJob): void {
  registerTool(router, name, ({ req, res, deps }, session, input) =>
    withRequestSignal(req, res, (gone) =>
      deps.sessions.runJob(session.id, (signal) => run(deps.video, session, input, signal), gone),
    ),
  );
}

/** The application itself has no contracts for these tools, because an installed module provides them. */
function registerTool(router: ServerRouter<VideoRouteServices>, name: string, run: RunTool): void {
  router.postFromAgent(`/api/internal/video/${name}`, async (context) => {
    const { req, res, deps } = context;
    try {
      const body = await deps.readBody(req);
      const session = await resolveServiceSession(res, body, deps, 'video');
      // Awaiting covers both kinds of tool, since a search returns a plain value and a job returns
      // a promise. A body that isn't a record counts as an empty one, so the tool's own input
      // checks report what is missing.
      if (session) deps.json(res, 200, await run(context, session, toolInput(asRecord(body) ?? {})));
    } catch (error) {
      deps.json(res, deps.errorStatus(error), { error: deps.errorMessage(error) });
    }
  });
}

export interface VideoResourceAccess {
  getSession(conversationId: string): PiRpcSession | null | undefined;
  /** Throws unless the conversation may see the resource. */
  authorize(session: PiRpcSession, resourceId: string): Promise<unknown>;
}

/** Serves the player's source, either a whole video or one range of it. */
export function videoResourceRoute(access: VideoResourceAccess): ResourceRoute {
  // Returning undefined, not a promise, tells the caller that the path isn't a video resource. A
  // failed match gives null, which the empty array turns into two undefined segments.
  return (req, res, path) => {
    const [, conversation, resource] = VIDEO_RESOURCE_ROUTE_RE.exec(path) ?? [];
    if (conversation === undefined || resource === undefined) return undefined;
    return handleVideoResource(req, res, { conversation, resource }, access);
  };
}

/**
 * Both access functions are taken out of their object and called without it, so an implementation
 * must not rely on `this`.
 */
async function handleVideoResource(
  req: IncomingMessage,
  res: ServerResponse,
  segments: { conversation: string; resource: string },
  { getSession, authorize }: VideoResourceAccess,
): Promise<void> {
  if (req.method !== 'GET' && req.method !== 'HEAD') {
    return writeJson(res, 405, { error: 'Only GET and HEAD are supported for video resources' });
  }
  const found = requestedResource(res, { kind: 'video', ...segments, idPattern: RESOURCE_ID_RE, getSession });
  if (!found) return;
  const { session, resourceId } = found;
  // Access is settled before the manifest or the video is touched.
  await authorize(session, resourceId);
  try {
    await sendFile(req, res, verifiedVideo(session, resourceId), HEADERS);
  } catch (error) {
    writeResourceFailure(res, error, 'video');
  }
}

/**
 * Runs again for each request, so a resource that changed on disk is noticed at the next range.
 * The manifest must name the requested ID itself; a valid manifest of another resource is refused
 * with 409.
 */
function verifiedVideo(session: PiRpcSession, resourceId: string): string {
  const { manifestPath, videoPath } = resourcePaths(session, resourceId);
  const { ok, value } = parseVideoResourceManifestStructured(JSON.parse(readFileSync(manifestPath, 'utf8')));
  if (!ok || value?.resourceId !== resourceId) {
    throw new Failure('Video resource manifest is invalid', { status: 409 });
  }
  // With 1,000 bytes in the manifest and 900 on disk, the answer is 409 instead of ranges from an
  // incomplete file.
  if (statSync(videoPath).size !== value.bytes) {
    throw new Failure('Video resource size does not match its manifest', { status: 409 });
  }
  return videoPath;
}
