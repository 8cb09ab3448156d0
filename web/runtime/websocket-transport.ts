import { boundedDiagnostics } from '../../contracts/diagnostics.ts';
import { AGENT_HOST_PROTOCOL_VERSION } from '../../contracts/host-protocol.ts';
import { retryDelay } from './retry-delay.ts';

export type TransportSignal =
  { kind: 'connected' } | { kind: 'disconnected'; reason?: string } | { kind: 'message'; message: unknown };

type Listener = (signal: TransportSignal) => void;

/** Lower states mean that a socket is still connecting, higher ones that it is closing or closed. */
const OPEN = 1;
const CLOSE_UNSUPPORTED_CLIENT = 4006;

/**
 * The page's only socket to its host. It only receives, and reconnects by itself after every loss. Only if the host
 * doesn't support this page does it wait until somebody calls `connect`.
 */
export class WebSocketTransport {
  private readonly open: () => WebSocket;
  private ws: WebSocket | undefined;
  private reconnectAttempts = 0;
  private reconnectTimer: ReturnType<typeof setTimeout> | undefined;
  private readonly listeners = new Set<Listener>();
  private readonly diagnose = boundedDiagnostics();

  constructor(open: () => WebSocket) {
    this.open = open;
  }

  subscribe(listener: Listener): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Opens a socket unless there already is one. */
  connect(): void {
    if (this.ws && this.ws.readyState <= OPEN) return;
    clearTimeout(this.reconnectTimer);
    const socket = this.open();
    this.ws = socket;
    // Events from a socket that has been replaced are ignored.
    const whenCurrent =
      <Event>(handle: (event: Event) => void) =>
      (event: Event) => {
        if (this.ws === socket) handle(event);
      };
    socket.onopen = whenCurrent(() => {
      socket.send(JSON.stringify({ type: 'hello', protocolVersion: AGENT_HOST_PROTOCOL_VERSION }));
      console.log('[WS] Connected');
      this.reconnectAttempts = 0;
      this.emit({ kind: 'connected' });
    });
    socket.onmessage = whenCurrent(({ data }: MessageEvent) => this.receive(data));
    socket.onerror = whenCurrent(() => this.diagnose('transport_socket_error'));
    socket.onclose = whenCurrent(({ code, reason }: CloseEvent) => {
      console.log(`[WS] Closed (${code})`);
      this.ws = undefined;
      this.emit({ kind: 'disconnected', ...(reason && { reason }) });
      if (code !== CLOSE_UNSUPPORTED_CLIENT) this.attemptReconnect();
    });
  }

  /** For connections that may be dead. After the machine has slept, a dead socket can look open for minutes. */
  forceReconnect(): void {
    this.reconnectAttempts = 0;
    const replaced = this.ws;
    if (replaced?.readyState === OPEN) {
      this.ws = undefined;
      replaced.close(1000, 'force reconnect');
    }
    this.connect();
  }

  private receive(data: unknown): void {
    let message: unknown;
    try {
      message = JSON.parse(String(data));
    } catch {
      this.diagnose('transport_invalid_json');
      return;
    }
    this.emit({ kind: 'message', message });
  }

  private emit(signal: TransportSignal): void {
    for (const listener of this.listeners) {
      try {
        listener(signal);
      } catch {
        this.diagnose('transport_listener_failed');
      }
    }
  }

  private attemptReconnect(): void {
    this.reconnectAttempts += 1;
    const delay = retryDelay(this.reconnectAttempts);
    console.log(`[WS] Reconnecting in ${delay}ms (attempt ${this.reconnectAttempts})`);
    clearTimeout(this.reconnectTimer);
    this.reconnectTimer = setTimeout(() => this.connect(), delay);
  }
}
