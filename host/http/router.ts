import type { IncomingMessage, ServerResponse } from 'node:http';

/** What every route can use, in addition to the services of its own capability. */
export interface HttpServices {
  /**
   * Counts a request as work in progress until the returned function is called. Throws while an update is being
   * prepared.
   */
  beginOperation(url: URL): (() => void) | undefined;
  /** Answers with JSON. */
  json(res: ServerResponse, status: number, body: unknown, headers?: Record<string, string>): void;
  /** Reads and parses the JSON body. Its limit depends on the request's path. */
  readBody(req: IncomingMessage): Promise<unknown>;
  errorMessage(error: unknown): string;
  errorStatus(error: unknown): number;
}

interface RouteRequest {
  req: IncomingMessage;
  res: ServerResponse;
  /** The path is still percent-encoded. */
  url: URL;
  /** The path segments captured by the route's pattern, still percent-encoded. */
  params: string[];
}

export interface RouteContext<Services = unknown> extends RouteRequest {
  deps: HttpServices & Services;
}

/** Answers its request or throws. In that case the request is answered with the status and code of the failure. */
export type RouteHandler<Services = unknown> = (context: RouteContext<Services>) => unknown;

export type RouteMethod = 'GET' | 'HEAD' | 'POST' | 'PATCH' | 'DELETE';

interface Route {
  method: RouteMethod;
  pattern: string | RegExp;
  handle: (request: RouteRequest) => unknown;
}

/**
 * Routes are tried in the order of their registration, and the first that matches handles the request. Each capability
 * declares only the services that its own routes need, and gets the common router, which has all services:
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
  /** The paths called by the agents' extensions, which have no login. */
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

  /** Opens the path to agents of this host without a login. The handler must check the session's service token. */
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
   * Runs the matching route, or returns false if there is none. The request counts as work in progress until its
   * handler has finished, even if the client has gone away, because an update must never interrupt a change.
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
