/*
 * Binds the HTTP routes for workspaces, conversations, migration, runtimes and files to calls on
 * the host and its collaborators. Every handler is wrapped by endpoint, which builds the call from
 * the route context, turns a returned value into a 200 answer and a thrown error into a JSON
 * failure. Handlers that stream or write their own answer are recognised by the headers they have
 * already sent. Request bodies pass through readInput, so the shared checks run before a handler
 * looks at its own members.
 */
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { Failure, failureCode } from '../../node/failure.ts';
import { openNative, serveFileContent, serveFiles, servePreview, serveRawFile } from '../http/file-api-handler.ts';
import { writeLongJson } from '../http/long-answer.ts';
import type { RouteContext, RouteHandler, ServerRouter } from '../http/router.ts';
import { withRequestSignal } from '../processes/request-signal.ts';
import type { WorkspaceHost } from './workspace-host.ts';

/**
 * The routes for workspaces, conversations and the results of the inventory. The result of each handler is returned as
 * JSON.
 */

export interface WorkspaceRouteServices {
  workspaces: WorkspaceHost;
}

/**
 * Built anew by endpoint for each request. What the id names depends on the route: a workspace, a
 * conversation or a migration item.
 */
interface Call extends RouteContext<WorkspaceRouteServices> {
  host: WorkspaceHost;
  /** The id in the path, or an empty text if the path has none. */
  id: string;
}

/** Returns the answer, unless it has already answered the request itself. */
type Endpoint = (call: Call) => unknown;

/** Members that are never accepted, because clients name workspaces and conversations by id and never by path. */
const REFUSED_MEMBERS = ['cwd', 'filePath', 'outputPath', 'useCurrentConfiguration', 'deleteWorkspace'];

export function registerWorkspaceApi(router: ServerRouter<WorkspaceRouteServices>): void {
  router
    .get(
      '/api/workspaces',
      endpoint(({ host }) => host.index()),
    )
    .get(
      workspace(),
      endpoint(({ host, id }) => host.workspace(id)),
    )
    .patch(
      workspace(),
      endpoint(async (call) => call.host.editWorkspace(call.id, await readInput(call))),
    )
    .post(
      '/api/conversations',
      endpoint(async (call) => call.host.create(await readInput(call))),
    )
    .get(
      '/api/conversations/search',
      endpoint(({ host, req, res, url }) =>
        withRequestSignal(req, res, (signal) => host.search(url.searchParams.get('q') ?? '', signal)),
      ),
    )
    .get(
      conversation('/(?:snapshot|history)'),
      endpoint(async ({ host, id, res, url }) =>
        writeLongJson(res, await host.snapshot(id, url.searchParams.get('part') === 'end')),
      ),
    )
    .post(
      conversation('/activate'),
      endpoint(async (call) => call.host.activate(call.id, await readInput(call))),
    )
    .post(conversation('/close'), endpoint(close))
    .post(
      conversation('/move'),
      endpoint(async (call) => call.host.moveConversation(call.id, await readInput(call))),
    )
    .patch(
      conversation(),
      endpoint(async (call) => call.host.renameConversation(call.id, await readInput(call))),
    )
    .delete(
      conversation(),
      endpoint(async (call) => deletionOf(call).conversation(call.id, await readInput(call))),
    )
    .post(
      workspace('/unlist'),
      endpoint(async (call) => call.host.unlist(call.id, await readInput(call))),
    )
    .post(
      workspace('/delete'),
      endpoint(async (call) => deletionOf(call).workspace(call.id, await readInput(call))),
    );
  registerMigrationRoutes(router);
  registerRuntimeRoutes(router);
  registerFileRoutes(router);
}

/**
 * A source can be addressed in two ways here: by its migration item id, or by a workspace id that
 * migrationItem first translates into an item id.
 */
function registerMigrationRoutes(router: ServerRouter<WorkspaceRouteServices>): void {
  router
    .post(workspace('/migration/delete'), endpoint(deleteSource))
    .get(
      '/api/migration',
      endpoint(({ host }) => host.migrationStatus()),
    )
    .get(
      /^\/api\/migration\/items\/([^/]+)$/,
      endpoint(({ host, id }) => host.collaborators.runner.report(id)),
    )
    .post('/api/migration/resume', endpoint(resumeMigration))
    .post('/api/migration/resolve', endpoint(resolveSource))
    .get(
      workspace('/migration'),
      endpoint(({ host, id }) => host.collaborators.runner.report(host.migrationItem(id).id)),
    )
    .post(workspace('/migration/resolve'), endpoint(resolveWorkspaceSource));
}

/**
 * The two routes work as a pair: recovery demands a generation, and the diagnostics show the
 * current one.
 */
function registerRuntimeRoutes(router: ServerRouter<WorkspaceRouteServices>): void {
  router
    .get(workspace('/runtime-diagnostics'), endpoint(runtimeDiagnostics))
    .post(workspace('/runtime-recovery'), endpoint(recoverRuntime));
}

function registerFileRoutes(router: ServerRouter<WorkspaceRouteServices>): void {
  // GET and HEAD share this handler. The request, response and URL are taken out of the call, so
  // the URL has to be put back for requestedFile.
  const serveRaw = endpoint(async ({ req, res, url, ...call }) =>
    serveRawFile(req, res, await requestedFile({ ...call, url }), url.searchParams.get('download') === '1'),
  );
  const servePicture = endpoint(async (call) => servePreview(call.req, call.res, await requestedFile(call)));
  router
    .get(
      conversation('/files'),
      endpoint(async (call) => serveFiles(call.res, await requestedFile(call), call.host.target(call.id).directory)),
    )
    .get(
      conversation('/files/content'),
      endpoint(async (call) => serveFileContent(call.res, await requestedFile(call))),
    )
    .get(conversation('/files/preview'), servePicture)
    .head(conversation('/files/preview'), servePicture)
    .get(conversation('/files/raw'), serveRaw)
    .head(conversation('/files/raw'), serveRaw)
    .post(conversation('/open'), endpoint(openFile));
}

/**
 * A missing stopCurrent counts as false. Other non-boolean values never get this far, because
 * readInput refuses them.
 */
async function close(call: Call): Promise<unknown> {
  const { stopCurrent } = await readInput(call);
  return call.host.collaborators.runtime.close(call.id, stopCurrent === true);
}

function deletionOf({ host }: Call) {
  return host.collaborators.deletion;
}

async function deleteSource(call: Call): Promise<unknown> {
  const input = await readInput(call);
  return call.host.collaborators.runner.deleteIsolated(call.host.migrationItem(call.id).id, input);
}

async function resumeMigration({ host }: Call): Promise<unknown> {
  const { migration } = host.collaborators;
  // This is awaited, so a failed initialization is answered as an error and no conversion starts.
  await migration.initialize();
  // The conversions aren't awaited, so the answer says only that they were accepted. The empty
  // catch keeps a failed run from becoming an unhandled rejection.
  host.startConversions().catch(() => {}); // The report of each source says what became of it.
  return { accepted: true, migration: migration.status() };
}

async function resolveSource(call: Call): Promise<unknown> {
  const input = await readInput(call);
  if (typeof input.itemId !== 'string') throw new Failure('A migration itemId is required.');
  return thenConvert(call, call.host.collaborators.runner.resolveSource(input.itemId, input));
}

/** Other folders may have been waiting for a decision on this one. */
async function thenConvert<Result>({ host }: Call, decision: Promise<Result>): Promise<Result> {
  // If the decision is rejected, the error goes to endpoint and no conversions are started.
  const decided = await decision;
  host.startConversions().catch(() => {}); // The report of each source says what became of it.
  return decided;
}

async function resolveWorkspaceSource(call: Call): Promise<unknown> {
  const input = await readInput(call);
  const { runner } = call.host.collaborators;
  const itemId = call.host.migrationItem(call.id).id;
  // With a text sourceId, the decision concerns one private source and starts no conversions.
  // Otherwise it settles the item as a whole, and conversions follow.
  return typeof input.sourceId === 'string'
    ? runner.resolvePrivate(itemId, input)
    : thenConvert(call, runner.resolveSource(itemId, input));
}

function runtimeDiagnostics({ host, id }: Call): unknown {
  const directory = registeredDirectory(host, id);
  if (directory === undefined) throw new Failure('Workspace is unavailable.');
  return host.collaborators.gate.diagnostics(directory);
}

async function recoverRuntime(call: Call): Promise<unknown> {
  const { migration, gate } = call.host.collaborators;
  const { generation, action } = await readInput(call);
  migration.assertSystemReady();
  const directory = registeredDirectory(call.host, call.id);
  const isKnownAction = action === 'recheck' || action === 'stop-owned';
  // All three are checked together, after the body has been read and the system is known to be
  // ready. For example, a text generation with the action "stop" is refused, because only
  // "recheck" and "stop-owned" are known.
  if (directory === undefined || typeof generation !== 'string' || !isKnownAction) {
    throw new Failure('A current runtime generation and recovery action are required.');
  }
  return gate.recover(directory, generation, action);
}

/** This also works for a workspace that can't be opened, because its runtime may be the reason. */
function registeredDirectory(host: WorkspaceHost, workspaceId: string): string | undefined {
  const { store, migration } = host.collaborators;
  const entry = store.catalog().entries.find((candidate) => candidate.workspaceId === workspaceId);
  // The catalog takes precedence. The migration items are read only if the catalog has no entry
  // for the id; undefined means that neither knows it.
  return entry?.path ?? migration.read().items.find((item) => item.workspaceId === workspaceId)?.path;
}

function requestedFile({ host, id, url }: Pick<Call, 'host' | 'id' | 'url'>): Promise<string> {
  // A missing parameter is null in URLSearchParams and becomes undefined here, whereas "?path="
  // stays an empty text.
  return host.reachFile(id, url.searchParams.get('path') ?? undefined);
}

async function openFile(call: Call): Promise<unknown> {
  const { path } = await readInput(call);
  // The path may be left out; reachFile then gets undefined, just as for a file request without a
  // path parameter.
  if (path !== undefined && typeof path !== 'string') throw new Failure('Invalid file path.');
  await openNative(await call.host.reachFile(call.id, path));
  return { opened: true };
}

async function readInput({ req, deps }: RouteContext): Promise<JsonRecord> {
  const input = asRecord(await deps.readBody(req));
  // A refused member counts by its presence, not its value, so even {"cwd": null} is rejected.
  // Checking stopCurrent here spares the handlers that pass the whole input on from doing it.
  const isValid =
    input !== undefined &&
    !REFUSED_MEMBERS.some((member) => member in input) &&
    (input.stopCurrent === undefined || typeof input.stopCurrent === 'boolean');
  if (isValid) return input;
  const message = 'Invalid workspace operation input; use explicit workspace/conversation identities.';
  throw new Failure(message, { code: 'invalid_workspace_input', status: 400 });
}

function endpoint(run: Endpoint): RouteHandler<WorkspaceRouteServices> {
  return async (context) => {
    const { res, params, deps } = context;
    try {
      // Decoding happens inside the try, so a malformed escape such as "%ZZ" throws a URIError and
      // is answered with 400. It also comes after route matching, so "a%2Fb" matches as one
      // segment and then becomes the id "a/b".
      const result = await run({ ...context, host: deps.workspaces, id: decodeURIComponent(params[0] ?? '') });
      if (!res.headersSent) deps.json(res, 200, result);
    } catch (error) {
      // Once headers are out, the status can't be changed and a second answer can't be sent, so
      // the error is left to the caller of the handler.
      if (res.headersSent) throw error;
      deps.json(res, statusOf(error), failureBody(error, deps.errorMessage(error)));
    }
  };
}

/**
 * A numeric status on the error wins. Without one, syntax and URI errors give 400, and everything
 * else gives 409, including unexpected errors.
 */
function statusOf(error: unknown): number {
  const status = asRecord(error)?.status;
  if (typeof status === 'number') return status;
  return error instanceof SyntaxError || error instanceof URIError ? 400 : 409;
}

/** Returns everything in the failure that helps to deal with it. */
function failureBody(error: unknown, message: string): JsonRecord {
  // A thrown value that isn't a record yields no details, but the answer still has a message and a
  // code. Members the error lacks are undefined, which JSON.stringify leaves out.
  const { details, diagnostics, migration, volumes, report, itemId, conversationId, liveSessionId, work } =
    asRecord(error) ?? {};
  const code = failureCode(error) ?? 'workspace_operation_failed';
  return {
    error: message,
    code,
    details,
    diagnostics,
    migration,
    volumes,
    report,
    itemId,
    conversationId,
    liveSessionId,
    work,
  };
}

/**
 * The tail is inserted as pattern source, not as literal text. The anchors and the slash-free id
 * keep the routes apart: "/api/workspaces/a/delete" matches workspace('/delete') but not
 * workspace().
 */
function workspace(tail = ''): RegExp {
  return new RegExp(`^/api/workspaces/([^/]+)${tail}$`);
}

/**
 * The id must remain the first capturing group, because endpoint reads params[0]. The alternatives
 * in the snapshot route are therefore grouped without capturing, which leaves the id as the only
 * parameter.
 */
function conversation(tail = ''): RegExp {
  return new RegExp(`^/api/conversations/([^/]+)${tail}$`);
}
