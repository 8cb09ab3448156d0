import type { IncomingMessage, ServerResponse } from 'node:http';
import { AGENT_HOST_PROTOCOL_VERSION, HOST_PROTOCOL_HEADER } from '../../contracts/host-protocol.ts';
import { failureCode, messageOf } from '../../node/failure.ts';
import type { UpdatePreparation } from '../update-preparation.ts';
import { errorStatus, refuse, writeFailure, writeJson } from './answers.ts';
import type { ResourceRoute } from './conversation-resource.ts';
import { hasLocalAddress, isAllowedApiOrigin } from './origin.ts';
import type { ServerRouter } from './router.ts';

const PROTOCOL_METHODS = ['POST', 'PATCH', 'DELETE'];
const ALLOWED_METHODS = 'GET, POST, PATCH, DELETE, OPTIONS';
/**
 * These paths stay open while the data isn't known to be valid, because people need them to find out why and to repair
 * it.
 */
const DIAGNOSTIC_PATH =
  /^\/api\/(health$|migration|workspaces\/[^/]+\/(migration|runtime-diagnostics|runtime-recovery)(\/resolve)?$)/;

export interface ApiDispatchOptions {
  preparation: UpdatePreparation;
  migration: { assertSystemReady(): void; status(): object };
  isLoginRequired: () => boolean;
  /** Waits for the drives at which the route will look. */
  reachFolders(path: string): Promise<void>;
  /** Returns what anybody may know about the host. */
  publicHealth: () => object;
  resources: readonly ResourceRoute[];
  router: ServerRouter;
}

/**
 * Creates the handler for all API requests. It applies the checks in a fixed order before the request reaches its
 * route, and it answers every request.
 */
export function createApiDispatch(options: ApiDispatchOptions) {
  const { preparation, migration, reachFolders, isLoginRequired, publicHealth, resources, router } = options;

  return async function handleApiRoute(
    req: IncomingMessage,
    res: ServerResponse,
    url: URL,
    isKnown: boolean,
  ): Promise<void> {
    // If the client went away while it was being identified, its route would wait for the end of the body for ever.
    if (res.destroyed) return;
    const path = url.pathname;
    const isHealth = path === '/api/health';
    if (!isHealth) {
      try {
        preparation.beginOperation()();
      } catch (error) {
        return writeJson(res, 503, { error: messageOf(error), code: 'update_preparing' });
      }
    }

    if (!setCorsForAllowedOrigin(req, res)) return refuse(res, 403, { error: 'Origin not allowed' });
    if (!isLoginRequired() && !isHealth && !hasLocalAddress(req)) {
      const address = `http://127.0.0.1:${req.socket.localPort}`;
      const error = `Under this name, the workbench opens only with a login. Without one, open ${address} on the machine where it runs.`;
      return refuse(res, 403, { error });
    }
    const isForAnybody = isHealth && !(isKnown && (isLoginRequired() || hasLocalAddress(req)));
    if (isForAnybody && req.method === 'GET') return writeJson(res, 200, publicHealth());
    if (req.method === 'OPTIONS') {
      res.writeHead(200);
      res.end();
      return;
    }
    if (isForAnybody) return refuse(res, 404, { error: 'Not found' });

    const needsProtocol = PROTOCOL_METHODS.includes(req.method ?? '') && !path.startsWith('/api/internal/');
    if (needsProtocol && req.headers[HOST_PROTOCOL_HEADER.toLowerCase()] !== String(AGENT_HOST_PROTOCOL_VERSION)) {
      return writeJson(res, 426, {
        code: 'unsupported_client',
        error: 'Client protocol is incompatible. Upgrade or restart the client.',
        expectedProtocolVersion: AGENT_HOST_PROTOCOL_VERSION,
      });
    }

    // Commands are checked individually, because a few of them must run before the data is ready.
    if (path !== '/api/rpc' && !DIAGNOSTIC_PATH.test(path)) {
      try {
        migration.assertSystemReady();
      } catch (error) {
        return writeJson(res, 503, {
          code: 'system_not_ready',
          error: messageOf(error),
          migration: migration.status(),
        });
      }
    }

    try {
      await reachFolders(path);
      for (const serve of resources) {
        const answer = serve(req, res, path);
        if (answer) return await answer;
      }
    } catch (error) {
      const isMissing = ['ENOENT', 'ENOTDIR'].includes(failureCode(error) ?? '');
      return writeFailure(res, error, isMissing ? 404 : errorStatus(error));
    }

    try {
      if (!(await router.dispatch(req, res, url))) writeJson(res, 404, { error: 'Not found' });
    } catch (error) {
      writeFailure(res, error);
    }
  };
}

function setCorsForAllowedOrigin(req: IncomingMessage, res: ServerResponse): boolean {
  if (!isAllowedApiOrigin(req)) return false;
  if (req.headers.origin !== undefined) {
    res.setHeader('Access-Control-Allow-Origin', req.headers.origin);
    res.setHeader('Vary', 'Origin');
    res.setHeader('Access-Control-Allow-Methods', ALLOWED_METHODS);
    res.setHeader('Access-Control-Allow-Headers', `Content-Type, ${HOST_PROTOCOL_HEADER}`);
  }
  return true;
}
