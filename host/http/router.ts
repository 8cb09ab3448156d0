import type { IncomingMessage, ServerResponse } from 'node:http';
import type { RpcResponse } from '../../contracts/rpc.ts';
import type { CadInvocations } from '../cad/cad-invocations.ts';
import type { CadService } from '../cad/cad-service.ts';
import type { CanvasService } from '../canvas/canvas-service.ts';
import type { CitationService } from '../citations/citation-service.ts';
import type { GeoInteractionService } from '../geo/geo-interaction-service.ts';
import type { ValidateToolRequest } from '../modules/tool-requests.ts';
import type { LiveSessionManager } from '../sessions/live-session-manager.ts';
import type { SpatialAnalysisService } from '../spatial/spatial-analysis-service.ts';
import type { SpatialInvocations } from '../spatial/spatial-invocations.ts';
import type { UrbanRailVitalityDemoService } from '../urban-rail/urban-rail-vitality-demo-service.ts';
import type { VideoService } from '../video/video-service.ts';
import type { WorkspaceHost } from '../workspaces/workspace-host.ts';

/** What route handlers may use: one line a service, built in `server-main`. */
export interface ApiRouteServices {
  sessions: Pick<LiveSessionManager, 'get' | 'runJob'>;
  workspaces: WorkspaceHost;
  /** Counts a request as running work until the returned action is called; fails while an update is prepared. */
  beginOperation(url: URL): (() => void) | undefined;
  health(): object;
  /** What the modules of a conversation offer it. */
  conversationOverview(conversationId: string): unknown;
  /** The modules that a new conversation may have. */
  sessionOptions(): unknown;
  /** The tool's own input, once it fits the contract that this build approves; fails otherwise. */
  validateToolRequest: ValidateToolRequest;
  /** Writes one JSON answer. */
  json(res: ServerResponse, status: number, body: unknown, headers?: Record<string, string>): void;
  /** The parsed JSON body, within the limit of the request's path. */
  readBody(req: IncomingMessage): Promise<unknown>;
  errorMessage(error: unknown): string;
  errorStatus(error: unknown): number;
  handleRpc(body: unknown): Promise<RpcResponse>;
  renderReportPdf(title: string, html: string): Promise<Uint8Array>;
  cad: CadService;
  cadInvocations: CadInvocations;
  canvas: CanvasService;
  citation: CitationService;
  geo: GeoInteractionService;
  spatial: SpatialAnalysisService;
  spatialInvocations: SpatialInvocations;
  urbanRailVitality: UrbanRailVitalityDemoService;
  video: VideoService;
}

export interface RouteContext {
  req: IncomingMessage;
  res: ServerResponse;
  /** The path is still percent-encoded. */
  url: URL;
  /** The path segments that the route's pattern captured, still percent-encoded. */
  params: string[];
  deps: ApiRouteServices;
}

/** Ends its request itself, or fails: the dispatch answers a failure with its status and code. */
export type RouteHandler = (context: RouteContext) => unknown;

export type RouteMethod = 'GET' | 'HEAD' | 'POST' | 'PATCH' | 'DELETE';

interface Route {
  method: RouteMethod;
  pattern: string | RegExp;
  handle: RouteHandler;
}

/** Routes are tried in the order of their registration; the first that matches takes the request. */
export class ServerRouter {
  private readonly services: ApiRouteServices;
  private readonly routes: Route[] = [];

  constructor(services: ApiRouteServices) {
    this.services = services;
  }

  add(method: RouteMethod, pattern: string | RegExp, handle: RouteHandler): this {
    this.routes.push({ method, pattern, handle });
    return this;
  }

  get(pattern: string | RegExp, handle: RouteHandler): this {
    return this.add('GET', pattern, handle);
  }

  head(pattern: string | RegExp, handle: RouteHandler): this {
    return this.add('HEAD', pattern, handle);
  }

  post(pattern: string | RegExp, handle: RouteHandler): this {
    return this.add('POST', pattern, handle);
  }

  patch(pattern: string | RegExp, handle: RouteHandler): this {
    return this.add('PATCH', pattern, handle);
  }

  delete(pattern: string | RegExp, handle: RouteHandler): this {
    return this.add('DELETE', pattern, handle);
  }

  /**
   * Runs the matching route and gives false when there is none. The request counts as running work until its handler
   * has settled, even when the client has gone away: an update must never stop a half-done change.
   */
  async dispatch(req: IncomingMessage, res: ServerResponse, url: URL): Promise<boolean> {
    for (const route of this.routes) {
      if (route.method !== req.method) continue;
      const params = match(route.pattern, url.pathname);
      if (!params) continue;
      const endOperation = this.services.beginOperation(url);
      try {
        await route.handle({ req, res, url, params, deps: this.services });
      } finally {
        endOperation?.();
      }
      return true;
    }
    return false;
  }
}

function match(pattern: string | RegExp, path: string): string[] | undefined {
  if (typeof pattern === 'string') return pattern === path ? [] : undefined;
  return pattern.exec(path)?.slice(1);
}
