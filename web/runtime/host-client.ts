import { asRecord } from '../../contracts/common.ts';
import { appError } from '../../contracts/errors.ts';
import {
  AGENT_HOST_PROTOCOL_VERSION,
  compatibleHostHealth,
  dataHolder,
  HOST_PROTOCOL_HEADER,
} from '../../contracts/host-protocol.ts';
import { failureText } from '../i18n/failure-text.ts';
import type { AppAction, HostHealth } from './actions.ts';
import type { HostFetch, RequestOptions } from './host-request.ts';
import { retryDelay } from './retry-delay.ts';

interface HostClientOptions {
  /** Requests a path from the host. */
  readonly fetch: (path: string, init: RequestInit) => Promise<Response>;
  readonly transport: { connect(): void; forceReconnect(): void };
  dispatch(action: AppAction): void;
  translate(key: HostNotice, values: NoticeValues): string;
}

type HostNotice = Hindrance | `workspaceFlow.${'incompatibleHost' | 'indexRepairNotice' | 'indexWaitHelp'}`;
type Hindrance = `workspaceFlow.${'dataCopied' | 'dataInUse' | 'dataInUseElsewhere' | 'diskFull' | 'diskRefuses'}`;
type NoticeValues = { machine: string };

export interface HostClient {
  /** Sends a request, unless the host's data isn't available. */
  readonly hostFetch: HostFetch;
  probeHostHealth(): Promise<HostHealth>;
  /** Starts connecting on its first call. It never fails, but keeps trying. */
  startHostConnection(): void;
  /** Replaces a connection that may be dead. */
  restartHostConnection(): void;
}

const HEALTH_TIMEOUT_MS = 5_000;
const INVENTORY_PROBE_MS = 500;
const BLOCKED_PROBE_MS = 1_000;

const HINDRANCES: Record<string, Hindrance> = {
  // Only one host may use the data at a time.
  writer_busy: 'workspaceFlow.dataInUse',
  data_copied: 'workspaceFlow.dataCopied',
  ENOSPC: 'workspaceFlow.diskFull',
  EDQUOT: 'workspaceFlow.diskFull',
  EACCES: 'workspaceFlow.diskRefuses',
  EIO: 'workspaceFlow.diskRefuses',
  EPERM: 'workspaceFlow.diskRefuses',
  EROFS: 'workspaceFlow.diskRefuses',
};

/** What works while the storage index is built or repaired: its own routes, and those that help to repair it. */
const UNGATED_PATH =
  /^\/api\/(?:migration(?:\/|$)|workspaces\/[^/]+\/(?:migration|runtime-diagnostics|runtime-recovery))/;
const UNGATED_COMMANDS = ['get_auth', 'set_auth', 'open_logs_directory'];

/** The page's way to its host. Every request checks the host's health first, so the page always knows it. */
export function createHostClient({ fetch, transport, dispatch, translate }: HostClientOptions): HostClient {
  let isStarted = false;
  let probe: Promise<HostHealth> | undefined;
  let probeTimer: ReturnType<typeof setTimeout> | undefined;
  let connectTimer: ReturnType<typeof setTimeout> | undefined;
  /** Failed checks since the host last answered. */
  let failures = 0;

  /** Simultaneous requests share one answer. */
  function probeHostHealth(): Promise<HostHealth> {
    probe ??= fetchHealth()
      .catch((cause) => {
        dispatch({ type: 'runtime/unanswered' });
        throw cause;
      })
      .finally(() => {
        probe = undefined;
      });
    return probe;
  }

  async function fetchHealth(): Promise<HostHealth> {
    const response = await fetch('/api/health', { signal: AbortSignal.timeout(HEALTH_TIMEOUT_MS) });
    const health: HostHealth = await response.json();
    if (!response.ok || !compatibleHostHealth(health)) {
      const message = translate('workspaceFlow.incompatibleHost', noticeValues(health));
      throw appError({ code: 'unsupported_host', category: 'protocol', message, retryable: false });
    }
    failures = 0;
    dispatch({ type: 'runtime/healthReceived', health });
    // Whoever asked, keep checking until the data is available.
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

  /** Reports only the first of several failures in a row, and returns how long to wait before the next try. */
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
        const message = translate(unreadyNotice(health), noticeValues(health));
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

/** Returns what keeps the host from its data for the moment. Once that has passed, the host continues by itself. */
export function hindranceOf({ dataState, migration }: HostHealth): Hindrance | undefined {
  if (dataState !== 'blocked') return undefined;
  const holder = dataHolder(migration);
  if (holder?.isElsewhere && holder.machine) return 'workspaceFlow.dataInUseElsewhere';
  return HINDRANCES[String(asRecord(migration)?.code)];
}

/** Returns what the text about the hindrance mentions. */
export function noticeValues({ migration }: HostHealth): NoticeValues {
  return { machine: dataHolder(migration)?.machine ?? '' };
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
