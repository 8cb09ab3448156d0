import { existsSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';
import type { ToolCall, ToolDefinition, ToolOutput } from '../../contracts/extension.ts';
import { childEnvironment } from '../../node/child-environment.ts';
import { BUILTIN_PROVIDERS } from '../builtin-providers.ts';
import { startShell, stopShell } from '../shells.ts';
import { textOutput } from '../toolbox.ts';
import { assertWorkspace } from './files.ts';
import { OutputDecoder } from './output-decoder.ts';
import { LimitedText } from './output-limit.ts';

const PROGRESS_INTERVAL_MS = 250;
const PROGRESS_CHARACTERS = 8_000;
/**
 * A process that still holds the output after the command has ended runs in the background. It gets this long to finish
 * what it is printing.
 */
const QUIET_MS = 150;
const LAST_WORDS_MS = 1_000;
/** A program that waits for a drive without connection can't be ended, not even by force. Nobody waits for it longer. */
const UNSTOPPABLE_MS = 5_000;
/** Timers can't wait any longer, and models that think in milliseconds do ask for such limits. */
const LONGEST_LIMIT_MS = 2 ** 31 - 1;

/**
 * The host's passwords, the tokens of its services and the keys of the model providers. Whatever a command prints goes
 * to the model's server and into the conversation's file, so commands don't get these variables.
 */
const SECRET_NAMES = new RegExp(
  `^(BRELK_(\\w+_TOKEN|USER|PASS|COOKIE_SECRET)|${BUILTIN_PROVIDERS.map(({ keyVariable }) => keyVariable).join('|')})$`,
  'i',
);

/** Commands that open a file for the user, so that it stays open after the conversation. */
const OPENERS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'open FILE',
  win32: 'explorer.exe "$(cygpath -w FILE)"',
};
const OPENER = OPENERS[process.platform] ?? 'setsid -f xdg-open FILE';

/** On Windows, nothing leads from a command that has ended to what it left behind. */
const BACKGROUND =
  process.platform === 'win32'
    ? 'Programs started in the background with "&" run on after the command, even if it is stopped, and after the conversation. Until they end, the workspace can\'t be moved or deleted, so end them when they are no longer needed.'
    : 'Start long simulations, servers and other endless programs in the background with "&", with their output in a file: the user sees that they run, and they end when the conversation ends or is moved.';

export function bashTool(cwd: string): ToolDefinition {
  return {
    name: 'bash',
    description: `Runs a Bash command in the workspace directory and gives its output, standard error included. Long output keeps its beginning and its end. The command has no input and no terminal. ${BACKGROUND} To open a file for the user, which stays open: ${OPENER}`,
    parameters: {
      type: 'object',
      properties: {
        command: { type: 'string', description: 'The command, of one or several lines' },
        timeout: {
          type: 'number',
          exclusiveMinimum: 0,
          description: 'Seconds after which it is stopped; no limit by default',
        },
      },
      required: ['command'],
    },
    run: (call) => runCommand(call, cwd),
  };
}

async function runCommand({ input, signal, progress }: ToolCall, cwd: string): Promise<ToolOutput> {
  assertWorkspace(cwd);
  const output = new LimitedText();
  const child = startShell(bashPath(), String(input.command), { cwd, env: commandEnvironment() });
  const seconds = typeof input.timeout === 'number' ? input.timeout : undefined;
  let hasTimedOut = false;
  let giveUp = () => {};
  let lastOutputAt = Date.now();

  const report = setInterval(() => {
    if (lastOutputAt > Date.now() - 2 * PROGRESS_INTERVAL_MS)
      progress(textOutput(asShown(output.end(PROGRESS_CHARACTERS))));
  }, PROGRESS_INTERVAL_MS);
  const limit =
    seconds === undefined
      ? undefined
      : setTimeout(
          () => {
            hasTimedOut = true;
            stop();
          },
          Math.min(seconds * 1_000, LONGEST_LIMIT_MS),
        );
  const stop = () => {
    stopShell(child);
    setTimeout(() => giveUp(), UNSTOPPABLE_MS).unref();
  };
  signal.addEventListener('abort', stop);
  if (signal.aborted) stop();

  const streams = [child.stdout, child.stderr].map((stream) => ({ stream, decoder: new OutputDecoder() }));
  for (const { stream, decoder } of streams) {
    stream.on('data', (bytes: Buffer) => {
      lastOutputAt = Date.now();
      output.append(decoder.add(bytes));
    });
  }
  try {
    const ending = await new Promise<string | number>((resolve, reject) => {
      giveUp = () => resolve('SIGKILL');
      child.on('error', reject);
      child.on('close', (code, killedBy) => resolve(killedBy ?? code ?? 0));
      child.on('exit', (code, killedBy) => {
        const exitedAt = Date.now();
        const wait = setInterval(() => {
          if (Date.now() - lastOutputAt < QUIET_MS && Date.now() - exitedAt < LAST_WORDS_MS) return;
          clearInterval(wait);
          resolve(killedBy ?? code ?? 0);
        }, QUIET_MS);
        child.on('close', () => clearInterval(wait));
      });
    });
    const outcome = signal.aborted
      ? 'Stopped by the user'
      : hasTimedOut
        ? `Stopped after ${seconds} s`
        : ending === 0
          ? ''
          : typeof ending === 'number'
            ? `Exit code ${ending}`
            : `Ended by ${ending}`;
    for (const { decoder } of streams) output.append(decoder.end());
    const text = [asShown(output.toString()).trimEnd(), outcome && `[${outcome}]`].filter(Boolean).join('\n\n');
    return { ...textOutput(text || '[No output]'), ...(outcome ? { isError: true } : {}) };
  } finally {
    clearInterval(report);
    clearTimeout(limit);
    signal.removeEventListener('abort', stop);
    // Background processes may go on writing, and would fail if their output were closed.
    for (const { stream } of streams) stream.removeAllListeners('data').resume();
  }
}

/** Like a terminal, shows only the last state of a line that a progress display keeps overwriting. */
function asShown(output: string): string {
  return output.replace(/^[^\n]*\r(?=[^\r\n])/gm, '');
}

function commandEnvironment(): NodeJS.ProcessEnv {
  const variables = Object.entries(childEnvironment()).filter(([name]) => !SECRET_NAMES.test(name));
  return {
    // Without this, Python on Windows would expect files and pipes in the system's older encoding.
    PYTHONUTF8: '1',
    ...Object.fromEntries(variables),
    // Otherwise Python keeps what a script prints until the script ends, and all of it is lost if it is stopped.
    PYTHONUNBUFFERED: '1',
  };
}

function bashPath(): string {
  if (process.platform !== 'win32') return existsSync('/bin/bash') ? '/bin/bash' : 'bash';
  const { ProgramFiles, 'ProgramFiles(x86)': olderPrograms, LocalAppData, PATH } = process.env;
  const programs = [ProgramFiles, olderPrograms, LocalAppData, LocalAppData && join(LocalAppData, 'Programs')];
  const folders = [
    ...programs.map((folder) => folder && join(folder, 'Git', 'bin')),
    // Git adds only the folder of its own command to the path. Bash is in the `bin` folder beside it.
    ...(PATH ?? '').split(delimiter).flatMap((folder) => [folder, folder && join(folder, '..', 'bin')]),
  ];
  const found = folders
    // A relative folder would lead into the workspace, and the system's own bash belongs to a Linux subsystem that sees
    // other files.
    .filter((folder) => folder && isAbsolute(folder) && !/system32|windowsapps/i.test(folder))
    .map((folder) => join(folder ?? '', 'bash.exe'))
    .find((file) => existsSync(file));
  if (found === undefined) throw new Error('Bash is not installed. Install Git for Windows, which brings it along.');
  return found;
}
