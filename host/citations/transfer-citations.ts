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
 * Takes a workspace's citations along to another one, so that a moved conversation still opens its sources. The source
 * keeps its own. What the target knows under the same identity with another content stays as it is there.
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

/** Copies a cited file that the application itself keeps in the workspace and that is still what was cited. */
async function copyCitedFile(
  sourceDirectory: string,
  targetDirectory: string,
  { content }: SourceVersion,
): Promise<void> {
  if (content.kind !== 'file' || content.scope !== 'session' || !content.path.startsWith('.brelk/')) return;
  // No registration names such files; a registry that does was written to plant them in the other workspace. Many disks
  // don't tell files apart by the case of their letters.
  if (isPrivateMetadata(content.path.toLowerCase())) return;
  const origin = originalFile(sourceDirectory, content.path);
  if (!origin || (await hashCitationFile(origin)) !== content.sha256) return;
  const target = workspaceMetadataPath(targetDirectory, content.path);
  const existing = lstatSync(target, { throwIfNoEntry: false });
  if (!existing) {
    await mkdir(dirname(target), { recursive: true, mode: 0o700 });
    // A part of it would be in the way of every later move.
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
    // Gone, or reached only through a link: then it isn't the file that was cited.
    return undefined;
  }
}
