import {
  acceptBridgeRevision,
  latestPiWebBridgeEnvelopeStructured,
  PI_WEB_BRIDGE_ENTRY,
  type PiWebBridgeEnvelope,
  parsePiWebBridgeEnvelopeStructured,
} from '../../contracts/bridge.ts';
import {
  type CapabilityMismatch,
  matchCapabilities,
  type RuntimeCapabilities,
  runtimeCapabilities,
} from '../../contracts/capabilities.ts';
import type { JsonRecord } from '../../contracts/common.ts';
import type { ContractDiagnostic } from '../../contracts/diagnostic.ts';
import type { SessionCapabilities } from '../../contracts/live-session.ts';

export type CapabilityUpdate =
  | { kind: 'accepted'; envelope: PiWebBridgeEnvelope; mismatches: CapabilityMismatch[] }
  /** The revision isn't newer than the present one. */
  | { kind: 'rejected'; diagnostic: ContractDiagnostic }
  | { kind: 'invalid'; diagnostics: ContractDiagnostic[] }
  /** The history contains no manifest. */
  | { kind: 'missing' };

/** The tools that the agent last reported, and whether it did so during this run. */
export interface ToolObservation {
  envelope: PiWebBridgeEnvelope | null;
  live: boolean;
  observedAt?: string;
}

/**
 * Follows the manifest that the agent writes to its history. It says which tools the agent really has, and whether the
 * runtime can do what this build needs. An invalid manifest never replaces a valid one.
 */
export class SessionCapabilityTracker {
  private readonly piVersion: string;
  private capabilities: RuntimeCapabilities;
  private mismatches: CapabilityMismatch[] = [];
  private diagnostics: ContractDiagnostic[] = [];
  private revision: number | undefined;
  private envelope: PiWebBridgeEnvelope | undefined;
  /** The id of the history entry that the agent was seen writing. */
  private liveEntryId: string | undefined;
  private observedAt: string | undefined;

  constructor(piVersion: string) {
    this.piVersion = piVersion;
    this.capabilities = runtimeCapabilities(piVersion);
  }

  snapshot(): SessionCapabilities {
    const { capabilities, mismatches, diagnostics, envelope, observedAt } = this;
    return {
      ...capabilities,
      ok: mismatches.length === 0 && diagnostics.length === 0,
      mismatches,
      diagnostics,
      toolObservation: {
        ...(envelope && { revision: envelope.revision }),
        live: this.liveEntryId !== undefined,
        ...(observedAt !== undefined && { observedAt }),
      },
    };
  }

  observation(): ToolObservation {
    const { envelope = null, observedAt } = this;
    return { envelope, live: this.liveEntryId !== undefined, ...(observedAt !== undefined && { observedAt }) };
  }

  /** From now on, what was observed no longer counts as live. */
  invalidateObservation(): void {
    this.liveEntryId = undefined;
  }

  /** Applies a manifest that the agent has just written. */
  applyPayload(data: unknown, entryId?: string): CapabilityUpdate {
    const { value, diagnostics } = parsePiWebBridgeEnvelopeStructured(data);
    if (!value) return this.refuse(diagnostics);
    const update = this.accept(value);
    if (update.kind === 'accepted') {
      this.liveEntryId = entryId;
      this.observedAt = new Date().toISOString();
    }
    return update;
  }

  /** Applies the newest valid manifest in a history that was read. */
  applyLatest(entries: readonly JsonRecord[]): CapabilityUpdate {
    if (!entries.some(({ id }) => id === this.liveEntryId)) this.liveEntryId = undefined;
    if (!entries.some(({ type, customType }) => type === 'custom' && customType === PI_WEB_BRIDGE_ENTRY)) {
      this.reset();
      return { kind: 'missing' };
    }
    const { value, diagnostics } = latestPiWebBridgeEnvelopeStructured(entries);
    return value ? this.accept(value) : this.refuse(diagnostics);
  }

  private reset(): void {
    this.capabilities = runtimeCapabilities(this.piVersion);
    this.mismatches = [];
    this.diagnostics = [];
    this.revision = undefined;
    this.envelope = undefined;
    this.liveEntryId = undefined;
    this.observedAt = undefined;
  }

  private accept(envelope: PiWebBridgeEnvelope): CapabilityUpdate {
    const acceptance = acceptBridgeRevision(this.revision, envelope);
    if (!acceptance.accepted) return { kind: 'rejected', diagnostic: acceptance.diagnostic };
    this.revision = envelope.revision;
    this.envelope = envelope;
    this.diagnostics = [];
    // The version in the manifest is replaced, because the host has asked the runtime itself.
    const match = matchCapabilities({ ...envelope.capabilities, piVersion: this.piVersion });
    this.capabilities = match.capabilities;
    this.mismatches = match.ok ? [] : match.mismatches;
    return { kind: 'accepted', envelope, mismatches: this.mismatches };
  }

  private refuse(diagnostics: ContractDiagnostic[]): CapabilityUpdate {
    this.diagnostics = diagnostics;
    this.liveEntryId = undefined;
    return { kind: 'invalid', diagnostics };
  }
}
