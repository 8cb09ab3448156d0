/**
 * All that the desktop shell needs of the system under it: windows with a line to their page, dialogs, printing, one
 * running instance. `browserPlatform` gives it with the browser and the dialog programs of the user's machine; whatever
 * gives the same can take its place.
 */
export interface DesktopPlatform {
  /** The user's language, as in "zh-CN". */
  readonly locale: string;
  /** Whether windows come with a title bar and buttons. Otherwise the workbench draws its own. */
  readonly framesWindows: boolean;
  downloadsDirectory(): Promise<string>;
  /** False when this user's application runs already on the same data; that one then hears of the second start. */
  becomeOnlyInstance(dataDirectory: string, onSecondStart: () => void): Promise<boolean>;
  /** Gives the window while it shows its waiting page. */
  openWindow(options: WindowOptions): Promise<PlatformWindow>;
  /** An A4 document. Its scripts don't run, and it reaches neither the network nor a file. */
  printToPdf(html: string): Promise<Uint8Array>;
  /** Done when the user has read it. */
  showError(title: string, text: string): Promise<void>;
  /** True only when the user chose `accept`; doing nothing and closing the question are refusals. */
  confirm(question: Question): Promise<boolean>;
  /** Nothing when the user cancels. */
  chooseDirectory(title: string): Promise<string | undefined>;
}

export interface Question {
  title: string;
  message: string;
  detail: string;
  accept: string;
  cancel: string;
}

export interface WindowOptions {
  title: string;
  width: number;
  height: number;
  /** What the window shows until an address is loaded. `stored` is the page's local storage. */
  waitingPage(stored: ReadonlyMap<string, string>): WaitingPage;
  /**
   * Runs in the page before the page's own scripts, with the line to the shell. It is handed over as text: it can use
   * nothing but its argument and what every page has.
   */
  pageScript(port: PagePort): void;
  /** For the addresses that the window is given, when they ask for one. */
  login: Login;
  onRequest(request: PageRequest): Promise<unknown>;
  /** The page's process ended. */
  onPageCrashed(reason: string, exitCode: unknown): void;
  onClosed(): void;
}

export interface WaitingPage {
  /** A document that has nothing outside of itself. */
  html: string;
  /** Whether the window itself is to be dark as well. */
  isDark: boolean;
}

export interface Login {
  username: string;
  password: string;
}

/**
 * A window that stays with its page: it never shows another origin than that of the address that it was given last, and never
 * opens a second window. Web addresses that would lead there open in the user's own browser. What the page keeps in its local storage is
 * there again at the next start and at the next address.
 */
export interface PlatformWindow {
  load(address: string): Promise<void>;
  /** To everybody in the page who subscribed to the channel. */
  push(channel: string, value: unknown): void;
  /** What the page's session sends with a request to this address. */
  cookies(address: string): Promise<string>;
  focus(): Promise<void>;
  minimize(): Promise<void>;
  toggleMaximize(): Promise<void>;
  isMaximized(): Promise<boolean>;
  /** Done when nothing of the window is left. */
  close(): Promise<void>;
}

/** The page's end of the line to the shell. */
export interface PagePort {
  request(channel: string, argument?: unknown): Promise<unknown>;
  /** Gives the action that ends it. */
  subscribe(channel: string, listener: (value: unknown) => void): () => void;
  /** Where a file object lies on the disk; empty when it doesn't. */
  filePath(file: object): Promise<string>;
}

export interface PageRequest {
  channel: string;
  argument: unknown;
  /** As the platform knows it, not as the page says. */
  sender: { isMainFrame: boolean; origin: string };
}
