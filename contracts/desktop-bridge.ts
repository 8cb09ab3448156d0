/** What the desktop application puts into the workbench's page as `orbanquelDesktop`. A plain browser has no such thing. */
export interface DesktopBridge {
  readonly update: DesktopUpdates;
  readonly window: DesktopWindow;
  /** The folder that the user picks, or null when they cancel. */
  selectWorkspaceDirectory(): Promise<string | null>;
  /** Saves one of the host's downloads and tells where. */
  download(address: string): Promise<string>;
  /** Where a file object that was dropped or chosen in the page lies on the disk; empty when it doesn't. */
  filePath(file: object): Promise<string>;
}

export interface DesktopUpdates {
  getState(): Promise<UpdateState>;
  check(): Promise<UpdateState>;
  download(): Promise<UpdateState>;
  install(): Promise<UpdateState>;
  /** Hands every new state to the listener until the returned function is called. */
  subscribe(listener: (state: UpdateState) => void): () => void;
}

export interface DesktopWindow {
  minimize(): Promise<void>;
  toggleMaximize(): Promise<void>;
  isMaximized(): Promise<boolean>;
  close(): Promise<void>;
}

export interface UpdateState {
  currentVersion: string;
  phase: UpdatePhase;
  latestVersion?: string;
  targetVersion?: string;
  releaseNotes?: string;
  /** 0 to 100. */
  percent?: number;
  errorCode?: UpdateErrorCode;
}

export type UpdatePhase =
  | 'disabled'
  | 'idle'
  | 'checking'
  | 'available'
  | 'downloading'
  | 'downloaded'
  | 'preparing'
  | 'installing'
  | 'error'
  | 'up-to-date'
  | 'unavailable'
  | 'manual-available';

export type UpdateErrorCode = 'check_failed' | 'download_failed' | 'host_busy' | 'prepare_failed' | 'install_failed';
