import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { childEnvironment } from '../../node/child-environment.ts';
import { openNativeTarget } from '../../node/host-platform.ts';
import { programPath } from '../../node/search-path.ts';

/**
 * The installer replaces this program's own files, so another process has to wait for its end and start the application
 * again.
 */
const RUN_AND_RESTART = `try { Start-Process -FilePath $env:ORBANQUEL_INSTALLER -Wait }
finally { Start-Process -FilePath $env:ORBANQUEL_PROGRAM -ArgumentList ('"' + $env:ORBANQUEL_SCRIPT + '"') }`;

/**
 * Windows ends this program's children together with it, but not their children. A child without any console wouldn't
 * run at all.
 */
const START_WAITER =
  "$ErrorActionPreference = 'Stop'; Start-Process -FilePath $env:ORBANQUEL_POWERSHELL -WindowStyle Hidden " +
  "-ArgumentList '-NoProfile', '-NonInteractive', '-EncodedCommand', $env:ORBANQUEL_WAITER";

/**
 * Resolves when the installer is sure to run, even if this process ends. On macOS the user moves the new application
 * into place.
 */
export async function startInstaller(installer: string): Promise<void> {
  if (process.platform !== 'win32') return openNativeTarget(installer);
  const [program, script] = process.argv;
  const powershell = programPath('powershell.exe');
  const starter = spawn(powershell, ['-NoProfile', '-NonInteractive', '-Command', START_WAITER], {
    stdio: 'ignore',
    windowsHide: true,
    env: childEnvironment({
      ORBANQUEL_POWERSHELL: powershell,
      ORBANQUEL_INSTALLER: installer,
      ORBANQUEL_PROGRAM: program,
      ORBANQUEL_SCRIPT: script,
      ORBANQUEL_WAITER: Buffer.from(RUN_AND_RESTART, 'utf16le').toString('base64'),
    }),
  });
  const [status] = await once(starter, 'exit');
  if (status !== 0) throw new Error(`The installer could not be started (${status})`);
}
