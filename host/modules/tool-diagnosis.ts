/*
 * Compares a package's tool contract with the host's contract, the planned module and what a
 * session reported, and reduces this to one state and one reason. The checks run in a fixed order
 * and the first that fails decides, so later ones can rely on the earlier. "Unavailable" means
 * that something contradicts the tool's use, and "unverified" that evidence is lacking, has
 * drifted or shows the tool inactive. "Available" also needs an entry that confirms an execution.
 */
import { canonicalToolSchema } from '../../contracts/canonical-json.ts';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { ToolDiagnostic } from '../../contracts/platform-overview.ts';
import type { ResolvedPlanModule } from '../../contracts/session-plan.ts';
import type { ToolInterfaceContract } from '../../contracts/tool-interface.ts';
import type { ToolObservation } from '../sessions/session-capability-tracker.ts';
import { realPath } from '../util/location.ts';
import { CORE_TOOL_BINDINGS } from './tool-bindings.ts';
import { majorVersion } from './tool-requests.ts';
import { confirmsExecution } from './tool-results.ts';

type Verdict = Pick<ToolDiagnostic, 'state' | 'reason'>;

/**
 * Checks whether the running agent really offers the tool that the plan promised: from the right file, and with proof
 * that it works.
 */
export function diagnoseTool(
  contract: ToolInterfaceContract,
  selected: ResolvedPlanModule | undefined,
  observation: ToolObservation | undefined,
  entries: readonly JsonRecord[],
  sessionId: string | undefined,
  hostContract: ToolInterfaceContract = contract,
): ToolDiagnostic {
  const { moduleId, toolId, piName, contractVersion } = contract;
  // An observation that is no longer live still supplies its revision and time, although the
  // verdict doesn't rely on its tools.
  const { envelope, observedAt } = observation ?? {};
  return {
    moduleId,
    toolId,
    piName,
    contractVersion,
    ...(sessionId !== undefined && { sessionId }),
    ...(envelope && { observedRevision: envelope.revision }),
    ...(envelope && observedAt !== undefined && { observedAt }),
    ...verdict(),
  };

  function verdict(): Verdict {
    if (sessionId === undefined) return unverified('no_session');
    if (!selected) return unavailable('not_selected');
    if (!observation?.live || !envelope) return unverified('no_live_observation');
    // Only a different major version rules the tool out: 2.0.0 against 1.2.3 does, and 1.3.0
    // doesn't. If the caller gives no host contract, the package's own is used and both host
    // checks pass.
    if (majorVersion(hostContract.contractVersion) !== majorVersion(contractVersion)) {
      return unavailable('host_contract_incompatible');
    }
    const isHostsOwn =
      hostContract.semanticVersion === contract.semanticVersion && isSameSchema(hostContract.input, contract.input);
    if (!isHostsOwn) return unverified('host_contract_drift');
    const tool = envelope.tools.find(({ name }) => name === piName);
    if (!tool) return unavailable('missing_tool');
    const source = sourceFile(tool.sourceInfo);
    if (source === undefined) return unverified('source_unverified');
    // A tool with the right name may come from another extension. Real paths are compared on both
    // sides, so a link to the planned file still matches.
    const isOwn = selected.entrypoints.some(({ kind, path }) => kind === 'extension' && realPath(path) === source);
    if (!isOwn) return unavailable('name_conflict');
    // The source is checked before the schema, so that a foreign tool is reported as a name
    // conflict and not as drift.
    if (!isSameSchema(tool.parameters, contract.input)) return unverified('schema_drift');
    if (!tool.active) return unverified('inactive');
    // Entries count only after all other checks, so an earlier success can't hide that the tool is
    // now missing, changed or inactive.
    if (entries.some((entry) => confirmsExecution(entry, contract))) {
      return { state: 'available', reason: 'observed_and_executed' };
    }
    // The reason tells which side still has to prove itself. A tool without a binding is treated
    // like one that the host carries out.
    const binding = CORE_TOOL_BINDINGS.get(moduleId)?.find((candidate) => candidate.toolId === toolId);
    return unverified(binding?.execution === 'pi-local' ? 'pi_not_verified' : 'host_not_verified');
  }
}

/**
 * Compares the canonical forms, so a difference that they leave out, such as an added description,
 * isn't drift.
 */
function isSameSchema(first: unknown, second: unknown): boolean {
  return canonicalToolSchema(first) === canonicalToolSchema(second);
}

/** The runtime's own tools name no file. */
function sourceFile(sourceInfo: unknown): string | undefined {
  const path = asRecord(sourceInfo)?.path;
  return typeof path === 'string' && !path.startsWith('<') ? realPath(path) : undefined;
}

function unverified(reason: Verdict['reason']): Verdict {
  return { state: 'unverified', reason };
}

function unavailable(reason: Verdict['reason']): Verdict {
  return { state: 'unavailable', reason };
}
