import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PYTHON_VERSIONS, programFile } from './programs.mjs';
import { ROOT } from './setup.mjs';

/**
 * Writes the digests of the Python libraries into `modules/requirements.txt`, for every system and Python version for
 * which the package index in use has all of them. Where it lacks one, setup installs the same versions without checking
 * digests.
 */

/** The keys are the names by which setup looks a system up; the values are the package tags that pip accepts there. */
const SYSTEMS = {
  'linux-x86_64': [['2_17', '2_24', '2_27', '2_28'].map((version) => `manylinux_${version}_x86_64`)],
  'linux-aarch64': [['2_17', '2_24', '2_27', '2_28'].map((version) => `manylinux_${version}_aarch64`)],
  // Some libraries have a second package that uses features of later systems.
  'darwin-arm64': [['macosx_12_0_arm64'], ['macosx_15_0_arm64']],
  'darwin-x86_64': [['macosx_12_0_x86_64'], ['macosx_15_0_x86_64']],
  'win32-AMD64': [['win_amd64']],
};

const file = join(ROOT, 'modules', 'requirements.txt');
const lines = readFileSync(file, 'utf8')
  .replaceAll(/ \\\n +--hash=\S+/g, '')
  .split('\n');
const libraries = lines.map((line) => /^[\w-]+==[^;\s]+/.exec(line)?.[0]);
const wanted = libraries.filter((library) => library !== undefined);

const digests = new Map(wanted.map((library) => [library, new Set()]));
const known = [];
const unknown = [];
for (const [system, variants] of Object.entries(SYSTEMS)) {
  for (const version of PYTHON_VERSIONS) {
    const found = variants.map((platforms) => packagesFor(platforms, version));
    const isKnown = !found.includes(undefined);
    (isKnown ? known : unknown).push(`${system}-${version}`);
    if (isKnown) for (const [library, digest] of found.flat()) digests.get(library).add(digest);
  }
}
if (known.length === 0) throw new Error('The package index has these versions for no system.');
const written = lines.map((line, index) => {
  const hashes = [...(digests.get(libraries[index]) ?? [])].sort();
  return [line, ...hashes.map((digest) => `    --hash=sha256:${digest}`)].join(' \\\n');
});
writeFileSync(file, written.join('\n').replace(/^# Digests for: .*$/m, `# Digests for: ${known.join(' ')}`));
console.log(`Digests written for ${known.join(', ')}`);
if (unknown.length > 0) console.log(`The package index in use lacks some of them for ${unknown.join(', ')}`);

/** Returns what pip would install there, as pairs of a library and its digest, or nothing if the index lacks one. */
function packagesFor(platforms, version) {
  const question = ['install', '--dry-run', '--ignore-installed', '--no-deps', '--quiet', '--report', '-'];
  const target = [
    '--retries',
    '1',
    '--only-binary',
    ':all:',
    '--target',
    join(tmpdir(), 'unused'),
    '--python-version',
    version,
  ];
  const tags = platforms.flatMap((platform) => ['--platform', platform]);
  try {
    const parameters = ['-m', 'pip', ...question, ...target, ...tags, ...wanted];
    const answer = execFileSync(programFile('python'), parameters, {
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    return JSON.parse(answer).install.map(({ download_info: { archive_info }, metadata }) => [
      wanted.find((library) => isSameLibrary(library, metadata)),
      archive_info.hashes.sha256,
    ]);
  } catch {
    return undefined;
  }
}

function isSameLibrary(library, { name, version }) {
  return library === `${name.toLowerCase().replaceAll(/[-_.]+/g, '-')}==${version}`;
}
