import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Describes the runtimes that a packaged build carries in its resources folder, for the host and the desktop shell:
 *
 *     node scripts/runtime-manifest.mjs <resources folder> agentHost=<path> pi=<path>@<version> python=<path>@<version> \
 *       [ffmpeg=<path>@<version> ffprobe=<path>@<version>]
 *
 * Paths are relative to the folder, versions may be left out. Needs a build in `dist/`.
 */

const { AGENT_HOST_PROTOCOL_VERSION } = await import('../dist/contracts/host-protocol.js');
const { sha256File } = await import('../dist/node/asset-integrity.js');
const { PRODUCT_NAME, RUNTIME_MANIFEST_VERSION, validateRuntimeManifest } = await import(
  '../dist/node/runtime-resolver.js'
);

const [resources, ...entries] = process.argv.slice(2);
if (!resources || entries.length === 0) {
  console.error('Usage: node scripts/runtime-manifest.mjs <resources folder> agentHost=<path> pi=<path> python=<path>');
  process.exit(2);
}

const manifest = { manifestVersion: RUNTIME_MANIFEST_VERSION, product: { name: PRODUCT_NAME } };
for (const entry of entries) {
  const [, name, path, version] = /^(\w+)=([^@]+)(?:@(.+))?$/.exec(entry) ?? [];
  if (!name) throw new Error(`Not an entry: ${entry}`);
  manifest[name] = { path, sha256: sha256File(join(resources, path)), ...(version && { version }) };
}
manifest.agentHost = { ...manifest.agentHost, protocolVersion: AGENT_HOST_PROTOCOL_VERSION };
validateRuntimeManifest(resources, manifest);
writeFileSync(join(resources, 'runtime-manifest.json'), `${JSON.stringify(manifest, null, 2)}\n`);
