import { createServer } from 'node:http';
import { boundedDiagnostics } from '../contracts/diagnostics.ts';
import { noCadEngine, noConversations, noWork } from './absent-services.ts';
import {
  APP_PATHS,
  ARGS,
  AUTH_CONFIGURED,
  BRELK_SETTINGS,
  DESKTOP_MODE,
  PI_AGENT_DIR,
  PI_EXECUTABLE,
  PYTHON_EXECUTABLE,
  SESSIONS_DIR,
  saveBrelkSetting,
  WEB_CLIENT_DIR,
} from './config.ts';
import { desktopMessageChannel } from './desktop-messages.ts';
import { type CadHealth, hostHealth } from './health.ts';
import { type HostAddresses, hostAddresses } from './host-addresses.ts';
import { HostLifecycle } from './host-lifecycle.ts';
import { errorMessage, errorStatus, writeJson } from './http/answers.ts';
import { createApiDispatch } from './http/api-dispatch.ts';
import { createApiRouter } from './http/api-routes.ts';
import { Authentication } from './http/authentication.ts';
import { hasLocalHostName, isAllowedApiOrigin } from './http/origin.ts';
import { readBody } from './http/request-body.ts';
import { createRequestEntry } from './http/request-entry.ts';
import { attachWebSocketHandler } from './http/websocket.ts';
import { WorkspaceMigration } from './migration/workspace-migration.ts';
import { preparePythonInterpreter } from './processes/python-interpreter.ts';
import { renderReportPdf } from './reports/report-pdf.ts';
import { RpcDispatch } from './rpc-handlers/rpc-dispatch.ts';
import { LiveSessionManager } from './sessions/live-session-manager.ts';
import { inspectPiRuntime } from './sessions/pi-runtime.ts';
import { forEachService, INTERNAL_SERVICE_PATHS, SESSION_SERVICES } from './sessions/session-services.ts';
import { validateHostAccess } from './settings.ts';
import { UpdatePreparation } from './update-preparation.ts';
import { logHostEvent } from './util/diagnostic-log.ts';
import { conflict } from './util/failure.ts';
import { openNativeTarget } from './util/host-platform.ts';
import { pendingWorkspaceTransfers } from './workspaces/pending-transfers.ts';
import { WorkspaceStore } from './workspaces/workspace-store.ts';

/**
 * Where the host is put together: every service is built here, once, and handed what it works with. A service that
 * lands takes the place of its absentee, in a row of its own.
 */

// The agent runtime tells its version while the host is being put together.
const piRuntime = inspectPiRuntime(PI_EXECUTABLE);
piRuntime.catch(() => {}); // `startCli` awaits it and reports the failure.

let addresses: HostAddresses = { endpoint: '', lanUrl: '', tailscaleUrl: '' };
let cadHealth: CadHealth | undefined;

// --- Services, in the order in which they need each other ---

const preparation = new UpdatePreparation();
const sessions = new LiveSessionManager({ endpoints: forEachService(() => '') });
const spatial = noWork;
const video = noWork;
const cad = noCadEngine;
const workspaces = new WorkspaceStore(APP_PATHS.userDataDir, SESSIONS_DIR);
const migration = new WorkspaceMigration(workspaces, {
  agentDir: PI_AGENT_DIR,
  workspaceRoots: [APP_PATHS.scenarioDir, BRELK_SETTINGS.projectsDir].filter(Boolean),
  async recoverTransfers() {}, // No conversation can be moved yet.
  pendingTransfers: () => pendingWorkspaceTransfers(APP_PATHS.userDataDir),
});
const conversations = noConversations;

cad
  .health()
  .catch((error) => ({ ok: false, reason: errorMessage(error) }))
  .then((health) => {
    cadHealth = health;
  });

// --- Commands and routes ---

const rpc = new RpcDispatch({
  handlers: [],
  preparation,
  diagnose: boundedDiagnostics(200),
  assertSystemReady: () => migration.assertSystemReady(),
  assertCurrentSession(sessionId) {
    const session = sessions.get(sessionId);
    if (session && conversations.live(session.conversationId) === session) return;
    throw conflict('conversation_not_active', 'The live conversation binding is no longer current.');
  },
});

const router = createApiRouter({
  beginOperation: (url) => (url.pathname === '/api/health' ? undefined : preparation.beginOperation()),
  sessions,
  workspaces: conversations,
  health: () =>
    hostHealth({
      migration: migration.status(),
      liveSessionCount: sessions.sessions.size,
      ...addresses,
      cad: cadHealth,
    }),
  json: writeJson,
  readBody,
  errorMessage,
  errorStatus,
  handleRpc: (body) => rpc.handleRpcCommand(body),
  renderReportPdf,
});

// --- The server ---

const authentication = new Authentication(
  BRELK_SETTINGS,
  AUTH_CONFIGURED && BRELK_SETTINGS.authEnabled !== false,
  (secret) => saveBrelkSetting('cookieSecret', secret),
);

const server = createServer(
  // A page of the citation list names its citations in its address.
  { maxHeaderSize: 64 * 1024 },
  createRequestEntry({
    webDirectory: WEB_CLIENT_DIR,
    authentication,
    servicePaths: INTERNAL_SERVICE_PATHS,
    handleApiRoute: createApiDispatch({
      preparation,
      migration,
      isLoginRequired: () => authentication.isEnabled,
      resources: [],
      router,
    }),
  }),
);

const webSocket = attachWebSocketHandler({
  server,
  sessions,
  isAllowedOrigin: (req) => isAllowedApiOrigin(req) && (authentication.isEnabled || hasLocalHostName(req)),
  isLoggedIn: (req) => authentication.checkAuth(req).ok,
});

const lifecycle = new HostLifecycle({
  server,
  host: BRELK_SETTINGS.host,
  port: BRELK_SETTINGS.port,
  printsReadyLine: DESKTOP_MODE || ARGS['ready-json'] === true,
  agentDir: PI_AGENT_DIR,
  webDirectory: WEB_CLIENT_DIR,
  parentPid: Number(ARGS['parent-pid'] ?? process.env.BRELK_PARENT_PID),
  preparation,
  sessions: sessions.sessions,
  capabilities: [spatial, video, cad],
  conversations,
  initializeData: () => migration.initialize(),
  refuseData: (reason) => migration.refuse(reason),
  locate(port) {
    addresses = hostAddresses(BRELK_SETTINGS.host, port);
    for (const service of SESSION_SERVICES) sessions.runtime.endpoints[service] = addresses.endpoint;
    return addresses;
  },
  afterStart({ lanUrl }) {
    // A machine without a browser still serves others.
    if (ARGS.open) openNativeTarget(lanUrl).catch(() => {});
  },
  webSocket,
});

/** Starts to serve, or ends with a failure before any port is open. */
export async function startCli(): Promise<void> {
  validateHostAccess(BRELK_SETTINGS);
  if (DESKTOP_MODE) {
    desktopMessageChannel()?.onMessage(({ type }) => {
      if (type === 'orbanquel-agent-host-stop') lifecycle.shutdown('desktop_stop');
    });
  }
  const { command, version } = await piRuntime;
  sessions.setPiVersion(version);
  console.log(`[Brelk] Pi runtime: ${command} ${version}`);
  lifecycle.installProcessHandlers();
  // Outside this promise, so that a port that is none becomes an uncaught failure, which ends the process.
  queueMicrotask(() => lifecycle.listen());
  reportMissingPython();
}

async function reportMissingPython(): Promise<void> {
  const { command } = PYTHON_EXECUTABLE;
  if (await preparePythonInterpreter(command)) return;
  logHostEvent('error', 'python_missing', { command });
  console.error(`[Brelk] Python 3 does not run as '${command}': no conversation can start without it`);
}
