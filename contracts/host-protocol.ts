import { asRecord } from './common.ts';

export const AGENT_HOST_PROTOCOL_VERSION = 2;
/** Every POST, PATCH and DELETE request of a client has this header, with the protocol version as its value. */
export const HOST_PROTOCOL_HEADER = 'X-Orbanquel-Protocol';

/** Whether a health document comes from a host that is compatible with this build. */
export function compatibleHostHealth(value: unknown): boolean {
  const health = asRecord(value);
  return (
    health?.role === 'agent-host' &&
    health.protocolVersion === AGENT_HOST_PROTOCOL_VERSION &&
    ['initializing', 'blocked', 'ready'].includes(String(health.dataState))
  );
}
