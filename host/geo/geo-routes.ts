/*
 * Connects HTTP paths to the map service, which does the actual work. Requests from the page go
 * through onMap, which finds the live session, reads the body and turns the outcome or an error
 * into JSON. Requests from the agent's tools go through registerGeoTool, and the two that wait for
 * somebody else are also wrapped in held.
 */
import type { JsonRecord } from '../../contracts/common.ts';
import { failureCode } from '../../node/failure.ts';
import type { RouteHandler, ServerRouter } from '../http/router.ts';
import { withRequestSignal } from '../processes/request-signal.ts';
import { resolveLiveSessionParam } from '../sessions/conversation-access.ts';
import type { PiRpcSession } from '../sessions/pi-rpc-session.ts';
import { commitByStatus, registerToolRoute, type ToolCall, type ToolRouteServices } from '../sessions/tool-route.ts';
import type { GeoInteractionService } from './geo-interaction-service.ts';

/** The map's part of the API: what the user's page sends, and what the agent's tools request. */

export interface GeoRouteServices extends ToolRouteServices {
  geo: GeoInteractionService;
}

type GeoCall = ToolCall<GeoRouteServices>;

/**
 * The expression is anchored at both ends, so the path for geo-contexts doesn't match
 * geo-contexts/x and the two routes stay apart. The first group is the conversation, and the
 * second, if the tail has one, is the id.
 */
const at = (tail: string) => new RegExp(`^/api/conversations/([^/]+)/${tail}$`);

export function registerGeoRoutes(router: ServerRouter<GeoRouteServices>): void {
  router
    .post(
      at('geo-contexts'),
      onMap((geo, session, _, body) => geo.createContext(session, body)),
    )
    .get(
      at('geo-contexts/([^/]+)'),
      onMap((geo, session, id) => geo.getContext(session, id)),
    )
    .post(
      at('geo-screenshots'),
      onMap((geo, session, _, body) => geo.saveScreenshot(session, body)),
    )
    .post(
      at('geo-screenshots/([^/]+)/respond'),
      onMap((geo, ...answer) => geo.respondScreenshot(...answer)),
    )
    .post(
      at('geo-interactions/([^/]+)/respond'),
      onMap((geo, ...answer) => geo.respond(...answer)),
    );
  registerGeoTool(router, 'inspect', ({ deps, session, input }) => deps.geo.inspect(session, input));
  registerGeoTool(router, 'request', (call) =>
    held(call, (signal) => call.deps.geo.request(call.session, call.input, signal)),
  );
  registerGeoTool(router, 'screenshot', (call) =>
    held(call, (signal) => call.deps.geo.requestScreenshot(call.session, call.input, signal)),
  );
}

/**
 * The order of session, id and body matters: the respond routes spread these arguments straight
 * into the service's methods.
 */
type Answer = (geo: GeoInteractionService, session: PiRpcSession, id: string, body: unknown) => unknown;

function onMap(answer: Answer): RouteHandler<GeoRouteServices> {
  // Routes without a second group get an empty id, which their callbacks ignore.
  return async ({ req, res, params: [conversation, id = ''], deps }) => {
    const session = resolveLiveSessionParam(res, conversation, deps);
    if (!session) return;
    try {
      // Reading the body, decoding the id and awaiting the answer all happen inside the try. A
      // malformed escape such as a lone % makes decodeURIComponent throw, and that too becomes a
      // JSON error.
      const body = req.method === 'GET' ? undefined : await deps.readBody(req);
      deps.json(res, 200, await answer(deps.geo, session, decodeURIComponent(id), body));
    } catch (error) {
      deps.json(res, deps.errorStatus(error), { error: deps.errorMessage(error), code: failureCode(error) });
    }
  };
}

function registerGeoTool(
  router: ServerRouter<GeoRouteServices>,
  name: string,
  run: (call: GeoCall) => Promise<unknown>,
): void {
  registerToolRoute(router, `geo/${name}`, {
    service: 'geo',
    toolId: `geo.${name}`,
    failure: { code: 'geo_request_failed', phase: 'host', commit: commitByStatus },
    // Passes on the field that an error names, and undefined if it names none.
    failureDetails: (error) => ({ field: (error as JsonRecord).field }),
    run: async (call) => ({ result: await run(call) }),
  });
}

/** The agent's connection stays open for as long as the user needs. Closing it cancels the request. */
function held<Result>({ req, res }: GeoCall, wait: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
  return withRequestSignal(req, res, wait);
}
