/*
 * Runs a real download from a local server that answers every request with the same nine bytes,
 * and changes only what the release announces. One announcement doesn't match and must leave
 * nothing behind; the other matches, until the stored file is overwritten.
 */
import { once } from 'node:events';
import { readdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { hostOperations } from '../../node/host-platform.ts';
import { sha256 } from '../../node/sha256.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { ApplicationUpdater } from './application-updater.ts';
import { releaseSource } from './release-page.ts';

test('only the announced installer is kept, and only as long as nobody changes it', async () => {
  const server = createServer((_, res) => res.end('installer')).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const folder = temporaryFolder();
  const source = releaseSource(hostOperations('win32').updateInstallerPattern ?? '');
  const updater = new ApplicationUpdater({ ...source, downloadOrigin: `http://127.0.0.1:${port}` }, '3.24.0', folder);
  const announced = (content: string) => {
    const fileName = 'Orbanquel-Agent-3.25.0-win-x64-setup.exe';
    return { version: '3.25.0', fileName, size: content.length, sha256: sha256(content), notes: '' };
  };

  // "inst4ller" is as long as "installer", so the size of 9 matches and only the digest can refuse
  // the download.
  await expect(updater.download(announced('inst4ller'), () => {})).rejects.toThrow('not the announced one');
  // Neither the partial file nor one with the final name may remain.
  expect(readdirSync(folder)).toEqual([]);
  const release = announced('installer');
  await updater.download(release, () => {});
  expect(await updater.isDownloaded(release)).toBe(true);
  // The length stays the same again, so isDownloaded has to notice the change by hashing the file.
  writeFileSync(updater.installerFile(release), 'inst4ller');
  expect(await updater.isDownloaded(release)).toBe(false);
  server.close();
});
