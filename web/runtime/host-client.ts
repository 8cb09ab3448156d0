import { asRecord } from '../../contracts/common.ts';
import { appError } from '../../contracts/errors.ts';
import {
  AGENT_HOST_PROTOCOL_VERSION,
  compatibleHostHealth,
  HOST_PROTOCOL_HEADER,
} from '../../contracts/host-protocol.ts';
import { failureText } from '../shared/failure-text.ts';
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

type HostNotice = `workspaceFlow.${'dataInUse' | 'incompatibleHost' | 'indexRepairNotice' | 'indexWaitHelp'}`;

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
const OTHER_HOST_PROBE_MS = 1_000;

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
    else if (waitsForAnotherHost(health)) probeLater(OTHER_HOST_PROBE_MS);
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

/** Only one host works with the data at a time; the next one goes on by itself when that one has ended. */
export function waitsForAnotherHost({ dataState, migration }: HostHealth): boolean {
  return dataState === 'blocked' && asRecord(migration)?.code === 'writer_busy';
}

function unreadyNotice(health: HostHealth): HostNotice {
  if (waitsForAnotherHost(health)) return 'workspaceFlow.dataInUse';
  return health.dataState === 'blocked' ? 'workspaceFlow.indexRepairNotice' : 'workspaceFlow.indexWaitHelp';
}

function isUngated(path: string, { method, body }: RequestOptions): boolean {
  if (path === '/api/rpc') return method === 'POST' && UNGATED_COMMANDS.includes(String(asRecord(body)?.type));
  return UNGATED_PATH.test(path);
}
