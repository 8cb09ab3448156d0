/*
 * Runs one of three actions on a report: downloading its original, saving its Markdown text or
 * exporting the shown article as a PDF. Each run clears the former notice, holds the busy state
 * until it ends, and turns a failure into a new notice.
 */
import { type RefObject, useState } from 'react';
import { exportCitationMarkdown } from '../../contracts/citation-compiler.ts';
import type { DocumentView } from '../canvas/canvas-view.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { saveText } from '../shared/download-file.ts';
import { failureText } from '../shared/failure-text.ts';
import { downloadOriginal } from './document-resource.ts';
import { exportReportPdf } from './report-export.ts';
import type { ReportContent } from './use-report.ts';

type Action = 'download' | 'markdown' | 'export';

/** What the user can take away of a report, one at a time. */
export function useReportActions({
  view,
  content,
  article,
  setNotice,
}: {
  view: DocumentView;
  content: ReportContent | undefined;
  article: RefObject<HTMLElement | null>;
  setNotice: (notice: string) => void;
}) {
  const { t, language } = useTranslation();
  const [busy, setBusy] = useState<Action>();

  async function runReportAction(kind: Action): Promise<void> {
    if (busy) return;
    setBusy(kind);
    setNotice('');
    try {
      if (kind === 'download') await downloadOriginal(view);
      if (kind === 'markdown' && content?.format === 'markdown') {
        const { text, citations } = content;
        // Titles "plan.MD" and "plan" both give "plan.md", so the ending never doubles.
        const name = `${view.title.replace(/\.md$/i, '')}.md`;
        saveText(name, citations ? exportCitationMarkdown(text, citations, language) : text, 'text/markdown');
      }
      if (kind === 'export' && article.current) await exportReportPdf(article.current, view.title);
    } catch (cause) {
      // The empty fallback lets the translated message step in where the failure has no text of
      // its own.
      setNotice(failureText(cause, '') || t('workspace.downloadFailed'));
    } finally {
      setBusy(undefined);
    }
  }

  // Nothing is returned to wait for, since failures already end in the notice.
  return { busy, run: (kind: Action) => void runReportAction(kind) };
}
