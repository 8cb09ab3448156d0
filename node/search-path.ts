import { existsSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';

/** Returns the file that the system runs for a command. On Windows the command must include its extension. */
export function onSearchPath(command: string): string | undefined {
  if (isAbsolute(command)) return command;
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  return folders.map((folder) => join(folder, command)).find((file) => existsSync(file));
}
