import type { UpdateErrorCode, UpdatePhase, UpdateState } from '../../contracts/desktop-bridge.ts';
import { failureCode } from '../../node/failure.ts';
import type { ApplicationUpdater, Release } from './application-updater.ts';
import { compareReleaseVersions } from './release-version.ts';

const CHECKED_PHASES: UpdatePhase[] = ['idle', 'up-to-date', 'unavailable', 'manual-available', 'available', 'error'];

/** What an installation needs of the application around it. */
export interface UpdateInstallation {
  /** Stops the host when nothing is at work there; a refusal for that reason has the code "host_busy". */
  prepare(): Promise<void>;
  /** Starts the installer and ends the application. */
  run(installer: string): Promise<void>;
  /** Brings the host and the workbench back. */
  recover(): Promise<void>;
}

export interface UpdateServiceOptions {
  currentVersion: string;
  /** Only a packaged build can be replaced by another. */
  isEnabled: boolean;
  /** Absent where no installers are published for this system. */
  releases?: {
    updater: Pick<ApplicationUpdater, keyof ApplicationUpdater>;
    readLatestRelease(): Promise<string | undefined>;
  };
  installation: UpdateInstallation;
}

/**
 * Takes each step to a newer version only when the user asks for it, one at a time. No operation fails: what went wrong is
 * part of the state, as a code and never as a text, since such texts may hold signed addresses.
 */
export class UpdateService {
  private readonly options: UpdateServiceOptions;
  private readonly listeners = new Set<(state: UpdateState) => void>();
  private state: UpdateState;
  /** What the updater would download or install. */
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
      // It may have lain on the disk for long.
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

  /** The installer may be tried again, once the workbench is back. */
  private async recoverInstallation(errorCode: UpdateErrorCode): Promise<void> {
    try {
      await this.options.installation.recover();
      this.publish({ phase: 'downloaded', errorCode });
    } catch {
      this.publish({ phase: 'downloaded', errorCode: 'prepare_failed' });
    }
  }

  /** An update is offered only when the release page and the updater agree on it. */
  private async look(): Promise<void> {
    const { releases, currentVersion } = this.options;
    const latestVersion = await releases?.readLatestRelease();
    // Also known when the feed then fails.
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

  /** Runs alone: whoever asks meanwhile gets what comes of the running one. */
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

  /** Forgets what was known of another version. */
  private become(phase: UpdatePhase, latestVersion?: string): void {
    const { currentVersion } = this.options;
    this.replace({ currentVersion, phase, ...(latestVersion && { latestVersion }) });
  }

  /** A member given as undefined is removed. */
  private publish(changes: Partial<UpdateState>): void {
    const members = Object.entries({ ...this.state, ...changes }).filter(([, value]) => value !== undefined);
    this.replace(Object.fromEntries(members) as unknown as UpdateState);
  }

  private replace(state: UpdateState): void {
    this.state = state;
    for (const listener of this.listeners) listener(this.getState());
  }
}
