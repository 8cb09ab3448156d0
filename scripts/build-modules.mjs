import { readdirSync, readFileSync, realpathSync } from 'node:fs';
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'rolldown';

const MODULES = fileURLToPath(new URL('../modules', import.meta.url));

/**
 * Bundles each agent extension that a built-in package declares, from `source/<name>.ts` to `extensions/<name>.mjs`,
 * because a package must run without the rest of the repository.
 */
export async function buildModules() {
  const extensions = packages().flatMap((root) => {
    const { entrypoints } = JSON.parse(readFileSync(join(root, 'manifest.json'), 'utf8'));
    return (entrypoints.piExtensions ?? []).map((path) => ({
      input: join(root, 'source', `${basename(path, '.mjs')}.ts`),
      output: { file: join(root, path), format: 'esm' },
    }));
  });
  await build(extensions.map((extension) => ({ ...extension, platform: 'node', logLevel: 'warn' })));
}

function packages() {
  return readdirSync(MODULES, { withFileTypes: true, recursive: true })
    .filter(({ name }) => name === 'manifest.json')
    .map((file) => file.parentPath);
}

if (realpathSync(process.argv[1]) === fileURLToPath(import.meta.url)) await buildModules();
