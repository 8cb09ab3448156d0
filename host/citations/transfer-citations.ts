import { createReadStream, lstatSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { CitationRegistry, SourceVersion } from '../../contracts/citation.ts';
import { conflict, failureCode } from '../../node/failure.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { hashCitationFile, isPrivateMetadata } from './citation-files.ts';
import { CitationRegistryStore } from './citation-registry-store.ts';
import { replaceFile } from './replace-file.ts';

export interface CitingWorkspace {
  directory: string;
  manifest: { citationRegistryId: string };
}

/**
 * Copies a workspace's citations to another one, so that a moved conversation can still open its sources. The original
 * workspace keeps its own. If the target uses the same id for different content, its own entry stays.
 */
export async function transferCitations(source: CitingWorkspace, target: CitingWorkspace): Promise<void> {
  const registry = await readRegistry(source, 'Source');
  if (!registry) return;
  await readRegistry(target, 'Target');
  for (const version of registry.sources) await copyCitedFile(source.directory, target.directory, version);
  try {
    await storeOf(target).adopt(registry);
  } catch (error) {
    if (failureCode(error) !== 'citation_registry_too_large') throw error;
    const message = 'Citation registry exceeds 8 MiB and cannot be merged safely.';
    throw conflict('citation_registry_too_large', message, { cause: error });
  }
}

function storeOf({ directory, manifest }: CitingWorkspace): CitationRegistryStore {
  return new CitationRegistryStore(directory, manifest.citationRegistryId);
}

async function readRegistry(workspace: CitingWorkspace, side: string): Promise<CitationRegistry | undefined> {
  try {
    return await storeOf(workspace).stored();
  } catch (cause) {
    const message = `${side} citation registry is invalid; the conversation cannot be moved safely.`;
    throw conflict('metadata_corrupt', message, { cause });
  }
}

/**
 * Copies a cited file if the application itself stored it in the workspace and it hasn't changed since it was cited.
 */
async function copyCitedFile(
  sourceDirectory: string,
  targetDirectory: string,
  { content }: SourceVersion,
): Promise<void> {
  if (content.kind !== 'file' || content.scope !== 'session' || !content.path.startsWith('.brelk/')) return;
  // No registration names such files, so a registry that does was written to plant them in the other workspace. Many
  // disks ignore upper and lower case.
  if (isPrivateMetadata(content.path.toLowerCase())) return;
  const origin = originalFile(sourceDirectory, content.path);
  if (!origin || (await hashCitationFile(origin)) !== content.sha256) return;
  const target = workspaceMetadataPath(targetDirectory, content.path);
  const existing = lstatSync(target, { throwIfNoEntry: false });
  if (!existing) {
    await mkdir(dirname(target), { recursive: true, mode: 0o700 });
    // An incomplete copy would block every later move, so the file is written in one piece.
    await replaceFile(target, createReadStream(origin));
  } else if (!existing.isFile() || (await hashCitationFile(target)) !== content.sha256) {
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
    // The file is gone, or is behind a link and therefore not the one that was cited.
    return undefined;
  }
}
