import { basename } from 'node:path';
import {
  CITATION_CONTENT_LABELS,
  type CitationContentKind,
  type CitationDetail,
  type CitationEnvelope,
  type CitationInline,
  type CitationLocator,
  type CitationPreview,
  type Evidence,
  type ExecutionReference,
  isCitationInline,
  parseCitationLocator,
  publicCitationSource,
  type SourceMetadata,
  type SourceVersion,
} from '../../contracts/citation.ts';
import { asRecord, asString, type JsonRecord } from '../../contracts/common.ts';
import { oneOf } from '../../contracts/parser-kit.ts';
import type { SpatialAnalysisResult } from '../../contracts/spatial.ts';
import { Failure, messageOf } from '../../node/failure.ts';
import { orCancelled } from '../util/cancellation.ts';
import {
  type CitationFileReference,
  type CitationScope,
  citationResourceFailure,
  hashCitationFile,
  locateCitationFile,
  verifyCitationFile,
} from './citation-files.ts';
import { assertExcerpt, mimeFor, previewFile, previewValue } from './citation-preview.ts';
import { CitationRegistryStore, citationDigest, citationEnvelope, inlineDigest } from './citation-registry-store.ts';
import {
  fetchPinnedPublicCitation,
  INTERNET,
  keepWebSnapshot,
  publicCitationTarget,
  readWebSnapshot,
  urlDigest,
} from './web-evidence.ts';

/**
 * The evidence of live conversations. It registers the sources of an agent's statements and shows them to the user.
 * Agents register files and public web pages; results without a file come only from the host's own analyses. Evidence
 * is on the disk when a registration returns, and a refused registration leaves nothing in the registry.
 */

/** The part of a live session that citations need. */
export interface CitationSession extends CitationScope {
  readonly citationRegistryId: string;
  /** The rows of the conversation's history. */
  readonly entries: readonly JsonRecord[];
}

/** A place in a file, as described by an agent or a capability. */
export interface CitationInput {
  path: string;
  assetId?: string;
  title?: string;
  text?: string;
  contentKind: CitationContentKind;
  locator: CitationLocator;
  metadata?: SourceMetadata;
}

export interface InlineResult {
  sourceKey: string;
  title: string;
  value: CitationInline;
  locator: CitationLocator;
  executionRef: ExecutionReference;
}

interface CopiedPage {
  readonly sourceKey: string;
  /** Stands until somebody corrects it. */
  readonly firstTitle: string;
}

const MAXIMUM_INPUTS = 20;
const MAXIMUM_URLS = 10;
const SPATIAL_TOOL = 'brelk_spatial_analyze';
const SPATIAL_DETAILS = 'brelk-spatial-analysis';

const contentKind = oneOf(Object.keys(CITATION_CONTENT_LABELS) as CitationContentKind[]);

export class CitationService {
  private readonly internet: typeof INTERNET;
  /** The results that this host has published itself. The history mentions them only after their tool has ended. */
  private readonly inlinePublications = new WeakMap<CitationSession, Set<string>>();

  constructor(internet = INTERNET) {
    this.internet = internet;
  }

  registry(session: Pick<CitationSession, 'cwd' | 'citationRegistryId'>): CitationRegistryStore {
    return new CitationRegistryStore(session.cwd, session.citationRegistryId);
  }

  /** Registers 1 to 20 places in files. Each input must have the form of a `CitationInput`. */
  resolve(session: CitationSession, inputs: readonly unknown[]): Promise<CitationEnvelope> {
    return this.resolveFiles(session, inputs, new Map());
  }

  /** `pages` gives by path the web page of which a file is a copy. */
  async resolveFiles(
    session: CitationSession,
    inputs: readonly unknown[],
    pages: ReadonlyMap<string, CopiedPage>,
  ): Promise<CitationEnvelope> {
    let step = { code: 'citation_input_invalid', phase: 'validation', commit: 'not_committed' };
    try {
      if (!Array.isArray(inputs) || inputs.length < 1 || inputs.length > MAXIMUM_INPUTS) {
        throw new Failure('sources must contain 1–20 specific original files or results.');
      }
      const registry = this.registry(session);
      const known = new Map((await registry.load()).sources.map((source) => [source.sourceVersionId, source]));
      const evidence = new Map<string, Evidence>();
      const sources = new Map<string, SourceVersion>();
      const titles = new Map<string, string>();
      for (const value of inputs) {
        const input = readInput(value);
        const { resolved, source, mimeType } = await this.fileSource(session, input, pages.get(input.path), known);
        if (input.contentKind === 'excerpt') await assertExcerpt(input.text, resolved, mimeType, input.locator);
        const { title = '' } = input;
        const former = titles.get(source.sourceVersionId) || title;
        if (title && title !== former) {
          throw new Failure(
            `${input.path} has two titles, "${former}" and "${title}", but the references name the whole file once. Give it one title, and say in "text" and "locator" which part is meant.`,
          );
        }
        titles.set(source.sourceVersionId, former);
        const item = this.evidence(source, input);
        known.set(source.sourceVersionId, source);
        sources.set(source.sourceVersionId, source);
        evidence.set(item.evidenceId, item);
      }
      step = { code: 'citation_result_unknown', phase: 'commit', commit: 'unknown' };
      return await registry.register(citationEnvelope([...sources.values()], [...evidence.values()]));
    } catch (cause) {
      throw new Failure(messageOf(cause), { ...step, cause });
    }
  }

  /** Returns the present version of a file. If it is registered already, the input may correct its description. */
  private async fileSource(
    session: CitationSession,
    { path, assetId, title, metadata }: CitationInput,
    page: CopiedPage | undefined,
    known: ReadonlyMap<string, SourceVersion>,
  ) {
    const reference: CitationFileReference = assetId ? { scope: 'asset', assetId, path } : { scope: 'session', path };
    const { resolved, stat } = await locateCitationFile(session, reference);
    const mimeType = mimeFor(resolved);
    const sha256 = await hashCitationFile(resolved);
    const key =
      page?.sourceKey ??
      pageKey(path, sha256, known) ??
      `${reference.scope}:${assetId || session.citationRegistryId}:${path}`;
    const sourceVersionId = sourceId(key, sha256);
    const registered: SourceVersion = known.get(sourceVersionId) ?? {
      sourceVersionId,
      sourceKey: key,
      title: page?.firstTitle ?? basename(resolved),
      acquiredAt: new Date().toISOString(),
      content: { kind: 'file', ...reference, mimeType, sha256, size: stat.size },
    };
    const source: SourceVersion = {
      ...registered,
      ...(title !== undefined && { title }),
      // Anything but a record is left to the registry's parser, which refuses it.
      ...(metadata !== undefined && {
        metadata: asRecord(metadata) ? { ...registered.metadata, ...metadata } : metadata,
      }),
    };
    return { resolved, source, mimeType };
  }

  evidence(source: SourceVersion, item: Pick<Evidence, 'locator' | 'contentKind' | 'text'>): Evidence {
    const { sourceVersionId } = source;
    const locator = parseCitationLocator(item.locator);
    if (!locator) throw new Failure('Citation locator is invalid.');
    const { contentKind, text = '' } = item;
    return {
      evidenceId: `e_${citationDigest([sourceVersionId, locator, contentKind, text])}`,
      sourceVersionId,
      locator,
      contentKind,
      ...(text && { text }),
    };
  }

  /** Registers a result without a file. Only for what the host itself has computed. */
  async registerInline(session: CitationSession, result: InlineResult): Promise<CitationEnvelope> {
    const { sourceKey, title, value, locator, executionRef } = result;
    if (!isCitationInline(value)) {
      throw new Failure('Inline citation exceeds 256 KiB or is not a bounded result.');
    }
    if ((await this.workspaceFileDigest(session, executionRef.path)) !== executionRef.sha256) {
      throw new Failure('Execution manifest hash mismatch.');
    }
    const { path, sha256: manifestDigest, operation, inputHashes } = executionRef;
    const sha256 = inlineDigest(value);
    const source: SourceVersion = {
      sourceVersionId: sourceId(sourceKey, sha256),
      sourceKey,
      title,
      acquiredAt: new Date().toISOString(),
      content: {
        kind: 'inline',
        sha256,
        value: typeof value === 'string' ? value : { columns: value.columns, rows: value.rows },
      },
      executionRef: { path, sha256: manifestDigest, operation, inputHashes },
    };
    const delta = citationEnvelope([source], [this.evidence(source, { locator, contentKind: 'result' })]);
    const registered = await this.registry(session).register(delta);
    const published = this.inlinePublications.get(session) ?? new Set();
    this.inlinePublications.set(session, published.add(source.sourceVersionId));
    return registered;
  }

  /** Registers the counts of an analysis whose output and manifest are in the workspace. */
  async registerSpatialResult(session: CitationSession, result: SpatialAnalysisResult): Promise<CitationEnvelope> {
    const { analysisId, operation, inputs, output, counts } = result;
    if ((await this.workspaceFileDigest(session, output.relativePath)) !== output.sha256) {
      throw new Failure('Spatial result has changed.');
    }
    const path = `.brelk/spatial-results/${analysisId}/manifest.json`;
    return this.registerInline(session, {
      sourceKey: `spatial:${session.citationRegistryId}:${analysisId}`,
      title: `空间分析 · ${operation}`,
      value: {
        columns: ['指标', '数量'],
        rows: [
          ['输入要素', counts.input],
          ['输出要素', counts.output],
          ['未匹配', counts.unmatched],
          ['无效几何', counts.invalidGeometry],
          ['空几何', counts.emptyGeometry],
        ],
      },
      locator: { kind: 'result', field: 'counts' },
      executionRef: {
        path,
        sha256: await this.workspaceFileDigest(session, path),
        operation,
        inputHashes: inputs.map(({ sha256 }) => sha256),
      },
    });
  }

  private async workspaceFileDigest(session: CitationSession, path: string): Promise<string> {
    return hashCitationFile((await locateCitationFile(session, { scope: 'session', path })).resolved);
  }

  /** Registers copies of public web pages, either all of them or none. */
  async resolveWeb(session: CitationSession, urls: unknown, signal: AbortSignal): Promise<CitationEnvelope> {
    try {
      const pages = new Map<string, CopiedPage>();
      const inputs: CitationInput[] = [];
      for (const address of readUrls(urls)) {
        const target = await orCancelled(publicCitationTarget(address, this.internet), signal);
        const response = await fetchPinnedPublicCitation(target, signal, this.internet);
        const path = await keepWebSnapshot(session.cwd, target.url, await readWebSnapshot(response, target.url));
        signal.throwIfAborted();
        pages.set(path, { sourceKey: `web:${urlDigest(target.url)}`, firstTitle: target.url.hostname });
        inputs.push({
          path,
          locator: { kind: 'source' },
          contentKind: 'source-only',
          metadata: { url: address },
        });
      }
      return await this.resolveFiles(session, inputs, pages);
    } catch (cause) {
      if (asRecord(cause)?.commit !== undefined) throw cause;
      const code = signal.aborted ? 'citation_cancelled' : 'citation_fetch_failed';
      throw new Failure(messageOf(cause), { code, phase: 'fetch', commit: 'not_committed', cause });
    }
  }

  /** Throws if the conversation may not see the source. */
  async authorizeSource(
    session: CitationSession,
    source: SourceVersion,
    published = publishedResults(session),
  ): Promise<void> {
    const { content, sourceVersionId } = source;
    if (content.kind === 'file') {
      if (content.scope === 'asset') await verifyCitationFile(session, source);
      return;
    }
    const isPublished =
      this.inlinePublications.get(session)?.has(sourceVersionId) || published.has(publicationOf(source));
    if (!isPublished) {
      const message = 'This conversation has no verified publication of this inline result.';
      throw new Failure(message, { code: 'EACCES' });
    }
  }

  /** Returns one page of the evidence that the conversation may see. */
  list(session: CitationSession, offset = 0, limit = 200, ids?: readonly string[]): Promise<CitationEnvelope> {
    const published = publishedResults(session);
    return this.registry(session).list(offset, limit, ids, (source) =>
      this.authorizeSource(session, source, published).then(
        () => true,
        () => false,
      ),
    );
  }

  async detail(session: CitationSession, evidenceId: string): Promise<CitationDetail> {
    const registry = await this.registry(session).load();
    const evidence = registry.evidence.find((item) => item.evidenceId === evidenceId);
    const source = registry.sources.find(({ sourceVersionId }) => sourceVersionId === evidence?.sourceVersionId);
    if (!evidence || !source) throw new Failure('Evidence not found in this session.', { code: 'ENOENT' });
    await this.authorizeSource(session, source);
    return { source: publicCitationSource(source), evidence, preview: await this.preview(session, source, evidence) };
  }

  /** If the source can't be shown, the reason becomes part of the answer, because the evidence itself still exists. */
  private async preview(
    session: CitationSession,
    source: SourceVersion,
    { locator, text }: Evidence,
  ): Promise<CitationPreview> {
    const { content } = source;
    if (content.kind === 'inline' && content.value !== undefined) return previewValue(content.value);
    try {
      const { resolved } = await verifyCitationFile(session, source);
      return await previewFile(resolved, content.kind === 'file' ? content.mimeType : '', locator, text);
    } catch (error) {
      const { error: reason, code } = citationResourceFailure(error);
      return { kind: 'none', reason, code };
    }
  }
}

function sourceId(sourceKey: string, sha256: string): string {
  return `sv_${citationDigest([sourceKey, sha256])}`;
}

/** The copy of a web page stays the page, so that its title and its issuer can be corrected. */
function pageKey(path: string, sha256: string, known: ReadonlyMap<string, SourceVersion>): string | undefined {
  const isPage = ({ sourceKey, content }: SourceVersion) =>
    sourceKey.startsWith('web:') && content.kind === 'file' && content.path === path && content.sha256 === sha256;
  return [...known.values()].find(isPage)?.sourceKey;
}

function readInput(value: unknown): CitationInput {
  const input = asRecord(value) ?? {};
  const { path, assetId, title, text } = input;
  const kind = contentKind(input.contentKind);
  const isTitle = title === undefined || Boolean(asString(title, 500)?.trim());
  const isText = text === undefined || asString(text, 16_000) !== undefined;
  if (typeof path !== 'string' || !isTitle || !isText || !kind) {
    throw new Failure('A concrete source file is required; directory matches are candidates only.');
  }
  const locator = parseCitationLocator(input.locator);
  if (!locator) throw new Failure('Citation locator is invalid.');
  return {
    path,
    contentKind: kind,
    locator,
    ...(typeof assetId === 'string' && assetId && { assetId }),
    ...(typeof title === 'string' && { title: title.trim() }),
    ...(typeof text === 'string' && { text }),
    // The registry's parser checks this.
    ...(input.metadata !== undefined && { metadata: input.metadata as SourceMetadata }),
  };
}

function readUrls(urls: unknown): Set<string> {
  const isList = Array.isArray(urls) && urls.length >= 1 && urls.length <= MAXIMUM_URLS;
  if (!isList || !urls.every((url) => typeof url === 'string')) {
    throw new Failure('webUrls must contain 1–10 public HTTPS URLs.');
  }
  return new Set(urls);
}

/** Returns the inline sources that successful analyses have passed to the conversation. */
function publishedResults({ entries }: CitationSession): Set<string> {
  const published = new Set<string>();
  for (const { message } of entries) {
    const { role, toolName, isError, details } = asRecord(message) ?? {};
    if (role !== 'toolResult' || toolName !== SPATIAL_TOOL || isError === true) continue;
    const { kind, citations } = asRecord(details) ?? {};
    const sources = asRecord(citations)?.sources;
    if (kind !== SPATIAL_DETAILS || !Array.isArray(sources)) continue;
    for (const source of sources) published.add(publicationOf(source));
  }
  return published;
}

function publicationOf(source: unknown): string {
  const { sourceVersionId, content } = asRecord(source) ?? {};
  return `${sourceVersionId} ${asRecord(content)?.sha256}`;
}
