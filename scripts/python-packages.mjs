import { execFile } from 'node:child_process';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { IS_RECENT_PYTHON, programFile } from './programs.mjs';

const SYSTEM = 'f"{sys.platform}-{platform.machine()}-{sys.version_info.major}.{sys.version_info.minor}"';

/**
 * Gives the modules' Python scripts an environment of their own with the libraries they import, in `.venv`, where the
 * host looks for it. Without them (no network at the first start) everything but drawings and spatial analyses works.
 * @param {string} root
 */
export async function installPythonPackages(root) {
  const environment = join(root, '.venv');
  const stamp = join(environment, 'installed.txt');
  const wanted = readFileSync(join(root, 'modules', 'requirements.txt'), 'utf8');
  const interpreter = join(
    environment,
    ...(process.platform === 'win32' ? ['Scripts', 'python.exe'] : ['bin', 'python']),
  );
  const isUsable = existsSync(stamp) && (await findsLibraries(interpreter));
  if (isUsable && readFileSync(stamp, 'utf8') === wanted) return;

  console.log('Installing the Python libraries');
  // Former libraries are brought up to date in place: a host may be running with them, and they serve on without a network.
  const problem = (isUsable ? undefined : await makeEnvironment(environment)) ?? (await install(isUsable));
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

  async function install(isUpdate) {
    const system = await run(interpreter, ['-c', `import platform, sys; print(${SYSTEM})`]);
    const list = join(environment, 'requirements.txt');
    writeFileSync(list, requirementsFor(system.output, wanted));
    const parameters = ['-m', 'pip', 'install', '--quiet', '--requirement', list];
    // Some machines reach one of several sources only: the first try doesn't wait for the others.
    const { problem } = await run(interpreter, [...parameters, '--retries', '0']);
    return problem && !isUpdate ? (await run(interpreter, parameters)).problem : problem;
  }
}

/** With digests pip takes nothing without one, so where not all are known it gets the exact versions alone. */
function requirementsFor(system, list) {
  const [, systems = ''] = /^# Digests for: (.*)$/m.exec(list) ?? [];
  return systems.split(' ').includes(system) ? list : list.replaceAll(/ \\\n +--hash=\S+/g, '');
}

async function makeEnvironment(environment) {
  rmSync(environment, { recursive: true, force: true });
  return (await run(programFile('python') ?? 'python3', ['-m', 'venv', environment])).problem;
}

/** An environment is bound to the Python that it was made with: an upgrade of the system leaves it empty. */
async function findsLibraries(interpreter) {
  const question = `import importlib.util, sys; sys.exit(not (${IS_RECENT_PYTHON} and importlib.util.find_spec('ezdxf')))`;
  return (await run(interpreter, ['-c', question])).problem === undefined;
}

/** What the program printed, and what went wrong, if anything did. */
function run(command, parameters) {
  return new Promise((resolve) => {
    execFile(command, parameters, { encoding: 'utf8' }, (error, stdout, stderr) => {
      // Some of Python's own tools explain themselves on standard output.
      const explanation = (stderr.trim() || stdout.trim()).split('\n').slice(-3).join('\n');
      resolve({ output: stdout.trim(), problem: error ? explanation || error.message : undefined });
    });
  });
}
