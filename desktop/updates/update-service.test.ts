/*
 * Covers two steps of an update check: which version is read from the links of a release page, and
 * which state follows from that version together with the one in the feed. The page's HTML and the
 * service's releases are supplied directly, so no request is sent.
 */
import { expect, test } from 'vitest';
import { hostOperations } from '../../node/host-platform.ts';
import type { Release } from './application-updater.ts';
import { type ReleaseSource, releaseSource, websiteReleaseVersion } from './release-page.ts';
import { UpdateService } from './update-service.ts';

const SOURCE: ReleaseSource = {
  ...releaseSource(hostOperations('win32').updateInstallerPattern ?? ''),
  pageUrl: 'https://releases.example/download',
  downloadOrigin: 'https://releases.example',
};

/**
 * Without changes the link is relative and gets its origin from the page's address. A changed
 * folder no longer agrees with the version in the file name.
 */
function link(version: string, changes: { origin?: string; folder?: string } = {}): string {
  const { origin = '', folder = `v${version}` } = changes;
  return `${origin}/releases/${folder}/Orbanquel-Agent-${version}-win-x64-setup.exe`;
}

// As text, 3.9.0 would sort after 3.10.0; by number, 10 beats 9 in the second place. The encoded
// hyphen is decoded before the path is compared, while the broken escape makes decoding throw,
// which drops only that link.
test.each([
  ['the newest by number', `<a href="${link('3.9.0')}">9</a> <A class=x HREF = '${link('3.10.0')}'>10</A>`, '3.10.0'],
  ['a bare and encoded address', `<a href=${link('3.9.0').replace('-', '%2D')}>`, '3.9.0'],
  ['no other origin', `<a href="${link('3.9.0', { origin: 'https://other.example' })}">`, undefined],
  ['no other folder', `<a href="${link('3.9.0', { folder: 'v3.8.0' })}">`, undefined],
  ['no other form of version', `<a href="${link('3.09.0')}">`, undefined],
  ['no other attribute', `<a data-href="${link('3.9.0')}">`, undefined],
  ['no broken address', '<a href="/releases/%E0%A4%A">', undefined],
])('the release page yields %s', (_, html, version) => {
  expect(websiteReleaseVersion(html, SOURCE)).toBe(version);
});

// The installed version is 3.24.0. An update is offered for download only where page and feed
// agree; if the page is ahead at 3.26.0, the user has to fetch it by hand.
test.each([
  { page: '3.25.0', feed: '3.25.0', phase: 'available', targetVersion: '3.25.0' },
  { page: '3.25.0', feed: '3.25.0', isDownloaded: true, phase: 'downloaded', targetVersion: '3.25.0' },
  { page: '3.26.0', feed: '3.25.0', phase: 'manual-available', latestVersion: '3.26.0' },
  { page: '3.26.0', feed: undefined, phase: 'manual-available', latestVersion: '3.26.0' },
  { page: '3.24.0', feed: '3.25.0', phase: 'up-to-date' },
  { page: undefined, feed: '3.25.0', phase: 'unavailable' },
])(
  'with $page on the page and $feed in the feed an update is $phase',
  async ({ page, feed, isDownloaded, ...state }) => {
    const release: Release | undefined = feed
      ? { version: feed, fileName: '', size: 1, sha256: '', notes: '' }
      : undefined;
    const updates = new UpdateService({
      currentVersion: '3.24.0',
      isEnabled: true,
      releases: {
        readLatestRelease: async () => page,
        updater: {
          findUpdate: async () => release,
          isDownloaded: async () => isDownloaded ?? false,
          download: async () => {},
          installerFile: () => '',
        },
      },
      installation: { prepare: async () => {}, run: async () => {}, recover: async () => {} },
    });
    expect(await updates.check()).toMatchObject(state);
    // toMatchObject ignores properties that a row doesn't list, so this line also proves that the
    // other rows have no target version.
    expect(updates.getState().targetVersion).toBe(state.targetVersion);
  },
);
