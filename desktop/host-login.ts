import { join } from 'node:path';
import { asRecord } from '../contracts/common.ts';
import { readJsonObject } from '../host/util/json-storage.ts';
import type { Login } from './platform/platform.ts';

/** The login that keeps the machine's other users out of the host, where this user has set one. */
export function hostLogin(agentDirectory: string, environment: NodeJS.ProcessEnv = process.env): Login | undefined {
  const stored = asRecord(readJsonObject(join(agentDirectory, 'settings.json')).brelk);
  const username = environment.BRELK_USER || stored?.user;
  const password = environment.BRELK_PASS || stored?.pass;
  return typeof username === 'string' && typeof password === 'string' ? { username, password } : undefined;
}
