import type { UpdateErrorCode, UpdatePhase, UpdateState } from '../../contracts/desktop-bridge.ts';
import { failureCode } from '../../node/failure.ts';
import type { ApplicationUpdater, Release } from './application-updater.ts';
import { compareReleaseVersions } from './release-version.ts';

const CHECKED_PHASES: UpdatePhase[] = ['idle', 'up-to-date', 'unavailable', 'manual-available', 'available', 'error'];

/** What an installation needs from the application around it. */
export interface UpdateInstallation {
  /** Stops the host if it has no work in progress. Otherwise it fails with the code "host_busy". */
  prepare(): Promise<void>;
  /** Starts the installer and ends the application. */
  run(installer: string): Promise<void>;
  /** Brings the host and the workbench back. */
  recover(): Promise<void>;
}

export interface UpdateServiceOptions {
  currentVersion: string;
  /** Only a packaged build can be replaced by an update. */
  isEnabled: boolean;
  /** Absent if no installers are published for this system. */
  releases?: {
    updater: Pick<ApplicationUpdater, keyof ApplicationUpdater>;
    readLatestRelease(): Promise<string | undefined>;
  };
  installation: UpdateInstallation;
}

/**
 * Takes each step towards a newer version only when the user asks for it, one step at a time. No operation throws.
 * Errors become part of the state, always as a code and never as a text, because such texts may contain signed
 * addresses.
 */
export class UpdateService {
  private readonly options: UpdateServiceOptions;
  private readonly listeners = new Set<(state: UpdateState) => void>();
  private state: UpdateState;
  /** The release that would be downloaded or installed next. */
  private release: Release | undefined;
  private operation: Promise<UpdateState> | undefined;

  constructor(options: UpdateServiceOptions) {
    this.options = options;
    this.state = { currentVersion: options.currentVersion, phase: options.isEnabled ? 'idle' : 'disabled' };
  }

  getState(): UpdateState {
    return { ...this.state };
  }

  subscribe(listener: (state: UpdateState) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  check(): Promise<UpdateState> {
    return this.run(CHECKED_PHASES.includes(this.state.phase), async () => {
      this.become('checking');
      try {
        await this.look();
      } catch {
        this.fail('check_failed');
      }
    });
  }

  download(): Promise<UpdateState> {
    const { phase, errorCode } = this.state;
    const isPossible = phase === 'available' || errorCode === 'download_failed';
    return this.run(isPossible, async () => {
      const { release } = this;
      const { releases } = this.options;
      if (!release || !releases) return;
      this.publish({ phase: 'downloading', percent: 0, errorCode: undefined });
      try {
        await releases.updater.download(release, (exact) => {
          const percent = Math.floor(exact);
          if (percent !== this.state.percent) this.publish({ percent });
        });
        this.publish({ phase: 'downloaded', percent: 100 });
      } catch {
        this.fail('download_failed');
      }
    });
  }

  install(): Promise<UpdateState> {
    return this.run(this.state.phase === 'downloaded', async () => {
      const { release } = this;
      const { releases, installation } = this.options;
      if (!release || !releases) return;
      this.publish({ phase: 'preparing', errorCode: undefined });
      // The file may have been on the disk for a long time.
      if (!(await releases.updater.isDownloaded(release))) return this.fail('download_failed');
      try {
        await installation.prepare();
        this.publish({ phase: 'installing' });
        await installation.run(releases.updater.installerFile(release));
      } catch (error) {
        const stepCode = this.state.phase === 'preparing' ? 'prepare_failed' : 'install_failed';
        await this.recoverInstallation(failureCode(error) === 'host_busy' ? 'host_busy' : stepCode);
      }
    });
  }

  /** Once the workbench is back, the user can try the installation again. */
  private async recoverInstallation(errorCode: UpdateErrorCode): Promise<void> {
    try {
      await this.options.installation.recover();
      this.publish({ phase: 'downloaded', errorCode });
    } catch {
      this.publish({ phase: 'downloaded', errorCode: 'prepare_failed' });
    }
  }

  /** Offers an update only if the release page and the updater agree on its version. */
  private async look(): Promise<void> {
    const { releases, currentVersion } = this.options;
    const latestVersion = await releases?.readLatestRelease();
    // Published first, so that the version is known even if the feed fails.
    this.publish({ latestVersion });
    this.release = await releases?.updater.findUpdate();
    if (this.release && releases && this.release.version === latestVersion) {
      const { version: targetVersion, notes: releaseNotes } = this.release;
      const isDownloaded = await releases.updater.isDownloaded(this.release);
      this.publish({
        ...(isDownloaded ? { phase: 'downloaded', percent: 100 } : { phase: 'available' }),
        latestVersion,
        targetVersion,
        releaseNotes,
      });
    } else if (latestVersion === undefined) {
      this.become('unavailable');
    } else {
      const isNewer = compareReleaseVersions(latestVersion, currentVersion) > 0;
      this.become(isNewer ? 'manual-available' : 'up-to-date', latestVersion);
    }
  }

  /** Only one operation runs at a time. Whoever asks for another meanwhile gets the result of the running one. */
  private run(isPossible: boolean, execute: () => Promise<void>): Promise<UpdateState> {
    if (this.operation) return this.operation;
    if (!isPossible) return Promise.resolve(this.getState());
    this.operation = execute()
      .finally(() => {
        this.operation = undefined;
      })
      .then(() => this.getState());
    return this.operation;
  }

  private fail(errorCode: UpdateErrorCode): void {
    this.publish({ phase: 'error', errorCode });
  }

  /** Starts a new phase and drops what was known about another version. */
  private become(phase: UpdatePhase, latestVersion?: string): void {
    const { currentVersion } = this.options;
    this.replace({ currentVersion, phase, ...(latestVersion && { latestVersion }) });
  }

  /** Members set to undefined are removed. */
  private publish(changes: Partial<UpdateState>): void {
    const members = Object.entries({ ...this.state, ...changes }).filter(([, value]) => value !== undefined);
    this.replace(Object.fromEntries(members) as unknown as UpdateState);
  }

  private replace(state: UpdateState): void {
    this.state = state;
    for (const listener of this.listeners) listener(this.getState());
  }
}
