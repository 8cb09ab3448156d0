import type { IncomingMessage, ServerResponse } from 'node:http';
import { writeFailure, writeJson } from './answers.ts';
import { type Authentication, sendAuthRequired } from './authentication.ts';
import { requestUrl } from './request-url.ts';
import { serveWebClientFile, writeText } from './static-files.ts';

export interface RequestEntryOptions {
  webDirectory: string;
  authentication: Authentication;
  /** The agent tool routes: their callers hold no login, each route asks for its session's service token instead. */
  servicePaths: ReadonlySet<string>;
  handleApiRoute(req: IncomingMessage, res: ServerResponse, url: URL): Promise<void>;
}

/** Where every HTTP request arrives: the login, then the API or a file of the workbench. */
export function createRequestEntry(options: RequestEntryOptions) {
  const { webDirectory, authentication, servicePaths, handleApiRoute } = options;

  async function answer(req: IncomingMessage, res: ServerResponse): Promise<void> {
    const url = requestUrl(req);
    if (!url) return writeText(res, 400, 'Bad Request');
    const path = url.pathname;
    if (req.method === 'GET' && path === '/api/auth/session') {
      return writeJson(res, 200, { enabled: false, username: null });
    }
    if (req.method === 'POST' && servicePaths.has(path)) return handleApiRoute(req, res, url);

    const verdict = authentication.checkAuth(req);
    if (!verdict.ok && path !== '/api/health') return sendAuthRequired(req, res);
    authentication.maybeSetSessionCookie(req, res, verdict);

    if (path.startsWith('/api/')) return handleApiRoute(req, res, url);
    // An address of earlier versions, of which bookmarks may still exist.
    if (path === '/legacy' || path.startsWith('/legacy/')) return writeText(res, 404, 'Not Found');
    return serveWebClientFile(req, res, webDirectory);
  }

  return (req: IncomingMessage, res: ServerResponse): void => {
    answer(req, res).catch((error) => writeFailure(res, error));
  };
}
