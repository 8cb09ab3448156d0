import { type RefObject, useState } from 'react';
import { compileCitations, exportCitationMarkdown, languageOfReport } from '../../../contracts/citation-compiler.ts';
import type { DocumentView } from '../../canvas/canvas-view.ts';
import { failureText } from '../../i18n/failure-text.ts';
import { useTranslation } from '../../i18n/use-translation.ts';
import { useConversationStarter } from '../../shared/conversation-starter.tsx';
import { saveText } from '../../shared/download-file.ts';
import { downloadOriginal } from '../office/document-resource.ts';
import { exportReportPdf } from './report-export.ts';
import { lacksSources, type MarkdownContent, type Report } from './use-report.ts';

type Action = 'download' | 'markdown' | 'export';

/**
 * The exports of a report, which run one at a time. They take the report as it is in its file at that moment, and none is
 * made without the sources that it refers to.
 */
export function useReportActions({
  view,
  article,
  update,
  loadSources,
  setNotice,
}: {
  view: DocumentView;
  article: RefObject<HTMLElement | null>;
  update: () => Promise<Report>;
  loadSources: () => Promise<MarkdownContent>;
  setNotice: (notice: string) => void;
}) {
  const { t } = useTranslation();
  const { startForUse } = useConversationStarter();
  const [busy, setBusy] = useState<Action>();

  async function withSources(report: MarkdownContent): Promise<MarkdownContent> {
    if (!lacksSources(report)) return report;
    await startForUse(view.sessionId);
    return loadSources();
  }

  async function exportReport(kind: 'markdown' | 'export'): Promise<void> {
    const report = await update();
    if (report.state !== 'ready' || report.content.format !== 'markdown') return;
    const { text, citations } = await withSources(report.content);
    const name = view.title.replace(/\.mdx?$/i, '') || 'report';
    if (kind === 'markdown') {
      const numbered = citations ? exportCitationMarkdown(text, citations, languageOfReport(text)) : text;
      saveText(`${name}.md`, numbered, 'text/markdown');
    } else if (article.current) {
      await exportReportPdf(article.current, name);
    }
    const unknown = citations ? compileCitations(text, citations).unavailableIds.length : 0;
    if (unknown > 0) setNotice(t('document.unknownCitations', { count: unknown }));
  }

  async function runReportAction(kind: Action): Promise<void> {
    if (busy) return;
    setBusy(kind);
    setNotice('');
    try {
      if (kind === 'download') await downloadOriginal(view);
      else await exportReport(kind);
    } catch (cause) {
      setNotice(failureText(cause, '') || t('workspace.downloadFailed'));
    } finally {
      setBusy(undefined);
    }
  }

  return { busy, run: (kind: Action) => void runReportAction(kind) };
}
