/*
 * Turns the calls of citation, video, geo, canvas and report views into HTTP requests. Each
 * factory closes over a `CommandContext` and returns plain functions that keep no state between
 * calls. Most of them build a path below the conversation's address and send it through
 * `requestAnswer`, then unwrap the field that the caller needs. Citation answers and the PDF
 * address are checked first, and `refuse` turns an unusable one into an error.
 */
import type { CanvasContext, CanvasResource, PresentedResource } from '../../contracts/canvas.ts';
import {
  type CitationDetail,
  type CitationEnvelope,
  parseCitationDetail,
  parseCitationEnvelope,
} from '../../contracts/citation.ts';
import type { JsonRecord } from '../../contracts/common.ts';
import { appError } from '../../contracts/errors.ts';
import type { GeoClientContext, GeoInteractionResponse } from '../../contracts/geo-interaction.ts';
import { conversationUrl } from './addresses.ts';
import { type CommandContext, requestAnswer } from './command-context.ts';
import { fetchCitationResourceText } from './host-request.ts';

/** The requests that canvases and citation views send to the host, each for one conversation. */

export interface CitationCommands {
  /**
   * `offset` selects where a page starts, and `ids` narrows the request to certain citations.
   * Without options the list starts at 0.
   */
  list(
    conversationId: string,
    options?: { readonly offset?: number; readonly ids?: readonly string[]; readonly signal?: AbortSignal },
  ): Promise<CitationEnvelope>;
  detail(conversationId: string, evidenceId: string, signal?: AbortSignal): Promise<CitationDetail>;
}

export interface VideoCommands {
  getMetrics(conversationId: string, resourceId: string): Promise<JsonRecord>;
}

export interface GeoCommands {
  /** Stores what the user picked, so that a prompt can refer to it. */
  createContext(conversationId: string, context: GeoClientContext): Promise<Pick<GeoClientContext, 'contextId'>>;
  getContext(conversationId: string, contextId: string): Promise<GeoClientContext>;
  saveScreenshot(
    conversationId: string,
    body: { readonly visualizationId: string; readonly sceneRevision: number; readonly dataUrl: string },
  ): Promise<JsonRecord>;
  /**
   * `status` decides which other field is required: the picture when it was captured, the reason
   * when it failed.
   */
  respondScreenshot(
    conversationId: string,
    requestId: string,
    body:
      | { readonly status: 'captured'; readonly dataUrl: string }
      | { readonly status: 'failed'; readonly reason: string },
  ): Promise<JsonRecord>;
  /** Returns how the request was settled, because another window may have answered first. */
  respond(
    conversationId: string,
    requestId: string,
    answer:
      | { readonly status: 'submitted'; readonly context: GeoClientContext }
      | { readonly status: 'cancelled' }
      | { readonly status: 'invalidated'; readonly reason: string },
  ): Promise<{ readonly response: GeoInteractionResponse; readonly context?: GeoClientContext }>;
}

export interface CanvasCommands {
  /** Opens a file that the user picked, just as an agent's tool would. */
  present(
    conversationId: string,
    body: { readonly adapterId: string; readonly resource: CanvasResource; readonly title: string },
  ): Promise<PresentedResource>;
  createContext(
    conversationId: string,
    body: {
      readonly viewId: string;
      readonly revision: number;
      readonly target?: unknown;
      readonly selection?: unknown;
    },
  ): Promise<CanvasContext>;
}

export interface ReportCommands {
  /**
   * `size` counts bytes of UTF-8, not characters. `stale` is either true or absent, never false.
   */
  loadSource(
    conversationId: string,
    url: string,
  ): Promise<{ readonly content: string; readonly encoding: 'utf8'; readonly size: number; readonly stale?: true }>;
  /** Returns an address from which the PDF can be downloaded once. */
  exportPdf(title: string, html: string): Promise<{ readonly url: string }>;
}

export function createCitationCommands(context: CommandContext): CitationCommands {
  return {
    async list(conversationId, { offset = 0, ids, signal } = {}) {
      // Without `ids` the parameter is left out, but an empty array still sends it with no value.
      // Offset 20 with the ids `a` and `b` gives `offset=20&ids=a%2Cb`, because the comma is
      // encoded.
      const query = new URLSearchParams({ offset: String(offset), ...(ids && { ids: ids.join(',') }) });
      const path = `${conversationUrl(conversationId)}/citations?${query}`;
      // `conversationId` isn't sent as a request option: `requestAnswer` takes it out and passes
      // it on as the `sessionId` that describes the request.
      const answer = await requestAnswer<{ citations: unknown }>(context, path, { conversationId, signal });
      return (
        parseCitationEnvelope(answer?.citations) ?? refuse('citation_invalid_response', '引用响应无效', conversationId)
      );
    },
    async detail(conversationId, evidenceId, signal) {
      // Encoding keeps the id within one segment of the path: `a/b` becomes `a%2Fb` and can't
      // address another route.
      const path = `${conversationUrl(conversationId)}/citations/evidence/${encodeURIComponent(evidenceId)}`;
      // Here the whole answer is the detail, whereas `list` finds its envelope in the field
      // `citations`.
      const detail = parseCitationDetail(await requestAnswer(context, path, { conversationId, signal }));
      return detail ?? refuse('citation_invalid_response', '引用详情响应无效', conversationId);
    },
  };
}

export function createVideoCommands(context: CommandContext): VideoCommands {
  return {
    getMetrics(conversationId, resourceId) {
      const path = `${conversationUrl(conversationId)}/video-resources/${encodeURIComponent(resourceId)}/metrics`;
      return requestAnswer(context, path, { conversationId });
    },
  };
}

export function createGeoCommands(context: CommandContext): GeoCommands {
  // `tail` is appended as it stands, so it must begin with a slash, and callers must encode the
  // ids that they put into it.
  const post = <Answer>(conversationId: string, tail: string, body: object) =>
    requestAnswer<Answer>(context, conversationUrl(conversationId) + tail, { method: 'POST', body, conversationId });
  return {
    async createContext(conversationId, body) {
      // The host wraps the stored context in `reference`, while `getContext` finds it in
      // `context`. Callers are promised just the `contextId`, which they can pass to `getContext`
      // later.
      return (await post<{ reference: GeoClientContext }>(conversationId, '/geo-contexts', body)).reference;
    },
    async getContext(conversationId, contextId) {
      const path = `${conversationUrl(conversationId)}/geo-contexts/${encodeURIComponent(contextId)}`;
      return (await requestAnswer<{ context: GeoClientContext }>(context, path, { conversationId })).context;
    },
    saveScreenshot: (conversationId, body) => post(conversationId, '/geo-screenshots', body),
    respondScreenshot: (conversationId, requestId, body) =>
      post(conversationId, `/geo-screenshots/${encodeURIComponent(requestId)}/respond`, body),
    // The answer is posted whole, so its `status` and the fields that belong to it reach the host
    // together.
    respond: (conversationId, requestId, answer) =>
      post(conversationId, `/geo-interactions/${encodeURIComponent(requestId)}/respond`, answer),
  };
}

export function createCanvasCommands(context: CommandContext): CanvasCommands {
  return {
    async present(conversationId, body) {
      const path = `${conversationUrl(conversationId)}/canvas-presentations`;
      const options = { method: 'POST', body, conversationId };
      // The answer itself is the presented resource, so there is nothing to unwrap, unlike in
      // `createContext` below.
      return requestAnswer<PresentedResource>(context, path, options);
    },
    async createContext(conversationId, body) {
      const path = `${conversationUrl(conversationId)}/canvas-contexts`;
      const options = { method: 'POST', body, conversationId };
      return (await requestAnswer<{ context: CanvasContext }>(context, path, options)).context;
    },
  };
}

export function createReportCommands(context: CommandContext): ReportCommands {
  return {
    // The address comes from the caller and isn't built from the conversation, which only
    // describes the request here.
    async loadSource(conversationId, url) {
      const request = { category: 'session', sessionId: conversationId } as const;
      const { content, stale } = await fetchCitationResourceText(context.http, url, request);
      // The length of the string would count UTF-16 units. A text of two Chinese characters such
      // as `引用` has length 2 but takes 6 bytes.
      const { length: size } = new TextEncoder().encode(content);
      return { content, encoding: 'utf8', size, ...(stale && { stale }) };
    },
    // The request belongs to no conversation, so neither it nor the error for an unusable answer
    // carries a `sessionId`.
    async exportPdf(title, html) {
      const options = { method: 'POST', body: { title, html } };
      const answer = await requestAnswer<{ url?: unknown }>(context, '/api/reports/pdf/download', options);
      const url = answer?.url;
      // A missing answer, an address that isn't a string and an empty one all end in the same
      // error, so a caller that gets a result has an address to open.
      return typeof url === 'string' && url ? { url } : refuse('report_export_invalid_response', 'PDF 导出响应无效');
    },
  };
}

/**
 * The return type `never` lets this stand after `??` or in a conditional without widening the type
 * of the result. The error is marked as not retryable.
 */
function refuse(code: string, message: string, conversationId?: string): never {
  throw appError({ code, category: 'session', message, sessionId: conversationId, retryable: false });
}
