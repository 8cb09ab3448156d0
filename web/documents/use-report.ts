import { useEffect, useState } from 'react';
import type { CitationEnvelope } from '../../contracts/citation.ts';
import { parseDelimited } from '../../contracts/delimited-text.ts';
import type { DocumentView } from '../canvas/canvas-view.ts';
import { loadAllCitations } from '../conversation/citation-pages.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { browserKernel } from '../runtime/page.ts';
import { citationErrorCode } from '../shared/addresses.ts';
import { documentResourceUrl, type ReadingFailure, readingFailure } from './document-resource.ts';
import { buildReportHtml, type RenderedReport } from './report-html.ts';

export type Report =
  | { readonly state: 'loading' }
  | { readonly state: 'failed'; readonly failure: ReadingFailure }
  | { readonly state: 'ready'; readonly content: ReportContent };

export type ReportContent =
  | { readonly format: 'pdf' }
  | { readonly format: 'csv'; readonly rows: readonly (readonly string[])[] }
  | {
      readonly format: 'markdown';
      readonly text: string;
      readonly citations: CitationEnvelope | undefined;
      readonly rendered: RenderedReport;
    };

const LOADING: Report = { state: 'loading' };

/** Reads the document of a view, anew with each revision, refresh and language. */
export function useReport(view: DocumentView, refreshes: number): Report {
  const translation = useTranslation();
  const key = [view.id, view.format, view.revision, documentResourceUrl(view), refreshes, translation.language].join(
    '\n',
  );
  const [known, setKnown] = useState<{ readonly key: string; readonly report: Report }>();

  useEffect(() => {
    const end = new AbortController();
    const tell = (report: Report) => {
      if (!end.signal.aborted) setKnown({ key, report });
    };
    load(view, end.signal).then(
      (content) => tell({ state: 'ready', content }),
      (cause) => tell({ state: 'failed', failure: readingFailure(cause, translation) }),
    );
    return () => end.abort();
  }, [key]);

  return known?.key === key ? known.report : LOADING;

  async function load(wanted: DocumentView, signal: AbortSignal): Promise<ReportContent> {
    if (wanted.format === 'pdf') {
      await proveReadable(wanted, signal);
      return { format: 'pdf' };
    }
    const [text, citations] = await Promise.all([
      readText(wanted),
      loadAllCitations(wanted.sessionId, signal).catch(() => undefined),
    ]);
    if (wanted.format === 'csv') return { format: 'csv', rows: parseDelimited(text, ',') };
    const rendered = await buildReportHtml(text, wanted, citations);
    return { format: 'markdown', text, citations, rendered };
  }

  /** The PDF reader can't tell why it gets no file. */
  async function proveReadable(wanted: DocumentView, signal: AbortSignal): Promise<void> {
    const response = await fetch(documentResourceUrl(wanted), { cache: 'no-store', signal });
    await response.body?.cancel();
    if (response.ok) return;
    const message = translation.t('document.loadFailed', { status: response.status });
    throw { message, ...(wanted.source && { code: citationErrorCode(response) }) };
  }
}

async function readText(view: DocumentView): Promise<string> {
  const { report, session } = browserKernel.commands;
  const { content } = view.source
    ? await report.loadSource(view.sessionId, documentResourceUrl(view))
    : await session.readFileContent(view.sessionId, view.path);
  return content;
}
