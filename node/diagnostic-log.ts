import { appendFileSync, existsSync, mkdirSync, renameSync, rmSync, statSync, writeSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { format } from 'node:util';
import { failureCode } from './failure.ts';
import { toPosixPath } from './path.ts';
import { isSecretMember, redactDiagnosticText } from './redaction.ts';

/**
 * Logs for support, one JSON object a line. Each line is written at once, so that the last one before a crash is there.
 * The logs contain no secrets of the user, never grow without bound, and a disk that can't take them never disturbs the
 * program.
 */

export type LogLevel = 'debug' | 'info' | 'warn' | 'error';
export type LogFields = Readonly<Record<string, unknown>>;
export type DiagnosticLogger = (level: LogLevel, event: string, fields?: LogFields) => void;

const FILE_LIMIT = 5 * 1024 * 1024;
const TEXT_LIMIT = 8_192;
const KEPT_FILES = 3;
const CONSOLE_LEVELS = { log: 'info', info: 'info', warn: 'warn', error: 'error', debug: 'debug' } as const;

let hostLog: DiagnosticLogger | undefined;

export function createDiagnosticLogger(file: string, limit: number = FILE_LIMIT): DiagnosticLogger {
  let hasWarned = false;
  return (level, event, fields = {}) => {
    try {
      append(file, limit, logLine(level, event, fields));
    } catch (error) {
      if (!hasWarned) warn(`[Orbanquel] Cannot write diagnostic log (${failureCode(error) ?? 'unknown'}): ${file}\n`);
      hasWarned = true;
    }
  };
}

/** Starts the log of this process. Nothing logged before this call is kept, and later calls have no effect. */
export function initializeHostLogging(logsDirectory: string, capturesConsole = false): void {
  if (hostLog) return;
  hostLog = createDiagnosticLogger(join(logsDirectory, 'runtime.jsonl'));
  if (capturesConsole) captureConsole(createDiagnosticLogger(join(logsDirectory, 'agent-host.log')));
  process.on('uncaughtExceptionMonitor', (error) => logHostError('uncaught_exception', error));
  logHostEvent('info', 'host_logging_started', { platform: process.platform });
}

export function logHostEvent(level: LogLevel, event: string, fields?: LogFields): void {
  hostLog?.(level, event, fields);
}

export function logHostError(event: string, error: unknown, fields: LogFields = {}): void {
  const { code, path } = (typeof error === 'object' && error !== null ? error : {}) as {
    code?: unknown;
    path?: unknown;
  };
  const described =
    error instanceof Error ? { message: error.message, stack: error.stack } : { message: format(error) };
  logHostEvent('error', event, { ...fields, code, path, ...described });
}

function logLine(level: LogLevel, event: string, fields: LogFields): string {
  const normalized = Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, normalize(name, value)]));
  const line = { at: new Date().toISOString(), pid: process.pid, level, event, ...normalized };
  return `${JSON.stringify(line, redactMember)}\n`;
}

function normalize(name: string, value: unknown): unknown {
  if (typeof value !== 'string') return value;
  return (name === 'path' || name === 'cwd' ? toPosixPath(value) : value).slice(0, TEXT_LIMIT);
}

function redactMember(name: string, value: unknown): unknown {
  if (isSecretMember(name) && value !== undefined) return '[REDACTED]';
  return typeof value === 'string' ? redactDiagnosticText(value) : value;
}

function append(file: string, limit: number, line: string): void {
  const size = statSync(file, { throwIfNoEntry: false })?.size;
  if (size === undefined) mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  else if (size + Buffer.byteLength(line) > limit) rotate(file);
  appendFileSync(file, line, { mode: 0o600 });
}

function rotate(file: string): void {
  rmSync(`${file}.${KEPT_FILES}`, { force: true });
  for (let age = KEPT_FILES - 1; age >= 1; age -= 1) {
    if (existsSync(`${file}.${age}`)) renameSync(`${file}.${age}`, `${file}.${age + 1}`);
  }
  renameSync(file, `${file}.1`);
}

function captureConsole(log: DiagnosticLogger): void {
  for (const [name, level] of Object.entries(CONSOLE_LEVELS) as [keyof typeof CONSOLE_LEVELS, LogLevel][]) {
    const print = console[name].bind(console);
    console[name] = (...values: unknown[]) => {
      log(level, 'console', { message: format(...values) });
      print(...values);
    };
  }
}

/**
 * Writes directly to the file descriptor: the console may itself be captured, and an error of the stream would end the
 * program.
 */
function warn(text: string): void {
  try {
    writeSync(2, text);
  } catch {
    // There is nowhere left to report this.
  }
}
