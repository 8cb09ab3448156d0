import { WEBSITE_URL } from '../../contracts/release-page.ts';
import { compareReleaseVersions } from './release-version.ts';

const READ_TIMEOUT_MS = 15_000;
const LINK = /<a\s(?:[^>]*?\s)?href\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+))/gi;

/** Where releases are published, and which of the files there are installers for this system. */
export interface ReleaseSource {
  pageUrl: string;
  /** Nothing from another origin counts. */
  downloadOrigin: string;
  /** Its first group is the version. */
  installerPattern: string;
}

export function releaseSource(installerPattern: string): ReleaseSource {
  return { pageUrl: WEBSITE_URL, downloadOrigin: new URL(WEBSITE_URL).origin, installerPattern };
}

/** Where an installer lies below the origin of the downloads. */
export function installerPath(version: string, fileName: string): string {
  return `/releases/v${version}/${fileName}`;
}

/** The version in the name of an installer for this system; nothing for any other file. */
export function installerVersion(fileName: string, { installerPattern }: ReleaseSource): string | undefined {
  return new RegExp(installerPattern).exec(fileName)?.[1];
}

/** The newest version that the release page has an installer for. */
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

/** The path of a link to the origin of the downloads. */
function linkedFile(address: string, { pageUrl, downloadOrigin }: ReleaseSource): string | undefined {
  try {
    const url = new URL(address, pageUrl);
    return url.origin === downloadOrigin ? decodeURIComponent(url.pathname) : undefined;
  } catch {
    // Other people's links may be anything.
    return undefined;
  }
}
