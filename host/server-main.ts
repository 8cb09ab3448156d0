/*
 * Puts the host together while the module loads, and begins to serve when `startCli` is called.
 * The services come first, then the commands and routes that use them, then the server, its web
 * socket and its lifecycle. Several services need one that is created further down. They reach it
 * through an arrow function that reads the constant when it is called, so none of these functions
 * may run before loading has passed that constant. A request goes through the request entry and
 * the API dispatch to the router, which hands command bodies to `rpc`. The data is opened
 * separately, by `openData`, which the lifecycle and the migration call.
 */
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { Socket } from 'node:net';
import { join, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { boundedDiagnostics } from '../contracts/diagnostics.ts';
import { logHostError, logHostEvent } from '../node/diagnostic-log.ts';
import { askDrives, isSilent } from '../node/drives.ts';
import { conflict, Failure } from '../node/failure.ts';
import { openNativeTarget } from '../node/host-platform.ts';
import { createApiRouter } from './api-routes.ts';
import { CadInvocations } from './cad/cad-invocations.ts';
import { CAD_RESULTS } from './cad/cad-results.ts';
import { CadService } from './cad/cad-service.ts';
import { CanvasService } from './canvas/canvas-service.ts';
import { verifyCitationFile } from './citations/citation-files.ts';
import { planCitationMigration } from './citations/citation-migration.ts';
import { citationResourceRoute } from './citations/citation-routes.ts';
import { CitationService } from './citations/citation-service.ts';
import { transferCitations } from './citations/transfer-citations.ts';
import {
  APP_PATHS,
  ARGS,
  AUTH_CONFIGURED,
  BRELK_SETTINGS,
  BUILTIN_MODULE_MANIFESTS,
  DEFAULT_DOMAIN_ID,
  DESKTOP_MODE,
  expandHome,
  FFMPEG_EXECUTABLES,
  LOCAL_MODULE_MANIFESTS,
  PI_AGENT_DIR,
  PI_EXECUTABLE,
  PLATFORM_VERSION,
  PROJECT_SYSTEM_PROMPT_PATH,
  PYTHON_EXECUTABLE,
  readSettings,
  SESSIONS_DIR,
  saveBrelkSetting,
  WEB_CLIENT_DIR,
} from './config.ts';
import { desktopMessageChannel } from './desktop-messages.ts';
import { attachDesktopUpdateChannel } from './desktop-update.ts';
import { GeoInteractionService } from './geo/geo-interaction-service.ts';
import { GEO_RESULTS, geoResourceRoute } from './geo/geo-resources.ts';
import { type CadHealth, type HostHealth, hostHealth, publicHealth } from './health.ts';
import { type HostAddresses, hostAddresses } from './host-addresses.ts';
import { HostLifecycle } from './host-lifecycle.ts';
import { errorMessage, errorStatus, writeJson } from './http/answers.ts';
import { createApiDispatch } from './http/api-dispatch.ts';
import { Authentication } from './http/authentication.ts';
import { answerBrokenRequests } from './http/broken-requests.ts';
import { limitConnections } from './http/connection-limits.ts';
import { hasLocalAddress, isAllowedApiOrigin } from './http/origin.ts';
import { isFromAgent, isFromOwnUser, TELLS_USERS } from './http/peer-user.ts';
import { readBody } from './http/request-body.ts';
import { createRequestEntry } from './http/request-entry.ts';
import { freshAddress } from './http/static-files.ts';
import { attachWebSocketHandler } from './http/websocket.ts';
import { forgetConverted } from './migration/converted-leftovers.ts';
import { renewRecords } from './migration/renewed-records.ts';
import { WorkspaceMigration } from './migration/workspace-migration.ts';
import { WorkspaceMigrationRunner } from './migration/workspace-migration-runner.ts';
import { discoverLocalModels } from './models/local-models.ts';
import { validateWorkspaceModel } from './models/model-check.ts';
import { PiModelConfig } from './models/pi-model-config.ts';
import { PiModelRuntime } from './models/pi-model-runtime.ts';
import { PiModels } from './models/pi-models.ts';
import { preferUnpackedPath, resolveModuleDirectory } from './modules/application-archive.ts';
import { currentPlatformOverview } from './modules/current-overview.ts';
import { createModuleRpcHandlers } from './modules/module-commands.ts';
import { assetOverrides, ModulePlatform } from './modules/module-platform.ts';
import { confirmDesktopModuleTrust, ensureSessionModuleTrust, ModuleTrustStore } from './modules/module-trust.ts';
import { currentSessionOptions } from './modules/session-options.ts';
import { toolContractFiles } from './modules/tool-bindings.ts';
import { ToolRequests } from './modules/tool-requests.ts';
import { piRuntime } from './pi-version.ts';
import { projectAdapter } from './project-adapter.ts';
import { renderReportPdf } from './reports/report-pdf.ts';
import { createNativeRpcHandlers } from './rpc-handlers/agent-commands.ts';
import { createModelRpcHandlers } from './rpc-handlers/model-commands.ts';
import { createAuthRpcHandlers, createPlatformRpcHandlers } from './rpc-handlers/platform-commands.ts';
import { RpcDispatch } from './rpc-handlers/rpc-dispatch.ts';
import { conversationAttachmentIds, copySessionAttachments } from './sessions/attachment-copies.ts';
import { LiveSessionManager } from './sessions/live-session-manager.ts';
import { PiRpcSession } from './sessions/pi-rpc-session.ts';
import { copyResults } from './sessions/result-copies.ts';
import { attachmentFilePath, resolveSessionAttachments } from './sessions/session-attachments.ts';
import { SessionHistories } from './sessions/session-histories.ts';
import { buildSessionPiLaunch } from './sessions/session-launch.ts';
import { forEachService, SESSION_SERVICES } from './sessions/session-services.ts';
import { bringOwnFiles } from './sessions/user-file-copies.ts';
import { isOpenToOthers, loginRequirement, validateHostAccess } from './settings.ts';
import { SPATIAL_RESULTS, SpatialAnalysisService } from './spatial/spatial-analysis-service.ts';
import { SpatialInvocations } from './spatial/spatial-invocations.ts';
import { UpdatePreparation } from './update-preparation.ts';
import { UrbanRailVitalityDemoService } from './urban-rail/urban-rail-vitality-demo-service.ts';
import { removeExecutionMetadata } from './util/execution-owner.ts';
import { VIDEO_RESULTS } from './video/video-resources.ts';
import { videoResourceRoute } from './video/video-routes.ts';
import { VideoService } from './video/video-service.ts';
import { WorkspaceDeletion } from './workspaces/deletion/workspace-deletion.ts';
import { hideFromGit } from './workspaces/folders/reserved-directory.ts';
import { provenTaskDirectory, removeTaskDirectory, taskDirectoryPrefix } from './workspaces/folders/task-directory.ts';
import { removeLeftOvers } from './workspaces/left-overs.ts';
import { WorkspaceTransfer } from './workspaces/moves/workspace-transfer.ts';
import { ConversationRuntime } from './workspaces/running/conversation-runtime.ts';
import { WorkspaceRuntimeGate } from './workspaces/running/workspace-runtime.ts';
import { settleCreations } from './workspaces/unfinished-creations.ts';
import { WorkspaceHost } from './workspaces/workspace-host.ts';
import { type AssemblePlan, WorkspaceService } from './workspaces/workspace-service.ts';
import { WorkspaceStore } from './workspaces/workspace-store.ts';

/** This is where the host is put together. Every service is created here, once, and gets its collaborators. */

let addresses: HostAddresses = { endpoint: '', lanUrl: '', tailscaleUrl: '' };
/**
 * Stays undefined until the check of the CAD engine has finished, and `health` reports it as it is
 * at that moment.
 */
let cadHealth: CadHealth | undefined;

/** Only Linux can tell who opens a connection. Elsewhere, the accounts of a machine aren't kept apart. */
const tellsUsers = TELLS_USERS || process.platform !== 'linux';
/**
 * The reason why the login must stay on, or undefined if it may be switched off. It is used twice:
 * `set_auth` answers with it when someone tries to switch the login off, and `authentication`
 * starts enabled because of it, even if the saved setting says false, provided that credentials
 * are configured.
 */
const requirement = loginRequirement(BRELK_SETTINGS, tellsUsers);

// --- Services, in the order in which they need each other ---

const taskParents = [...new Set([APP_PATHS.scenarioDir, BRELK_SETTINGS.projectsDir].filter(Boolean))];
/**
 * Where each capability records its calls. When a conversation is deleted, its records are removed from all of these
 * folders.
 */
const executionLedgers = {
  cad: join(PI_AGENT_DIR, 'executions', 'cad'),
  spatial: join(PI_AGENT_DIR, 'executions', 'spatial'),
};

const modules = new ModulePlatform({
  platformVersion: PLATFORM_VERSION,
  modulesDir: APP_PATHS.modulesDir,
  builtinModules: BUILTIN_MODULE_MANIFESTS,
  externalModules: LOCAL_MODULE_MANIFESTS,
  assetOverrides: assetOverrides(process.env),
  enabledModuleIds: BRELK_SETTINGS.enabledModuleIds,
  saveEnabledModuleIds: (ids) => saveBrelkSetting('enabledModuleIds', ids),
  pi: PI_EXECUTABLE,
  python: PYTHON_EXECUTABLE,
});
/**
 * Outside the desktop, the function that confirms a module always answers false, so no
 * confirmation can come from there.
 */
const moduleTrust = new ModuleTrustStore(
  join(APP_PATHS.settingsDir, 'module-trust.json'),
  DESKTOP_MODE ? confirmDesktopModuleTrust : async () => false,
);
const toolRequests = new ToolRequests(APP_PATHS.appRoot);
const overviewOptions = {
  platform: modules,
  toolRequests,
  paths: APP_PATHS,
  storage: { root: PI_AGENT_DIR, scenario: BRELK_SETTINGS.projectsDir || APP_PATHS.scenarioDir },
  defaultDomainId: DEFAULT_DOMAIN_ID,
};
/**
 * The profile is used twice: it selects the assembler, and it is also passed on to it. Creating a
 * workspace and working with an existing one share this function, so both get their plans in the
 * same way.
 */
const assemble: AssemblePlan = ({ domainId, profile }, directory) =>
  modules.sessionAssemblerForProfile(profile).assemble(domainId, directory, profile);

/**
 * There must be just one of these. Requests, commands and the opening of the data all register
 * their operations here, and the desktop's update channel gets the same object. An operation
 * registered with another instance would go unnoticed.
 */
const preparation = new UpdatePreparation();
const spatial = new SpatialAnalysisService(
  PYTHON_EXECUTABLE,
  preferUnpackedPath(join(APP_PATHS.appRoot, 'modules/capabilities/spatial-analysis/scripts/spatial_analysis.py')),
);
const video = new VideoService(FFMPEG_EXECUTABLES);
/**
 * CAD and canvas need each other. The arrow function reads `canvas`, which is created a few lines
 * below, when contexts are inspected and not while this object is built.
 */
const cad = new CadService(
  PYTHON_EXECUTABLE,
  preferUnpackedPath(join(APP_PATHS.appRoot, 'modules/capabilities/cad/scripts/cad_engine.py')),
  ({ id }, contextIds) => canvas.inspectContexts(liveSession(id), contextIds),
);
const geo = new GeoInteractionService();
const citation = new CitationService();
const canvas = new CanvasService({
  // The canvas knows a session, but files are looked up by conversation. `liveSession` supplies
  // the conversation's id, and throws if the session has closed in the meantime.
  resolveSessionPath: ({ id }, path) => workspaces.file(liveSession(id).conversationId, path),
  citations: {
    source: (session, id) => citation.registry(session).source(id),
    verify: verifyCitationFile,
  },
  cad: {
    // Reading a large drawing takes a while, and a user who leaves the conversation shouldn't have to wait for it.
    present: (session, input) => sessions.runAside(session.id, (signal) => cad.present(session, input, signal)),
    resolvePresentation: (session, viewId) => cad.resolvePresentation(session, viewId),
  },
});
/**
 * The services whose work is terminated when the host abandons its work. A new service that starts
 * processes of its own belongs in this list, because the lifecycle learns of them from here.
 */
const capabilities = [spatial, video, cad];

const models = new PiModels(
  PI_AGENT_DIR,
  new PiModelRuntime({
    agentDirectory: PI_AGENT_DIR,
    libraryFile: join(APP_PATHS.appRoot, 'dist/agent-runtime/model-library.js'),
  }),
);
const modelConfig = new PiModelConfig(PI_AGENT_DIR, models);
const validateModel = (modelSpec: string) => validateWorkspaceModel(modelSpec, models);

const histories = new SessionHistories(geo);
/**
 * The part of a launch that is the same for every session. What differs comes with the `input` of
 * `launch` below.
 */
const launchSettings = {
  appRoot: APP_PATHS.appRoot,
  systemPromptFile: PROJECT_SYSTEM_PROMPT_PATH,
  pythonCommand: PYTHON_EXECUTABLE.command,
  piCommandArgs: PI_EXECUTABLE.args,
  agentDirectory: PI_AGENT_DIR,
  sessionsDirectory: SESSIONS_DIR,
  cacheDirectory: APP_PATHS.cacheDir,
  projectExtensions: projectAdapter.piExtensions(APP_PATHS.appRoot),
  toolContractFiles,
};
/**
 * The endpoints are empty at first, because the port isn't known before the server listens.
 * `locate` in the lifecycle fills them in.
 */
const sessions = new LiveSessionManager({
  command: PI_EXECUTABLE.command,
  // The check of the modules comes first. If it throws, no launch is built, and so there is
  // nothing to spawn.
  async launch(input) {
    const builtins = BUILTIN_MODULE_MANIFESTS.map(({ manifestPath }) => manifestPath);
    await ensureSessionModuleTrust(input.resolvedSessionPlan, builtins, moduleTrust);
    return buildSessionPiLaunch(input, launchSettings);
  },
  spawn,
  endpoints: forEachService(() => ''),
  geo,
  histories,
});

// Where a drive doesn't answer, nobody can look for the real places of these.
await askDrives(taskParents);
const store = new WorkspaceStore(APP_PATHS.userDataDir, SESSIONS_DIR);
const migration = new WorkspaceMigration(store, {
  agentDir: PI_AGENT_DIR,
  workspaceRoots: taskParents,
  // Unfinished creations are settled before transfers are recovered, and a failure in the first
  // step keeps the second from starting.
  async recoverTransfers() {
    await settleCreations(store);
    await transfer.recover();
  },
  async reopen() {
    // The search waits for moves while the data is closed to everybody, and some copy gigabytes.
    await transfer.whenIdle();
    // The operation begins only after the wait for moves, so the wait itself doesn't count as one.
    // `finally` ends it even if opening the data fails, and the failure still reaches the caller.
    const endOperation = preparation.beginOperation();
    await openData().finally(endOperation);
  },
});
/**
 * These two wrappers can be handed over as plain functions. The bare methods would lose
 * `migration` as their `this`.
 */
const assertSystemReady = () => migration.assertSystemReady();
const assertWorkspaceReady = (workspaceId: string) => migration.assertWorkspaceReady(workspaceId);

/**
 * Conversions, conversations, creation, deletion and transfer all get this one gate. Work on a
 * directory can only be put in turn between them as long as they share it. `coordinationDirectory`
 * can be called here although it stands further down, because function declarations are hoisted.
 */
const gate = new WorkspaceRuntimeGate(PYTHON_EXECUTABLE.command, APP_PATHS.logsDir, coordinationDirectory());
const conversions = new WorkspaceMigrationRunner({
  migration,
  gate,
  pythonCommand: PYTHON_EXECUTABLE.command,
  convertCitations: planCitationMigration,
});
const conversations = new ConversationRuntime({
  store,
  sessions,
  gate,
  assertReady: assertWorkspaceReady,
  assertHistoryInPlace: (conversation) => migration.assertHistoryInPlace(conversation),
  verifyPlan: (plan, directory) => modules.assembler.verify(plan, directory),
  createSession: (options) => new PiRpcSession(sessions, options),
  histories,
  // Without this call, the unknown outcomes of closed sessions would stay in the command ledger
  // for good. Once 200 of them had gathered, each new reliable command would be refused.
  forgetSession: (sessionId) => rpc.forgetSession(sessionId),
});
const creation = new WorkspaceService({
  store,
  defaultParentDirectory: BRELK_SETTINGS.projectsDir || APP_PATHS.scenarioDir,
  expandHome,
  directoryPrefix: taskDirectoryPrefix,
  assemble,
  validateModel,
  // Without an id the question concerns the data as a whole, for example before a workspace
  // exists. With an id, only that workspace has to be ready.
  assertReady: (workspaceId) => (workspaceId === undefined ? assertSystemReady() : assertWorkspaceReady(workspaceId)),
  assertAllocationAllowed: (directory) => migration.assertAllocationAllowed(directory),
  renewRecords: (directory) => renewRecords(directory, planCitationMigration),
  inTurn: (directory, work) => gate.serialize(directory, work),
  // Stops what runs in a directory, in two steps. The conversations are stopped first, and then
  // the gate is asked whether anything is left. If there is, a recheck must confirm the end of it.
  // If the recheck fails, the caller gets a conflict that tells the user where to stop the
  // process, with the original error as its cause.
  async stopIn(directory) {
    // The work is empty, because only the stop that comes before it is wanted.
    await conversations.withWorkspaceStopped(directory, false, async () => {});
    // Read after the stop, so that it shows what the stop has left behind. The recheck names the
    // generation seen here.
    const { generation, phase } = gate.diagnostics(directory);
    if (generation === null || phase === 'stopped') return;
    await gate.recover(directory, generation, 'recheck').catch((cause) => {
      const message = `Something that was started in ${directory} may still be running. Stop it in the diagnostics of that workspace, which its menu offers.`;
      throw conflict('process_stop_unconfirmed', message, { cause });
    });
  },
});
const deletion = new WorkspaceDeletion({
  store,
  moves: {
    // Again there is no work to do: the call serves only to have the moves settled.
    recover: () => transfer.whileSettled(async () => {}),
    settle: (conversationId) => transfer.settle(conversationId),
  },
  gate,
  runtime: conversations,
  pythonCommand: PYTHON_EXECUTABLE.command,
  assertReady: assertWorkspaceReady,
  assertSystemReady,
  // The scopes are read at each call. A list made here would date from before the migration is
  // initialized.
  historyDirectories: () => migration.read().scopes.map(({ sessionsDirectory }) => sessionsDirectory),
  // The folders come from `executionLedgers`, so a capability that is added there is covered by
  // deletion without a change here.
  cleanupInvocations: (ownerKey) => removeExecutionMetadata(Object.values(executionLedgers), ownerKey),
  forgetConverted,
  verifyWorkspace: (directory) => provenTaskDirectory(directory, { sessionsDirectory: SESSIONS_DIR, taskParents }),
  removeWorkspace: removeTaskDirectory,
});
/**
 * Transfers use this list both for a user's own files and for results. A kind that is missing here
 * would be left behind by both.
 */
const resultKinds = [GEO_RESULTS, VIDEO_RESULTS, SPATIAL_RESULTS, CAD_RESULTS];
const transfer = new WorkspaceTransfer({
  store,
  runtime: conversations,
  gate,
  assertSystemReady,
  assertWorkspaceReady,
  conversationAttachmentIds,
  copySessionAttachments,
  transferCitations,
  bringOwnFiles: (storage, workspace) => bringOwnFiles(resultKinds, storage, workspace),
  copyResults: (source, target, history) => copyResults(resultKinds, source, target, history),
});
const workspaces = new WorkspaceHost({
  store,
  migration,
  runner: conversions,
  gate,
  runtime: conversations,
  creation,
  deletion,
  transfer,
  sessions,
  histories,
  assemble,
  validateModel,
  beginOperation: () => preparation.beginOperation(),
});

// Nothing waits for this check, so a slow Python doesn't delay the start.
cad.health().then((health) => {
  cadHealth = health;
});

// --- Commands and routes ---

const rpc = new RpcDispatch({
  handlers: [
    createPlatformRpcHandlers({
      overview: (sessionId) => currentPlatformOverview(overviewOptions, sessions.get(sessionId ?? '')),
      async openModuleDirectory(moduleId) {
        // The folder opens on the screen of the host, which is of no use to someone at another
        // machine. The error becomes a failure answer, because this command is wrapped in
        // `answering`.
        if (isOpenToOthers(BRELK_SETTINGS)) {
          throw new Failure('Module folders can only be opened on the local workstation');
        }
        // The client's text only selects an entry of the registry. The path that is opened comes
        // from that entry and not from the command.
        const module = modules.registry.get(moduleId);
        if (!module) throw new Failure('Module is unavailable');
        await openNativeTarget(resolveModuleDirectory(module.packageRoot));
      },
      async openLogsDirectory() {
        // With `recursive`, an existing folder is no error, and a missing one is created, so there
        // is something to open even before the first log is written.
        await mkdir(APP_PATHS.logsDir, { recursive: true });
        await openNativeTarget(APP_PATHS.logsDir);
      },
    }),
    createAuthRpcHandlers({
      // The desktop shell logs its own window in, so there is nothing to switch.
      isConfigured: AUTH_CONFIGURED && !DESKTOP_MODE,
      requirement,
      isEnabled: () => authentication.isEnabled,
      // The first assignment takes effect for the running host at once, the second step keeps the
      // choice for the next start. `authentication` is created further down, which is fine because
      // commands arrive later.
      setEnabled(isEnabled) {
        authentication.isEnabled = isEnabled;
        saveBrelkSetting('authEnabled', isEnabled);
      },
      notifyChanged: (enabled) => sessions.broadcast({ type: 'event', event: { type: 'auth_changed', enabled } }),
      disconnectClients: () => webSocket.requireLogin(),
    }),
    createModelRpcHandlers({
      models,
      config: modelConfig,
      discoverLocalModels,
      // If the session is gone, this error doesn't fail `refresh_models`. That command adds the
      // message to its `errors` and still returns the models.
      async syncModels(sessionId) {
        const session = sessions.get(sessionId);
        if (!session) throw new Failure('当前任务已关闭，请重新选择任务。');
        await session.modelSync.reload(session);
      },
    }),
    createNativeRpcHandlers({
      getLiveSession: (id) => sessions.get(id),
      broadcastUpdated: (sessionId) => sessions.broadcastUpdated(sessionId),
      resolveAttachments: resolveSessionAttachments,
      attachmentFilePath,
      validateGeoContexts: geo.validateMessageContexts,
      validateCanvasContexts: (session, ids) => canvas.validateContextIds(session, ids),
      // Closes a circle: the agent's commands are handlers of `rpc`, and an answer that comes
      // after they have given up goes back to `rpc`, where it replaces the unknown outcome in the
      // ledger.
      completeCommand: (command, answer) => rpc.settleLate(command, answer),
    }),
    createModuleRpcHandlers({
      isDesktop: DESKTOP_MODE,
      platform: modules,
      trust: moduleTrust,
      // What counts is the plan with which a live session was started, not whether the module is
      // enabled at present.
      hasActiveModule: (moduleId) =>
        [...sessions.sessions.values()].some(({ resolvedSessionPlan }) =>
          resolvedSessionPlan.modules.some(({ id }) => id === moduleId),
        ),
      overview: () => currentPlatformOverview(overviewOptions),
    }),
  ],
  preparation,
  diagnose: boundedDiagnostics(200),
  assertSystemReady,
  // A session passes if it is still known and is also the one that its conversation uses now. A
  // missing session and a replaced one end in the same conflict. For example, `abort` comes with
  // `needsWorkspace` false, so it skips `reach` and is compared with the bound runtime, whereas
  // `prompt` needs the folder and is compared with the live session.
  async assertCurrentSession(sessionId, needsWorkspace) {
    const session = sessions.get(sessionId);
    if (session) {
      const { conversationId, workspaceId } = session;
      if (needsWorkspace) await store.reach(conversationId);
      const live = needsWorkspace
        ? workspaces.live(conversationId)
        : workspaces.boundRuntime(conversationId, workspaceId);
      // This compares objects and not ids, so a session that was replaced for the same
      // conversation doesn't pass.
      if (live === session) return;
    }
    throw conflict('conversation_not_active', 'The live conversation binding is no longer current.');
  },
});

const router = createApiRouter({
  // Health requests aren't counted as operations, so they can be answered even while `preparation`
  // refuses to begin new ones.
  beginOperation: (url) => (url.pathname === '/api/health' ? undefined : preparation.beginOperation()),
  sessions,
  workspaces,
  health,
  // The conversation needn't be live here. Without a session, the overview still has the stored
  // plan to go by.
  conversationOverview(conversationId) {
    const { directory, conversation } = workspaces.target(conversationId);
    const session = workspaces.live(conversationId, false) ?? undefined;
    return currentPlatformOverview(overviewOptions, session, store.readPlan(directory, conversation));
  },
  sessionOptions: () => currentSessionOptions(modules),
  validateToolRequest: toolRequests.validateToolRequest,
  json: writeJson,
  readBody,
  errorMessage,
  errorStatus,
  handleRpc: (body) => rpc.handleRpcCommand(body),
  renderReportPdf,
  cad,
  cadInvocations: new CadInvocations(executionLedgers.cad, SESSIONS_DIR, cad),
  canvas,
  citation,
  geo,
  spatial,
  spatialInvocations: new SpatialInvocations(
    executionLedgers.spatial,
    SESSIONS_DIR,
    spatial,
    () => toolRequests.approvedHostToolContract('com.orbanquel.spatial-analysis').semanticVersion,
  ),
  urbanRailVitality: new UrbanRailVitalityDemoService(
    PYTHON_EXECUTABLE,
    preferUnpackedPath(join(APP_PATHS.appRoot, 'modules/official/urban-rail-vitality/demo/configs/demo-config.json')),
    preferUnpackedPath(
      join(APP_PATHS.appRoot, 'modules/official/urban-rail-vitality/demo/scripts/run_demo_analysis.py'),
    ),
  ),
  video,
});

// --- The server ---

const authentication = new Authentication(
  BRELK_SETTINGS,
  AUTH_CONFIGURED && (DESKTOP_MODE || requirement !== undefined || BRELK_SETTINGS.authEnabled !== false),
  (secret) => saveBrelkSetting('cookieSecret', secret),
);

/** Throws if the conversation isn't live. */
const getSession = (conversationId: string) => workspaces.live(conversationId);
const server = createServer(
  {
    // A page of the citation list has the ids of its citations in its address.
    maxHeaderSize: 64 * 1024,
    // If a client reuses a connection just as it times out, its request is lost. With the default of five seconds that
    // happens every day.
    keepAliveTimeout: 65_000,
    // Over a slow line, an upload takes longer than the default of five minutes.
    requestTimeout: 60 * 60_000,
  },
  createRequestEntry({
    webDirectory: WEB_CLIENT_DIR,
    authentication,
    servicePaths: router.agentPaths,
    isForAccount,
    // `addresses` is replaced as a whole once the server listens, so it must be read at each
    // request. A value taken here would stay empty.
    isFromAgent: (req) => isFromAgent(req, addresses.endpoint),
    publicHealth: () => publicHealth(health()),
    handleApiRoute: createApiDispatch({
      preparation,
      migration,
      reachFolders: (path) => workspaces.reachFolders(path),
      isLoginRequired: () => authentication.isEnabled,
      publicHealth: () => publicHealth(health()),
      resources: [
        geoResourceRoute({ getSession }),
        videoResourceRoute({
          getSession,
          authorize: (session, resourceId) => video.loadManifest(session, resourceId),
        }),
        citationResourceRoute({ getSession, citation }),
      ],
      router,
    }),
  }),
);

limitConnections(server, isForAccount);
answerBrokenRequests(server);

const webSocket = attachWebSocketHandler({
  server,
  sessions,
  // All three conditions must hold. If the login is off, the request must have a local address; if
  // it is on, that is not required. The owner of the connection is looked up last, since that is
  // the only check that has to be awaited.
  isAllowedOrigin: async (req) =>
    isAllowedApiOrigin(req) && (authentication.isEnabled || hasLocalAddress(req)) && (await isForAccount(req.socket)),
  isLoggedIn: async (req) => (await authentication.checkAuth(req)).ok,
});

/**
 * If neither the argument nor the variable names a parent process, `parentPid` is NaN and not
 * undefined, because that is what `Number(undefined)` gives.
 */
const lifecycle = new HostLifecycle({
  server,
  host: BRELK_SETTINGS.host,
  port: BRELK_SETTINGS.port,
  remoteAccess: BRELK_SETTINGS.remoteAccess,
  printsReadyLine: DESKTOP_MODE || ARGS['ready-json'] === true,
  agentDir: PI_AGENT_DIR,
  webDirectory: WEB_CLIENT_DIR,
  parentPid: Number(ARGS['parent-pid'] ?? process.env.BRELK_PARENT_PID),
  preparation,
  sessions: sessions.sessions,
  capabilities: [...capabilities, conversions],
  conversations,
  // The settings were read when the module loaded. If the host had to wait since then, they may
  // have changed, so the enabled modules are read again and set before the modules are reloaded.
  // All this precedes `openData`, which works with the modules.
  async initializeData(hasWaited) {
    if (hasWaited) {
      modules.enabledModuleIds = readSettings().enabledModuleIds;
      modules.reloadModules();
    }
    await openData();
    await modules.installer.archives.removeLeftOvers();
  },
  // Everything is told to stop at once. With `allSettled`, one that rejects doesn't cut short the
  // wait for the others.
  abandonWork: () =>
    Promise.allSettled([conversations.abandon(), ...capabilities.map((service) => service.terminateAll())]),
  refuseData: (reason) => migration.refuse(reason),
  // Runs when the real address and port are known. It also passes the endpoint to every session
  // service, and an agent launched earlier would have received empty ones.
  locate({ address, port }) {
    addresses = hostAddresses(address, port);
    for (const service of SESSION_SERVICES) sessions.runtime.endpoints[service] = addresses.endpoint;
    return addresses;
  },
  afterStart({ lanUrl }) {
    // A machine without a browser can still serve others.
    if (ARGS.open) openNativeTarget(freshAddress(lanUrl)).catch(() => {});
  },
  webSocket,
});

/**
 * Browsers also show a login to other programs: the cookie to every port of the same address, and the password to
 * whoever uses the host's port next. On systems that tell who opened a connection, another account therefore can't use
 * the login, unless the host is open to other machines.
 */
async function isForAccount(socket: Socket): Promise<boolean> {
  // Remote access alone isn't enough: if it is on but the login is switched off, the connection
  // must still come from the host's own user. `isEnabled` is read each time, so `set_auth` changes
  // the result for later connections.
  return (BRELK_SETTINGS.remoteAccess && authentication.isEnabled) || isFromOwnUser(socket);
}

function health(): HostHealth {
  return hostHealth({
    migration: migration.status(),
    liveSessionCount: sessions.sessions.size,
    ...addresses,
    cad: cadHealth,
  });
}

/**
 * Finds the session for services that hold only an object with its id. It throws with status 404
 * instead of returning undefined, so callers can use the result directly.
 */
function liveSession(sessionId: string): PiRpcSession {
  const session = sessions.get(sessionId);
  if (session) return session;
  throw new Failure('Conversation runtime is unavailable.', { status: 404 });
}

/**
 * The order matters: conversions need an initialized migration, and cleaning comes last. A failure
 * in one step keeps the later ones from running. This happens at the start and again whenever the
 * migration reopens the data.
 */
async function openData(): Promise<void> {
  await migration.initialize();
  await workspaces.startConversions();
  await cleanWorkspaces();
}

/**
 * Tidies the workspaces one after another. One that fails is logged and doesn't stop the rest.
 */
async function cleanWorkspaces(): Promise<void> {
  const live = store.liveDirectories();
  let began = performance.now();
  for (const entry of store.catalog().entries) {
    // The pause lasts as long as the previous workspace took: after 800 ms of work, it waits about
    // 800 ms. Before the first workspace it is close to zero.
    const { state, path, workspaceId } = entry;
    // On a slow drive, this takes a second for each workspace. In between, others are served for as long.
    await pause(performance.now() - began);
    await askDrives([path]);
    // The clock restarts after the drive has answered, so waiting for a slow drive doesn't
    // lengthen the next pause.
    began = performance.now();
    // If a workspace is on a disk that isn't available, its left-overs stay until a later start.
    if (state !== 'ready' || isSilent(path) || !store.folders.isThere(entry)) continue;
    try {
      // Earlier versions didn't.
      hideFromGit(path);
      const { manifest } = store.workspace(workspaceId, live);
      store.lists.renew(path, manifest);
      await removeLeftOvers(path);
      // Only conversations whose history file exists are passed on, since the others have nothing
      // to read.
      await renewRecords(path, planCitationMigration, () =>
        manifest.conversations
          .map(({ id, history }) => ({ conversationId: id, file: join(store.sessionsDirectory, history.key) }))
          .filter(({ file }) => existsSync(file)),
      );
    } catch (error) {
      logHostError('left_over_cleanup_failed', error, { path });
    }
  }
}

/** All hosts of an account coordinate their directories in one place, unless the user names another. */
function coordinationDirectory(): string | undefined {
  // A relative path is resolved against the folder in which the host was started, so `run/shared`
  // under `/srv` becomes `/srv/run/shared`. Hosts started in different folders therefore need an
  // absolute path to meet in one place.
  const directory = process.env.BRELK_RUNTIME_COORDINATION_DIR;
  return directory ? resolve(directory) : undefined;
}

/** Starts to serve, or throws before any port is open. */
export async function startCli(): Promise<void> {
  // This comes first, so that settings which don't allow serving end the start before anything
  // else is set up.
  validateHostAccess(BRELK_SETTINGS, tellsUsers);
  if (DESKTOP_MODE) {
    // Even in desktop mode there may be no channel. The host then starts without update messages.
    const channel = desktopMessageChannel();
    if (channel) {
      const runningWork = () => conversations.runningWork();
      attachDesktopUpdateChannel(channel, { preparation, lifecycle, sessions, capabilities, runningWork });
    }
  }
  // If the runtime can't be determined, this throws and `listen` is never queued. The version is
  // also set before any client can ask for a session.
  const { command, version } = await piRuntime;
  sessions.setPiVersion(version);
  console.log(`[Brelk] Pi runtime: ${command} ${version}`);
  const { registry } = modules;
  console.log(`[Brelk] Modules: ${registry.enabled().length} enabled, ${registry.errors.length} error(s)`);
  lifecycle.installProcessHandlers();
  // This call is outside the promise, so that an invalid port becomes an uncaught failure, which ends the process.
  queueMicrotask(() => lifecycle.listen());
  // Not awaited, because a missing Python is reported but doesn't keep the host from serving.
  reportMissingPython();
}

async function reportMissingPython(): Promise<void> {
  if (await gate.prepare()) return;
  const { command } = PYTHON_EXECUTABLE;
  logHostEvent('error', 'python_missing', { command });
  console.error(`[Brelk] Python 3 does not run as '${command}': no conversation can start without it`);
}
