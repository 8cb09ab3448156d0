/**
 * The object that the desktop application adds to the workbench's page as `orbanquelDesktop`. In an ordinary browser it
 * doesn't exist.
 */
export interface DesktopBridge {
  readonly update: DesktopUpdates;
  readonly window: DesktopWindow;
  /** Returns the folder that the user picks, or null if they cancel. */
  selectWorkspaceDirectory(): Promise<string | null>;
  /** Saves one of the host's downloads and returns its path. */
  download(address: string): Promise<string>;
  /** Returns the path of a file that was dropped or chosen in the page, or an empty text if it isn't on the disk. */
  filePath(file: object): Promise<string>;
}

export interface DesktopUpdates {
  getState(): Promise<UpdateState>;
  check(): Promise<UpdateState>;
  download(): Promise<UpdateState>;
  install(): Promise<UpdateState>;
  /** Passes every new state to the listener until the returned function is called. */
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
  /** From 0 to 100. */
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
