import { accessSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';

/** Returns the file that the system runs for a command. On Windows the command must include its extension. */
export function onSearchPath(command: string): string | undefined {
  if (isAbsolute(command)) return command;
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  return folders.map((folder) => join(folder, command)).find(isThere);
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
