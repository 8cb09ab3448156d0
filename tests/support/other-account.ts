import { spawnSync } from 'node:child_process';
import type { RequestOptions } from 'node:http';

/** Only root can act as another account, and only Linux tells who opened a connection. */
export const CAN_ACT_AS_OTHERS = process.platform === 'linux' && process.getuid?.() === 0;
export const NOBODY = 65_534;

/** The status that a host answers to a request which an account of this machine makes. */
export function statusFor(account: number, request: RequestOptions): number {
  // Root's own Node.js may lie in a folder that others can't enter, so the process becomes the other account only once it runs.
  const script = `
    process.setgroups([]);
    process.setgid(${account});
    process.setuid(${account});
    require('http').get(${JSON.stringify(request)}, (res) => console.log(res.statusCode) || process.exit());
  `;
  return Number(spawnSync(process.execPath, ['-e', script]).stdout);
}
