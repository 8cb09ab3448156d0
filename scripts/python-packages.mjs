import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { isWritable } from './is-writable.mjs';
import { IS_USABLE_PYTHON, programFile, SUPPORTED_PYTHON } from './programs.mjs';

const SYSTEM = 'f"{sys.platform}-{platform.machine()}-{sys.version_info.major}.{sys.version_info.minor}"';
/** Succeeds if this Python can be used and has the libraries that it is given, each as its name or with its version. */
const HAS_LIBRARIES = `
import importlib.metadata, sys
wanted = (library.partition("==") for library in sys.argv[1:])
sys.exit(not (${IS_USABLE_PYTHON} and all(version in ("", importlib.metadata.version(name)) for name, _, version in wanted)))`;
/** Some machines can reach only one of several package sources, or none, so this attempt is short. */
const SHORT_ATTEMPT = ['--retries', '0', '--timeout', '5'];
/** The first start is worth a longer wait, though not for a firewall behind which nobody ever answers. */
const PATIENT_ATTEMPT = ['--retries', '2', '--timeout', '20'];
/** They would put the libraries elsewhere, or lead to those of other programs. */
const FOREIGN_SETTINGS = /^(PYTHON.*|PIP_(USER|TARGET|PREFIX|ROOT))$/i;

/**
 * Creates the virtual environment of the modules' Python scripts in `.venv`, where the host looks for it, and installs
 * their libraries there. Agents install their own libraries beside them, so each start makes sure that these are still
 * the ones that were tested. Without them (no network at the first start) everything but drawings and spatial analyses
 * works.
 * @param {string} root
 */
export async function installPythonPackages(root) {
  const environment = join(root, '.venv');
  const stamp = join(environment, 'installed.txt');
  /** Stands in place of an environment that could not be filled. */
  const failure = join(environment, 'failed.txt');
  const settings = join(environment, process.platform === 'win32' ? 'pip.ini' : 'pip.conf');
  const constraints = join(environment, 'constraints.txt');
  // pip would take a path with a blank for two paths. It installs nothing if the file isn't there, so this is written
  // again where the folder has moved.
  const holding = `[install]\nconstraint = ${pathToFileURL(constraints)}\n`;
  const wanted = readFileSync(join(root, 'modules', 'requirements.txt'), 'utf8');
  const interpreter = join(
    environment,
    ...(process.platform === 'win32' ? ['Scripts', 'python.exe'] : ['bin', 'python']),
  );
  const has = async (...libraries) =>
    (await run(interpreter, ['-c', HAS_LIBRARIES, ...libraries])).problem === undefined;
  const isThere = existsSync(stamp);
  const isHeld = existsSync(settings) && readFileSync(settings, 'utf8') === holding;
  const isCurrent = isThere && isHeld && readFileSync(stamp, 'utf8') === wanted;
  if (isCurrent && (await has(...versions(wanted)))) return;

  const isUsable = isThere && (await has('ezdxf'));
  if (!isWritable(environment)) {
    const reason = `this account can't install their libraries in ${environment}`;
    if (!isUsable) console.error(`Drawings and spatial analyses won't work: ${reason}`);
    return;
  }
  console.log('Installing the Python libraries');
  const isFirstAttempt = !isUsable && !existsSync(failure);
  // Existing libraries are updated in place: a running host may be using them, and without a network they still work.
  const problem =
    (isUsable ? undefined : await makeEnvironment(environment)) ?? (await install()) ?? (await misplacement());
  if (problem === undefined) {
    writeFileSync(stamp, wanted);
    return holdVersions();
  }
  if (isUsable) {
    holdVersions();
    console.error(`${problem}\nDrawings and spatial analyses go on with the Python libraries of before.`);
    return;
  }
  rmSync(environment, { recursive: true, force: true });
  const consequence = `Drawings and spatial analyses won't work until these libraries can be installed.`;
  console.error(`${problem}\n${consequence} They are made for ${SUPPORTED_PYTHON}.`);
  mkdirSync(environment);
  writeFileSync(failure, problem);

  async function install() {
    // Their older versions would be held.
    rmSync(settings, { force: true });
    const system = await run(interpreter, ['-c', `import platform, sys; print(${SYSTEM})`]);
    const list = join(environment, 'requirements.txt');
    writeFileSync(list, requirementsFor(system.output, wanted));
    const parameters = ['-m', 'pip', 'install', '--quiet', '--no-user', '--requirement', list];
    const { problem } = await run(interpreter, [...parameters, ...SHORT_ATTEMPT]);
    return problem && isFirstAttempt ? (await run(interpreter, [...parameters, ...PATIENT_ATTEMPT])).problem : problem;
  }

  async function misplacement() {
    if (await has(...versions(wanted))) return undefined;
    return 'pip has put the Python libraries elsewhere. Take "target" and "prefix" out of its settings, which "pip config list" shows.';
  }

  /**
   * From now on pip refuses whatever would replace one of these libraries, and names it: what an agent installs for one
   * task must not break the drawings of all others.
   */
  function holdVersions() {
    writeFileSync(constraints, `${versions(wanted).join('\n')}\n`);
    writeFileSync(settings, holding);
  }
}

/** Those that only some systems need aren't among them. */
function versions(list) {
  return [...list.matchAll(/^([\w.-]+==\S+) *\\?$/gm)].map(([, library]) => library);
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

/** Runs a program. Returns what it printed and, if it failed, what went wrong. */
function run(command, parameters) {
  const env = Object.fromEntries(Object.entries(process.env).filter(([name]) => !FOREIGN_SETTINGS.test(name)));
  return new Promise((resolve) => {
    const child = execFile(command, parameters, { encoding: 'utf8', env }, (error, stdout, stderr) => {
      process.off('exit', end);
      // Python's venv explains itself on standard output, and names the command that helps in the middle of its text.
      const explanation = stderr.includes('(from versions: none)')
        ? 'No source of Python libraries answers. Is there a network?'
        : stderr.trim().split('\n').slice(-3).join('\n') || stdout.trim();
      resolve({ output: stdout.trim(), problem: error ? explanation || error.message : undefined });
    });
    const end = () => child.kill();
    process.on('exit', end);
  });
}
