import { registerReportRoutes } from '../reports/report-routes.ts';
import { type ApiRouteServices, ServerRouter } from './router.ts';

/** Every route of the API, in the order in which they are tried: one register function a capability. */
export function createApiRouter(services: ApiRouteServices): ServerRouter {
  const router = new ServerRouter(services);
  registerHostRoutes(router);
  registerReportRoutes(router);
  return router;
}

function registerHostRoutes(router: ServerRouter): void {
  router.get('/api/health', ({ res, deps }) => deps.json(res, 200, deps.health()));
  router.post('/api/rpc', async ({ req, res, deps }) => {
    try {
      deps.json(res, 200, await deps.handleRpc(await deps.readBody(req)));
    } catch (error) {
      deps.json(res, deps.errorStatus(error), { error: deps.errorMessage(error) });
    }
  });
}
