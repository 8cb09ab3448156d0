import { randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Socket } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { parseCookies } from './cookies.ts';

/** The workbench gives each browser a name of its own. */
const BROWSER_COOKIE = 'brelk_browser';
/** How long a request waits for the one that the workbench sends for this purpose, and how often it looks for it. */
const PATIENCE_MS = 100;
const GLANCE_MS = 5;

/**
 * Has every browser clear its cache once after each start of the host. Another program that had this port before may
 * have left pages there, or the script of a worker that would otherwise answer in the host's place for ever. Whoever
 * wants to do harm with them has to call the API, so its first answer carries the order.
 */
export class ForeignFiles {
  /** Comes with the order. A page that gives up its request before the answer arrives doesn't get it. */
  private readonly receipt = randomUUID();
  /** Browsers that are following the order. */
  private readonly clearing = new Set<string>();
  /** Connections that have carried the order. A browser that keeps no cookies would otherwise get it with every answer. */
  private readonly used = new WeakSet<Socket>();

  /**
   * Adds the order to an answer if the browser hasn't followed it yet. Clearing a large cache takes seconds, and the
   * answer is held back until then. So the workbench sends a request that nobody waits for, with `isOffered`, and all
   * others let that one go first.
   */
  async clear(req: IncomingMessage, res: ServerResponse, isOffered: boolean): Promise<void> {
    const { socket } = req;
    const cookies = parseCookies(req.headers.cookie);
    // Browsers send cookies to every port, and another host may have set its own.
    const receiptCookie = `brelk_cleared_${socket.localPort}`;
    if (cookies.get(receiptCookie) === this.receipt || this.used.has(socket)) return;
    const browser = cookies.get(BROWSER_COOKIE);
    if (browser !== undefined && isOffered && !socket.destroyed) {
      this.clearing.add(browser);
      socket.once('close', () => this.clearing.delete(browser));
    } else if (browser !== undefined) {
      for (let waited = 0; !this.clearing.has(browser) && waited < PATIENCE_MS; waited += GLANCE_MS) {
        await delay(GLANCE_MS);
      }
      if (this.clearing.has(browser)) return;
    }
    this.used.add(socket);
    res.setHeader('Clear-Site-Data', '"cache"');
    res.appendHeader('Set-Cookie', `${receiptCookie}=${this.receipt}; Path=/; HttpOnly; SameSite=Strict`);
  }
}
