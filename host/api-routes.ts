import type { RpcResponse } from '../contracts/rpc.ts';
import { type CadRouteServices, registerCadRoutes } from './cad/cad-routes.ts';
import { type CanvasRouteServices, registerCanvasRoutes } from './canvas/canvas-routes.ts';
import { type CitationRouteServices, registerCitationRoutes } from './citations/citation-routes.ts';
import { type GeoRouteServices, registerGeoRoutes } from './geo/geo-routes.ts';
import { type HttpServices, ServerRouter } from './http/router.ts';
import { type ModulePackageRouteServices, registerModulePackageRoute } from './modules/module-package-route.ts';
import { type ReportRouteServices, registerReportRoutes } from './reports/report-routes.ts';
import { registerAttachmentRoutes } from './sessions/attachment-routes.ts';
import { type ConversationAccess, resolveLiveSessionParam } from './sessions/conversation-access.ts';
import { sessionResources } from './sessions/session-resources.ts';
import { registerSpatialRoutes, type SpatialRouteServices } from './spatial/spatial-routes.ts';
import { registerUrbanRailRoutes, type UrbanRailRouteServices } from './urban-rail/urban-rail-routes.ts';
import { registerVideoRoutes, type VideoRouteServices } from './video/video-routes.ts';
import { registerWorkspaceApi, type WorkspaceRouteServices } from './workspaces/workspace-api.ts';

interface HostRouteServices extends ConversationAccess {
  health(): object;
  /** What the modules of a conversation offer it. */
  conversationOverview(conversationId: string): unknown;
  /** The modules that a new conversation may have. */
  sessionOptions(): unknown;
  handleRpc(body: unknown): Promise<RpcResponse>;
}

/** What the routes need together; `server-main` builds each of them once. */
export type ApiRouteServices = HttpServices &
  HostRouteServices &
  WorkspaceRouteServices &
  ReportRouteServices &
  ModulePackageRouteServices &
  CitationRouteServices &
  SpatialRouteServices &
  UrbanRailRouteServices &
  GeoRouteServices &
  CanvasRouteServices &
  CadRouteServices &
  VideoRouteServices;

/** Every route of the API, in the order in which they are tried: one register function a capability. */
export function createApiRouter(services: ApiRouteServices): ServerRouter {
  const router = new ServerRouter<ApiRouteServices>(services);
  registerWorkspaceApi(router);
  registerHostRoutes(router);
  registerAttachmentRoutes(router);
  registerReportRoutes(router);
  registerModulePackageRoute(router);
  registerCitationRoutes(router);
  registerSpatialRoutes(router);
  registerUrbanRailRoutes(router);
  registerGeoRoutes(router);
  registerCanvasRoutes(router);
  registerCadRoutes(router);
  registerVideoRoutes(router);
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
