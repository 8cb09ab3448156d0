/*
 * Puts a shell script named `xdg-open` first on the search path, opens a document through it, and
 * reads from the two files that it leaves which session it ran in. Afterwards the search path
 * leads nowhere, and the advice to install the command must appear.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../tests/support/temporary-folder.ts';
import { openNativeTarget } from './host-platform.ts';

test.runIf(process.platform === 'linux')(
  'a document that was opened has a session of its own, and nobody waits until it is closed',
  async () => {
    const folder = temporaryFolder();
    const report = join(folder, 'report.docx');
    // Like the real command on an unknown desktop, this one turns into the program that it opens.
    const opener = '#!/bin/sh\nps -o sid= -p $$ > "$1.session"; echo $$ > "$1.pid"; exec sleep 600\n';
    writeFileSync(join(folder, 'xdg-open'), opener, { mode: 0o755 });
    vi.stubEnv('PATH', folder + delimiter + process.env.PATH);
    await openNativeTarget(report);
    const read = (name: string) => Number(readFileSync(`${report}.${name}`, 'utf8'));
    const pid = read('pid');
    // A process leads a session if both numbers are equal. `exec` keeps the pid, so it also ends
    // the sleeping program.
    expect(read('session')).toBe(pid);
    process.kill(pid);

    vi.stubEnv('PATH', join(folder, 'nothing'));
    await expect(openNativeTarget(report)).rejects.toThrow('Install xdg-utils');
    vi.unstubAllEnvs();
  },
);
