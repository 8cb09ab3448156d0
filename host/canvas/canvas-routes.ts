/*
 * Serves four POST routes over the canvas service, two for the user and two for the agent. Each is
 * described by a CanvasWork function, which takes the service, the live session and a JSON body
 * and returns the JSON to send. The two register helpers supply the rest: they find the session,
 * read the input and turn errors into answers.
 */
import { missingHandles } from '../../contracts/canvas-cad.ts';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { present } from '../../contracts/parser-kit.ts';
import type { ServerRouter } from '../http/router.ts';
import { resolveLiveSessionParam } from '../sessions/conversation-access.ts';
import type { PiRpcSession } from '../sessions/pi-rpc-session.ts';
import { commitByStatus, registerToolRoute, type ToolRouteServices } from '../sessions/tool-route.ts';
import type { CanvasService } from './canvas-service.ts';

export interface CanvasRouteServices extends ToolRouteServices {
  canvas: CanvasService;
}

type CanvasWork = (canvas: CanvasService, session: PiRpcSession, body: JsonRecord) => Promise<JsonRecord>;

/** The canvas routes, for the person who looks at it and for the agent that shows things on it. */
export function registerCanvasRoutes(router: ServerRouter<CanvasRouteServices>): void {
  const presentation: CanvasWork = async (canvas, session, body) => ({
    ...(await canvas.presentResource(session, body)),
  });
  registerForUser(router, 'canvas-presentations', presentation);
  registerForUser(router, 'canvas-contexts', async (canvas, session, body) => ({
    context: await canvas.createContext(session, body),
  }));
  registerForAgent(router, 'present', presentation);
  // The notice is worked out per context from its own selection, so the agent gets it beside the
  // context it concerns.
  registerForAgent(router, 'inspect', async (canvas, session, { contextIds }) => ({
    contexts: (await canvas.inspectContexts(session, contextIds)).map((context) => ({
      ...context,
      ...present({ notice: missingHandles(context.selection) }),
    })),
  }));
}

function registerForUser(router: ServerRouter<CanvasRouteServices>, name: string, work: CanvasWork): void {
  router.post(new RegExp(`^/api/conversations/([^/]+)/${name}$`), async ({ req, res, params, deps }) => {
    const session = resolveLiveSessionParam(res, params[0], deps);
    if (!session) return;
    try {
      // A body that isn't a record becomes {}, so the service itself reports which fields are
      // missing. The body is read inside the try, so a failure to read it is answered as JSON too.
      deps.json(res, 200, await work(deps.canvas, session, asRecord(await deps.readBody(req)) ?? {}));
    } catch (error) {
      deps.json(res, deps.errorStatus(error), { error: deps.errorMessage(error) });
    }
  });
}

function registerForAgent(router: ServerRouter<CanvasRouteServices>, name: string, work: CanvasWork): void {
  registerToolRoute(router, `canvas/${name}`, {
    service: 'canvas',
    toolId: `canvas.${name}`,
    failure: { code: 'canvas_request_failed', phase: 'host', commit: commitByStatus },
    // Passes on the field that an error names; for an error without one it is undefined.
    failureDetails: (error) => ({ field: asRecord(error)?.field }),
    run: ({ deps, session, input }) => work(deps.canvas, session, input),
  });
}
