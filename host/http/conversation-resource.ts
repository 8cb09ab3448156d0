import type { IncomingMessage, ServerResponse } from 'node:http';
import { Failure, failureCode } from '../../node/failure.ts';
import { errorMessage, errorStatus, writeJson } from './answers.ts';

/** What the routes that serve individual files for maps and the video player have in common. */

/** Serves files of live conversations. If the path doesn't belong to it, it returns nothing at once. */
export type ResourceRoute = (req: IncomingMessage, res: ServerResponse, path: string) => Promise<void> | undefined;

/** The name used in answers. */
type ResourceKind = 'geo' | 'video';

export interface ResourceRequest<Session> {
  kind: ResourceKind;
  /** This member and the next are segments of the path, still percent-encoded. */
  conversation: string;
  resource: string;
  idPattern: RegExp;
  getSession(conversationId: string): Session | null | undefined;
}

/** Returns the resource and its conversation's session, or nothing if the request has already been answered. */
export function requestedResource<Session>(
  res: ServerResponse,
  { kind, conversation, resource, idPattern, getSession }: ResourceRequest<Session>,
): { session: Session; resourceId: string } | undefined {
  const refuse = (status: number, error: string) => {
    writeJson(res, status, { error });
    return undefined;
  };
  let conversationId: string;
  let resourceId: string;
  try {
    conversationId = decodeURIComponent(conversation);
    resourceId = decodeURIComponent(resource);
  } catch {
    return refuse(400, `Malformed ${kind} resource URL`);
  }
  const session = getSession(conversationId);
  if (!session) return refuse(404, 'Live session not found');
  if (!idPattern.test(resourceId)) return refuse(400, `Invalid ${kind} resource id`);
  return { session, resourceId };
}

/**
 * Answers when a file could not be sent. If the head has already been sent, only closing the connection shows that
 * something went wrong.
 */
export function writeResourceFailure(res: ServerResponse, error: unknown, kind: ResourceKind): void {
  const label = kind === 'geo' ? 'Geo' : 'Video';
  if (res.headersSent) res.destroy();
  else if (error instanceof Failure) writeJson(res, errorStatus(error), { error: errorMessage(error) });
  else if (['ENOENT', 'ENOTDIR'].includes(failureCode(error) ?? '')) {
    writeJson(res, 404, { error: `${label} resource not found` });
  } else writeJson(res, 500, { error: `Failed to read ${kind} resource` });
}
