/*
 * Reads .brelk/citations.json and builds a plan with the converted registry, the original bytes
 * and the state of the cited files. The resources are converted first, because that loop fills the
 * map from old resource ids to new source ids. The evidence then follows the chain from occurrence
 * to locator to resource through that map. A broken link in the chain or a record that the present
 * parser refuses ends the whole conversion, whereas a cited file that can't be read only gets the
 * status "missing".
 */
import { existsSync, lstatSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  CITATION_REGISTRY_LIMIT,
  type CitationRegistry,
  citationRelativePath,
  parseCitationLocator,
  parseCitationRegistryStructured,
} from '../../contracts/citation.ts';
import { asRecord, type JsonRecord, parseJsonRecord } from '../../contracts/common.ts';
import { accepted } from '../../contracts/diagnostic.ts';
import { jsonBytes, oneOf, present } from '../../contracts/parser-kit.ts';
import { CITATION_ENVELOPE_PROTOCOL, CITATION_ENVELOPE_VERSION } from '../../contracts/version.ts';
import { Failure } from '../../node/failure.ts';
import {
  type CitationFileReference,
  type CitationScope,
  hashCitationFile,
  locateCitationFile,
} from './citation-files.ts';
import { citationDigest } from './citation-registry-store.ts';

/**
 * Converts the registry of an earlier version to the present form, without changing any file. Every item of evidence
 * keeps its id, so that the markers in old conversations still work. If a file has changed or disappeared, it keeps the
 * digest under which it was cited.
 */

export interface CitationMigrationPlan {
  cwd: string;
  file: string;
  /** The unchanged content of the registry file. */
  original: Buffer;
  /**
   * Has passed the present parser and the size limit.
   */
  registry: CitationRegistry;
  /**
   * One entry per earlier resource, in their order, even where several resources become one
   * source.
   */
  files: ResourceState[];
}

/** The present state of a cited file. */
export interface ResourceState {
  resourceId: string;
  /**
   * The path as it was recorded, so for a file in an asset it still begins with the asset id.
   */
  path: string;
  /**
   * "missing" stands for whatever prevents the file from being located or read, not just for its
   * absence.
   */
  status: 'verified' | 'content-changed' | 'missing';
  /**
   * Tells how far the size in the converted source can be relied on, since earlier resources
   * aren't read for one.
   */
  sizeBasis: 'verified-original' | 'current-file-only' | 'unknown-zero-placeholder';
}

/**
 * All five must be arrays, or the registry is refused. Provenance is only checked for; its records
 * don't go into the converted registry.
 */
const LISTS = ['works', 'resources', 'locators', 'occurrences', 'provenance'] as const;
const WORK_FACTS = ['author', 'issuer', 'issuedAt', 'standardNumber', 'edition', 'url'];
const PLACES = ['page', 'printedPage', 'section', 'nodeId', 'lineStart', 'lineEnd'];
/** Earlier members for places that no longer have one of their own. */
const SECTION_PARTS = ['section', 'clause', 'table', 'figure', 'sourceUnit'];

const resourceScope = oneOf(['knowledge', 'attachment', 'artifact', 'web', 'dataset']);

/** Returns nothing if the registry is up to date. Throws if it can't be converted completely. */
export async function planCitationMigration(cwd: string): Promise<CitationMigrationPlan | undefined> {
  const file = join(cwd, '.brelk', 'citations.json');
  const original = await readRegistryFile(cwd, file);
  const stored: unknown = JSON.parse(original.toString('utf8'));
  // Only the version decides here. The check that follows makes a damaged registry of the present
  // version throw instead of passing as up to date.
  if (asRecord(stored)?.version === CITATION_ENVELOPE_VERSION) {
    checkedRegistry(stored, '');
    return undefined;
  }
  const legacy = readLegacy(stored);
  if (!legacy) throw new Failure(`Unsupported registry: ${file}`);

  const sources = new Map<string, JsonRecord>();
  // Old ids are unchecked values, hence the unknown keys. Several of them may lead to the same
  // source.
  const sourceIds = new Map<unknown, string>();
  const files: ResourceState[] = [];
  const works = byId(legacy.works, 'workId');
  const scope = await savedScope(cwd);
  for (const resource of legacy.resources) {
    const { resourceId, relativePath: path, sha256 } = resource;
    const work = works.get(resource.workId);
    // A second resource with the same id would redirect the evidence of the first one, so it is
    // refused.
    if (!work || sourceIds.has(resourceId)) throw new Failure(`Invalid resource: ${resourceId}`);
    const kind = resourceScope(resource.scope);
    if (!kind || !citationRelativePath(path)) {
      throw new Failure(`Citation path or scope is invalid: ${resourceId}`);
    }
    const reference = fileReference(kind, path);
    const { size, ...state } = await fileState(scope, reference, sha256);
    files.push({ resourceId: String(resourceId), path, ...state });
    // For example "asset:norms:4/norm.txt" for a file in an asset, or "session:old:same.txt" for
    // one in the workspace of session "old".
    const sourceKey = `${reference.scope}:${reference.assetId ?? legacy.sessionId}:${reference.path}`;
    // The recorded digest is part of the id, not that of the current file. The same path cited
    // with two digests therefore gives two sources.
    const sourceVersionId = `sv_${citationDigest([sourceKey, sha256])}`;
    // Must come before the duplicate check, or evidence of a second resource for the same file
    // would find no source.
    sourceIds.set(resourceId, sourceVersionId);
    // The first resource determines the title, the time and the metadata of a shared source.
    if (sources.has(sourceVersionId)) continue;
    const metadata = pick(work, WORK_FACTS);
    // The address of the work takes precedence over that of the resource.
    if (!metadata.url && resource.sourceUrl) metadata.url = resource.sourceUrl;
    sources.set(sourceVersionId, {
      sourceVersionId,
      sourceKey,
      title: work.title,
      acquiredAt: resource.acquiredAt ?? legacy.generatedAt,
      content: { kind: 'file', ...reference, mimeType: resource.mimeType, sha256, size },
      ...(Object.keys(metadata).length > 0 && { metadata }),
    });
  }

  const registry = checkedRegistry(
    {
      protocol: CITATION_ENVELOPE_PROTOCOL,
      version: CITATION_ENVELOPE_VERSION,
      sources: [...sources.values()],
      evidence: convertEvidence(legacy, sourceIds),
      schemaVersion: 2,
      sessionId: legacy.sessionId,
    },
    `${file}: `,
  );
  // A size that can't be determined counts as too large.
  if ((jsonBytes(registry) ?? Infinity) > CITATION_REGISTRY_LIMIT) {
    throw new Failure(`Migrated registry exceeds limit: ${file}`);
  }
  return { cwd, file, original, registry, files };
}

async function readRegistryFile(cwd: string, file: string): Promise<Buffer> {
  // Doesn't follow links, and throws if there is no registry, so callers get a rejection in that
  // case and not an empty plan.
  const info = lstatSync(file);
  if (info.isSymbolicLink() || lstatSync(join(cwd, '.brelk')).isSymbolicLink()) {
    throw new Failure(`Unsafe registry: ${file}`);
  }
  if (!info.isFile() || info.size > CITATION_REGISTRY_LIMIT) {
    throw new Failure(`Oversized or invalid registry: ${file}`);
  }
  const bytes = await readFile(file);
  // The file may have grown between the first check and the end of reading.
  if (bytes.length > CITATION_REGISTRY_LIMIT) throw new Failure(`Oversized registry: ${file}`);
  return bytes;
}

type LegacyRegistry = JsonRecord & Record<(typeof LISTS)[number], JsonRecord[]>;

/**
 * Returns nothing for an unknown format or a missing list, but throws if a list holds something
 * other than records. Empty lists are fine. The members of the records stay unchecked here.
 */
function readLegacy(value: unknown): LegacyRegistry | undefined {
  const registry = asRecord(value);
  const isKnown =
    registry?.protocol === CITATION_ENVELOPE_PROTOCOL && registry.version === '2.0' && registry.schemaVersion === 1;
  if (!isKnown || !LISTS.every((name) => Array.isArray(registry[name]))) return undefined;
  const isSound = LISTS.every((name) => (registry[name] as unknown[]).every((record) => asRecord(record)));
  if (!isSound) throw new Failure('An entry of the citation registry is no record.');
  return registry as LegacyRegistry;
}

/** Returns the workspace with the assets that its conversations had, as far as that is still recorded. */
async function savedScope(cwd: string): Promise<CitationScope> {
  // The order matters: the first file that exists is used, and the other is ignored. With neither,
  // there are no assets, and files in assets become "missing".
  const file = ['resolved-session-plan.v3.json', 'resolved-session-plan.json']
    .map((name) => join(cwd, '.brelk', name))
    .find((path) => existsSync(path));
  const plan = file && parseJsonRecord(await readFile(file, 'utf8'));
  const assets = (plan && Array.isArray(plan.assets) ? plan.assets : []).filter(
    (asset) => typeof asRecord(asset)?.path === 'string',
  );
  return { cwd, resolvedSessionPlan: { assets } };
}

/**
 * Splits "norms/4/norm.txt" into the asset "norms" and the path "4/norm.txt". A knowledge path
 * without a folder, such as "handbook.txt", names no asset and is looked up in the workspace, like
 * the paths of the other scopes.
 */
function fileReference(scope: string, path: string): CitationFileReference {
  const [assetId = '', ...segments] = path.split('/');
  if (scope !== 'knowledge' || segments.length === 0) return { scope: 'session', path };
  return { scope: 'asset', assetId, path: segments.join('/') };
}

async function fileState(
  scope: CitationScope,
  reference: CitationFileReference,
  sha256: unknown,
): Promise<Pick<ResourceState, 'status' | 'sizeBasis'> & { size: number }> {
  try {
    const { resolved, stat } = await locateCitationFile(scope, reference);
    const isOriginal = (await hashCitationFile(resolved)) === sha256;
    // Only the digest decides. For changed content, the size is that of the current file, although
    // the source keeps the digest under which it was cited.
    return isOriginal
      ? { status: 'verified', sizeBasis: 'verified-original', size: stat.size }
      : { status: 'content-changed', sizeBasis: 'current-file-only', size: stat.size };
  } catch {
    // The file may be behind a link to another drive, or in an asset that the conversation no longer has. Whoever opens
    // the citation later is told, and everything else must open now.
    return { status: 'missing', sizeBasis: 'unknown-zero-placeholder', size: 0 };
  }
}

function convertEvidence(legacy: LegacyRegistry, sourceIds: ReadonlyMap<unknown, string>): JsonRecord[] {
  const locators = byId(legacy.locators, 'locatorId');
  const named = new Set(legacy.occurrences.map(({ locatorId }) => locatorId));
  // Locators that no occurrence names become evidence under their own id, after the others. In a
  // registry with occurrences o1 to o3 and an unused l2, the order is o1, o2, o3, l2.
  const unnamed = [...locators.keys()].filter((locatorId) => !named.has(locatorId));
  const occurrences = [
    ...legacy.occurrences,
    ...unnamed.map((locatorId): JsonRecord => ({ occurrenceId: locatorId, locatorId })),
  ];
  return occurrences.map(({ occurrenceId, locatorId }) => {
    const place = locators.get(locatorId);
    const sourceVersionId = sourceIds.get(place?.resourceId);
    if (!place || !sourceVersionId) throw new Failure(`Dangling occurrence: ${occurrenceId}`);
    // Joins whatever is present in the order of the list: clause "4.2" and table "T1" give "4.2 ·
    // T1".
    const section = SECTION_PARTS.map((name) => place[name])
      .filter(Boolean)
      .join(' · ');
    // The joined section replaces the one that pick copied, so it has to come last.
    const fields = { ...pick(place, PLACES), ...(section && { section }) };
    // Without any place, the evidence refers to the source as a whole.
    const kind = Object.keys(fields).length > 0 ? 'document' : 'source';
    const locator = parseCitationLocator({ kind, ...fields });
    if (!locator) throw new Failure(`Invalid legacy locator: ${locatorId}`);
    // An empty quote counts as none. A quote isn't compared with the file here and is stored as a
    // summary.
    const text = place.quote || undefined;
    return {
      evidenceId: occurrenceId,
      sourceVersionId,
      locator,
      contentKind: text ? 'summary' : 'source-only',
      ...present({ text }),
    };
  });
}

/**
 * The prefix lets the message name the registry file; only the first problem is reported.
 */
function checkedRegistry(value: unknown, prefix: string): CitationRegistry {
  return accepted(parseCitationRegistryStructured(value), ([first]) => new Failure(prefix + first?.message));
}

/** If two records have the same id, the later one counts. */
function byId(records: readonly JsonRecord[], name: string): Map<unknown, JsonRecord> {
  return new Map(records.map((record) => [record[name], record]));
}

/** Leaves out empty members, because present records have none. */
function pick(record: JsonRecord, names: readonly string[]): JsonRecord {
  // Null, undefined and the empty string are left out, while 0 and false stay.
  return Object.fromEntries(names.flatMap((name) => ((record[name] ?? '') === '' ? [] : [[name, record[name]]])));
}
