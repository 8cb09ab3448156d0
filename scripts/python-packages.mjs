import { execFile } from 'node:child_process';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { IS_RECENT_PYTHON, programFile, SUPPORTED_PYTHON } from './programs.mjs';

const SYSTEM = 'f"{sys.platform}-{platform.machine()}-{sys.version_info.major}.{sys.version_info.minor}"';

/**
 * Creates the virtual environment of the modules' Python scripts in `.venv`, where the host looks for it, and installs
 * their libraries there. Without the libraries (no network at the first start) everything but drawings and spatial
 * analyses works.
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
  // Existing libraries are updated in place: a running host may be using them, and without a network they still work.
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
  const consequence = `Drawings and spatial analyses won't work until these libraries can be installed.`;
  console.error(`${problem}\n${consequence} They are made for ${SUPPORTED_PYTHON}.`);

  async function install(isUpdate) {
    const system = await run(interpreter, ['-c', `import platform, sys; print(${SYSTEM})`]);
    const list = join(environment, 'requirements.txt');
    writeFileSync(list, requirementsFor(system.output, wanted));
    const parameters = ['-m', 'pip', 'install', '--quiet', '--requirement', list];
    // Some machines can reach only one of several package sources, so the first attempt doesn't spend time on retries.
    const { problem } = await run(interpreter, [...parameters, '--retries', '0']);
    return problem && !isUpdate ? (await run(interpreter, parameters)).problem : problem;
  }
}

/**
 * If one digest is given, pip demands digests for all packages. Where some are unknown, it gets the exact versions
 * only.
 */
function requirementsFor(system, list) {
  const [, systems = ''] = /^# Digests for: (.*)$/m.exec(list) ?? [];
  return systems.split(' ').includes(system) ? list : list.replaceAll(/ \\\n +--hash=\S+/g, '');
}

async function makeEnvironment(environment) {
  rmSync(environment, { recursive: true, force: true });
  return (await run(programFile('python') ?? 'python3', ['-m', 'venv', environment])).problem;
}

/**
 * A virtual environment is bound to the Python that created it, and a system upgrade leaves it without its libraries.
 */
async function findsLibraries(interpreter) {
  const question = `import importlib.util, sys; sys.exit(not (${IS_RECENT_PYTHON} and importlib.util.find_spec('ezdxf')))`;
  return (await run(interpreter, ['-c', question])).problem === undefined;
}

/** Runs a program. Returns what it printed and, if it failed, what went wrong. */
function run(command, parameters) {
  return new Promise((resolve) => {
    execFile(command, parameters, { encoding: 'utf8' }, (error, stdout, stderr) => {
      // Python's venv explains itself on standard output, and names the command that helps in the middle of its text.
      const explanation = stderr.trim().split('\n').slice(-3).join('\n') || stdout.trim();
      resolve({ output: stdout.trim(), problem: error ? explanation || error.message : undefined });
    });
  });
}
