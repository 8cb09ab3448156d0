import { readFileSync } from 'node:fs';

/** What Linux tells of a process. */
export interface ProcessStatus {
  /** One letter, such as Z for a process that has ended and that its parent hasn't collected yet. */
  state: string;
  parentPid: number;
  groupId: number;
  sessionId: number;
  /** Counted from the start of the system, so it doesn't depend on the clock. */
  startedAt: number;
}

/** Throws if there is no such process. */
export function readProcessStatus(pid: number | 'self'): ProcessStatus {
  const status = readFileSync(`/proc/${pid}/stat`, 'latin1');
  // The program's name comes second, in parentheses, and may itself contain any character.
  const [state = '', ...numbers] = status.slice(status.lastIndexOf(')') + 2).split(' ');
  const [parentPid = 0, groupId = 0, sessionId = 0] = numbers.map(Number);
  return { state, parentPid, groupId, sessionId, startedAt: Number(numbers[18]) };
}
