/*
 * Draws one piece of evidence with its quote, a preview of the source, ways to open it and the
 * facts recorded about it. The preview's kind decides most of this: text is cut into parts and
 * blocks, a table marks the cited rows, and both scroll to the cited place when they appear. A
 * preview of kind `none` explains why there is nothing to see, and its code decides which actions
 * are offered. Opening the source calls `onLeave`, so that the owner can put the evidence away.
 */
import { useEffect, useRef } from 'react';
import { canOpenAt, citationCanvasTarget } from '../../contracts/canvas-document.ts';
import type { CitationDetail, CitationLocator, CitationPreview, SourceVersion } from '../../contracts/citation.ts';
import {
  citationContentLabel,
  citationLocatorText,
  citationText,
  citationTitle,
} from '../../contracts/citation-compiler.ts';
import { failureText } from '../i18n/failure-text.ts';
import { composedKey } from '../i18n/i18n.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { citationResourceUrl } from '../runtime/addresses.ts';
import { Alert } from '../shared/alert.tsx';
import { Button } from '../shared/button.tsx';
import { documentFormatOf } from '../shared/documents.ts';
import { formatMoment } from '../shared/moment.ts';
import { OpenCurrentVersionButton } from '../shared/open-current-version-button.tsx';
import { useDocumentOpener } from '../shared/openers.ts';
import { focusWhileScrolling } from '../shared/scroll-focus.ts';

/**
 * A web page's text is often a single line, and browsers can take minutes to wrap such a line. So the text is cut into
 * blocks, at line ends where possible, which are laid out once they come into view. Each block is then cut into smaller
 * pieces.
 */
const TEXT_BLOCKS = /[\s\S]{0,20000}\n|[\s\S]{1,20000}/gu;
/**
 * With the `u` flag these count whole characters, so a cut can't split a surrogate pair. A single
 * line of 45,000 letters gives blocks of 20,000, 20,000 and 5,000, and those give 10, 10 and 3
 * pieces.
 */
const TEXT_PIECES = /[\s\S]{1,2000}/gu;
/** In letters. More can't be laid out at once to find the place below it. */
const MOST_ABOVE = 100_000;

/** A piece of evidence: what it says, where it is in its source, and ways to open the source. */
export function CitationEvidence({
  sessionId,
  detail,
  onLeave,
}: {
  sessionId: string;
  detail: CitationDetail;
  /** Called when the user opens the source and no longer needs the evidence. */
  onLeave: () => void;
}) {
  const { t, language } = useTranslation();
  const { source, evidence, preview } = detail;
  // Set only if there is no preview and a code says why. A preview of kind `none` without a code
  // isn't treated as a failure, so the usual source actions stay available.
  const failure = preview.kind === 'none' ? preview.code : undefined;
  return (
    <section className="citation-evidence">
      <header>
        <h3>{citationTitle(source, language)}</h3>
        <small>
          {citationContentLabel(evidence.contentKind, language)} · {citationLocatorText(evidence.locator, language)}
        </small>
      </header>
      {evidence.text && <blockquote>{evidence.text}</blockquote>}
      {evidence.contentKind === 'summary' && <p className="note">{t('citation.summaryNote')}</p>}
      <Preview preview={preview} locator={evidence.locator} source={source} />
      <div className="citation-actions">
        {!failure && <SourceActions sessionId={sessionId} detail={detail} onLeave={onLeave} />}
        {failure === 'content-changed' && (
          <OpenCurrentVersionButton sessionId={sessionId} source={source} onOpened={onLeave} />
        )}
      </div>
      {preview.kind === 'none' && failure && (
        <details>
          <summary>{t('citation.diagnostics', { code: failure })}</summary>
          <p>{failureText(preview.reason)}</p>
        </details>
      )}
      <details>
        <summary>{t('citation.sourceFacts')}</summary>
        <SourceFacts source={source} />
      </details>
    </section>
  );
}

/**
 * Shows a plain note if there is no preview and no code, an alert if there is a code, and
 * otherwise the text or table. The note about truncation follows either of the last two.
 */
function Preview({
  preview,
  locator,
  source,
}: {
  preview: CitationPreview;
  locator: CitationLocator;
  source: SourceVersion;
}) {
  const { t } = useTranslation();
  if (preview.kind === 'none') {
    if (!preview.code) return <p className="note">{failureText(preview.reason)}</p>;
    return <Alert>{t(`citation.error.${preview.code}`)}</Alert>;
  }
  return (
    <>
      {preview.kind === 'text' ? (
        <pre ref={focusWhileScrolling} className="citation-preview">
          {partsOf(preview).map((part, number) => (
            <div key={`${number}`} ref={number > 0 ? scrollTo : undefined}>
              {part.match(TEXT_BLOCKS)?.map((block, index) => (
                <div key={`${index}`} className="citation-text">
                  {block.match(TEXT_PIECES)?.map((piece, place) => (
                    <span key={`${place}`}>{piece}</span>
                  ))}
                </div>
              ))}
            </div>
          ))}
        </pre>
      ) : (
        <TablePreview preview={preview} locator={locator} source={source} />
      )}
      {preview.truncated && <p className="note">{t('citation.previewTruncated')}</p>}
    </>
  );
}

/** Returns the lines above those that people look for, if there are any, and the others. */
function partsOf({ text, linesAbove = 0 }: Extract<CitationPreview, { kind: 'text' }>): string[] {
  // The second argument of `split` limits the number of lines, so 0 gives none and the text stays
  // whole. For `a`, `bb` and `ccc` on three lines with `linesAbove` 2, the lines with their line
  // ends have 2 and 3 letters, and the text is cut at 5, just before `ccc`.
  const above = text.split('\n', linesAbove).map((line) => `${line}\n`);
  const length = above.join('').length;
  // A single part gets no scroll reference, so a text with nothing above, or with too much above,
  // starts at its top.
  return length > 0 && length < MOST_ABOVE ? [text.slice(0, length), text.slice(length)] : [text];
}

/**
 * Used as a ref, so React calls it with the element once that is in the page, and with null when
 * it goes. It leaves a third of the frame above the part for context: a part at 900 in a frame 300
 * high scrolls to 800.
 */
function scrollTo(part: HTMLElement | null): void {
  const frame = part?.parentElement;
  if (part && frame) frame.scrollTop = part.offsetTop - frame.clientHeight / 3;
}

/**
 * Shows the table's rows with their numbers in front, and marks and scrolls to those that the
 * locator cites.
 */
function TablePreview({
  preview: { table, rowStart = 1 },
  locator,
  source,
}: {
  preview: Extract<CitationPreview, { kind: 'table' }>;
  locator: CitationLocator;
  source: SourceVersion;
}) {
  const { t, language } = useTranslation();
  // Null becomes a dash, so that an empty cell can be told from an empty text.
  const shown = (cell: unknown) => (cell === null ? '—' : citationText(String(cell), source, language));
  const frame = useRef<HTMLDivElement>(null);
  // Both ends count. A locator with only `rowStart` 5 cites just row 5, and one with only `rowEnd`
  // 3 cites rows 1 to 3. With neither, the range runs from 1 to 0, and no row is cited.
  const isCited = (row: number) =>
    locator.kind === 'table' && row >= (locator.rowStart ?? 1) && row <= (locator.rowEnd ?? locator.rowStart ?? 0);

  // Runs once, after the rows are in the page, and moves to the first cited one. Later renders
  // leave the user's scroll position alone.
  useEffect(() => {
    const cited = frame.current?.querySelector<HTMLElement>('[data-cited]');
    if (frame.current && cited) frame.current.scrollTop = cited.offsetTop - frame.current.clientHeight / 3;
  }, []);

  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: makes it scrollable with the keyboard.
    <div ref={frame} className="citation-preview" tabIndex={0}>
      <table className="data-table">
        <thead>
          <tr>
            {[t('citation.row'), ...table.columns].map((column, index) => (
              <th key={`${index}:${column}`}>{shown(column)}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {table.rows.map((cells, index) => {
            // The preview may begin in the middle of the table: with `rowStart` 41, the third row
            // shown is 43. The same number is compared with the locator. Uncited rows get
            // undefined rather than false, because React would write `data-cited="false"`, and the
            // selector above would match that too.
            const row = rowStart + index;
            return (
              <tr key={row} data-cited={isCited(row) || undefined}>
                {[row, ...cells].map((cell, column) => (
                  <td key={`${column}:${table.columns[column - 1]}`}>{shown(cell)}</td>
                ))}
              </tr>
            );
          })}
        </tbody>
      </table>
    </div>
  );
}

/**
 * Offers to open and download a source that is a file. Other kinds of content get no actions here.
 */
function SourceActions({
  sessionId,
  detail: { source, evidence },
  onLeave,
}: {
  sessionId: string;
  detail: CitationDetail;
  onLeave: () => void;
}) {
  const { t } = useTranslation();
  const openDocument = useDocumentOpener();
  const { content, title, sourceVersionId } = source;
  if (content.kind !== 'file') return null;

  const { locator } = evidence;
  const format = documentFormatOf(content.path, content.mimeType);
  const place = citationCanvasTarget(locator, evidence.text);
  // A target is kept only if the format is known and can be opened at this place. Otherwise the
  // document opens without one, and the button's label promises the original rather than the
  // place.
  const canvasTarget = format && place && canOpenAt(format, place) ? place : undefined;
  const query = new URLSearchParams({ sha256: content.sha256, download: '1' });
  return (
    <>
      {format && (
        <Button
          variant="outline"
          onClick={() => {
            openDocument({
              sessionId,
              title,
              path: content.path,
              source,
              locator,
              ...(canvasTarget && { canvasTarget }),
            });
            onLeave();
          }}
        >
          {t(canvasTarget ? 'citation.showPlace' : 'citation.showOriginal')}
        </Button>
      )}
      <a className="ui-button ui-button-quiet" href={`${citationResourceUrl(sessionId, sourceVersionId)}?${query}`}>
        {t('citation.downloadOriginal')}
      </a>
    </>
  );
}

/**
 * Lists the recorded facts as pairs of label and value, in the order in which they are added.
 */
function SourceFacts({ source }: { source: SourceVersion }) {
  const { t, language } = useTranslation();
  const { content, metadata = {}, acquiredAt, executionRef } = source;
  const facts: [string, string][] = [[t('citation.fixedVersion'), content.sha256]];
  if (content.kind === 'file') {
    facts.push([t('citation.location'), content.assetId ? `${content.assetId} / ${content.path}` : content.path]);
  }
  for (const [key, value] of Object.entries(metadata)) {
    // If `t` returns the name itself, there is no text for this field, and its plain key becomes
    // the label: a field `x` is shown as `x`, not as `citation.metadata.x`.
    const name = `citation.metadata.${key}`;
    const label = t(composedKey(name));
    facts.push([label === name ? key : label, Array.isArray(value) ? value.join(t('common.comma')) : String(value)]);
  }
  facts.push([t('citation.acquiredAt'), formatMoment(acquiredAt, language)]);
  facts.push([
    t('citation.execution'),
    executionRef ? `${executionRef.operation} · ${executionRef.path}` : t('citation.noExecution'),
  ]);
  return (
    <dl className="citation-facts">
      {facts.map(([label, value]) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}
