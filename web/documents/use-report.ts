/*
 * Loads a view's document as a PDF, table rows or rendered Markdown, and keeps the result together
 * with the key of the load that it came from. A result counts only while its key is the current
 * one. Markdown is shown even if its citations can't be loaded. They can then be requested later,
 * which renders the same text again and replaces the stored report.
 */
import { useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { CitationEnvelope } from '../../contracts/citation.ts';
import { citationIdsInText } from '../../contracts/citation-compiler.ts';
import { parseTable } from '../../contracts/delimited-text.ts';
import type { DocumentView } from '../canvas/canvas-view.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { citationErrorCode } from '../runtime/addresses.ts';
import { loadAllCitations } from '../runtime/citation-pages.ts';
import { browserKernel } from '../runtime/page.ts';
import { documentResourceUrl, type ReadingFailure, readingFailure } from './document-resource.ts';
import { buildReportHtml, type RenderedReport } from './report-html.ts';

export type Report =
  | { readonly state: 'loading' }
  | { readonly state: 'failed'; readonly failure: ReadingFailure }
  | { readonly state: 'ready'; readonly content: ReportContent };

export type ReportContent =
  | { readonly format: 'pdf' }
  | { readonly format: 'csv'; readonly rows: readonly (readonly string[])[] }
  | MarkdownContent;

export interface MarkdownContent {
  readonly format: 'markdown';
  readonly text: string;
  /** Without them, the report can be read but names no sources. */
  readonly citations: CitationEnvelope | undefined;
  readonly rendered: RenderedReport;
}

const LOADING: Report = { state: 'loading' };

interface ReadReport {
  readonly report: Report;
  /** Adds the sources to a report that is shown without them. Fails with the reason if they aren't available. */
  loadSources(): Promise<MarkdownContent>;
}

/** Loads the document of a view, and loads it again for each revision, refresh and language. */
export function useReport(view: DocumentView, refreshes: number): ReadReport {
  const translation = useTranslation();
  const key = [view.id, view.format, view.revision, documentResourceUrl(view), refreshes, translation.language].join(
    '\n',
  );
  const [known, setKnown] = useState<{ readonly key: string; readonly report: Report }>();

  // The key alone starts a load, so a new view object with the same values doesn't repeat it.
  useEffect(() => {
    const end = new AbortController();
    // Reading the text can't be aborted, so a result that arrives after the cleanup is dropped
    // here.
    const tell = (report: Report) => {
      if (!end.signal.aborted) setKnown({ key, report });
    };
    load(view, end.signal).then(
      (content) => tell({ state: 'ready', content }),
      (cause) => tell({ state: 'failed', failure: readingFailure(cause, translation) }),
    );
    return () => end.abort();
  }, [key]);

  // After a change of key, this render already shows loading, before the effect has run, and never
  // the former document.
  const report = known?.key === key ? known.report : LOADING;

  const loadingSources = useRef<Promise<MarkdownContent>>(undefined);
  async function readSources(): Promise<MarkdownContent> {
    if (report.state !== 'ready' || report.content.format !== 'markdown') throw new Error('There is no report');
    const { text } = report.content;
    // Unlike in the first load, a failure isn't caught here, so it reaches the caller and the
    // shown report stays as it is.
    const citations = await loadAllCitations(view.sessionId);
    const content = { ...report.content, citations, rendered: await buildReportHtml(text, view, citations) };
    // Update the page at once, because printing takes the report from there.
    flushSync(() => setKnown((now) => (now?.key === key ? { key, report: { state: 'ready', content } } : now)));
    return content;
  }

  return {
    report,
    loadSources() {
      // Calls made during a load share its promise. It is cleared on success and failure alike, so
      // a later call tries again.
      loadingSources.current ??= readSources().finally(() => {
        loadingSources.current = undefined;
      });
      return loadingSources.current;
    },
  };

  async function load(wanted: DocumentView, signal: AbortSignal): Promise<ReportContent> {
    if (wanted.format === 'pdf') {
      await proveReadable(wanted, signal);
      return { format: 'pdf' };
    }
    // Both requests run side by side. A failure of the text fails the report, one of the citations
    // only leaves them undefined.
    const [text, citations] = await Promise.all([
      readText(wanted),
      loadAllCitations(wanted.sessionId, signal).catch(() => undefined),
    ]);
    if (wanted.format === 'csv') return { format: 'csv', rows: parseTable(text) };
    const rendered = await buildReportHtml(text, wanted, citations);
    return { format: 'markdown', text, citations, rendered };
  }

  /** Checks that the file is available, because the PDF reader can't say why it isn't. */
  async function proveReadable(wanted: DocumentView, signal: AbortSignal): Promise<void> {
    const response = await fetch(documentResourceUrl(wanted), { cache: 'no-store', signal });
    // The status is enough, so the content isn't downloaded here.
    await response.body?.cancel();
    if (response.ok) return;
    const message = translation.t('document.loadFailed', { status: response.status });
    // Only a cited source carries a code, which is taken from the response.
    throw { message, ...(wanted.source && { code: citationErrorCode(response) }) };
  }
}

/**
 * False for a text that cites nothing, even if its citations failed to load, because then nothing
 * is lacking.
 */
export function lacksSources({ citations, text }: MarkdownContent): boolean {
  return !citations && citationIdsInText(text).length > 0;
}

/**
 * A cited version is read by its address, any other file by its path in the session.
 */
async function readText(view: DocumentView): Promise<string> {
  const { report, session } = browserKernel.commands;
  const { content } = view.source
    ? await report.loadSource(view.sessionId, documentResourceUrl(view))
    : await session.readFileContent(view.sessionId, view.path);
  return content;
}
