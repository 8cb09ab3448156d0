import { constants, existsSync, lstatSync } from 'node:fs';
import { copyFile, mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import {
  CITATION_REGISTRY_LIMIT,
  type CitationRegistry,
  parseCitationRegistryStructured,
  type SourceVersion,
} from '../../contracts/citation.ts';
import { jsonBytes } from '../../contracts/parser-kit.ts';
import { sha256File } from '../util/asset-integrity.ts';
import { conflict } from '../util/failure.ts';
import { readJsonObject, writeJsonAtomic } from '../util/json-storage.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';
import type { WorkspaceView } from './workspace-store.ts';

/**
 * Takes a workspace's citations along to another one, so that a moved conversation still opens its sources. The source
 * keeps its own. What the target knows under the same identity with another content stays as it is there.
 */
export async function transferCitations(source: WorkspaceView, target: WorkspaceView): Promise<void> {
  const registry = readRegistry(source, 'Source');
  if (!registry) return;
  const existing = readRegistry(target, 'Target');
  const sources = new Map((existing?.sources ?? []).map((version) => [version.sourceVersionId, version]));
  const conflicts = new Set<string>();
  for (const version of registry.sources) {
    const known = sources.get(version.sourceVersionId);
    if (!known) sources.set(version.sourceVersionId, version);
    else if (JSON.stringify(known) !== JSON.stringify(version)) conflicts.add(version.sourceVersionId);
  }
  const evidence = new Map((existing?.evidence ?? []).map((item) => [item.evidenceId, item]));
  for (const item of registry.evidence) {
    const isCarried = sources.has(item.sourceVersionId) && !conflicts.has(item.sourceVersionId);
    if (isCarried && !evidence.has(item.evidenceId)) evidence.set(item.evidenceId, item);
  }
  for (const version of registry.sources) await copyCitedFile(source.directory, target.directory, version);

  const merged = parseCitationRegistryStructured({
    schemaVersion: 2,
    sessionId: target.manifest.citationRegistryId,
    protocol: registry.protocol,
    version: registry.version,
    sources: [...sources.values()],
    evidence: [...evidence.values()],
  }).value;
  if (!merged) throw conflict('metadata_corrupt', 'Merged citation registry is invalid.');
  if ((jsonBytes(merged) ?? 0) > CITATION_REGISTRY_LIMIT) {
    throw conflict('citation_registry_too_large', 'Citation registry exceeds 8 MiB and cannot be merged safely.');
  }
  if (JSON.stringify(existing) !== JSON.stringify(merged)) {
    // The limit holds for the file as it is read, so it must have no white space.
    writeJsonAtomic(registryFile(target.directory), merged, 'compact');
  }
}

function registryFile(directory: string): string {
  return workspaceMetadataPath(directory, '.brelk/citations.json');
}

function readRegistry({ directory }: WorkspaceView, side: string): CitationRegistry | undefined {
  const file = registryFile(directory);
  if (!existsSync(file)) return undefined;
  const { value } = parseCitationRegistryStructured(readJsonObject(file));
  if (value) return value;
  throw conflict('metadata_corrupt', `${side} citation registry is invalid; the conversation cannot be moved safely.`);
}

/** Copies a cited file that the application itself keeps in the workspace and that is still what was cited. */
async function copyCitedFile(
  sourceDirectory: string,
  targetDirectory: string,
  { content }: SourceVersion,
): Promise<void> {
  if (content.kind !== 'file' || content.scope !== 'session' || !content.path.startsWith('.brelk/')) return;
  const origin = originalFile(sourceDirectory, content.path);
  if (!origin || sha256File(origin) !== content.sha256) return;
  const target = workspaceMetadataPath(targetDirectory, content.path);
  const existing = lstatSync(target, { throwIfNoEntry: false });
  if (!existing) {
    await mkdir(dirname(target), { recursive: true, mode: 0o700 });
    await copyFile(origin, target, constants.COPYFILE_EXCL);
  } else if (!existing.isFile() || sha256File(target) !== content.sha256) {
    throw conflict(
      'citation_resource_conflict',
      'A cited file already exists with different content in the target workspace.',
    );
  }
}

function originalFile(directory: string, path: string): string | undefined {
  try {
    const file = workspaceMetadataPath(directory, path);
    return lstatSync(file).isFile() ? file : undefined;
  } catch {
    // Gone, or reached only through a link: then it isn't the file that was cited.
    return undefined;
  }
}
