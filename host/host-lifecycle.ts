import { existsSync } from 'node:fs';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { AGENT_HOST_PROTOCOL_VERSION, dataHolder } from '../contracts/host-protocol.ts';
import { logHostError, logHostEvent } from '../node/diagnostic-log.ts';
import { failureCode, messageOf } from '../node/failure.ts';
import { onHangUp } from '../node/hang-up.ts';
import { processExited } from '../node/process-existence.ts';
import { acquireWriteLease, type WriteLease } from '../node/write-lease.ts';
import type { HostAddresses } from './host-addresses.ts';
import type { WebSocketEndpoint } from './http/websocket.ts';
import type { UpdatePreparation } from './update-preparation.ts';

const PORT_ATTEMPTS = 10;
/** Windows reserves ports for its virtual machines in blocks of this size, and different ones after each start. */
const RESERVED_PORTS = 100;
/** On Linux, only root gives out the ports below. */
const FIRST_FREE_PORT = 1_024;
const PARENT_WATCH_MS = 1_000;
const LEASE_RETRY_MS = 500;
const FORCED_EXIT_MS = 2_500;

export type StopReason = 'SIGINT' | 'SIGTERM' | 'SIGHUP' | 'uncaughtException' | 'desktop_stop' | 'parent_exit';

export interface LifecycleOptions {
  server: Server;
  host: string;
  port: number;
  /** Whether other machines may reach the host, directly or through a proxy. */
  remoteAccess: boolean;
  printsReadyLine: boolean;
  agentDir: string;
  webDirectory: string;
  /** Not a number, or 0, if the host should outlive the process that started it. */
  parentPid: number;
  preparation: UpdatePreparation;
  sessions: ReadonlyMap<string, { pid?: number | null }>;
  /** The services that run programs of their own, apart from the conversations. */
  capabilities: readonly { readonly activeCount: number; terminateAll(): Promise<void> }[];
  conversations: { shutdown(): Promise<void> };
  /** Ends everything that works with the data, without changing any of it. */
  abandonWork(): Promise<unknown>;
  /**
   * Brings the stored data into the form that this version uses. `hasWaited` is true if another host used the data
   * before.
   */
  initializeData(hasWaited: boolean): Promise<unknown>;
  /** Called with the reason if this host can't write its data, so that requests for the data can report it. */
  refuseData(reason: unknown): void;
  /** Called with the address to which the server is bound. Returns the addresses at which the host can be reached. */
  locate(bound: AddressInfo): HostAddresses;
  afterStart(addresses: HostAddresses): void;
  webSocket: Pick<WebSocketEndpoint, 'close' | 'terminateClients'>;
}

/**
 * The life of this process, from the first signal handler to the last exit: how it starts to serve, and how it stops in
 * order.
 */
export class HostLifecycle {
  /** Set when the host begins to stop, and never reset. */
  isStopping = false;
  private readonly options: LifecycleOptions;
  private lease: WriteLease | undefined;
  private leaseRetry: NodeJS.Timeout | undefined;
  private openRequests = 0;

  constructor(options: LifecycleOptions) {
    this.options = options;
    options.server.on('request', (_, res) => {
      this.openRequests += 1;
      res.on('close', () => {
        this.openRequests -= 1;
        if (this.isStopping) this.closeUnusedConnections();
      });
    });
  }

  installProcessHandlers(): void {
    process.on('SIGINT', () => this.shutdown('SIGINT'));
    process.on('SIGTERM', () => this.shutdown('SIGTERM'));
    onHangUp(() => this.shutdown('SIGHUP'));
    process.on('exit', () => {
      for (const { pid } of this.options.sessions.values()) signal(pid, 'SIGTERM');
      this.lease?.();
    });
    process.on('uncaughtException', (error) => {
      printFailure(error);
      process.exitCode = 1;
      this.shutdown('uncaughtException');
    });
    process.on('unhandledRejection', (reason) => {
      logHostError('unhandled_rejection', reason);
      printFailure(reason);
    });
    this.watchParent();
  }

  private watchParent(): void {
    const { parentPid } = this.options;
    if (!(parentPid > 0)) return;
    const watch = setInterval(() => {
      if (signal(parentPid, 0) && !processExited(parentPid)) return;
      clearInterval(watch);
      this.shutdown('parent_exit');
    }, PARENT_WATCH_MS);
    watch.unref();
  }

  /**
   * An invalid port must cause a synchronous exception. That ends the process, whereas a rejected promise would leave a
   * host that serves nothing.
   */
  listen(port = this.options.port, attempts = PORT_ATTEMPTS): void {
    const { server, host } = this.options;
    this.takeWriterLease();
    const onError = (error: Error) => {
      server.removeListener('listening', onListening);
      const isReserved = process.platform === 'win32' && failureCode(error) === 'EACCES';
      if ((isReserved || failureCode(error) === 'EADDRINUSE') && attempts > 0) {
        const next = port + (isReserved ? RESERVED_PORTS : 1);
        console.log(`[Brelk] Port ${port} in use, trying ${next}...`);
        return this.listen(next, attempts - 1);
      }
      console.error(`[Brelk] Failed to start: ${error.message}`);
      process.exit(1);
    };
    const onListening = () => {
      server.removeListener('error', onError);
      // From now on, an error means that a single connection could not be accepted.
      server.on('error', (error) => logHostError('accept_failed', error));
      this.announce(server.address() as AddressInfo);
    };
    server.once('error', onError).once('listening', onListening);
    server.listen(port, host);
  }

  private announce(bound: AddressInfo): void {
    const { port } = bound;
    const { host, remoteAccess, webDirectory, printsReadyLine } = this.options;
    logHostEvent('info', 'host_ready', { port, platform: process.platform });
    const addresses = this.options.locate(bound);
    const tailscale = addresses.tailscaleUrl && `  •  Tailscale: ${addresses.tailscaleUrl}`;
    console.log(`[Brelk] Server running on ${addresses.lanUrl}${tailscale}`);
    // Nobody waits for a port that the system has chosen.
    if (process.platform === 'linux' && remoteAccess && this.options.port >= FIRST_FREE_PORT) {
      console.log(
        `[Brelk] If others have accounts on this machine, they can take port ${port} at a restart and get the password. docs/server.md says how to use a port below ${FIRST_FREE_PORT}, which they can’t take`,
      );
    }
    if (existsSync(join(webDirectory, 'index.html'))) console.log(`[Brelk] Workbench at / from ${webDirectory}`);
    if (printsReadyLine) {
      const protocolVersion = AGENT_HOST_PROTOCOL_VERSION;
      const line = { type: 'orbanquel-agent-host-ready', port, host, protocolVersion, pid: process.pid };
      process.stdout.write(`${JSON.stringify(line)}\n`);
    }
    this.options.afterStart(addresses);
  }

  /**
   * Only one host may write to an agent directory. A second one still answers requests, but refuses everything that
   * would write until the first one has ended.
   */
  private takeWriterLease(hasWaited = false): void {
    if (this.lease || this.leaseRetry) return;
    try {
      this.openData(hasWaited);
    } catch (error) {
      logHostError('host_writer_unavailable', error);
      console.log(`[Brelk] ${waitingNotice(error)}`);
      this.options.refuseData(error);
      this.waitForWriterLease();
    }
  }

  private waitForWriterLease(): void {
    const retry = setInterval(() => {
      if (this.isStopping) return clearInterval(retry);
      try {
        this.openData(true);
        clearInterval(retry);
        this.leaseRetry = undefined;
        console.log('[Brelk] The data is free now, and work begins');
      } catch {
        // The reason is already in the log.
      }
    }, LEASE_RETRY_MS);
    this.leaseRetry = retry.unref();
  }

  private openData(hasWaited: boolean): void {
    const { preparation, server, sessions, capabilities } = this.options;
    const endOperation = preparation.beginOperation();
    try {
      this.lease = acquireWriteLease(`${this.options.agentDir}/host`, () => this.giveWay());
    } catch (error) {
      endOperation();
      throw error;
    }
    server.once('close', () => {
      if (sessions.size === 0 && capabilities.every((work) => work.activeCount === 0)) this.lease?.();
    });
    this.options
      .initializeData(hasWaited)
      .catch((error) => logHostError('workspace_migration_failed', error))
      .finally(endOperation);
  }

  /**
   * Called when this host was asleep, and another one has taken its place meanwhile. Everything that works with the data
   * must end before this host waits in turn.
   */
  private async giveWay(): Promise<void> {
    logHostEvent('warn', 'host_writer_lost', { sessions: this.options.sessions.size });
    await this.options.abandonWork();
    this.lease = undefined;
    if (!this.isStopping) this.takeWriterLease(true);
  }

  /**
   * Only the first call has an effect. The process ends when everything that the host started has stopped, or after a
   * time limit.
   */
  async shutdown(reason: StopReason): Promise<void> {
    if (this.isStopping) return;
    this.isStopping = true;
    const { sessions, capabilities, conversations, webSocket } = this.options;
    console.log(`\n[Brelk] Shutting down (${reason}); terminating ${sessions.size} Pi session(s)...`);
    logHostEvent('info', 'host_shutdown', { signal: reason, sessions: sessions.size });
    webSocket.close();
    try {
      await Promise.all([...capabilities.map((work) => work.terminateAll()), conversations.shutdown()]);
    } catch (error) {
      console.error('[Brelk] Shutdown could not confirm process exit:', error);
      process.exitCode = 1;
    }
    this.exit();
  }

  /** Ends the process for an update, when everything that it started has already stopped. `confirm` is called last. */
  exitForUpdate(confirm: () => Promise<void>): void {
    this.isStopping = true;
    const { server, webSocket } = this.options;
    webSocket.close();
    server.close(async () => {
      await confirm().catch((error) => logHostError('update_stop_unconfirmed', error));
      setImmediate(() => process.exit(0));
    });
    webSocket.terminateClients();
    server.closeAllConnections();
  }

  private exit(): void {
    setTimeout(() => process.exit(), FORCED_EXIT_MS).unref();
    this.options.server.close(() => process.exit());
    // The server also waits for these connections, and a workbench never closes its own. First, the last message, that
    // the agents have ended, must go out at the end of this turn.
    setImmediate(() => this.options.webSocket.terminateClients());
    this.closeUnusedConnections();
  }

  /** Browsers open connections in advance. The server would take one without a request for busy and wait for it. */
  private closeUnusedConnections(): void {
    if (this.openRequests === 0 && !this.options.server.listening) this.options.server.closeAllConnections();
  }
}

/** Says for whom this host waits, if that is known. */
function waitingNotice(reason: unknown): string {
  const holder = dataHolder(reason);
  if (!holder) return `Waiting for the data: ${messageOf(reason)}`;
  const place = holder.machine === undefined ? '' : ` on ${holder.machine}`;
  return `Waiting for the Orbanquel Agent${place} that is using this data (process ${holder.pid})`;
}

/** Prints a failure without causing another one: some values throw when they are printed. */
function printFailure(failure: unknown): void {
  try {
    console.error(failure);
  } catch {
    // The failure is already in the log.
  }
}

/** Returns whether the signal could be sent. */
function signal(pid: number | null | undefined, name: NodeJS.Signals | 0): boolean {
  if (!pid) return false;
  try {
    return process.kill(pid, name);
  } catch {
    return false;
  }
}
