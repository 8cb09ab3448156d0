import { existsSync, realpathSync, statSync } from 'node:fs';

/**
 * What the agent knows of the user's files. People correct the reports that an agent wrote, and if it wrote them anew from
 * memory, their work would be lost.
 */
export class SeenFiles {
  private readonly versions = new Map<string, string>();
  private readonly restedSince: number;

  /** `restedSince` is the time of what the conversation last remembers from before this process, or NaN if it is new. */
  constructor(restedSince: number) {
    this.restedSince = restedSince;
  }

  /** Called when the agent has read or written the file. */
  mark(path: string): void {
    this.versions.set(realpathSync(path), versionOf(path));
  }

  /** Whether the file has changed since the agent last saw it. */
  isOutdated(path: string): boolean {
    if (!existsSync(path)) return false;
    const seen = this.versions.get(realpathSync(path));
    return seen === undefined ? statSync(path).mtimeMs > this.restedSince : seen !== versionOf(path);
  }
}

function versionOf(path: string): string {
  const { mtimeMs, size } = statSync(path);
  return `${mtimeMs} ${size}`;
}
