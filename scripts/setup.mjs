import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { requirePrograms } from './programs.mjs';
import { installPythonPackages } from './python-packages.mjs';

export const ROOT = dirname(dirname(fileURLToPath(import.meta.url)));

/** Brings a fresh clone to where it can be built and run; does nothing where all is in place. */
export async function setup(needed, helpful) {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    console.error(`Node.js 20.19 or later is needed; this is ${process.versions.node}.`);
    process.exit(1);
  }
  requirePrograms(needed, helpful);
  const pythonPackages = installPythonPackages(ROOT);
  try {
    if (!hasNodePackages()) await installNodePackages();
  } finally {
    // A second start would find the first one's installation still at work.
    await pythonPackages;
  }
}

function hasNodePackages() {
  // npm writes this file at the end of each installation.
  const installed = join(ROOT, 'node_modules', '.package-lock.json');
  const lock = join(ROOT, 'package-lock.json');
  return (
    existsSync(installed) && (statSync(installed).mtimeMs >= statSync(lock).mtimeMs || isInstalled(installed, lock))
  );
}

async function installNodePackages() {
  console.log('Installing the libraries');
  // Some libraries name a later Node.js for uses of theirs that aren't made here; such warnings would only alarm.
  const command = 'npm ci --no-audit --no-fund --loglevel=error';
  // Through a shell, for on Windows npm is a script.
  const [status] = await once(spawn(command, { cwd: ROOT, stdio: 'inherit', shell: true }), 'exit');
  if (status !== 0) throw new Error(`'${command}' ended with ${status}`);
}

/** Runs a program that a library brought, with this very Node.js. */
export function runTool(script, ...parameters) {
  execFileSync(process.execPath, [join(ROOT, 'node_modules', script), ...parameters], { cwd: ROOT, stdio: 'inherit' });
}

function isInstalled(installed, lock) {
  const there = JSON.parse(readFileSync(installed, 'utf8')).packages;
  const wanted = Object.entries(JSON.parse(readFileSync(lock, 'utf8')).packages).filter(([name]) => name !== '');
  return wanted.every(([name, entry]) => entry.optional || there[name]?.version === entry.version);
}
