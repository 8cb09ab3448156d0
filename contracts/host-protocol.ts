import { asRecord } from './common.ts';
import { boolean, integer, members, text } from './parser-kit.ts';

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

/** The process that is using the data for which somebody else asked. */
export interface DataHolder {
  pid: number;
  /** Whether it runs on another machine, or in another container. */
  isElsewhere: boolean;
  /** The name of that machine. Earlier versions don't say it. */
  machine?: string;
}

const holder = members<DataHolder>({ pid: integer(1), isElsewhere: boolean }, { machine: text(255) });

/** Returns the holder named by a refusal, or by the status of a host that waits. */
export function dataHolder(source: unknown): DataHolder | undefined {
  return holder(asRecord(source)?.holder);
}
