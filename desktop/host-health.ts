import { asInteger, parseJsonRecord } from '../contracts/common.ts';
import { AGENT_HOST_PROTOCOL_VERSION, compatibleHostHealth } from '../contracts/host-protocol.ts';

const HEALTH_TIMEOUT_MS = 3_000;

/** Returns the address in the host's ready line, or nothing for any other line. */
export function readyAddress(line: string): string | undefined {
  const { type, host, port, protocolVersion, pid } = parseJsonRecord(line) ?? {};
  const number = asInteger(port) ?? 0;
  const isReady =
    type === 'orbanquel-agent-host-ready' &&
    host === '127.0.0.1' &&
    number >= 1 &&
    number <= 65_535 &&
    protocolVersion === AGENT_HOST_PROTOCOL_VERSION &&
    asInteger(pid) !== undefined;
  return isReady ? `http://127.0.0.1:${number}` : undefined;
}

/**
 * Throws unless a host that is compatible with this shell answers at the address. A host that is still checking its
 * data counts as healthy.
 */
export async function checkHealth(url: string): Promise<void> {
  let status: number;
  let text: string;
  try {
    const response = await fetch(`${url}/api/health`, { signal: AbortSignal.timeout(HEALTH_TIMEOUT_MS) });
    status = response.status;
    text = await response.text();
  } catch (error) {
    if (error instanceof Error && error.name === 'TimeoutError') throw new Error('Agent Host health check timed out');
    throw error;
  }
  const health = parseJsonRecord(text);
  if (status !== 200 || health?.status !== 'ok' || !compatibleHostHealth(health)) {
    throw new Error('Agent Host is incompatible; upgrade or restart it.');
  }
}
