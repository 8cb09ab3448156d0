import type { IncomingMessage, ServerResponse } from 'node:http';

/** What every route works with; the rest is what its capability asks for. */
export interface HttpServices {
  /** Counts a request as running work until the returned action is called; fails while an update is prepared. */
  beginOperation(url: URL): (() => void) | undefined;
  /** Writes one JSON answer. */
  json(res: ServerResponse, status: number, body: unknown, headers?: Record<string, string>): void;
  /** The parsed JSON body, within the limit of the request's path. */
  readBody(req: IncomingMessage): Promise<unknown>;
  errorMessage(error: unknown): string;
  errorStatus(error: unknown): number;
}

interface RouteRequest {
  req: IncomingMessage;
  res: ServerResponse;
  /** The path is still percent-encoded. */
  url: URL;
  /** The path segments that the route's pattern captured, still percent-encoded. */
  params: string[];
}

export interface RouteContext<Services = unknown> extends RouteRequest {
  deps: HttpServices & Services;
}

/** Ends its request itself, or fails: the dispatch answers a failure with its status and code. */
export type RouteHandler<Services = unknown> = (context: RouteContext<Services>) => unknown;

export type RouteMethod = 'GET' | 'HEAD' | 'POST' | 'PATCH' | 'DELETE';

interface Route {
  method: RouteMethod;
  pattern: string | RegExp;
  handle: (request: RouteRequest) => unknown;
}

/**
 * Routes are tried in the order of their registration; the first that matches takes the request. A capability names the
 * services that its own routes need, and is handed the one router that has everybody's:
 *
 *     export interface CountRouteServices {
 *       counts: CountService;
 *     }
 *
 *     export function registerCountRoutes(router: ServerRouter<CountRouteServices>): void {
 *       router.get('/api/counts', ({ res, deps }) => deps.json(res, 200, deps.counts.list()));
 *     }
 */
export class ServerRouter<Services = unknown> {
  private readonly services: HttpServices & Services;
  private readonly routes: Route[] = [];
  /** The paths that agents' extensions call, which have no login. */
  readonly agentPaths = new Set<string>();

  constructor(services: HttpServices & Services) {
    this.services = services;
  }

  add(method: RouteMethod, pattern: string | RegExp, handle: RouteHandler<Services>): this {
    this.routes.push({ method, pattern, handle: (request) => handle({ ...request, deps: this.services }) });
    return this;
  }

  get(pattern: string | RegExp, handle: RouteHandler<Services>): this {
    return this.add('GET', pattern, handle);
  }

  head(pattern: string | RegExp, handle: RouteHandler<Services>): this {
    return this.add('HEAD', pattern, handle);
  }

  post(pattern: string | RegExp, handle: RouteHandler<Services>): this {
    return this.add('POST', pattern, handle);
  }

  /** Opens the path without a login, to agents of this host alone: the handler must ask for the session's service token. */
  postFromAgent(path: string, handle: RouteHandler<Services>): this {
    this.agentPaths.add(path);
    return this.post(path, handle);
  }

  patch(pattern: string | RegExp, handle: RouteHandler<Services>): this {
    return this.add('PATCH', pattern, handle);
  }

  delete(pattern: string | RegExp, handle: RouteHandler<Services>): this {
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
        await route.handle({ req, res, url, params });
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
