import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Socket } from 'node:net';
import { refuse, writeFailure, writeJson } from './answers.ts';
import { type Authentication, type AuthVerdict, sendAuthRequired } from './authentication.ts';
import { hasRoom } from './connection-limits.ts';
import { ForeignFiles } from './foreign-files.ts';
import { isAskedByOtherSite, isCalledLocalhost, unmistakableAddress } from './origin.ts';
import { requestUrl } from './request-url.ts';
import { sendLeavingWorker } from './service-worker.ts';
import { serveWebClientFile, writeText } from './static-files.ts';

const NO_LOGIN: AuthVerdict = { ok: false, via: 'none' };
/** Is answered at once, so nobody can give it up while others rely on it. */
const CLEARING_REQUEST = '/api/migration?clear-cache';

export interface RequestEntryOptions {
  webDirectory: string;
  authentication: Authentication;
  /**
   * The routes of the agents' tools. Their callers have no login, so each route checks the service token of its session
   * instead.
   */
  servicePaths: ReadonlySet<string>;
  /** Whether the account that opened the connection may use this host at all. */
  isForAccount(socket: Socket): Promise<boolean>;
  /** Whether an agent of this host can have sent the request. */
  isFromAgent(req: IncomingMessage): Promise<boolean>;
  /** Returns what anybody may know about the host. */
  publicHealth(): object;
  handleApiRoute(req: IncomingMessage, res: ServerResponse, url: URL, isKnown: boolean): Promise<void>;
}

/**
 * Handles every HTTP request. It refuses what no page of the host would send, checks the login, and passes the request
 * to the API or serves a file of the workbench.
 */
export function createRequestEntry(options: RequestEntryOptions) {
  const { webDirectory, authentication, servicePaths, isForAccount, isFromAgent, publicHealth, handleApiRoute } =
    options;
  const foreignFiles = new ForeignFiles();

  async function answer(req: IncomingMessage, res: ServerResponse): Promise<void> {
    const url = requestUrl(req);
    if (!url) return writeText(res, 400, 'Bad Request');
    if (req.headers['service-worker'] === 'script') return sendLeavingWorker(res);
    const path = url.pathname;
    const isApi = path.startsWith('/api/');
    const isHealth = path === '/api/health';
    // Another program may use this port tomorrow, and its page could read what the browser has cached.
    if (isApi) res.setHeader('Cache-Control', 'private, no-store');
    if (isCalledLocalhost(req)) {
      // Scripts everywhere look for a host under this name.
      if (isHealth && req.method === 'GET') return writeJson(res, 200, publicHealth());
      return leadAway(res, unmistakableAddress(req, url), isApi);
    }
    if (isApi && isAskedByOtherSite(req)) return refuse(res, 403, { error: 'Origin not allowed' });
    if (req.method === 'GET' && path === '/api/auth/session') {
      return writeJson(res, 200, { enabled: false, username: null });
    }
    if (req.method === 'POST' && servicePaths.has(path)) {
      // This comes before any of the body is stored, because these callers identify themselves only in the body.
      if (!(await isFromAgent(req))) return refuse(res, 403, { error: 'Only agents of this host are answered here' });
      return handleApiRoute(req, res, url, false);
    }

    const isInvited = await isForAccount(req.socket);
    if (!isInvited && !isHealth) {
      const error = 'This host answers only the user who started it. With a login and --remote it answers others too';
      return refuse(res, 403, { error, code: 'another_user' });
    }
    const verdict = isInvited ? await authentication.checkAuth(req) : NO_LOGIN;
    if (!verdict.ok && !isHealth) return sendAuthRequired(req, res, verdict);
    authentication.maybeSetSessionCookie(req, res, verdict);

    if (isApi) {
      if (verdict.ok) await foreignFiles.clear(req, res, `${path}${url.search}` === CLEARING_REQUEST);
      return handleApiRoute(req, res, url, verdict.ok);
    }
    // Earlier versions used this address, and there may still be bookmarks.
    if (path === '/legacy' || path.startsWith('/legacy/')) return writeText(res, 404, 'Not Found');
    return serveWebClientFile(req, res, webDirectory);
  }

  return (req: IncomingMessage, res: ServerResponse): void => {
    if (hasRoom(req, res)) answer(req, res).catch((error) => writeFailure(res, error));
  };
}

/** Redirects people to the address, and tells programs about it. */
function leadAway(res: ServerResponse, address: string, isApi: boolean): void {
  if (isApi) {
    const error = `The name localhost may lead to a server of somebody else: ask for http:${address}`;
    refuse(res, 403, { error, code: 'ambiguous_name' });
    return;
  }
  // The redirect is temporary, because the same address may belong to another program tomorrow.
  res.writeHead(307, { Location: address, 'Cache-Control': 'no-store' });
  res.end();
}
