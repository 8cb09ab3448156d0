import type { IncomingMessage, ServerResponse } from 'node:http';
import { basename } from 'node:path';
import type { CitationEnvelope, SourceVersion } from '../../contracts/citation.ts';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { Failure } from '../../node/failure.ts';
import { resourceSecurityHeaders, writeJson } from '../http/answers.ts';
import type { ResourceRoute } from '../http/conversation-resource.ts';
import { encodedFilename } from '../http/encoded-filename.ts';
import { requestUrl } from '../http/request-url.ts';
import type { ServerRouter } from '../http/router.ts';
import { sendFile } from '../http/send-file.ts';
import { withRequestSignal } from '../processes/request-signal.ts';
import { resolveLiveSessionParam } from '../sessions/conversation-access.ts';
import { registerToolRoute, type ToolCall, type ToolRouteServices } from '../sessions/tool-route.ts';
import { citationResourceFailure, verifyCitationFile } from './citation-files.ts';
import { isCitableType } from './citation-preview.ts';
import type { CitationService, CitationSession } from './citation-service.ts';

/** How evidence enters and leaves the host: agents register it, and the workbench lists and opens it. */

const RESOURCE_PATH = /^\/api\/conversations\/([^/]+)\/citation-resources\/([^/]+)\/(content|preview)$/;
/** Members that agents of earlier versions sent, with values and ids that nobody can check. */
const REFUSED_MEMBERS = ['knowledgeIds', 'attachmentIds', 'artifacts', 'datasets', 'value', 'executionRef'];

export interface CitationRouteServices extends ToolRouteServices {
  citation: CitationService;
}

type CitationCall = ToolCall<CitationRouteServices>;

export function registerCitationRoutes(router: ServerRouter<CitationRouteServices>): void {
  router.get(/^\/api\/conversations\/([^/]+)\/citations$/, async ({ res, params, url, deps }) => {
    const session = resolveLiveSessionParam(res, params[0], deps);
    if (!session) return;
    const { searchParams: query } = url;
    const [offset, limit] = [Number(query.get('offset') ?? 0), Number(query.get('limit') ?? 200)];
    try {
      const citations = await deps.citation.list(session, offset, limit, query.get('ids')?.split(','));
      deps.json(res, 200, { citations });
    } catch (error) {
      deps.json(res, 409, { error: deps.errorMessage(error) });
    }
  });
  router.get(/^\/api\/conversations\/([^/]+)\/citations\/evidence\/([^/]+)$/, async ({ res, params, deps }) => {
    const session = resolveLiveSessionParam(res, params[0], deps);
    if (!session) return;
    try {
      deps.json(res, 200, await deps.citation.detail(session, decodeURIComponent(params[1] ?? '')));
    } catch (error) {
      citationResourceError(res, error);
    }
  });
  registerToolRoute(router, 'citations/resolve', {
    service: 'citation',
    precheck: assertOneKind,
    failure: { code: 'citation_result_unknown', phase: 'host', commit: 'unknown' },
    failureDetails: (error, toolCallId) => ({ toolCallId, field: asRecord(error)?.field }),
    run: registerEvidence,
  });
}

function assertOneKind(input: JsonRecord): void {
  if (REFUSED_MEMBERS.some((name) => Object.hasOwn(input, name))) {
    throw refusal('Unsupported citation input. Use concrete sources with typed locators.');
  }
  if (Object.hasOwn(input, 'sources') && Object.hasOwn(input, 'webUrls')) {
    throw refusal(
      'sources and webUrls cannot be combined. Register local files with sources and public HTTPS pages with webUrls in separate calls; omit the other field entirely. Reuse evidence IDs from both calls. Do not put URLs in sources[].path.',
    );
  }
}

async function registerEvidence({ req, res, deps, session, input }: CitationCall): Promise<JsonRecord> {
  const { sources, webUrls } = input;
  if (Array.isArray(sources) && sources.length > 0) {
    const citations = await deps.citation.resolve(session, sources);
    return { citations, deliverableEvidenceIds: deliverableEvidence(sources, citations) };
  }
  if (Array.isArray(webUrls)) {
    return withRequestSignal(req, res, async (signal) => ({
      citations: await deps.citation.resolveWeb(session, webUrls, signal),
    }));
  }
  throw refusal(
    'Provide exactly one non-empty array: sources for local files, or webUrls for public HTTPS pages. Omit the other field entirely.',
  );
}

function refusal(message: string): Failure {
  return new Failure(message, { code: 'citation_input_invalid', phase: 'validation', commit: 'not_started' });
}

/** Returns the evidence in those files that the agent hands to the user as results. */
function deliverableEvidence(inputs: readonly unknown[], { sources, evidence }: CitationEnvelope): string[] {
  return inputs.flatMap((input) => {
    const { path, assetId, deliverable } = asRecord(input) ?? {};
    if (!deliverable) return [];
    const isFile = ({ content }: SourceVersion) =>
      content.kind === 'file' && content.path === path && content.assetId === (assetId || undefined);
    const ids = new Set(sources.filter(isFile).map(({ sourceVersionId }) => sourceVersionId));
    return evidence.filter((item) => ids.has(item.sourceVersionId)).map(({ evidenceId }) => evidenceId);
  });
}

export interface CitationResourceAccess {
  citation: Pick<CitationService, 'registry'>;
  /** Throws if the conversation isn't live. */
  getSession(conversationId: string): CitationSession;
}

/** Serves a cited file as long as it is identical to the registered one. */
export function citationResourceRoute(access: CitationResourceAccess): ResourceRoute {
  return (req, res, path) => {
    const [, conversation = '', source = '', part] = RESOURCE_PATH.exec(path) ?? [];
    if (!part || (req.method !== 'GET' && req.method !== 'HEAD')) return undefined;
    return sendCitedFile(req, res, { conversation, source, part }, access).catch((error) =>
      citationResourceError(res, error),
    );
  };
}

async function sendCitedFile(
  req: IncomingMessage,
  res: ServerResponse,
  segments: { conversation: string; source: string; part: string },
  { citation, getSession }: CitationResourceAccess,
): Promise<void> {
  const session = getSession(decodeURIComponent(segments.conversation));
  const source = await citation.registry(session).source(decodeURIComponent(segments.source));
  if (!source) throw new Failure('SourceVersion not found in this session.', { code: 'ENOENT' });
  const query = requestUrl(req)?.searchParams;
  const { content } = source;
  const shown = query?.get('sha256');
  if (shown && shown !== content.sha256) {
    throw new Failure('Citation source version does not match this view.', { code: 'EVERSION' });
  }
  const { resolved } = await verifyCitationFile(session, source);
  const mimeType = content.kind === 'file' ? content.mimeType : '';
  if (segments.part === 'preview' && !mimeType.startsWith('image/')) {
    throw new Failure('Use evidence details or the original viewer for this source.', { code: 'ENOTSUP' });
  }
  const disposition = query?.get('download') === '1' ? 'attachment' : 'inline';
  // Ranges aren't supported, because only the complete file was verified.
  await sendFile({ method: req.method, headers: {} }, res, resolved, {
    'Accept-Ranges': 'none',
    'Content-Type': mimeType === 'text/html' ? 'text/plain; charset=utf-8' : mimeType,
    'Content-Disposition': `${disposition}; ${encodedFilename(basename(resolved))}`,
    ETag: `"${content.sha256}"`,
    // The registry is a file in the workspace and may have been edited. A type that the host wouldn't have written gets
    // the strictest headers.
    ...resourceSecurityHeaders(isCitableType(mimeType) ? mimeType : 'text/html'),
  });
}

function citationResourceError(res: ServerResponse, error: unknown): void {
  const { code, status, error: message } = citationResourceFailure(error);
  if (res.headersSent) res.destroy();
  else writeJson(res, error instanceof URIError ? 400 : status, { error: message, code }, { 'X-Citation-Error': code });
}
