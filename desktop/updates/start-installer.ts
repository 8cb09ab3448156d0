import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { childEnvironment } from '../../node/child-environment.ts';
import { openNativeTarget } from '../../node/host-platform.ts';

/** It replaces this program's own files, so another one has to wait for its end and start the application again. */
const RUN_AND_RESTART = `try { Start-Process -FilePath $env:ORBANQUEL_INSTALLER -Wait }
finally { Start-Process -FilePath $env:ORBANQUEL_PROGRAM -ArgumentList ('"' + $env:ORBANQUEL_SCRIPT + '"') }`;

/** Windows ends this program's own children with it, but not theirs; a child without any console would not run at all. */
const START_WAITER =
  "$ErrorActionPreference = 'Stop'; Start-Process -FilePath powershell.exe -WindowStyle Hidden " +
  "-ArgumentList '-NoProfile', '-NonInteractive', '-EncodedCommand', $env:ORBANQUEL_WAITER";

/** Done when the installer will run, whatever becomes of this process. On macOS the user puts the new application in place. */
export async function startInstaller(installer: string): Promise<void> {
  if (process.platform !== 'win32') return openNativeTarget(installer);
  const [program, script] = process.argv;
  const starter = spawn('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', START_WAITER], {
    stdio: 'ignore',
    windowsHide: true,
    env: childEnvironment({
      ORBANQUEL_INSTALLER: installer,
      ORBANQUEL_PROGRAM: program,
      ORBANQUEL_SCRIPT: script,
      ORBANQUEL_WAITER: Buffer.from(RUN_AND_RESTART, 'utf16le').toString('base64'),
    }),
  });
  const [status] = await once(starter, 'exit');
  if (status !== 0) throw new Error(`The installer could not be started (${status})`);
}
