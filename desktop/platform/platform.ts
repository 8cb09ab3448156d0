/**
 * Everything the desktop shell needs from the system: windows that can talk to their page, dialogs, printing, a single
 * running instance. `browserPlatform` provides it through the browser and the dialog programs on the user's machine.
 * Any other implementation can replace it.
 */
export interface DesktopPlatform {
  /** The user's language, for example "zh-CN". */
  readonly locale: string;
  /** Whether windows come with a title bar and buttons. If not, the workbench draws its own. */
  readonly framesWindows: boolean;
  downloadsDirectory(): Promise<string>;
  /**
   * Returns false if this user's application is already running on the same data. That instance is then told about the
   * second start. If it is ending, it returns false, and the second start waits for its end.
   */
  becomeOnlyInstance(dataDirectory: string, onSecondStart: () => boolean): Promise<boolean>;
  /** Resolves as soon as the window shows its waiting page. */
  openWindow(options: WindowOptions): Promise<PlatformWindow>;
  /** Prints an A4 document. Its scripts don't run, and it can reach neither the network nor a file. */
  printToPdf(html: string): Promise<Uint8Array>;
  /** Resolves when the user has dismissed the message. */
  showError(title: string, text: string): Promise<void>;
  /**
   * Returns true only if the user chose `accept`. Closing the question counts as a refusal, and so does the signal, which
   * takes it from the screen.
   */
  confirm(question: Question, signal?: AbortSignal): Promise<boolean>;
  /** Returns nothing if the user cancels. */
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
  /** Creates the page that the window shows until an address is loaded. `stored` is the page's local storage. */
  waitingPage(stored: ReadonlyMap<string, string>): WaitingPage;
  /**
   * Runs in the page before the page's own scripts and gets the line to the shell. It is passed there as text, so it
   * can use nothing but its argument and what every page has.
   */
  pageScript(port: PagePort): void;
  /** Used when an address that the window loads asks for a login. */
  login: Login;
  onRequest(request: PageRequest): Promise<unknown>;
  /** Called when the page's process has ended. */
  onPageCrashed(reason: string, exitCode: unknown): void;
  /** If the window didn't close but was lost, `failure` says how. */
  onClosed(failure?: string): void;
}

export interface WaitingPage {
  /** A self-contained document. */
  html: string;
  /** Whether the window's own frame should be dark too. */
  isDark: boolean;
}

export interface Login {
  username: string;
  password: string;
}

/**
 * A window that stays with its page. It never shows an origin other than that of the last address it loaded, and never
 * opens a second window: links elsewhere open in the user's own browser. The page's local storage is preserved across
 * starts and addresses.
 */
export interface PlatformWindow {
  load(address: string): Promise<void>;
  /** Sends a value to everybody in the page who subscribed to the channel. */
  push(channel: string, value: unknown): void;
  /** Returns the cookies that the page would send with a request to this address. */
  cookies(address: string): Promise<string>;
  focus(): Promise<void>;
  minimize(): Promise<void>;
  toggleMaximize(): Promise<void>;
  isMaximized(): Promise<boolean>;
  /** Resolves when nothing of the window is left. */
  close(): Promise<void>;
}

/** The page's end of the line to the shell. */
export interface PagePort {
  request(channel: string, argument?: unknown): Promise<unknown>;
  /** Returns the function that ends the subscription. */
  subscribe(channel: string, listener: (value: unknown) => void): () => void;
  /** Returns the path of a file object on the disk, or an empty text if it has none. */
  filePath(file: object): Promise<string>;
}

export interface PageRequest {
  channel: string;
  argument: unknown;
  /** Determined by the platform, not claimed by the page. */
  sender: { isMainFrame: boolean; origin: string };
}
