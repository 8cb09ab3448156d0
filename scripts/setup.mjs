import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { requirePrograms } from './programs.mjs';
import { installPythonPackages } from './python-packages.mjs';

export const ROOT = dirname(dirname(fileURLToPath(import.meta.url)));

/** Prepares a fresh clone for building and running. It does nothing if everything is in place. */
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
    // If setup returned earlier, a second start could run into this installation.
    await pythonPackages;
  }
}

function hasNodePackages() {
  // npm writes this file at the end of every installation.
  const installed = join(ROOT, 'node_modules', '.package-lock.json');
  const lock = join(ROOT, 'package-lock.json');
  return (
    existsSync(installed) && (statSync(installed).mtimeMs >= statSync(lock).mtimeMs || isInstalled(installed, lock))
  );
}

async function installNodePackages() {
  console.log('Installing the libraries');
  // Some libraries ask for a later Node.js because of features that aren't used here. Such warnings would only alarm
  // people.
  const command = 'npm ci --no-audit --no-fund --loglevel=error';
  // npm is a script on Windows, and only a shell can start it.
  const [status] = await once(spawn(command, { cwd: ROOT, stdio: 'inherit', shell: true }), 'exit');
  if (status !== 0) throw new Error(`'${command}' ended with ${status}`);
}

/** Runs a program that came with a library, with the Node.js that runs this script. */
export function runTool(script, ...parameters) {
  execFileSync(process.execPath, [join(ROOT, 'node_modules', script), ...parameters], { cwd: ROOT, stdio: 'inherit' });
}

function isInstalled(installed, lock) {
  const there = JSON.parse(readFileSync(installed, 'utf8')).packages;
  const wanted = Object.entries(JSON.parse(readFileSync(lock, 'utf8')).packages).filter(([name]) => name !== '');
  return wanted.every(([name, entry]) => entry.optional || there[name]?.version === entry.version);
}
