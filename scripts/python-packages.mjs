import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { programFile } from './programs.mjs';

/**
 * Gives the modules' Python scripts an environment of their own with the libraries they import, in `.venv`, where the
 * host looks for it. Without them (no network at the first start) everything but drawings and spatial analyses works.
 * @param {string} root
 */
export function installPythonPackages(root) {
  const requirements = join(root, 'modules', 'requirements.txt');
  const environment = join(root, '.venv');
  const stamp = join(environment, 'installed.txt');
  const wanted = readFileSync(requirements, 'utf8');
  const interpreter = join(
    environment,
    ...(process.platform === 'win32' ? ['Scripts', 'python.exe'] : ['bin', 'python']),
  );
  const isUsable = existsSync(stamp) && findsLibraries(interpreter);
  if (isUsable && readFileSync(stamp, 'utf8') === wanted) return;

  console.log('Installing the Python libraries');
  const install = ['-m', 'pip', 'install', '--quiet', '--requirement', requirements];
  // Some machines reach one of several sources only: the first try doesn't wait for the others.
  const quickInstall = [...install, '--retries', '0'];
  // Former libraries are brought up to date in place: a host may be running with them, and they serve on without a network.
  const problem = isUsable
    ? attempt(interpreter, quickInstall)
    : (makeEnvironment(environment) ?? (attempt(interpreter, quickInstall) && attempt(interpreter, install)));
  if (problem === undefined) {
    writeFileSync(stamp, wanted);
    return;
  }
  if (isUsable) {
    console.error(`${problem}\nDrawings and spatial analyses go on with the Python libraries of before.`);
    return;
  }
  rmSync(environment, { recursive: true, force: true });
  console.error(`${problem}\nDrawings and spatial analyses won't work until these libraries can be installed.`);
}

function makeEnvironment(environment) {
  rmSync(environment, { recursive: true, force: true });
  return attempt(programFile('python'), ['-m', 'venv', environment]);
}

/** An environment is bound to the Python that it was made with: an upgrade of the system leaves it empty. */
function findsLibraries(interpreter) {
  const question = "import importlib.util, sys; sys.exit(importlib.util.find_spec('ezdxf') is None)";
  return attempt(interpreter, ['-c', question]) === undefined;
}

/** What went wrong, or nothing. */
function attempt(command, parameters) {
  const { status, stdout, stderr, error } = spawnSync(command, parameters, { encoding: 'utf8' });
  if (status === 0) return undefined;
  // Some of Python's own tools explain themselves on standard output.
  const explanation = (stderr.trim() || stdout.trim()).split('\n').slice(-3).join('\n');
  return error?.message ?? (explanation || `${command} ended with ${status}`);
}
