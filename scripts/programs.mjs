import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

/**
 * The system programs that features and tests need beside Node.js. Each is looked for in its variable, on the path and
 * in the usual places; root on a Debian system gets what is missing, everybody else the exact command to install it.
 */

const PROGRAMS = {
  python: {
    need: 'Python 3: runs the agent scripts and identifies processes',
    find: () => fromVariable('BRELK_PYTHON_COMMAND') ?? onPath('python3', 'python'),
    debian: ['python3', 'python3-venv'],
    brew: 'python@3',
  },
  browser: {
    need: 'Chromium or Chrome: prints reports to PDF',
    find: () =>
      onPath('chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge') ??
      installed(
        '/Applications/Google Chrome.app',
        '/Applications/Chromium.app',
        'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
        'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
      ),
    debian: ['chromium'],
    brew: '--cask chromium',
  },
  ffmpeg: {
    need: 'ffmpeg and ffprobe: read and cut videos',
    find: () => fromVariable('BRELK_FFMPEG_COMMAND') ?? (onPath('ffprobe') && onPath('ffmpeg')),
    debian: ['ffmpeg'],
    brew: 'ffmpeg',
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
  },
  openssl: {
    need: 'openssl: makes the certificate of a web site in the tests',
    find: () => onPath('openssl'),
    debian: ['openssl'],
    brew: 'openssl',
  },
};

/** @param {(keyof typeof PROGRAMS)[]} names */
export function requirePrograms(names) {
  const missing = names.map((name) => PROGRAMS[name]).filter((program) => !program.find());
  if (missing.length === 0) return;
  const packages = missing.flatMap((program) => program.debian);
  const isDebian = existsSync('/etc/debian_version') && Boolean(onPath('apt-get'));
  if (isDebian && process.getuid?.() === 0) {
    console.log(`Installing ${packages.join(', ')}`);
    const environment = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
    const options = { stdio: ['ignore', 'ignore', 'inherit'], env: environment };
    execFileSync('apt-get', ['update'], options);
    execFileSync('apt-get', ['install', '--yes', '--no-install-recommends', ...packages], options);
    const left = missing.filter((program) => !program.find());
    if (left.length === 0) return;
  }
  const command = isDebian
    ? `sudo apt-get install ${packages.join(' ')}`
    : missing
        .map((program) => (program.brew ? `brew install ${program.brew}` : `install ${program.need}`))
        .join('\n  ');
  console.error(`Missing on this machine:\n${missing.map((program) => `- ${program.need}`).join('\n')}\n`);
  console.error(`Install with:\n  ${command}`);
  process.exit(1);
}

/** The program's file, for who runs it himself. @param {keyof typeof PROGRAMS} name */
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
      const file = endings.map((ending) => join(folder, command + ending)).find((candidate) => existsSync(candidate));
      if (folder && file) return file;
    }
  }
  return undefined;
}

function installed(...files) {
  return files.find((file) => existsSync(file));
}

function run(command, parameters) {
  return spawnSync(command, parameters, { encoding: 'utf8' }).stdout?.trim();
}
