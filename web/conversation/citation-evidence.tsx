import { useEffect, useRef } from 'react';
import { citationCanvasTarget } from '../../contracts/canvas-document.ts';
import {
  CITATION_CONTENT_LABELS,
  type CitationDetail,
  type CitationLocator,
  type CitationPreview,
  type SourceVersion,
} from '../../contracts/citation.ts';
import { citationLocatorText } from '../../contracts/citation-compiler.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { citationResourceUrl } from '../shared/addresses.ts';
import { Alert } from '../shared/alert.tsx';
import { Button } from '../shared/button.tsx';
import { documentFormatOf } from '../shared/documents.ts';
import { useDocumentOpener } from '../shared/openers.ts';
import { OpenCurrentVersionButton } from './open-current-version-button.tsx';

const METADATA_LABELS: Record<string, string> = {
  bibliographicType: '文献类型',
  author: '作者',
  issuer: '发布机构',
  issuedAt: '发布日期',
  standardNumber: '标准编号',
  edition: '版次',
  url: '来源网址',
  version: '来源版本',
  timeRange: '时间范围',
  querySummary: '查询说明',
};

/**
 * A web page is often one line, over whose breaks browsers sit for minutes when they get it in one piece. So a text is cut
 * into blocks, where it can at the end of a line, which are laid out once they come into view, and these into pieces.
 */
const TEXT_BLOCKS = /[\s\S]{0,20000}\n|[\s\S]{1,20000}/gu;
const TEXT_PIECES = /[\s\S]{1,2000}/gu;

/** One item of evidence: what it says, where it stands in its source, and ways to the source itself. */
export function CitationEvidence({
  sessionId,
  detail,
  onLeave,
}: {
  sessionId: string;
  detail: CitationDetail;
  /** The user has opened the source and has seen enough of the evidence. */
  onLeave: () => void;
}) {
  const { source, evidence, preview } = detail;
  const failure = preview.kind === 'none' ? preview.code : undefined;
  return (
    <section className="citation-evidence">
      <header>
        <h3>{source.title}</h3>
        <small>
          {CITATION_CONTENT_LABELS[evidence.contentKind]} · {citationLocatorText(evidence.locator)}
        </small>
      </header>
      {evidence.text && <blockquote>{evidence.text}</blockquote>}
      {evidence.contentKind === 'summary' && <p className="note">以上为知识归纳；请结合下方原件核对。</p>}
      <Preview preview={preview} locator={evidence.locator} />
      <div className="citation-actions">
        {!failure && <SourceActions sessionId={sessionId} detail={detail} onLeave={onLeave} />}
        {failure === 'content-changed' && (
          <OpenCurrentVersionButton sessionId={sessionId} source={source} onOpened={onLeave} />
        )}
      </div>
      {preview.kind === 'none' && failure && (
        <details>
          <summary>错误诊断 · {failure}</summary>
          <p>{preview.reason}</p>
        </details>
      )}
      <details>
        <summary>来源与版本信息</summary>
        <SourceFacts source={source} />
      </details>
    </section>
  );
}

function Preview({ preview, locator }: { preview: CitationPreview; locator: CitationLocator }) {
  const { t } = useTranslation();
  if (preview.kind === 'none') {
    if (!preview.code) return <p className="note">{preview.reason}</p>;
    return <Alert>{t(`citation.error.${preview.code}`)}</Alert>;
  }
  return (
    <>
      {preview.kind === 'text' ? (
        <pre className="citation-preview">
          {preview.text.match(TEXT_BLOCKS)?.map((block, index) => (
            <div key={`${index}`} className="citation-text">
              {block.match(TEXT_PIECES)?.map((piece, place) => (
                <span key={`${place}`}>{piece}</span>
              ))}
            </div>
          ))}
        </pre>
      ) : (
        <TablePreview preview={preview} locator={locator} />
      )}
      {preview.truncated && <p className="note">当前显示定位附近最多 200 行；完整内容请查看原件。</p>}
    </>
  );
}

function TablePreview({
  preview: { table, rowStart = 1 },
  locator,
}: {
  preview: Extract<CitationPreview, { kind: 'table' }>;
  locator: CitationLocator;
}) {
  const frame = useRef<HTMLDivElement>(null);
  const isCited = (row: number) =>
    locator.kind === 'table' && row >= (locator.rowStart ?? 1) && row <= (locator.rowEnd ?? locator.rowStart ?? 0);

  useEffect(() => {
    const cited = frame.current?.querySelector<HTMLElement>('[data-cited]');
    if (frame.current && cited) frame.current.scrollTop = cited.offsetTop - frame.current.clientHeight / 3;
  }, []);

  return (
    <div ref={frame} className="citation-preview">
      <table className="data-table">
        <thead>
          <tr>
            {['行', ...table.columns].map((column, index) => (
              <th key={`${index}:${column}`}>{column}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {table.rows.map((cells, index) => {
            const row = rowStart + index;
            return (
              <tr key={row} data-cited={isCited(row) || undefined}>
                {[row, ...cells].map((cell, column) => (
                  <td key={`${column}:${table.columns[column - 1]}`}>{cell === null ? '—' : String(cell)}</td>
                ))}
              </tr>
            );
          })}
        </tbody>
      </table>
    </div>
  );
}

function SourceActions({
  sessionId,
  detail: { source, evidence },
  onLeave,
}: {
  sessionId: string;
  detail: CitationDetail;
  onLeave: () => void;
}) {
  const openDocument = useDocumentOpener();
  const { content, title, sourceVersionId } = source;
  if (content.kind !== 'file') return null;

  const { locator } = evidence;
  const canvasTarget = citationCanvasTarget(locator);
  const query = new URLSearchParams({ sha256: content.sha256, download: '1' });
  return (
    <>
      {documentFormatOf(content.path, content.mimeType) && (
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
          在 Canvas 查看{canvasTarget ? '定位' : '原件'}
        </Button>
      )}
      <a className="ui-button ui-button-quiet" href={`${citationResourceUrl(sessionId, sourceVersionId)}?${query}`}>
        下载原件
      </a>
    </>
  );
}

function SourceFacts({ source }: { source: SourceVersion }) {
  const { content, metadata = {}, acquiredAt, executionRef } = source;
  const facts: [string, string][] = [['固定版本', content.sha256]];
  if (content.kind === 'file') {
    facts.push(['受控位置', content.assetId ? `${content.assetId} / ${content.path}` : content.path]);
  }
  for (const [key, value] of Object.entries(metadata)) {
    facts.push([METADATA_LABELS[key] ?? key, Array.isArray(value) ? value.join('、') : String(value)]);
  }
  facts.push(['取得时间', acquiredAt]);
  facts.push(['执行记录', executionRef ? `${executionRef.operation} · ${executionRef.path}` : '未提供受控执行记录']);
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
