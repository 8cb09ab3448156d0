/*
 * Builds the overview of modules for a conversation and adds a diagnosis for the core tools of the
 * modules that have them. `currentPlatformOverview` settles on a plan, takes the active assets
 * from it or assembles them for the default domain, and has `platformOverview` list the modules.
 * `diagnose` then brings together a tool's contract, the plan and what the running agent shows. A
 * failed assembly or diagnosis becomes part of the answer, but an error from `platformOverview`
 * reaches the caller.
 */
import type { PlatformOverview, ToolDiagnostic } from '../../contracts/platform-overview.ts';
import type { ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import type { AppPaths } from '../../node/app-paths.ts';
import { messageOf } from '../../node/failure.ts';
import type { PiRpcSession } from '../sessions/pi-rpc-session.ts';
import type { ModulePlatform } from './module-platform.ts';
import { platformOverview } from './platform-overview.ts';
import { CORE_TOOL_BINDINGS, type CoreToolBinding, readToolContract } from './tool-bindings.ts';
import { diagnoseTool } from './tool-diagnosis.ts';
import type { ToolRequests } from './tool-requests.ts';

/** The parts of a running conversation that the overview needs. */
export type ObservedSession = Pick<
  PiRpcSession,
  'id' | 'resolvedSessionPlan' | 'entries' | 'terminating' | 'child' | 'capabilityTracker'
>;

export interface OverviewOptions {
  platform: ModulePlatform;
  toolRequests: ToolRequests;
  paths: Pick<AppPaths, 'modulesDir' | 'logsDir'>;
  storage: { root: string; scenario: string };
  defaultDomainId: string;
}

/**
 * Returns the modules as a conversation sees them, with its plan and its agent. Without a conversation, it returns them
 * as a new one would see them.
 */
export async function currentPlatformOverview(
  options: OverviewOptions,
  session?: ObservedSession,
  frozenPlan?: ResolvedSessionPlan,
): Promise<PlatformOverview> {
  const { platform, paths, storage, defaultDomainId } = options;
  const { registry, assets, assembler } = platform;
  // The plan given by the caller comes before the one of the session. Without either, the assets
  // are assembled below.
  const plan = frozenPlan ?? session?.resolvedSessionPlan;
  let activeAssets = plan?.assets;
  let selectionError: string | undefined;
  try {
    activeAssets ??= (await assembler.assemble(defaultDomainId, storage.scenario)).assets;
  } catch (error) {
    selectionError = messageOf(error);
  }
  // After a failed assembly this set is empty: the overview is still built, with no active asset
  // and with the error beside it.
  const activeIds = new Set(activeAssets?.map(({ id }) => id));
  const overview = await platformOverview(paths, registry, assets, storage, activeIds, selectionError);
  const modules = overview.modules.map((module) => {
    const bindings = CORE_TOOL_BINDINGS.get(module.id);
    if (!bindings) return module;
    return {
      ...module,
      toolDiagnostics: bindings.map((binding) => diagnose(options, module.id, binding, session, plan)),
    };
  });
  return { ...overview, modules };
}

function diagnose(
  { platform, toolRequests }: OverviewOptions,
  moduleId: string,
  { toolId, piName }: CoreToolBinding,
  session: ObservedSession | undefined,
  plan: ResolvedSessionPlan | undefined,
): ToolDiagnostic {
  const sessionId = session?.id;
  // The basis of the answers for which no contract could be used. `sessionId` is left out entirely
  // if there is no session.
  const unknown = {
    moduleId,
    toolId,
    piName,
    contractVersion: 'unknown',
    ...(sessionId !== undefined && { sessionId }),
  };
  try {
    const selected = plan?.modules.find(({ id }) => id === moduleId);
    // The package from the plan comes first, because the registry may by now hold another version
    // than the one this conversation uses.
    const packageRoot = selected?.packageRoot ?? platform.registry.get(moduleId)?.packageRoot ?? '';
    const contract = readToolContract(packageRoot, moduleId, toolId);
    if (!contract) return { ...unknown, state: 'unverified', reason: 'missing_contract' };
    const approved = toolRequests.approvedHostToolContract(moduleId, toolId);
    // An agent that is terminating counts as not running, so it isn't observed. The entries of its
    // session are still passed on.
    const isRunning = session?.child !== undefined && !session.terminating;
    const observation = isRunning ? session.capabilityTracker.observation() : undefined;
    return diagnoseTool(contract, selected, observation, session?.entries ?? [], sessionId, approved);
  } catch {
    // Catching here confines the problem to one tool, and the other tools and modules keep their
    // diagnoses.
    return { ...unknown, state: 'unavailable', reason: 'invalid_contract' };
  }
}
