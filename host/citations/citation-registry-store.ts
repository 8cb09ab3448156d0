import { existsSync, lstatSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import {
  CITATION_REGISTRY_LIMIT,
  type CitationEnvelope,
  type CitationInline,
  type CitationRegistry,
  type Evidence,
  parseCitationEnvelopeStructured,
  parseCitationRegistryStructured,
  publicCitationSource,
  type SourceVersion,
} from '../../contracts/citation.ts';
import { accepted, type ContractDiagnostic } from '../../contracts/diagnostic.ts';
import { CITATION_ENVELOPE_PROTOCOL, CITATION_ENVELOPE_VERSION } from '../../contracts/version.ts';
import { Failure } from '../../node/failure.ts';
import { KeyedQueue } from '../../node/keyed-queue.ts';
import { sha256 } from '../../node/sha256.ts';
import { jsonBlocks } from '../http/long-answer.ts';
import { fileVersion } from '../util/file-version.ts';
import { replaceFile } from './replace-file.ts';

/**
 * The evidence registered by a workspace's conversations, in one file. Whatever is registered is on the disk when the
 * call returns, and stays unchanged for good, except for the title and the description of a source. A registration is
 * stored completely or not at all, and simultaneous ones don't overwrite each other. Registries that are handed out are
 * never modified.
 */

const PAGE_LIMIT = 200;
/** How many registries are kept in memory. Reading a large one takes long enough to be noticed. */
const KEPT_REGISTRIES = 8;

type Correction = (known: SourceVersion, now: SourceVersion) => SourceVersion;

const writers = new KeyedQueue();
const readRegistries = new Map<string, { version: string; registry: CitationRegistry }>();

export function emptyCitationRegistry(registryId: string): CitationRegistry {
  return { ...citationEnvelope([], []), schemaVersion: 2, sessionId: registryId };
}

export function citationEnvelope(sources: SourceVersion[], evidence: Evidence[]): CitationEnvelope {
  return { protocol: CITATION_ENVELOPE_PROTOCOL, version: CITATION_ENVELOPE_VERSION, sources, evidence };
}

/**
 * The digest from which ids are formed. It is calculated from the text as it is stored, so the order of members
 * matters.
 */
export function citationDigest(value: unknown): string {
  return sha256(JSON.stringify(value));
}

/** For a table, only the columns and rows count, not any other members. */
export function inlineDigest(value: CitationInline): string {
  return citationDigest(typeof value === 'string' ? value : { columns: value.columns, rows: value.rows });
}

export class CitationRegistryStore {
  readonly cwd: string;
  readonly registryId: string;

  constructor(cwd: string, registryId: string) {
    this.cwd = cwd;
    this.registryId = registryId;
  }

  get filePath(): string {
    return join(this.cwd, '.brelk', 'citations.json');
  }

  /** Returns the registry, which is empty if nothing has been registered yet. */
  async load(): Promise<CitationRegistry> {
    const registry = (await this.stored()) ?? emptyCitationRegistry(this.registryId);
    if (registry.sessionId !== this.registryId) throw new Failure('Citation registry belongs to another session.');
    return registry;
  }

  /** Returns the stored registry, whatever id it carries. */
  async stored(): Promise<CitationRegistry | undefined> {
    this.assertOwnDirectory();
    if (!existsSync(this.filePath)) return undefined;
    const version = this.fileVersion();
    const known = readRegistries.get(this.filePath);
    if (known?.version === version) return known.registry;
    const value: unknown = JSON.parse(await readFile(this.filePath, 'utf8'));
    // Parsing and checking a registry of several MiB both take a while.
    await nextTurn();
    const registry = accepted(parseCitationRegistryStructured(value), invalidCitations);
    assertInlineDigests(registry);
    // The file may have been replaced while it was read. Then the next reader reads it again.
    if (this.fileVersion() === version) this.remember(registry, version);
    return registry;
  }

  /** Adds the new parts of the input and corrects its sources' descriptions. Returns all parts in their stored form. */
  async register(input: CitationEnvelope): Promise<CitationEnvelope> {
    const delta = accepted(parseCitationEnvelopeStructured(input), invalidCitations);
    const refuse = (message: string) => {
      throw new Failure(message);
    };
    const { sources } = await this.add(delta, () => this.load(), refuse, describedBy);
    const stored = new Map(sources.map((source) => [source.sourceVersionId, source]));
    return citationEnvelope(
      delta.sources.map((source) => publicCitationSource(stored.get(source.sourceVersionId) ?? source)),
      delta.evidence,
    );
  }

  /** Takes over what another workspace has registered, except for ids that mean something else here. */
  async adopt(registry: CitationRegistry): Promise<void> {
    const read = async () => ({
      ...((await this.stored()) ?? emptyCitationRegistry(this.registryId)),
      sessionId: this.registryId,
    });
    await this.add(
      registry,
      read,
      () => {},
      (known) => known,
    );
  }

  /** Returns one page of the evidence in the order of its registration, together with its sources. */
  async list(
    offset = 0,
    limit = PAGE_LIMIT,
    ids?: readonly string[],
    isVisible: (source: SourceVersion) => boolean | Promise<boolean> = () => true,
  ): Promise<CitationEnvelope> {
    const isPage = Number.isSafeInteger(offset) && offset >= 0 && Number.isSafeInteger(limit) && limit >= 1;
    if (!isPage || limit > PAGE_LIMIT) throw new Failure('Invalid citation pagination.');
    const { sources, evidence } = await this.load();
    const sourcesById = new Map(sources.map((source) => [source.sourceVersionId, source]));
    const wanted = ids && new Set(ids);
    const visible = new Map<SourceVersion, boolean>();
    const found: Evidence[] = [];
    for (const item of evidence) {
      const source = sourcesById.get(item.sourceVersionId);
      if (!source || (wanted && !wanted.has(item.evidenceId))) continue;
      const isShown = visible.get(source) ?? (await isVisible(source));
      visible.set(source, isShown);
      if (isShown) found.push(item);
      // One more item shows that another page follows.
      if (found.length > offset + limit) break;
    }
    const page = found.slice(offset, offset + limit);
    const named = new Set(page.map(({ sourceVersionId }) => sourceVersionId));
    return {
      ...citationEnvelope(
        sources.filter(({ sourceVersionId }) => named.has(sourceVersionId)).map(publicCitationSource),
        page,
      ),
      ...(found.length > offset + limit && { nextOffset: offset + limit }),
    };
  }

  /** Unlike the public copy, this includes the value of an inline source. */
  async source(sourceVersionId: string): Promise<SourceVersion | undefined> {
    return (await this.load()).sources.find((source) => source.sourceVersionId === sourceVersionId);
  }

  /** Runs alone among all writers: the registry is read, extended and replaced before the next one reads it. */
  private add(
    delta: CitationEnvelope,
    read: () => Promise<CitationRegistry>,
    refuse: (message: string) => void,
    correct: Correction,
  ): Promise<CitationRegistry> {
    return writers.run(this.filePath, async () => {
      const registry = await read();
      const extended = merged(registry, delta, refuse, correct);
      if (extended !== registry) await this.save(extended);
      return extended;
    });
  }

  private async save(registry: CitationRegistry): Promise<void> {
    if (registry.sources.some(({ content }) => content.kind === 'inline' && content.value === undefined)) {
      throw new Failure('Citation registry cannot be written: invalid records or session.');
    }
    assertInlineDigests(registry);
    await mkdir(dirname(this.filePath), { recursive: true });
    await replaceFile(this.filePath, withinLimit(jsonBlocks(registry)));
    this.remember(registry, this.fileVersion());
  }

  private assertOwnDirectory(): void {
    if (lstatSync(dirname(this.filePath), { throwIfNoEntry: false })?.isSymbolicLink()) {
      throw new Failure('Citation registry directory cannot be a symlink.');
    }
  }

  /** Throws if the file can't have been written by the host. */
  private fileVersion(): string {
    const info = lstatSync(this.filePath, { bigint: true });
    if (!info.isFile() || info.size > CITATION_REGISTRY_LIMIT) {
      throw new Failure('Citation registry is unsafe or exceeds 8 MiB.');
    }
    return fileVersion(info);
  }

  private remember(registry: CitationRegistry, version: string): void {
    readRegistries.delete(this.filePath);
    readRegistries.set(this.filePath, { version, registry });
    const [longestUnused] = readRegistries.keys();
    if (readRegistries.size > KEPT_REGISTRIES && longestUnused !== undefined) readRegistries.delete(longestUnused);
  }
}

function invalidCitations([first]: readonly ContractDiagnostic[]): Failure {
  return new Failure(first?.message ?? 'Invalid citations.');
}

function assertInlineDigests({ sources }: CitationEnvelope): void {
  for (const { content } of sources) {
    if (content.kind === 'inline' && content.value !== undefined && inlineDigest(content.value) !== content.sha256) {
      throw new Failure('Inline citation content has changed since registration.');
    }
  }
}

/**
 * Returns the registry extended by what is new in `added`, or the same object if nothing is new. If an id already
 * stands for something else, `refuse` is called; if that returns, the new item is left out. `correct` returns what is
 * kept of a source that is known already.
 */
function merged(
  registry: CitationRegistry,
  added: CitationEnvelope,
  refuse: (message: string) => void,
  correct: Correction,
): CitationRegistry {
  const sources = new Map(registry.sources.map((source) => [source.sourceVersionId, source]));
  const evidence = new Map(registry.evidence.map((item) => [item.evidenceId, item]));
  const refused = new Set<string>();
  let isCorrected = false;
  for (const source of added.sources) {
    const known = sources.get(source.sourceVersionId);
    if (!known) sources.set(source.sourceVersionId, source);
    else if (!isSameSource(known, source)) {
      refuse('SourceVersion ID conflicts with existing content.');
      refused.add(source.sourceVersionId);
    } else {
      const described = correct(known, source);
      if (isSame(known, described)) continue;
      sources.set(source.sourceVersionId, described);
      isCorrected = true;
    }
  }
  for (const item of added.evidence) {
    if (refused.has(item.sourceVersionId)) continue;
    const known = evidence.get(item.evidenceId);
    if (!known) evidence.set(item.evidenceId, item);
    else if (!isSame(known, item)) refuse('Evidence ID conflicts with existing content.');
  }
  const isUnchanged = sources.size === registry.sources.length && evidence.size === registry.evidence.length;
  return isUnchanged && !isCorrected
    ? registry
    : { ...registry, sources: [...sources.values()], evidence: [...evidence.values()] };
}

/** Takes the title and whatever else is said of a source now. What is left out stays. */
function describedBy(known: SourceVersion, { title, metadata }: SourceVersion): SourceVersion {
  return { ...known, title, ...(metadata && { metadata: { ...known.metadata, ...metadata } }) };
}

/**
 * Whether two records describe the same version of a source. The time and the title of the registration don't matter.
 */
function isSameSource(first: SourceVersion, second: SourceVersion): boolean {
  return first.sourceKey === second.sourceKey && isSame(first.content, second.content);
}

function isSame(first: object, second: object): boolean {
  return JSON.stringify(first) === JSON.stringify(second);
}

async function* withinLimit(blocks: AsyncIterable<string>): AsyncGenerator<string> {
  let size = 0;
  for await (const block of blocks) {
    size += Buffer.byteLength(block);
    if (size > CITATION_REGISTRY_LIMIT) {
      throw new Failure('Citation registry exceeds 8 MiB.', { code: 'citation_registry_too_large' });
    }
    yield block;
  }
}
