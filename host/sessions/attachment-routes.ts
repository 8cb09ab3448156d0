/*
 * Answers HTTP requests to list, serve, upload and delete the attachments of one conversation.
 * Each handler is wrapped so that the conversation in the path is resolved first, and the handler
 * then works on that conversation's directory through the session attachment functions.
 */
import type { ConversationTarget } from '../../contracts/workspace.ts';
import { serveRawFile } from '../http/file-api-handler.ts';
import type { RouteContext, RouteHandler, ServerRouter } from '../http/router.ts';
import { type ConversationAccess, resolveConversationTargetParam } from './conversation-access.ts';
import {
  attachmentFilePath,
  deleteSessionAttachment,
  listSessionAttachments,
  resolveSessionAttachments,
  saveUploadedAttachments,
} from './session-attachments.ts';

const SOURCES = ['picker', 'drop', 'clipboard'] as const;
const ATTACHMENTS = /^\/api\/conversations\/([^/]+)\/attachments$/;
const ATTACHMENT = /^\/api\/conversations\/([^/]+)\/attachments\/([^/]+)$/;
/**
 * The id segment can't contain a slash and both patterns are anchored, so a path ending in `/file`
 * never matches `ATTACHMENT`.
 */
const ATTACHMENT_FILE = /^\/api\/conversations\/([^/]+)\/attachments\/([^/]+)\/file$/;

/** The routes for files that users attach to their messages. The conversation need not be running. */
export function registerAttachmentRoutes(router: ServerRouter<ConversationAccess>): void {
  router
    .get(
      ATTACHMENTS,
      inConversation(({ res, deps }, { directory }) => {
        deps.json(res, 200, { attachments: listSessionAttachments(directory) });
      }),
    )
    .get(
      ATTACHMENT_FILE,
      inConversation(({ req, res, url }, { directory }, id) => {
        const [attachment] = resolveSessionAttachments(directory, [id]);
        if (!attachment) return;
        const isDownload = url.searchParams.get('download') === '1';
        return serveRawFile(req, res, attachmentFilePath(directory, attachment), isDownload);
      }),
    )
    .post(
      ATTACHMENTS,
      inConversation(async ({ req, res, url, deps }, { directory, conversation }) => {
        // A missing or unknown source yields undefined, so the request gets a 400 before its
        // upload is saved.
        const source = SOURCES.find((known) => known === url.searchParams.get('source'));
        if (!source) return deps.json(res, 400, { error: 'Invalid attachment source' });
        // The argument is awaited before `json` is called, so a failed save rejects without a 200
        // having been sent.
        deps.json(res, 200, {
          attachments: await saveUploadedAttachments(directory, req, source, conversation.id),
        });
      }),
    )
    .delete(
      ATTACHMENT,
      inConversation(({ res, deps }, { directory }, id) => {
        deleteSessionAttachment(directory, id);
        deps.json(res, 200, { success: true });
      }),
    );
}

/**
 * Passes the first path parameter on still encoded, because the resolver decodes it. Routes
 * without a second parameter get an empty attachment id.
 */
function inConversation(
  serve: (context: RouteContext<ConversationAccess>, target: ConversationTarget, attachmentId: string) => unknown,
): RouteHandler<ConversationAccess> {
  return async (context) => {
    const { res, params, deps } = context;
    const target = resolveConversationTargetParam(res, params[0], deps);
    // The resolver has already sent the error answer.
    if (!target) return;
    await serve(context, target, decodeURIComponent(params[1] ?? ''));
  };
}
