import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { RunningWork } from '../contracts/running-work.ts';
import { createDiagnosticLogger, type DiagnosticLogger } from '../node/diagnostic-log.ts';
import { failureCode, messageOf } from '../node/failure.ts';
import { onHangUp } from '../node/hang-up.ts';
import { hostPlatform } from '../node/host-platform.ts';
import { ignoreOutputFailures } from '../node/output-failures.ts';
import { AgentHostSupervisor } from './agent-host-supervisor.ts';
import { bridgeRequests } from './bridge-requests.ts';
import { downloadToFile } from './downloads.ts';
import { hostLogin } from './host-login.ts';
import { moduleTrustQuestion } from './module-trust-question.ts';
import { type NativeText, nativeText } from './native-text.ts';
import { exposeDesktopBridge } from './page-bridge.ts';
import { type DesktopPaths, resolveDesktopPaths } from './paths.ts';
import { browserPlatform } from './platform/browser-platform.ts';
import type { DesktopPlatform, Login, PlatformWindow } from './platform/platform.ts';
import { runningWorkQuestion } from './running-work-question.ts';
import { ApplicationUpdater } from './updates/application-updater.ts';
import { type ReleaseSource, readWebsiteRelease, releaseSource } from './updates/release-page.ts';
import { startInstaller } from './updates/start-installer.ts';
import { UpdateService } from './updates/update-service.ts';
import { waitingPage } from './waiting-page.ts';

const TITLE = 'Orbanquel Agent';

export interface DesktopOptions {
  paths?: DesktopPaths;
  platform?: DesktopPlatform;
  /** Absent if no installers are published for this system. */
  releases?: ReleaseSource | undefined;
}

/**
 * Starts the desktop application. If it is already running, the existing window comes to the front, and this returns
 * false.
 */
export async function startDesktop(options: DesktopOptions = {}): Promise<boolean> {
  const paths = options.paths ?? resolveDesktopPaths();
  const platform = options.platform ?? browserPlatform({ profileDirectory: join(paths.userDataDir, 'desktop-window') });
  const { updateInstallerPattern } = hostPlatform;
  const published = updateInstallerPattern === undefined ? undefined : releaseSource(updateInstallerPattern);
  return new DesktopApplication(paths, platform, options.releases ?? published).start();
}

/**
 * One window on one Agent Host. The workbench opens only when the host is healthy, and the application ends when either
 * of them does. The host is then stopped in order, and if nobody asked for the end, the user is told the reason.
 */
class DesktopApplication {
  private readonly paths: DesktopPaths;
  private readonly platform: DesktopPlatform;
  private readonly text: NativeText;
  private readonly log: DiagnosticLogger;
  private readonly supervisor: AgentHostSupervisor;
  private readonly updates: UpdateService;
  private readonly login: Login;
  private window: PlatformWindow | undefined;
  private workbenchOrigin = '';
  private isQuitting = false;
  /** Exists while the window is closed and its user is asked whether to end what is running. */
  private closing: AbortController | undefined;

  constructor(paths: DesktopPaths, platform: DesktopPlatform, releases: ReleaseSource | undefined) {
    this.paths = paths;
    this.platform = platform;
    this.text = nativeText(platform.locale);
    this.log = createDiagnosticLogger(join(paths.logsDir, 'desktop.log'));
    this.login = hostLogin(paths.piAgentDir);
    this.supervisor = new AgentHostSupervisor({
      paths,
      login: this.login,
      onUnexpectedExit: (message) => this.hostExited(message),
      confirmModuleTrust: (request) => platform.confirm(moduleTrustQuestion(request, this.text)),
      renderPdf: (_, html) => platform.printToPdf(html),
    });
    this.updates = this.createUpdateService(releases);
  }

  async start(): Promise<boolean> {
    ignoreOutputFailures();
    process.on('uncaughtExceptionMonitor', (error) => this.logError('desktop_uncaught_exception', error));
    for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => this.quit());
    onHangUp(() => this.quit());
    try {
      const isFirst = await this.platform.becomeOnlyInstance(this.paths.userDataDir, () => this.showWindow());
      if (!isFirst) return false;
      this.log('info', 'desktop_started', { version: this.updates.getState().currentVersion });
      const [host, window] = await Promise.allSettled([this.supervisor.start(), this.openWindow()]);
      if (host.status === 'rejected') throw host.reason;
      if (window.status === 'rejected') throw window.reason;
      await this.showWorkbench(host.value);
    } catch (error) {
      if (this.isQuitting) return true;
      this.logError('desktop_start_failed', error);
      await this.closeWaitingWindow();
      const title = this.text('Orbanquel Agent 启动失败', 'Orbanquel Agent failed to start');
      // Then nobody sees the reason but the terminal from which the application was started.
      await this.quitWith(title, messageOf(error), failureCode(error) === 'no_screen' ? 1 : 0);
    }
    return true;
  }

  /** The window appears at once. The workbench is loaded into it when the host is healthy. */
  private async openWindow(): Promise<void> {
    this.window = await this.platform.openWindow({
      title: TITLE,
      width: 1440,
      height: 920,
      waitingPage: (stored) => waitingPage(TITLE, this.text, stored),
      pageScript: exposeDesktopBridge,
      login: this.login,
      onRequest: bridgeRequests({
        updates: this.updates,
        workbenchOrigin: () => this.workbenchOrigin,
        window: () => this.window,
        chooseDirectory: () =>
          this.platform.chooseDirectory(this.text('选择工作区文件夹', 'Choose a workspace folder')),
        download: (file) => this.download(file),
      }),
      onPageCrashed: (reason, exitCode) => this.log('error', 'renderer_exited', { reason, exitCode }),
      onClosed: (failure) => {
        if (!this.window) return;
        this.window = undefined;
        void (failure === undefined ? this.windowClosed() : this.windowLost(failure));
      },
    });
  }

  /** People close windows by habit, and with this one they could end an agent that has computed for hours. */
  private async windowClosed(): Promise<void> {
    const closing = new AbortController();
    this.closing = closing;
    const work = await this.supervisor.runningWork();
    const isEnd =
      work.length === 0 ||
      (await this.platform.confirm(runningWorkQuestion(work, this.text), closing.signal).catch((error) => {
        // Without a screen, the window can't come back either, and the application ends.
        this.logError('question_not_shown', error);
        return false;
      }));
    this.closing = undefined;
    if (isEnd && !closing.signal.aborted) await this.quit();
    else await this.reopenWindow();
  }

  private async windowLost(failure: string): Promise<void> {
    if (this.isQuitting) return;
    this.log('error', 'browser_exited', { failure });
    const message = this.text(
      `显示窗口的浏览器意外退出（${failure}）。窗口将重新打开，任务不受影响。`,
      `The browser that shows the window has ended unexpectedly (${failure}). The window opens again, and all work goes on.`,
    );
    process.stderr.write(`${TITLE}: ${message}\n`);
    try {
      await this.platform.showError(TITLE, message);
    } catch (error) {
      this.logError('error_not_shown', error);
      return this.quit();
    }
    await this.reopenWindow();
  }

  private async reopenWindow(): Promise<void> {
    if (this.isQuitting) return;
    try {
      await this.openWindow();
      await this.showWorkbench(this.workbenchOrigin);
    } catch (error) {
      this.logError('window_not_reopened', error);
      await this.quitWith(TITLE, messageOf(error));
    }
  }

  /** Behind an error message, the waiting page would still promise that the workbench is about to start. */
  private async closeWaitingWindow(): Promise<void> {
    const { window } = this;
    this.window = undefined;
    await window?.close();
  }

  private async showWorkbench(address: string): Promise<void> {
    if (this.isQuitting) return;
    this.workbenchOrigin = address;
    try {
      await this.window?.load(this.workbenchAddress());
    } catch (error) {
      // The user closed the window before the page had loaded.
      if (this.isQuitting) return;
      this.logError('workbench_load_failed', error);
      const reason = this.text('无法加载本地工作台', 'Could not load the local workbench');
      await this.quitWith(TITLE, `${reason}: ${messageOf(error)}`);
      return;
    }
    void this.updates.check();
  }

  /** On systems whose windows have no buttons of their own, the workbench draws them. This parameter tells it so. */
  private workbenchAddress(): string {
    const query = this.platform.framesWindows ? '' : `?desktop-platform=${process.platform}`;
    return `${this.workbenchOrigin}/${query}`;
  }

  private async download(address: string): Promise<string> {
    const cookies = (await this.window?.cookies(address)) ?? '';
    return downloadToFile(address, await this.platform.downloadsDirectory(), cookies);
  }

  /** Answers a second start. Returns whether there will be a window. */
  private showWindow(): boolean {
    if (this.isQuitting) return false;
    this.closing?.abort();
    this.window?.focus().catch((error) => this.logError('window_focus_failed', error));
    return true;
  }

  private createUpdateService(releases: ReleaseSource | undefined): UpdateService {
    const { appRoot, userDataDir, logsDir, runtimeManifest } = this.paths;
    const { version } = JSON.parse(readFileSync(join(appRoot, 'package.json'), 'utf8')) as { version: string };
    const updates = new UpdateService({
      currentVersion: version,
      isEnabled: runtimeManifest !== undefined,
      ...(releases && {
        releases: {
          updater: new ApplicationUpdater(releases, version, join(userDataDir, 'cache', 'updates')),
          readLatestRelease: () => readWebsiteRelease(releases),
        },
      }),
      installation: {
        prepare: () => this.stopForUpdate(),
        run: async (installer) => {
          await startInstaller(installer);
          this.quit();
        },
        recover: () => this.recover(),
      },
    });
    const log = createDiagnosticLogger(join(logsDir, 'updates.log'));
    let logged = '';
    updates.subscribe((state) => {
      const { currentVersion, targetVersion, phase, errorCode } = state;
      const step = `${phase}:${errorCode ?? ''}`;
      if (step !== logged) log('info', 'update_state', { currentVersion, targetVersion, phase, errorCode });
      logged = step;
      this.window?.push('orbanquel:update:state', state);
    });
    return updates;
  }

  private async stopForUpdate(): Promise<void> {
    try {
      await this.supervisor.stopForUpdate();
    } catch (error) {
      const work = (error as { work?: readonly RunningWork[] }).work ?? [];
      if (work.length === 0 || !(await this.platform.confirm(runningWorkQuestion(work, this.text)))) throw error;
      await this.supervisor.stopForUpdate(true);
    }
  }

  /** Continues after an installation that failed. */
  private async recover(): Promise<void> {
    const address = await this.supervisor.recoverAfterUpdate();
    if (address === undefined) return;
    this.workbenchOrigin = address;
    await this.window?.load(this.workbenchAddress());
  }

  private async hostExited(message: string): Promise<void> {
    if (this.isQuitting) return;
    this.log('error', 'host_unexpected_exit', { message });
    const { logsDir } = this.paths;
    const advice = this.text(`请查看 ${logsDir} 中的日志。`, `See the logs in ${logsDir}.`);
    await this.quitWith(TITLE, `${message}\n${advice}`);
  }

  private async quitWith(title: string, reason: string, status = 0): Promise<void> {
    // There may be no screen, only a terminal.
    process.stderr.write(`${title}: ${reason}\n`);
    await this.platform.showError(title, reason).catch((error) => this.logError('error_not_shown', error));
    await this.quit(status);
  }

  /** Only the first call has an effect. */
  private async quit(status = 0): Promise<void> {
    if (this.isQuitting) return;
    this.isQuitting = true;
    const ends = await Promise.allSettled([this.supervisor.stop(), this.window?.close()]);
    for (const end of ends) if (end.status === 'rejected') this.logError('desktop_quit_incomplete', end.reason);
    process.exit(status);
  }

  private logError(event: string, error: unknown): void {
    this.log('error', event, { message: messageOf(error), stack: error instanceof Error ? error.stack : undefined });
  }
}
