import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { accessSync, existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';

/**
 * The system programs that features and tests need beside Node.js. Each is looked for in its environment variable, on
 * the search path and in the usual places. On a Debian system root gets the missing ones installed; everybody else is
 * shown the command that installs them.
 */

/** The versions of Python that all libraries in `modules/requirements.txt` support. */
export const PYTHON_VERSIONS = ['3.11', '3.12', '3.13', '3.14'];
const LOWEST_PYTHON = PYTHON_VERSIONS[0];
const NEWEST_PYTHON = PYTHON_VERSIONS.at(-1);
export const SUPPORTED_PYTHON = `Python ${LOWEST_PYTHON} to ${NEWEST_PYTHON}`;
const IS_RECENT_PYTHON = `sys.version_info[:2] >= (${LOWEST_PYTHON.replace('.', ', ')})`;
/** Windows hides from all others what a Python from its store writes below AppData, where tasks lie by default. */
export const IS_USABLE_PYTHON = `${IS_RECENT_PYTHON} and 'WindowsApps' not in sys.base_prefix`;
const IS_SUPPORTED_PYTHON = `${IS_USABLE_PYTHON} and sys.version_info[:2] <= (${NEWEST_PYTHON.replace('.', ', ')})`;
const PYTHON_NAMES = ['python3', 'python', 'py', ...PYTHON_VERSIONS.toReversed().map((version) => `python${version}`)];

const PROGRAMS = {
  python: {
    need: `${SUPPORTED_PYTHON} with its module venv: runs the agent scripts and identifies processes`,
    find: () => fromVariable('BRELK_PYTHON_COMMAND') ?? installedPython(),
    // If the system's own Python is too old, the oldest supported version is installed beside it under its full name.
    // Another one may come first on the search path, and says nothing about what the system's packages offer.
    get debian() {
      const name = isOldPython('/usr/bin/python3') ? `python${LOWEST_PYTHON}` : 'python3';
      return [name, `${name}-venv`];
    },
    brew: `python@${NEWEST_PYTHON}`,
    winget: 'Python.Python.3.13',
  },
  browser: {
    need: 'Chromium or Chrome: prints reports to PDF',
    find: () =>
      wantedBrowser() ??
      onPath('chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge') ??
      installedBrowser(),
    debian: ['chromium'],
    brew: '--cask google-chrome',
    winget: 'Google.Chrome',
  },
  ffmpeg: {
    need: 'ffmpeg and ffprobe: read and cut videos',
    find: () => fromVariable('BRELK_FFMPEG_COMMAND') ?? (onPath('ffprobe') && onPath('ffmpeg')),
    debian: ['ffmpeg'],
    brew: 'ffmpeg',
    winget: 'Gyan.FFmpeg',
  },
  bash: {
    need: 'Git for Windows: its Bash runs the commands of agents',
    find: () => process.platform !== 'win32' || onPath('git'),
    winget: 'Git.Git',
  },
  font: {
    need: 'a Chinese font: draws the workbench and its reports',
    find: () => process.platform !== 'linux' || (onPath('fc-list') && run('fc-list', [':lang=zh'])),
    debian: ['fontconfig', 'fonts-noto-cjk'],
  },
  dialogs: {
    need: 'zenity or kdialog: shows the dialogs of the desktop application',
    find: () => process.platform !== 'linux' || onPath('zenity', 'kdialog'),
    debian: ['zenity'],
  },
  pdftotext: {
    need: 'pdftotext: reads printed reports in the tests',
    find: () => onPath('pdftotext'),
    debian: ['poppler-utils'],
    brew: 'poppler',
    winget: 'oschwartz10612.Poppler',
  },
  openssl: {
    need: 'openssl: makes the certificate of a web site in the tests',
    find: () => onPath('openssl') ?? besideGit('usr/bin/openssl.exe'),
    debian: ['openssl'],
    brew: 'openssl',
    winget: 'Git.Git',
  },
};

/**
 * Ends the process if one of `needed` is missing. For missing `helpful` programs it only says what won't work.
 * @param {(keyof typeof PROGRAMS)[]} needed
 * @param {(keyof typeof PROGRAMS)[]} helpful
 */
export async function requirePrograms(needed, helpful = []) {
  const findMissing = (names) => names.map((name) => PROGRAMS[name]).filter((program) => !program.find());
  let missing = findMissing([...needed, ...helpful]);
  if (missing.length === 0) return;
  const isDebian = existsSync('/etc/debian_version') && Boolean(onPath('apt-get'));
  if (isDebian && process.getuid?.() === 0) {
    await installPackages(missing.flatMap((program) => program.debian));
    missing = findMissing([...needed, ...helpful]);
    if (missing.length === 0) return;
  }
  console.error(`Missing on this machine:\n${missing.map((program) => `- ${program.need}`).join('\n')}\n`);
  if (isDebian) {
    console.error(`Install with:\n  sudo apt-get install ${missing.flatMap((program) => program.debian).join(' ')}`);
  } else if (process.platform === 'darwin') {
    console.error(`Install with:\n  ${missing.map((program) => `brew install ${program.brew}`).join('\n  ')}`);
  } else if (process.platform === 'win32') {
    const commands = missing.map((program) => `winget install --id ${program.winget}`);
    console.error(`Install with:\n  ${commands.join('\n  ')}\nThen start again in a new terminal, which finds them.`);
  }
  if (findMissing(needed).length > 0) process.exit(1);
  console.error('Everything else works without.');
}

async function installPackages(names) {
  console.log(`Installing ${names.join(', ')}`);
  const options = {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  };
  // This fails without a network. The programs that are still missing are reported afterwards.
  const [status] = await once(spawn('apt-get', ['update'], options), 'exit');
  if (status === 0) {
    await once(spawn('apt-get', ['install', '--yes', '--no-install-recommends', ...names], options), 'exit');
  }
}

/**
 * Returns the path of a program, for callers that run it themselves.
 * @param {keyof typeof PROGRAMS} name
 */
export function programFile(name) {
  return PROGRAMS[name].find();
}

function fromVariable(name) {
  return process.env[name] || undefined;
}

function onPath(...commands) {
  const endings = process.platform === 'win32' ? ['.exe', '.cmd', ''] : [''];
  for (const command of commands) {
    for (const folder of (process.env.PATH ?? '').split(delimiter)) {
      const file = endings.map((ending) => join(folder, command + ending)).find(isThere);
      if (folder && file) return file;
    }
  }
  return undefined;
}

/** For the commands that the Windows store puts on the search path, `existsSync` says that they are missing. */
function isThere(file) {
  try {
    accessSync(file);
    return true;
  } catch {
    return false;
  }
}

/** Git for Windows comes with programs that it doesn't put on the search path. */
function besideGit(path) {
  const file = join(dirname(onPath('git') ?? ''), '..', path);
  return existsSync(file) ? file : undefined;
}

/** The browser that the host's setting names, by its command or its path. */
function wantedBrowser() {
  const wanted = fromVariable('BRELK_BROWSER_CHANNEL');
  return wanted && (onPath(wanted) ?? wanted);
}

/** These are the places in which the host looks for a browser too. */
function installedBrowser() {
  const { ProgramFiles, 'ProgramFiles(x86)': olderPrograms, LOCALAPPDATA } = process.env;
  const [folders, names] =
    process.platform === 'darwin'
      ? [
          ['/Applications', join(homedir(), 'Applications')],
          ['Google Chrome', 'Chromium', 'Microsoft Edge'].map((name) => `${name}.app/Contents/MacOS/${name}`),
        ]
      : [
          [ProgramFiles, olderPrograms, LOCALAPPDATA].filter(Boolean),
          [
            'Google/Chrome/Application/chrome.exe',
            'Chromium/Application/chrome.exe',
            'Microsoft/Edge/Application/msedge.exe',
          ],
        ];
  return folders.flatMap((folder) => names.map((name) => join(folder, name))).find((file) => existsSync(file));
}

/** A Python that is too new for the libraries does for everything else. */
function installedPython() {
  const files = PYTHON_NAMES.map((name) => onPath(name));
  return files.find((file) => isUsablePython(file, IS_SUPPORTED_PYTHON)) ?? files.find((file) => isUsablePython(file));
}

/**
 * Windows and macOS have programs of this name that only offer to install Python, and Debian keeps the tools for
 * virtual environments in a separate package.
 */
function isUsablePython(file, condition = IS_USABLE_PYTHON) {
  return isPythonThat(file, `import ensurepip, venv, sys; print(${condition})`, 'True');
}

function isOldPython(file) {
  return isPythonThat(file, `import sys; print(${IS_RECENT_PYTHON})`, 'False');
}

/** Variables that are meant for the Python of another program, such as PYTHONHOME, would keep this one from starting. */
function isPythonThat(file, question, answer) {
  return file !== undefined && run(file, ['-I', '-c', question]) === answer;
}

function run(command, parameters) {
  return spawnSync(command, parameters, { encoding: 'utf8' }).stdout?.trim();
}
