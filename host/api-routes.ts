import type { RpcResponse } from '../contracts/rpc.ts';
import { registerCadRoutes } from './cad/cad-routes.ts';
import { registerCanvasRoutes } from './canvas/canvas-routes.ts';
import { registerCitationRoutes } from './citations/citation-routes.ts';
import { registerGeoRoutes } from './geo/geo-routes.ts';
import { type HttpServices, ServerRouter } from './http/router.ts';
import { registerModulePackageRoute } from './modules/module-package-route.ts';
import { registerReportRoutes } from './reports/report-routes.ts';
import { registerAttachmentRoutes } from './sessions/attachment-routes.ts';
import { type ConversationAccess, resolveLiveSessionParam } from './sessions/conversation-access.ts';
import { sessionResources } from './sessions/session-resources.ts';
import { registerSpatialRoutes } from './spatial/spatial-routes.ts';
import { registerUrbanRailRoutes } from './urban-rail/urban-rail-routes.ts';
import { registerVideoRoutes } from './video/video-routes.ts';
import { registerWorkspaceApi } from './workspaces/workspace-api.ts';

interface HostRouteServices extends ConversationAccess {
  health(): object;
  /** Returns what the modules of a conversation offer it. */
  conversationOverview(conversationId: string): unknown;
  /** Returns the modules that new conversations can choose from. */
  sessionOptions(): unknown;
  handleRpc(body: unknown): Promise<RpcResponse>;
}

/** Every route of the API, in the order in which they are tried. Each capability has one function. */
const ROUTES = [
  registerWorkspaceApi,
  registerHostRoutes,
  registerAttachmentRoutes,
  registerReportRoutes,
  registerModulePackageRoute,
  registerCitationRoutes,
  registerSpatialRoutes,
  registerUrbanRailRoutes,
  registerGeoRoutes,
  registerCanvasRoutes,
  registerCadRoutes,
  registerVideoRoutes,
];

/**
 * The services that all routes need together. It follows from what each route names; `server-main` builds every service
 * once.
 */
type ApiRouteServices = HttpServices &
  (NeedOf<(typeof ROUTES)[number]> extends (services: infer Services) => void ? Services : never);

/** A parameter position makes the compiler intersect the needs of the routes instead of uniting them. */
type NeedOf<Register> = Register extends (router: ServerRouter<infer Services>) => void
  ? (services: Services) => void
  : never;

export function createApiRouter(services: ApiRouteServices): ServerRouter {
  const router = new ServerRouter<ApiRouteServices>(services);
  for (const register of ROUTES) register(router);
  return router;
}

function registerHostRoutes(router: ServerRouter<HostRouteServices>): void {
  router.get('/api/health', ({ res, deps }) => deps.json(res, 200, deps.health()));
  router.get(/^\/api\/conversations\/([^/]+)\/overview$/, async ({ res, params: [id = ''], deps }) =>
    deps.json(res, 200, await deps.conversationOverview(decodeURIComponent(id))),
  );
  router.get('/api/platform/session-options', async ({ res, deps }) =>
    deps.json(res, 200, await deps.sessionOptions()),
  );
  router.get(/^\/api\/conversations\/([^/]+)\/resources$/, async ({ res, params, deps }) => {
    const session = resolveLiveSessionParam(res, params[0], deps);
    if (session) deps.json(res, 200, await sessionResources(session));
  });
  router.post('/api/rpc', async ({ req, res, deps }) => {
    try {
      deps.json(res, 200, await deps.handleRpc(await deps.readBody(req)));
    } catch (error) {
      deps.json(res, deps.errorStatus(error), { error: deps.errorMessage(error) });
    }
  });
}
