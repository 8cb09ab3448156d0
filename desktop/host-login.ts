import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { asRecord, type JsonRecord } from '../contracts/common.ts';
import { readJsonObject } from '../node/json-storage.ts';
import type { Login } from './platform/platform.ts';

/**
 * The login that keeps the machine's other users out of the host: every account reaches its address. It is the one that this user
 * has set, or else one that nobody knows but this shell and its window.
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
    // The host reads the same file, and says what is wrong with it.
    return undefined;
  }
}
