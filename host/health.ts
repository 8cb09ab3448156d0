import { AGENT_HOST_PROTOCOL_VERSION } from '../contracts/host-protocol.ts';

/** The first thing that anybody reads who is looking for a host. */
export interface HostHealth {
  status: 'ok';
  product: string;
  role: 'agent-host';
  protocolVersion: number;
  dataState: string;
  migration: { dataState: string };
  liveSessionCount: number;
  lanUrl: string;
  tailscaleUrl?: string;
  platform: string;
  cad: { status: 'unknown' | 'ok' | 'unavailable'; version?: string; reason?: string };
}

export interface CadHealth {
  ok: boolean;
  version?: string | undefined;
  reason?: string | undefined;
}

export function hostHealth(state: {
  migration: { dataState: string };
  liveSessionCount: number;
  lanUrl: string;
  tailscaleUrl: string;
  /** Absent while the engine is still being checked. */
  cad: CadHealth | undefined;
}): HostHealth {
  return {
    status: 'ok',
    product: 'Orbanquel Agent',
    role: 'agent-host',
    protocolVersion: AGENT_HOST_PROTOCOL_VERSION,
    dataState: state.migration.dataState,
    migration: state.migration,
    liveSessionCount: state.liveSessionCount,
    lanUrl: state.lanUrl,
    ...(state.tailscaleUrl && { tailscaleUrl: state.tailscaleUrl }),
    platform: process.platform,
    cad: cadStatus(state.cad),
  };
}

/**
 * Returns what unknown callers may see. Texts that could contain a folder, and with it the name of the account, are
 * left out.
 */
export function publicHealth(health: HostHealth): HostHealth {
  const { dataState, cad } = health;
  return { ...health, migration: { dataState }, cad: { status: cad.status } };
}

function cadStatus(cad: CadHealth | undefined): HostHealth['cad'] {
  if (!cad) return { status: 'unknown' };
  return {
    status: cad.ok ? 'ok' : 'unavailable',
    ...(cad.version && { version: cad.version }),
    ...(!cad.ok && cad.reason && { reason: cad.reason }),
  };
}
