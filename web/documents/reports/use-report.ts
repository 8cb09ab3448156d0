import { useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { CitationEnvelope } from '../../../contracts/citation.ts';
import { citationIdsInText } from '../../../contracts/citation-compiler.ts';
import { parseTable } from '../../../contracts/delimited-text.ts';
import type { DocumentView } from '../../canvas/canvas-view.ts';
import { useTranslation } from '../../i18n/use-translation.ts';
import { citationErrorCode } from '../../runtime/addresses.ts';
import { loadAllCitations } from '../../runtime/citation-pages.ts';
import { fileVersion } from '../../runtime/file-versions.ts';
import { browserKernel } from '../../runtime/page.ts';
import type { OfficeFormat } from '../../shared/documents.ts';
import { documentResourceUrl, type ReadingFailure, readingFailure } from '../office/document-resource.ts';
import { buildReportHtml, type RenderedReport } from './report-html.ts';

export type Report =
  | { readonly state: 'loading' }
  | { readonly state: 'failed'; readonly failure: ReadingFailure }
  | { readonly state: 'ready'; readonly content: ReportContent };

export type ReportContent =
  /** The time tells apart what was read before and after a change. */
  | { readonly format: 'pdf'; readonly readAt: number }
  | { readonly format: 'csv'; readonly rows: readonly (readonly string[])[] }
  | MarkdownContent;

export interface MarkdownContent {
  readonly format: 'markdown';
  readonly text: string;
  /** Without them, the report can be read but names no sources. */
  readonly citations: CitationEnvelope | undefined;
  readonly rendered: RenderedReport;
}

interface Reading {
  readonly key: string;
  readonly report: Report;
  /** The version of the file when reading began. A cited version has none, because it never changes. */
  readonly version?: string;
}

const LOADING: Report = { state: 'loading' };

interface ReadReport {
  readonly report: Report;
  /** Reads the document again if it or one of its images has changed, and returns it as it is now. */
  update(): Promise<Report>;
  /** Adds the sources to a report that is shown without them. Fails with the reason if they aren't available. */
  loadSources(): Promise<MarkdownContent>;
}

/**
 * Loads the document of a view, and loads it again for each revision, refresh and language. What the user is reading
 * stays until the new version is there. `beforeChange` is called when that is about to take its place.
 */
export function useReport(view: DocumentView, refreshes: number, beforeChange: () => void): ReadReport {
  const translation = useTranslation();
  const key = [view.id, view.format, documentResourceUrl(view), translation.language].join('\n');
  const [known, setKnown] = useState<Reading>();
  const last = useRef<Reading>(undefined);
  const report = known?.key === key ? known.report : LOADING;

  function show(reading: Reading): void {
    last.current = reading;
    setKnown(reading);
  }
  /** Shows another version at once, because printing takes the report from the page. */
  function replace(reading: Reading): void {
    if (last.current?.key !== reading.key) return;
    beforeChange();
    flushSync(() => show(reading));
  }

  /** One after the other, so that an earlier reading never replaces a later one. */
  const work = useRef<Promise<unknown>>(undefined);
  function inTurn<Result>(task: () => Promise<Result>): Promise<Result> {
    const next = Promise.resolve(work.current).then(task);
    work.current = next.catch(() => undefined);
    return next;
  }

  useEffect(() => {
    const end = new AbortController();
    void inTurn(async () => {
      const reading = await read(end.signal);
      if (end.signal.aborted) return;
      if (last.current?.key === key) replace(reading);
      else show(reading);
    });
    return () => end.abort();
  }, [key, view.revision, refreshes]);

  return {
    report,
    update: () =>
      inTurn(async () => {
        const shown = last.current;
        if (shown?.key !== key) return LOADING;
        if (!(await hasChanged(shown))) return shown.report;
        const reading = await read();
        replace(reading);
        return reading.report;
      }),
    loadSources: () =>
      inTurn(async () => {
        const shown = last.current;
        if (shown?.report.state !== 'ready' || shown.report.content.format !== 'markdown') {
          throw new Error('There is no report');
        }
        const { content } = shown.report;
        if (content.citations) return content;
        const citations = await loadAllCitations(view.sessionId);
        const rendered = await buildReportHtml(content.text, view, citations);
        const complete = { ...content, citations, rendered };
        replace({ ...shown, report: { state: 'ready', content: complete } });
        return complete;
      }),
  };

  async function hasChanged({ version, report: shown }: Reading): Promise<boolean> {
    const content = shown.state === 'ready' ? shown.content : undefined;
    const pictures = content?.format === 'markdown' ? content.rendered.pictures : [];
    const files = [...(version === undefined ? [] : [[documentResourceUrl(view), version] as const]), ...pictures];
    const changes = await Promise.all(
      files.map(async ([address, former]) => ((await fileVersion(address)) ?? former) !== former),
    );
    return changes.includes(true) || (content?.format === 'markdown' && (await haveSourcesChanged(content)));
  }

  /** A source may get its title after it was cited. */
  async function haveSourcesChanged({ text, citations }: MarkdownContent): Promise<boolean> {
    if (!citations || citationIdsInText(text).length === 0) return false;
    const now = await loadAllCitations(view.sessionId).catch(() => citations);
    return JSON.stringify(now) !== JSON.stringify(citations);
  }

  /** Never fails, because a failure is also something to show. */
  async function read(signal?: AbortSignal): Promise<Reading> {
    const version = view.source ? undefined : ((await fileVersion(documentResourceUrl(view))) ?? '');
    const report = await load(signal).then(
      (content): Report => ({ state: 'ready', content }),
      (cause): Report => ({ state: 'failed', failure: readingFailure(cause, translation) }),
    );
    return { key, report, version };
  }

  async function load(signal: AbortSignal | undefined): Promise<ReportContent> {
    const { format } = view;
    if (format === 'pdf') {
      await proveReadable(signal);
      return { format, readAt: performance.now() };
    }
    if (format !== 'csv' && format !== 'markdown') throw shownElsewhere(format);
    const [text, citations] = await Promise.all([
      readText(view),
      loadAllCitations(view.sessionId, signal).catch(() => undefined),
    ]);
    if (format === 'csv') return { format, rows: parseTable(text) };
    return { format, text, citations, rendered: await buildReportHtml(text, view, citations) };
  }

  /** Checks that the file is available, because the PDF reader can't say why it isn't. */
  async function proveReadable(signal: AbortSignal | undefined): Promise<void> {
    const response = await fetch(documentResourceUrl(view), { cache: 'no-store', signal });
    await response.body?.cancel();
    if (response.ok) return;
    const message = translation.t('document.loadFailed', { status: response.status });
    throw { message, ...(view.source && { code: citationErrorCode(response) }) };
  }
}

/** The compiler refuses this call for a new format, which needs a reader of its own. */
function shownElsewhere(format: OfficeFormat): Error {
  return new Error(`No report: ${format}`);
}

export function lacksSources({ citations, text }: MarkdownContent): boolean {
  return !citations && citationIdsInText(text).length > 0;
}

async function readText(view: DocumentView): Promise<string> {
  const { report, session } = browserKernel.commands;
  const { content } = view.source
    ? await report.loadSource(view.sessionId, documentResourceUrl(view))
    : await session.readFileContent(view.sessionId, view.path);
  return content;
}
