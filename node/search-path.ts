import { accessSync } from 'node:fs';
import { delimiter, isAbsolute, join, win32 } from 'node:path';

/** The system's own programs come first, so that no other folder on the search path can stand in for them. */
const SYSTEM_FOLDERS = ['System32', '', 'System32\\WindowsPowerShell\\v1.0'];

/** Returns the file that the system runs for a command. On Windows the command must include its extension. */
export function onSearchPath(command: string): string | undefined {
  if (isAbsolute(command)) return command;
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  return folders.map((folder) => join(folder, command)).find(isThere);
}

/**
 * Returns what to start for the name of a program. Windows would look for a bare name in the working directory first, and
 * that folder may be somebody else's.
 */
export function programPath(
  name: string,
  { platform, env }: Pick<NodeJS.Process, 'platform' | 'env'> = process,
  canBeFound = isThere,
): string {
  if (platform !== 'win32' || /[\\/:]/.test(name)) return name;
  const file = /\.[a-z]+$/i.test(name) ? name : `${name}.exe`;
  const system = SYSTEM_FOLDERS.map((folder) => win32.join(env.SystemRoot ?? 'C:\\Windows', folder));
  const others = (env.PATH ?? '').split(';').filter((folder) => win32.isAbsolute(folder));
  const files = [...system, ...others].map((folder) => win32.join(folder, file));
  // If there is none, this path says so, while the bare name might still find something.
  return files.find(canBeFound) ?? win32.join(system[0] ?? '', file);
}

/** For the commands that the Windows store puts on the search path, `existsSync` says that they are missing. */
function isThere(file: string): boolean {
  try {
    accessSync(file);
    return true;
  } catch {
    return false;
  }
}
