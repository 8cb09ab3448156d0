import { type ChildProcess, execFile, fork } from 'node:child_process';
import { once } from 'node:events';
import { realpathSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { parse } from 'node:path';
import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { resolveAppPaths } from './app-paths.ts';
import { childEnvironment } from './child-environment.ts';
import type { ScoutAnswer, ScoutQuestion } from './drive-scout.ts';
import { conflict, type Failure } from './failure.ts';
import { comparablePath } from './path.ts';

/**
 * Which drives answer. One that has lost its connection doesn't refuse: whoever looks at it waits until it is back, and
 * with the host everybody whom it serves. So whoever is about to look at folders that may be on other drives asks here
 * first. What looks at them afterwards leaves out silent drives, and takes everything on them to be where it was. The
 * drive with the user's own data is never asked, so this costs nothing where all folders are on it.
 */

/** A drive that gives no sign for so long is silent for everybody who doesn't want to work there. */
const PATIENCE_MS = 400;
/** Disks that sleep need some seconds. */
export const WAKING_MS = 30_000;
/**
 * A browser opens six connections to a host, and everybody who waits for a drive holds one. Those who came first may have
 * left that page already.
 */
const WAITING_AT_ONCE = 4;
const LIST_LIFETIME_MS = 1_000;
const THREADS = '64';

interface Drive {
  /** In comparable form. */
  place: string;
  /** A drive that was connected again gets a new one, where the system has any. */
  id: string;
}

export interface SeenFolder {
  /** The real path. */
  place: string;
  /** The text of the workspace's records. */
  records?: string | undefined;
}

/** What is asked of one drive. */
type Wish = Omit<ScoutQuestion, 'drive'>;

interface OpenQuestion extends Wish {
  since: number;
  lastSign: number;
  isSilent: boolean;
  isAnswered: boolean;
  answered: Promise<void>;
  end(): void;
}

/** There is one for each drive at most, because each holds a thread until the drive answers. */
const questions = new Map<string, OpenQuestion>();
/** Folders on other drives, as of the last answer. */
const seen = new Map<string, SeenFolder>();
/** All drives, the ones with the longest paths first, and the one with the user's own data. */
let drives: { since: number; all: readonly Drive[]; own?: string } = { since: Number.NEGATIVE_INFINITY, all: [] };
const waiting: object[] = [];
let scout: Promise<ChildProcess | undefined> | undefined;
let isEnding = false;

/**
 * Returns when all drives with these folders have answered, or have given no sign for so long. Only who wants to read
 * the workspaces' records needs to wait for them.
 */
export async function askDrives(
  folders: Iterable<string>,
  { patienceMs = PATIENCE_MS, withRecords = false } = {},
): Promise<void> {
  if (performance.now() - drives.since > LIST_LIFETIME_MS) {
    const found = await connectedDrives().catch(() => []);
    const all = found.map(({ place, id }) => ({ place: comparablePath(place), id }));
    drives = { since: performance.now(), all: all.sort((one, other) => other.place.length - one.place.length) };
    drives.own = driveOf(resolveAppPaths().userDataDir);
  }
  const foldersOn = new Map<string, string[]>();
  for (const folder of folders) {
    const drive = otherDriveOf(folder);
    if (drive !== undefined) foldersOn.set(drive, [...(foldersOn.get(drive) ?? []), folder]);
  }
  await Promise.all(
    [...foldersOn].map(([drive, wanted]) => askDrive(drive, { folders: wanted, withRecords }, patienceMs)),
  );
}

/** From now on, nobody waits for a sleeping drive, so that this process can end. */
export function stopWaiting(): void {
  isEnding = true;
}

/** Whether whoever looked at this path now would wait for its drive. */
export function isSilent(path: string): boolean {
  return questions.size > 0 && questions.get(otherDriveOf(path) ?? '')?.isSilent === true;
}

/**
 * Returns the folder's real path, or the given one if it is gone. On other drives, this is what their last answer said.
 */
export function placeOf(folder: string): string {
  if (otherDriveOf(folder) !== undefined) return seen.get(folder)?.place ?? folder;
  try {
    // The native function needs one call, instead of one for each folder above.
    return realpathSync.native(folder);
  } catch {
    return folder;
  }
}

/** Returns what other drives said about these folders when they were asked last. */
export function lastSeen(folders: readonly string[]): ReadonlyMap<string, SeenFolder> {
  const isSeen = (folder: string) => otherDriveOf(folder) !== undefined && seen.has(folder);
  return new Map(folders.filter(isSeen).map((folder) => [folder, seen.get(folder) as SeenFolder]));
}

export function silentDrive(path: string): Failure {
  return conflict(
    'workspace_drive_silent',
    `The drive with ${path} doesn’t answer. Check its connection. Everything opens again as soon as it is back.`,
  );
}

async function askDrive(drive: string, wish: Wish, patienceMs: number): Promise<void> {
  const now = performance.now();
  for (;;) {
    scout ??= startScout().catch(() => {
      scout = undefined;
      return undefined;
    });
    const started = await scout;
    // For example, no file handle is free. Whoever asks looks for themselves, and the next question tries again.
    if (!started) return;
    const question = questions.get(drive) ?? ask(started, drive, wish);
    await waitFor(question, patienceMs);
    if (!question.isAnswered) return;
    // What was asked earlier may not know the latest changes.
    if (question.since >= now && includes(question, wish)) return;
  }
}

function includes(question: Wish, { folders, withRecords }: Wish): boolean {
  return question.withRecords >= withRecords && folders.every((folder) => question.folders.includes(folder));
}

async function waitFor(question: OpenQuestion, patienceMs: number): Promise<void> {
  const waiter = {};
  waiting.push(waiter);
  for (;;) {
    // While this process was busy, signs may have come that it hasn't read yet.
    for (let turn = 0; turn < 2; turn++) await nextTurn();
    const isHurried = isEnding || waiting.length - waiting.indexOf(waiter) > WAITING_AT_ONCE;
    const restMs = question.lastSign + (isHurried ? PATIENCE_MS : patienceMs) - performance.now();
    if (question.isAnswered || restMs <= 0) break;
    await Promise.race([question.answered, pause(Math.min(restMs, PATIENCE_MS))]);
  }
  waiting.splice(waiting.indexOf(waiter), 1);
  question.isSilent = !question.isAnswered;
}

function ask(started: ChildProcess, drive: string, wish: Wish): OpenQuestion {
  let end = () => {};
  const answered = new Promise<void>((resolve) => {
    end = resolve;
  });
  const question: OpenQuestion = {
    ...wish,
    since: performance.now(),
    lastSign: performance.now(),
    isSilent: false,
    isAnswered: false,
    answered,
    end() {
      question.isAnswered = true;
      questions.delete(drive);
      end();
    },
  };
  questions.set(drive, question);
  for (const folder of wish.folders) seen.delete(folder);
  // Without an answer, whoever asks looks for themselves.
  started.send({ drive, ...wish } satisfies ScoutQuestion, (error) => error && question.end());
  return question;
}

/** Returns nothing if the program has ended before it was ready. */
async function startScout(): Promise<ChildProcess | undefined> {
  const started = fork(new URL('./drive-scout.js', import.meta.url), {
    env: childEnvironment({ UV_THREADPOOL_SIZE: THREADS }),
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
  started.on('message', ({ drive, folder, place, records, isLast }: ScoutAnswer) => {
    const question = questions.get(drive);
    if (!question) return;
    question.lastSign = performance.now();
    question.isSilent = false;
    if (folder !== undefined && place !== undefined) seen.set(folder, { place, records });
    if (isLast) question.end();
  });
  const ended = new Promise<void>((resolve) => {
    started.on('error', () => resolve()).on('exit', () => resolve());
  });
  ended.then(() => {
    scout = undefined;
    for (const question of questions.values()) question.end();
  });
  // What is sent before a program listens may be lost.
  const isReady = await Promise.race([once(started, 'message').then(() => true), ended.then(() => false)]);
  if (!isReady) return undefined;
  started.unref();
  started.channel?.unref();
  return started;
}

/** Returns the drive of a path, or nothing if it is the one with the user's own data. */
function otherDriveOf(path: string): string | undefined {
  const drive = driveOf(path);
  return drive === (drives.own ?? drive) ? undefined : drive;
}

function driveOf(path: string): string {
  const folder = comparablePath(path);
  return drives.all.find(({ place }) => folder.startsWith(place))?.id ?? parse(folder).root;
}

async function connectedDrives(): Promise<Drive[]> {
  if (process.platform === 'linux') {
    // Names are bytes, and blanks in them are written as numbers.
    const lines = (await readFile('/proc/self/mountinfo', 'latin1')).trim().split('\n');
    return lines.map((line) => {
      const [id = '', , , , written = ''] = line.split(' ');
      const place = written.replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(Number(`0o${code}`)));
      return { place: Buffer.from(place, 'latin1').toString(), id };
    });
  }
  // On Windows, every path begins with its drive.
  if (process.platform !== 'darwin') return [];
  const { stdout } = await promisify(execFile)('/sbin/mount');
  const places = stdout.split('\n').flatMap((line) => / on (\/.*) \([^(]*\)$/.exec(line)?.[1] ?? []);
  return places.map((place) => ({ place, id: place }));
}
