import { execFile, spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { text } from 'node:stream/consumers';
import { promisify } from 'node:util';
import { childEnvironment } from '../../node/child-environment.ts';
import { Failure, failureCode } from '../../node/failure.ts';
import { programPath } from '../../node/search-path.ts';
import type { Question } from './platform.ts';

/**
 * The system's own dialogs, shown by the programs that it offers to scripts. Texts reach them only as data: as
 * arguments, or in variables if the program itself is given as text. Every program exits with status 1 if the user
 * declines.
 */
interface DialogProgram {
  command: string;
  error(title: string, message: string): Call;
  question(question: Question): Call;
  directory(title: string): Call;
}

interface Call {
  parameters: string[];
  variables?: Record<string, string>;
}

const ZENITY: DialogProgram = {
  command: 'zenity',
  error: (title, message) => ({
    parameters: ['--error', '--no-markup', `--title=${title}`, `--text=${message}`],
  }),
  question: ({ title, message, detail, accept, cancel }) => ({
    parameters: [
      '--question',
      '--no-markup',
      '--default-cancel',
      '--icon-name=dialog-warning',
      `--title=${title}`,
      `--text=${message}\n\n${detail}`,
      `--ok-label=${accept}`,
      `--cancel-label=${cancel}`,
    ],
  }),
  directory: (title) => ({
    // By itself it would begin with the files used last, where no path can be typed.
    parameters: ['--file-selection', '--directory', `--title=${title}`, `--filename=${homedir()}/`],
  }),
};

const KDIALOG: DialogProgram = {
  command: 'kdialog',
  error: (title, message) => ({ parameters: ['--title', title, '--error', richText(message)] }),
  question: ({ title, message, detail, accept, cancel }) => ({
    parameters: [
      ...['--title', title, '--yes-label', accept, '--no-label', cancel],
      ...['--warningyesno', richText(`${message}\n\n${detail}`)],
    ],
  }),
  directory: (title) => ({ parameters: ['--title', title, '--getexistingdirectory', homedir()] }),
};

const OSASCRIPT: DialogProgram = {
  command: 'osascript',
  error: (title, message) => ({
    parameters: appleScript(
      'display dialog (item 2 of argv) with title (item 1 of argv) buttons {"OK"} default button 1 with icon stop',
      [title, message],
    ),
  }),
  question: ({ title, message, detail, accept, cancel }) => ({
    parameters: appleScript(
      'display dialog (item 2 of argv) with title (item 1 of argv) buttons {item 3 of argv, item 4 of argv} ' +
        'default button 1 cancel button 1 with icon caution',
      [title, `${message}\n\n${detail}`, cancel, accept],
    ),
  }),
  directory: (title) => ({
    parameters: appleScript('return POSIX path of (choose folder with prompt (item 1 of argv))', [title]),
  }),
};

const POWERSHELL: DialogProgram = {
  command: 'powershell.exe',
  error: (title, message) =>
    powerShell("[void][Windows.Forms.MessageBox]::Show($owner, $env:DIALOG_TEXT, $env:DIALOG_TITLE, 'OK', 'Error')", {
      DIALOG_TITLE: title,
      DIALOG_TEXT: message,
    }),
  question: ({ title, message, detail, accept }) =>
    // The names of these buttons are fixed, so the last line of the text says what the first button does.
    powerShell(
      "$answer = [Windows.Forms.MessageBox]::Show($owner, $env:DIALOG_TEXT, $env:DIALOG_TITLE, 'OKCancel', 'Warning', 'Button2')\n" +
        "if ($answer -ne 'OK') { exit 1 }",
      { DIALOG_TITLE: title, DIALOG_TEXT: `${message}\n\n${detail}\n\nOK = ${accept}` },
    ),
  directory: (title) =>
    powerShell(
      '$dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $env:DIALOG_TITLE }\n' +
        "if ($dialog.ShowDialog($owner) -ne 'OK') { exit 1 }\n" +
        '[Console]::Write($dialog.SelectedPath)',
      { DIALOG_TITLE: title },
    ),
};

const PROGRAMS: Partial<Record<NodeJS.Platform, DialogProgram[]>> = { darwin: [OSASCRIPT], win32: [POWERSHELL] };

export async function showError(title: string, message: string): Promise<void> {
  await ask((program) => program.error(title, message));
}

export async function confirm(question: Question, signal?: AbortSignal): Promise<boolean> {
  return (await ask((program) => program.question(question), signal)) !== undefined;
}

let folderDialog = new AbortController();

/**
 * A click on the workbench hides the dialog behind it. Asking again therefore replaces it by a new one, in front, and
 * the former call gets no folder.
 */
export async function chooseDirectory(title: string): Promise<string | undefined> {
  folderDialog.abort();
  folderDialog = new AbortController();
  const output = await ask((program) => program.directory(title), folderDialog.signal);
  // The program itself adds one line feed. A folder's name may end with another.
  return output?.replace(/\r?\n$/, '') || undefined;
}

/** Returns what the first available program prints, or nothing if the user declines. */
async function ask(call: (program: DialogProgram) => Call, signal?: AbortSignal): Promise<string | undefined> {
  for (const program of PROGRAMS[process.platform] ?? [ZENITY, KDIALOG]) {
    try {
      return await run(program.command, call(program), signal);
    } catch (error) {
      if (failureCode(error) !== 'ENOENT') throw error;
    }
  }
  throw new Failure('No program for dialogs was found. Install zenity or kdialog.', { code: 'no_dialogs' });
}

async function run(
  command: string,
  { parameters, variables }: Call,
  signal?: AbortSignal,
): Promise<string | undefined> {
  const env = childEnvironment({ ...(await readableLetters()), ...variables });
  if (signal?.aborted) return undefined;
  const child = spawn(programPath(command), parameters, { stdio: ['ignore', 'pipe', 'ignore'], env });
  const end = () => child.kill();
  signal?.addEventListener('abort', end);
  // The dialog must not stay on the screen when this process has gone.
  process.once('exit', end);
  try {
    const output = text(child.stdout);
    const status = await new Promise((resolve, reject) => child.once('error', reject).once('close', resolve));
    if (status === 0) return await output;
    // No status means that the program was ended from outside.
    if (status === 1 || status === null) return undefined;
  } finally {
    process.off('exit', end);
    signal?.removeEventListener('abort', end);
  }
  throw new Error(`No dialog could be shown with ${command}`);
}

/**
 * On Linux the dialogs write in the letters of the user's locale. If any part of that isn't installed, as on many small
 * systems, they know ASCII alone: they refuse all other texts, and print question marks for the letters of a folder's
 * name.
 */
async function readableLetters(): Promise<NodeJS.ProcessEnv> {
  if (process.platform !== 'linux') return {};
  const { stdout, stderr } = await promisify(execFile)('locale', ['charmap']).catch(() => ({ stdout: '', stderr: '' }));
  return stdout.trim() === 'UTF-8' && stderr === '' ? {} : { LC_ALL: 'C.UTF-8' };
}

/** The program guesses whether a text is HTML, so it always gets HTML. */
function richText(message: string): string {
  const lines = message.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('\n', '<br>');
  return `<qt>${lines}</qt>`;
}

function appleScript(statement: string, texts: string[]): string[] {
  return ['-e', 'on run argv', '-e', 'activate', '-e', statement, '-e', 'end run', ...texts];
}

function powerShell(program: string, variables: Record<string, string>): Call {
  const prelude = [
    'Add-Type -AssemblyName System.Windows.Forms',
    '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
    // Without an owner window in front, the dialog would open behind the workbench.
    '$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }',
  ];
  return {
    parameters: ['-NoProfile', '-NonInteractive', '-STA', '-Command', [...prelude, program].join('\n')],
    variables,
  };
}
