/*
 * Builds the router that answers API requests with the services it is given. The capabilities'
 * register functions and the one for the host's own routes add to the same router in turn. The
 * handlers below get their data from `deps` and answer through it in JSON, so they hold no state
 * between requests.
 */
import { registerCadRoutes } from '../cad/cad-routes.ts';
import { registerCanvasRoutes } from '../canvas/canvas-routes.ts';
import { registerCitationRoutes } from '../citations/citation-routes.ts';
import { registerGeoRoutes } from '../geo/geo-routes.ts';
import { registerModulePackageRoute } from '../modules/module-package-route.ts';
import { registerReportRoutes } from '../reports/report-routes.ts';
import { registerAttachmentRoutes } from '../sessions/attachment-routes.ts';
import { sessionResources } from '../sessions/session-resources.ts';
import { registerSpatialRoutes } from '../spatial/spatial-routes.ts';
import { registerUrbanRailRoutes } from '../urban-rail/urban-rail-routes.ts';
import { registerVideoRoutes } from '../video/video-routes.ts';
import { registerWorkspaceApi } from '../workspaces/workspace-api.ts';
import { resolveLiveSessionParam } from './conversation-access.ts';
import { type ApiRouteServices, ServerRouter } from './router.ts';

/** Every route of the API, in the order in which they are tried: one register function a capability. */
export function createApiRouter(services: ApiRouteServices): ServerRouter {
  const router = new ServerRouter(services);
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

function registerHostRoutes(router: ServerRouter): void {
  router.get('/api/health', ({ res, deps }) => deps.json(res, 200, deps.health()));
  // The id is one path segment and is decoded only after the match, so an encoded slash can't
  // split it: `a%2Fb` matches whole and becomes `a/b`.
  router.get(/^\/api\/conversations\/([^/]+)\/overview$/, async ({ res, params: [id = ''], deps }) =>
    deps.json(res, 200, await deps.conversationOverview(decodeURIComponent(id))),
  );
  router.get('/api/platform/session-options', async ({ res, deps }) =>
    deps.json(res, 200, await deps.sessionOptions()),
  );
  router.get(/^\/api\/conversations\/([^/]+)\/resources$/, async ({ res, params, deps }) => {
    const session = resolveLiveSessionParam(res, params[0], deps);
    // Without a session this handler writes nothing, which leaves the answer to the call above: it
    // gets `res` too.
    if (session) deps.json(res, 200, await sessionResources(session));
  });
  router.post('/api/rpc', async ({ req, res, deps }) => {
    try {
      // Both awaits have to stay inside the `try`. A body that can't be read is then answered like
      // a failed call, with a status derived from the error.
      deps.json(res, 200, await deps.handleRpc(await deps.readBody(req)));
    } catch (error) {
      deps.json(res, deps.errorStatus(error), { error: deps.errorMessage(error) });
    }
  });
}
