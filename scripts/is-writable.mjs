import { accessSync, constants, existsSync } from 'node:fs';
import { dirname } from 'node:path';

/**
 * Whether this account can change a folder, or make it if it's missing. It can't if somebody has cloned this repository
 * or started the workbench as an administrator.
 */
export function isWritable(folder) {
  try {
    accessSync(existsSync(folder) ? folder : dirname(folder), constants.W_OK);
    return true;
  } catch {
    return false;
  }
}
