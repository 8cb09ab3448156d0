import { asRecord } from '../../contracts/common.ts';
import { appError } from '../../contracts/errors.ts';
import {
  AGENT_HOST_PROTOCOL_VERSION,
  compatibleHostHealth,
  HOST_PROTOCOL_HEADER,
} from '../../contracts/host-protocol.ts';
import { failureText } from '../i18n/failure-text.ts';
import type { AppAction, HostHealth } from './actions.ts';
import type { HostFetch, RequestOptions } from './host-request.ts';
import { retryDelay } from './retry-delay.ts';

interface HostClientOptions {
  /** Takes paths of the host. */
  readonly fetch: (path: string, init: RequestInit) => Promise<Response>;
  readonly transport: { connect(): void; forceReconnect(): void };
  dispatch(action: AppAction): void;
  translate(key: HostNotice): string;
}

type HostNotice = Hindrance | `workspaceFlow.${'incompatibleHost' | 'indexRepairNotice' | 'indexWaitHelp'}`;
type Hindrance = `workspaceFlow.${'dataInUse' | 'diskFull' | 'diskRefuses'}`;

export interface HostClient {
  /** Sends a request, unless the host's data can't serve it now. */
  readonly hostFetch: HostFetch;
  probeHostHealth(): Promise<HostHealth>;
  /** Connects to the host the first time that it is called; never fails, but goes on trying. */
  startHostConnection(): void;
  /** Takes a fresh connection in place of one that can't be trusted. */
  restartHostConnection(): void;
}

const HEALTH_TIMEOUT_MS = 5_000;
const INVENTORY_PROBE_MS = 500;
const BLOCKED_PROBE_MS = 1_000;

const HINDRANCES: Record<string, Hindrance> = {
  // Only one host works with the data at a time.
  writer_busy: 'workspaceFlow.dataInUse',
  ENOSPC: 'workspaceFlow.diskFull',
  EDQUOT: 'workspaceFlow.diskFull',
  EACCES: 'workspaceFlow.diskRefuses',
  EIO: 'workspaceFlow.diskRefuses',
  EPERM: 'workspaceFlow.diskRefuses',
  EROFS: 'workspaceFlow.diskRefuses',
};

/** What stays open while the storage index is made or mended: its own routes, and those that help with it. */
const UNGATED_PATH =
  /^\/api\/(?:migration(?:\/|$)|workspaces\/[^/]+\/(?:migration|runtime-diagnostics|runtime-recovery))/;
const UNGATED_COMMANDS = ['get_auth', 'set_auth', 'open_logs_directory'];

/** The page's road to its host: every request asks for the host's health first, so that the page always knows it. */
export function createHostClient({ fetch, transport, dispatch, translate }: HostClientOptions): HostClient {
  let isStarted = false;
  let probe: Promise<HostHealth> | undefined;
  let probeTimer: ReturnType<typeof setTimeout> | undefined;
  let connectTimer: ReturnType<typeof setTimeout> | undefined;
  /** Since the host answered last. */
  let failures = 0;

  /** Requests that come together share one answer. */
  function probeHostHealth(): Promise<HostHealth> {
    probe ??= fetchHealth().finally(() => {
      probe = undefined;
    });
    return probe;
  }

  async function fetchHealth(): Promise<HostHealth> {
    const response = await fetch('/api/health', { signal: AbortSignal.timeout(HEALTH_TIMEOUT_MS) });
    const health: HostHealth = await response.json();
    if (!response.ok || !compatibleHostHealth(health)) {
      const message = translate('workspaceFlow.incompatibleHost');
      throw appError({ code: 'unsupported_host', category: 'protocol', message, retryable: false });
    }
    failures = 0;
    dispatch({ type: 'runtime/healthReceived', health });
    // Whoever asked: from now on the page follows until the data can be used.
    if (health.dataState === 'initializing') probeLater(INVENTORY_PROBE_MS);
    else if (health.dataState === 'blocked') probeLater(BLOCKED_PROBE_MS);
    return health;
  }

  function probeLater(delay: number): void {
    if (probeTimer !== undefined) return;
    probeTimer = setTimeout(() => {
      probeTimer = undefined;
      probeHostHealth().catch((cause) => probeLater(reportFailure(cause)));
    }, delay);
  }

  /** Tells of the first failure of a row, and gives the time to wait before the next try. */
  function reportFailure(cause: unknown): number {
    failures += 1;
    if (failures === 1) {
      const message = failureText(cause);
      const error = appError({ code: 'host_health_failed', category: 'transport', message, retryable: true });
      dispatch({ type: 'error/raised', error });
    }
    return retryDelay(failures);
  }

  async function connectHost(isForced: boolean): Promise<void> {
    clearTimeout(connectTimer);
    dispatch({ type: 'runtime/connecting' });
    try {
      await probeHostHealth();
    } catch (cause) {
      dispatch({ type: 'runtime/disconnected' });
      clearTimeout(connectTimer);
      connectTimer = setTimeout(() => void connectHost(isForced), reportFailure(cause));
      return;
    }
    if (isForced) transport.forceReconnect();
    else transport.connect();
  }

  return {
    probeHostHealth,
    async hostFetch(path, options = {}) {
      const health = await probeHostHealth();
      if (health.dataState !== 'ready' && !isUngated(path, options)) {
        const message = translate(unreadyNotice(health));
        const error = { code: 'host_data_not_ready', category: 'runtime', message } as const;
        throw appError({ ...error, retryable: true });
      }
      const { method, signal, body, headers } = options;
      const isForm = body instanceof FormData;
      return fetch(path, {
        method,
        signal,
        headers: {
          ...(!isForm && { 'Content-Type': 'application/json' }),
          [HOST_PROTOCOL_HEADER]: String(AGENT_HOST_PROTOCOL_VERSION),
          ...headers,
        },
        body: isForm || body === undefined ? body : JSON.stringify(body),
      });
    },
    startHostConnection() {
      if (!isStarted) void connectHost(false);
      isStarted = true;
    },
    restartHostConnection: () => void connectHost(true),
  };
}

/** What keeps the host from the data until it passes; then the host goes on by itself. */
export function hindranceOf({ dataState, migration }: HostHealth): Hindrance | undefined {
  return dataState === 'blocked' ? HINDRANCES[String(asRecord(migration)?.code)] : undefined;
}

function unreadyNotice(health: HostHealth): HostNotice {
  const hindrance = hindranceOf(health);
  if (hindrance) return hindrance;
  return health.dataState === 'blocked' ? 'workspaceFlow.indexRepairNotice' : 'workspaceFlow.indexWaitHelp';
}

function isUngated(path: string, { method, body }: RequestOptions): boolean {
  if (path === '/api/rpc') return method === 'POST' && UNGATED_COMMANDS.includes(String(asRecord(body)?.type));
  return UNGATED_PATH.test(path);
}
