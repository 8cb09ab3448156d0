import { WEBSITE_URL } from '../../contracts/release-page.ts';
import { compareReleaseVersions } from './release-version.ts';

const READ_TIMEOUT_MS = 15_000;
const LINK = /<a\s(?:[^>]*?\s)?href\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+))/gi;

/** Where releases are published, and which files there are installers for this system. */
export interface ReleaseSource {
  pageUrl: string;
  /** Links to any other origin are ignored. */
  downloadOrigin: string;
  /** The first group of this pattern is the version. */
  installerPattern: string;
}

export function releaseSource(installerPattern: string): ReleaseSource {
  return { pageUrl: WEBSITE_URL, downloadOrigin: new URL(WEBSITE_URL).origin, installerPattern };
}

/** Returns the path of an installer on the download server. */
export function installerPath(version: string, fileName: string): string {
  return `/releases/v${version}/${fileName}`;
}

/** Returns the version in an installer's name, or nothing if the file isn't an installer for this system. */
export function installerVersion(fileName: string, { installerPattern }: ReleaseSource): string | undefined {
  return new RegExp(installerPattern).exec(fileName)?.[1];
}

/** Returns the newest version for which the release page has an installer. */
export async function readWebsiteRelease(source: ReleaseSource): Promise<string | undefined> {
  const response = await fetch(source.pageUrl, {
    headers: { 'Cache-Control': 'no-cache' },
    signal: AbortSignal.timeout(READ_TIMEOUT_MS),
  });
  if (!response.ok) throw new Error('Website release check failed');
  return websiteReleaseVersion(await response.text(), source);
}

export function websiteReleaseVersion(html: string, source: ReleaseSource): string | undefined {
  const versions = [...html.matchAll(LINK)].flatMap(([, double, single, bare]) => {
    const link = linkedFile(double ?? single ?? bare ?? '', source);
    const fileName = link?.slice(link.lastIndexOf('/') + 1) ?? '';
    const version = installerVersion(fileName, source);
    return version !== undefined && link === installerPath(version, fileName) ? [version] : [];
  });
  return versions.sort(compareReleaseVersions).at(-1);
}

/** Returns the path of a link if it leads to the download server. */
function linkedFile(address: string, { pageUrl, downloadOrigin }: ReleaseSource): string | undefined {
  try {
    const url = new URL(address, pageUrl);
    return url.origin === downloadOrigin ? decodeURIComponent(url.pathname) : undefined;
  } catch {
    // The page may contain any kind of link.
    return undefined;
  }
}
