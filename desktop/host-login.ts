import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { asRecord, type JsonRecord } from '../contracts/common.ts';
import { readJsonObject } from '../node/json-storage.ts';
import type { Login } from './platform/platform.ts';

/**
 * Returns the login that keeps other users of the machine out of the host, whose address every account can reach. It is
 * the one that this user has configured, or else a random one known only to this shell and its window.
 */
export function hostLogin(agentDirectory: string, environment: NodeJS.ProcessEnv = process.env): Login {
  const stored = storedSettings(join(agentDirectory, 'settings.json'));
  const username = environment.BRELK_USER || stored?.user;
  const password = environment.BRELK_PASS || stored?.pass;
  if (username && password) return { username: String(username), password: String(password) };
  return { username: 'orbanquel-desktop', password: randomBytes(24).toString('base64url') };
}

function storedSettings(file: string): JsonRecord | undefined {
  try {
    return asRecord(readJsonObject(file).brelk);
  } catch {
    // The host reads the same file and will report what is wrong with it.
    return undefined;
  }
}
