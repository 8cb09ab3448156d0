import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { parseJsonRecord } from '../../contracts/common.ts';
import { childEnvironment } from '../../node/child-environment.ts';
import { messageOf } from '../../node/failure.ts';
import { hostPlatform } from '../../node/host-platform.ts';
import { signalProcessTree } from '../../node/process-tree.ts';
import { type DevToolsEvent, DevToolsPipe } from './devtools-pipe.ts';
import { installPagePort, type PageMessage, type PageReceiver, type PageSetup } from './page-port.ts';
import { PageStorage } from './page-storage.ts';
import type { PageRequest, PlatformWindow, WindowOptions } from './platform.ts';

const START_TIMEOUT_MS = 30_000;
const CLOSE_TIMEOUT_MS = 3_000;
const REPEATED_CRASH_MS = 30_000;
const LINE_NAME = 'orbanquelShellLine';

/** The browser shows just our own page. It must do nothing else by itself, least of all contact its vendor. */
const SWITCHES = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--disable-background-mode',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-extensions',
  '--disable-sync',
  // The last three would ask the user about addresses that the window refuses to open.
  '--disable-features=MediaRouter,HttpsUpgrades,HttpsFirstBalancedMode,HttpsFirstBalancedModeAutoEnable',
  // Maps and drawings need this on machines without a graphics card, such as many servers and virtual machines. It is
  // called unsafe because of untrusted pages, and this window opens none.
  '--enable-unsafe-swiftshader',
  // This browser stores no passwords, so it needn't ask for the user's keyring.
  '--password-store=basic',
  '--use-mock-keychain',
];

/** The browser's developer tools and its print dialog are pages too. */
const OWN_PAGES = /^(devtools:|(chrome|edge):\/\/print\/)/;

/**
 * Users type API keys into this page, so the browser must neither offer to save them nor send the page's text away for
 * translation. The workbench itself says what was saved; the browser's own note would appear half outside the window.
 */
const PREFERENCES = {
  download_bubble: { partial_view_enabled: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  translate: { enabled: false },
};

/** The file in the profile that keeps what the workbench stores. */
export const PAGE_STORAGE = 'workbench-storage.json';

export interface BrowserOptions {
  executable: string;
  /** The browser's own data, separate from that of the user's browser. */
  dataDirectory: string;
  /** Keeps the page's local storage across starts. */
  storageFile: string;
  /** The user's language, for example "zh-CN". */
  locale: string;
  switches: readonly string[];
  openExternally(address: string): Promise<void>;
}

interface Target {
  targetId: string;
  type: string;
  url: string;
}

export async function openBrowserWindow(browser: BrowserOptions, options: WindowOptions): Promise<PlatformWindow> {
  const storage = new PageStorage(browser.storageFile);
  const { html, isDark } = options.waitingPage(new Map(storage.entries()));
  const child = startBrowser(browser, options, isDark);
  const ended = new Promise<void>((resolve) => {
    child.once('error', () => resolve()).once('exit', () => resolve());
  });
  const [, , , input, output] = child.stdio;
  const pipe = new DevToolsPipe(input as Writable, output as Readable);
  try {
    const targetId = await firstPage(pipe, child);
    const { sessionId } = await pipe.send<{ sessionId: string }>('Target.attachToTarget', { targetId, flatten: true });
    await pipe.send('Page.setDocumentContent', { frameId: targetId, html }, sessionId);
    const window = new BrowserWindow(browser, options, storage, { child, ended, pipe, targetId, sessionId });
    // Until now, an end of the browser counted as a failure to open.
    void ended.then(() => window.reportClosed(failureOf(child)));
    return window;
  } catch (error) {
    signalProcessTree(child, 'SIGKILL');
    throw error;
  }
}

function startBrowser(
  { executable, dataDirectory, locale, switches }: BrowserOptions,
  { title, width, height }: WindowOptions,
  isDark: boolean,
): ChildProcess {
  const preferences = join(dataDirectory, 'Default', 'Preferences');
  if (!existsSync(preferences)) {
    mkdirSync(join(dataDirectory, 'Default'), { recursive: true, mode: 0o700 });
    writeFileSync(preferences, JSON.stringify(PREFERENCES), { mode: 0o600 });
  }
  const parameters = [
    ...SWITCHES,
    `--user-data-dir=${dataDirectory}`,
    `--window-size=${width},${height}`,
    // The browser may not be translated into the user's language, but the page is. Without either, both are English.
    `--accept-lang=${locale},en`,
    ...(isDark ? ['--force-dark-mode'] : []),
    // Root can't use the sandbox. The second switch hides the permanent warning about that.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ...switches,
    // The window's title shows this address until a page is loaded.
    `--app=data:,${encodeURIComponent(title)}`,
  ];
  return spawn(executable, parameters, {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    env: childEnvironment(),
    // Ctrl-C in a terminal is meant for the shell, which stops everything in order.
    detached: hostPlatform.detached,
  });
}

function firstPage(pipe: DevToolsPipe, child: ChildProcess): Promise<string> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('The browser opened no window')), START_TIMEOUT_MS);
    const fail = (reason: string) => {
      clearTimeout(timer);
      reject(new Error(`The browser could not be started (${reason})`));
    };
    child.once('error', (error) => fail(error.message));
    child.once('exit', (code, signal) => fail(String(signal ?? code)));
    pipe.onEvent(({ method, params }) => {
      const target = params.targetInfo as Target | undefined;
      // Some browsers open a welcome page of their own first.
      if (!method.startsWith('Target.') || target?.type !== 'page' || !target.url.startsWith('data:')) return;
      clearTimeout(timer);
      resolve(target.targetId);
    });
    pipe.send('Target.setDiscoverTargets', { discover: true }).catch(() => {}); // The exit of the browser gives a better reason.
  });
}

interface Connection {
  child: ChildProcess;
  ended: Promise<void>;
  pipe: DevToolsPipe;
  /** This is also the id of the page's main frame. */
  targetId: string;
  sessionId: string;
}

class BrowserWindow implements PlatformWindow {
  private readonly browser: BrowserOptions;
  private readonly options: WindowOptions;
  private readonly connection: Connection;
  private readonly storage: PageStorage;
  /** The frame and origin to which each script context belongs, as reported by the browser. */
  private readonly contexts = new Map<number, PageRequest['sender']>();
  private origin = '';
  private prepared: Promise<unknown> | undefined;
  private scriptId: string | undefined;
  /** The last request that was answered with the login. */
  private signedIn = '';
  private isOpen = true;
  private crashedAt = 0;

  constructor(browser: BrowserOptions, options: WindowOptions, storage: PageStorage, connection: Connection) {
    this.browser = browser;
    this.options = options;
    this.connection = connection;
    this.storage = storage;
    connection.pipe.onEvent((event) => this.receive(event));
  }

  async load(address: string): Promise<void> {
    this.prepared ??= Promise.all([
      this.send('Page.enable'),
      this.send('Runtime.enable'),
      this.send('DOMStorage.enable'),
      this.send('Runtime.addBinding', { name: LINE_NAME }),
      this.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }], handleAuthRequests: true }),
    ]);
    await this.prepared;
    this.origin = new URL(address).origin;
    const setup: PageSetup = {
      name: LINE_NAME,
      origin: this.origin,
      load: randomUUID(),
      storage: this.storage.entries(),
    };
    if (this.scriptId) await this.send('Page.removeScriptToEvaluateOnNewDocument', { identifier: this.scriptId });
    const source = `(${installPagePort})(${JSON.stringify(setup)}, ${this.options.pageScript})`;
    const { identifier } = await this.send<{ identifier: string }>('Page.addScriptToEvaluateOnNewDocument', { source });
    this.scriptId = identifier;
    const { errorText } = await this.send<{ errorText?: string }>('Page.navigate', { url: address });
    if (errorText) throw new Error(errorText);
  }

  push(channel: string, value: unknown): void {
    for (const [id, sender] of this.contexts) {
      if (this.isWorkbench(sender)) this.tell(id, 'push', channel, value);
    }
  }

  async cookies(address: string): Promise<string> {
    const { cookies } = await this.send<{ cookies: { name: string; value: string }[] }>('Network.getCookies', {
      urls: [address],
    });
    return cookies.map(({ name, value }) => `${name}=${value}`).join('; ');
  }

  async focus(): Promise<void> {
    if ((await this.state()) === 'minimized') await this.setState('normal');
    await this.send('Page.bringToFront');
  }

  async minimize(): Promise<void> {
    await this.setState('minimized');
  }

  async toggleMaximize(): Promise<void> {
    await this.setState((await this.isMaximized()) ? 'normal' : 'maximized');
  }

  async isMaximized(): Promise<boolean> {
    return (await this.state()) === 'maximized';
  }

  async close(): Promise<void> {
    const { child, ended, pipe } = this.connection;
    const force = setTimeout(() => signalProcessTree(child, 'SIGKILL'), CLOSE_TIMEOUT_MS);
    pipe.send('Browser.close').catch(() => {}); // The browser is ending already.
    await ended;
    clearTimeout(force);
    this.reportClosed();
  }

  /** Only the first call has an effect. */
  reportClosed(failure?: string): void {
    if (!this.isOpen) return;
    this.isOpen = false;
    this.storage.flush();
    this.options.onClosed(failure);
  }

  private async state(): Promise<string> {
    const { bounds } = await this.windowBounds();
    return bounds.windowState;
  }

  private async setState(windowState: 'normal' | 'minimized' | 'maximized'): Promise<void> {
    const { windowId } = await this.windowBounds();
    await this.connection.pipe.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
  }

  private windowBounds(): Promise<{ windowId: number; bounds: { windowState: string } }> {
    const { pipe, targetId } = this.connection;
    return pipe.send('Browser.getWindowForTarget', { targetId });
  }

  private send<Result>(method: string, params = {}): Promise<Result> {
    return this.connection.pipe.send(method, params, this.connection.sessionId);
  }

  private receive({ method, params, sessionId }: DevToolsEvent): void {
    if (sessionId === undefined) this.receiveFromBrowser(method, params);
    else if (method.startsWith('DOMStorage.')) this.keepStorage(method, params);
    else if (method === 'Runtime.executionContextCreated') {
      const { id, origin, auxData } = params.context as ExecutionContext;
      const isMainFrame = auxData.isDefault && auxData.frameId === this.connection.targetId;
      this.contexts.set(id, { isMainFrame, origin });
    } else if (method === 'Runtime.executionContextDestroyed') {
      this.contexts.delete(params.executionContextId as number);
    } else if (method === 'Runtime.executionContextsCleared') this.contexts.clear();
    else if (method === 'Runtime.bindingCalled' && params.name === LINE_NAME) {
      void this.answer(params.executionContextId as number, String(params.payload));
    } else if (method === 'Page.domContentEventFired') {
      // Otherwise the "back" button of a mouse would lead from the workbench to the empty page before it.
      this.send('Page.resetNavigationHistory').catch(() => {}); // The window was closed.
    } else if (method === 'Fetch.requestPaused') this.guardNavigation(params as unknown as PausedRequest);
    else if (method === 'Fetch.authRequired') this.signIn(params as unknown as PausedRequest);
  }

  private receiveFromBrowser(method: string, params: DevToolsEvent['params']): void {
    const { targetId, pipe } = this.connection;
    const isOurs = params.targetId === targetId;
    if (method === 'Target.targetCrashed' && isOurs) this.pageCrashed(params);
    if (method === 'Target.targetDestroyed' && isOurs) {
      this.reportClosed();
      // On some systems the browser would keep running without a window.
      void this.close();
    }
    if (method !== 'Target.targetCreated' && method !== 'Target.targetInfoChanged') return;
    const target = params.targetInfo as Target;
    // A page that is still empty will report its address later.
    const isKnown = !['', 'about:blank'].includes(target.url) && !OWN_PAGES.test(target.url);
    if (target.type !== 'page' || target.targetId === targetId || !isKnown) return;
    pipe.send('Target.closeTarget', { targetId: target.targetId }).catch(() => {}); // The page is gone already.
    this.openOutside(target.url);
  }

  /**
   * The page reloads by itself. If it crashes again right away, it stays as it is, and the browser offers the user to
   * reload it.
   */
  private pageCrashed({ status, errorCode }: DevToolsEvent['params']): void {
    this.options.onPageCrashed(String(status), errorCode);
    const isRepeated = Date.now() - this.crashedAt < REPEATED_CRASH_MS;
    this.crashedAt = Date.now();
    if (!isRepeated) this.send('Page.reload').catch(() => {}); // The browser has ended as well.
  }

  private keepStorage(method: string, params: DevToolsEvent['params']): void {
    const { securityOrigin, storageKey, isLocalStorage } = params.storageId as StorageId;
    if (!isLocalStorage || (securityOrigin ?? storageKey)?.replace(/\/$/, '') !== this.origin) return;
    if (method === 'DOMStorage.domStorageItemsCleared') this.storage.clear();
    else if (method === 'DOMStorage.domStorageItemRemoved') this.storage.delete(String(params.key));
    else this.storage.set(String(params.key), String(params.newValue));
  }

  /** If the browser tries to leave for a foreign address, the request is stopped and the page stays. */
  private guardNavigation({ requestId, request, frameId }: PausedRequest): void {
    const isAllowed = frameId !== this.connection.targetId || originOf(request.url) === this.origin;
    const action = isAllowed
      ? this.send('Fetch.continueRequest', { requestId })
      : this.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    action.catch(() => {}); // The page has cancelled the request.
    if (!isAllowed) this.openOutside(request.url);
  }

  private signIn({ requestId, request }: PausedRequest): void {
    const { login } = this.options;
    // If the login was refused, the same request asks again and must not get it a second time.
    const isKnown = requestId !== this.signedIn && originOf(request.url) === this.origin;
    this.signedIn = requestId;
    const authChallengeResponse = isKnown ? { response: 'ProvideCredentials', ...login } : { response: 'Default' };
    this.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }).catch(() => {}); // As above.
  }

  private openOutside(address: string): void {
    if (!isHttpUrl(address)) return;
    this.browser.openExternally(address).catch(() => {}); // The user can see that nothing opens.
  }

  private isWorkbench({ isMainFrame, origin }: PageRequest['sender']): boolean {
    return isMainFrame && origin === this.origin;
  }

  private async answer(context: number, payload: string): Promise<void> {
    const sender = this.contexts.get(context);
    // Any frame can call this function with any argument.
    const message = parseJsonRecord(payload) as PageMessage | undefined;
    if (!sender || !message) return;
    if (message.kind === 'open') {
      if (this.isWorkbench(sender)) this.openOutside(message.address);
      return;
    }
    try {
      const value =
        message.kind === 'file'
          ? await this.filePath(context, message.id)
          : await this.options.onRequest({ channel: message.channel, argument: message.argument, sender });
      this.tell(context, 'settle', message.id, null, value);
    } catch (error) {
      this.tell(context, 'settle', message.id, messageOf(error), undefined);
    }
  }

  /** The page never learns where its files are stored. Only the browser tells us. */
  private async filePath(context: number, id: number): Promise<string> {
    try {
      const { result } = await this.call(context, 'file', [id], false);
      const { path } = await this.send<{ path: string }>('DOM.getFileInfo', { objectId: result.objectId });
      return path;
    } catch {
      // The object isn't a file, or is one that exists only in the page.
      return '';
    }
  }

  private tell(context: number, member: keyof PageReceiver, ...values: unknown[]): void {
    this.call(context, member, values, true).catch(() => {}); // The page is gone, and nobody waits for this any more.
  }

  private call(
    context: number,
    member: keyof PageReceiver,
    values: unknown[],
    returnByValue: boolean,
  ): Promise<{ result: { objectId?: string } }> {
    return this.send('Runtime.callFunctionOn', {
      executionContextId: context,
      // Values are passed as arguments and never become part of the code.
      functionDeclaration: '(name, member, ...values) => window[Symbol.for(name)][member](...values)',
      arguments: [LINE_NAME, member, ...values].map((value) => ({ value })),
      returnByValue,
    });
  }
}

interface ExecutionContext {
  id: number;
  origin: string;
  auxData: { isDefault: boolean; frameId: string };
}

interface StorageId {
  securityOrigin?: string;
  storageKey?: string;
  isLocalStorage: boolean;
}

interface PausedRequest {
  requestId: string;
  request: { url: string };
  frameId: string;
}

/** The system ends all programs by a signal when the user logs out, and the browser then ends in order. */
function failureOf({ exitCode, signalCode }: ChildProcess): string | undefined {
  if (signalCode) return ['SIGTERM', 'SIGHUP', 'SIGINT'].includes(signalCode) ? undefined : signalCode;
  return exitCode === 0 ? undefined : String(exitCode);
}

function isHttpUrl(value: string): boolean {
  return URL.canParse(value) && ['http:', 'https:'].includes(new URL(value).protocol);
}

function originOf(address: string): string {
  return URL.canParse(address) ? new URL(address).origin : '';
}
