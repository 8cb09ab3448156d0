import { type ComponentType, useEffect, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { CitationDetailProvider } from '../../../web/conversation/citation-detail.tsx';
import { CitationManager } from '../../../web/conversation/citation-manager.tsx';
import { ExtensionUiHost } from '../../../web/conversation/extension-ui-host.tsx';
import { LocaleProvider } from '../../../web/i18n/locale-provider.tsx';
import { useTranslation } from '../../../web/i18n/use-translation.ts';
import { MarkdownText } from '../../../web/markdown/markdown-text.tsx';
import { Button, IconButton } from '../../../web/shared/button.tsx';
import { ErrorBoundary } from '../../../web/shared/error-boundary.tsx';
import { Icon, type IconName } from '../../../web/shared/icon.tsx';
import { ListboxSelect } from '../../../web/shared/listbox-select.tsx';
import { ConfirmationDialog, ModalDialog } from '../../../web/shared/modal-dialog.tsx';
import { useCitationOpener } from '../../../web/shared/openers.ts';
import { CadPiece } from './cad-piece.tsx';
import { CanvasPiece } from './canvas-piece.tsx';
import { FRAME_PIECES } from './frame-pieces.tsx';
import { MapPiece } from './map-piece.tsx';
import { SETTINGS_PIECES } from './settings-pieces.tsx';

/** Shows a single part of the workbench: `?piece=controls&theme=dark&language=en-US`. */
const PIECES: Record<string, ComponentType> = {
  controls: Controls,
  select: Select,
  confirmation: Confirmation,
  failure: Failure,
  markdown: Markdown,
  citation: () => (
    <CitationDetailProvider sessionId="c">
      <OpenCitation ids={['e_1', 'e_2', 'e_3']} />
    </CitationDetailProvider>
  ),
  changed: () => (
    <CitationDetailProvider sessionId="c">
      <OpenCitation ids={['e_2']} />
    </CitationDetailProvider>
  ),
  message: () => (
    <CitationDetailProvider sessionId="c">
      <Message />
    </CitationDetailProvider>
  ),
  manager: () => <CitationManager sessionId="c" onClose={() => undefined} />,
  choice: () => (
    <Question
      method="select"
      title="选择分析范围 — 数据覆盖三个片区，先从哪一个开始？"
      options={['解放路片区 — 12 个路口，早高峰数据完整', '火车站片区 — 缺少周五的数据', '全部']}
    />
  ),
  confirm: () => <Question method="confirm" title="覆盖已有报告？" message="延误分析报告.md 已存在。" />,
  input: () => <Question method="input" placeholder="例如 2026-08-15" answerError="HTTP 500" />,
  editor: () => <Question method="editor" title="Edit the summary" prefill={'One line\nAnother'} />,
  notice: () => (
    <Question method="notify" notifyType="error" message="The detector file has 12 rows that could not be read." />
  ),
  icons: Icons,
  growing: Growing,
  cad: CadPiece,
  canvas: CanvasPiece,
  map: MapPiece,
  ...FRAME_PIECES,
  ...SETTINGS_PIECES,
};

const query = new URLSearchParams(location.search);
document.documentElement.dataset.theme = query.get('theme') ?? 'sand';
localStorage.setItem('brelk-locale', query.get('language') ?? 'zh-CN');

const Piece = PIECES[query.get('piece') ?? 'controls'] ?? Controls;
const root = document.getElementById('root');
if (root) {
  createRoot(root).render(
    <LocaleProvider>
      <main>
        <Piece />
      </main>
    </LocaleProvider>,
  );
}

const MODELS = [
  { value: 'local/a', label: 'Model 32B', metadata: 'local/model-32b · 128K context · 思考' },
  {
    value: 'local/b',
    label: 'A model with a name that is a good deal longer than anybody would wish for',
    metadata: 'x',
  },
  ...Array.from({ length: 14 }, (_, index) => ({ value: `m${index}`, label: `Model ${index}` })),
];

function Controls() {
  const [model, setModel] = useState('m3');
  const { t } = useTranslation();
  return (
    <section>
      <div className="row">
        <Button>{t('common.save')}</Button>
        <Button variant="outline">{t('sessions.addModel')}</Button>
        <Button variant="quiet">{t('common.cancel')}</Button>
        <Button variant="danger">{t('workspaceFlow.confirmDelete')}</Button>
        <Button disabled>{t('common.saving')}</Button>
        <IconButton icon="refresh" label={t('sessions.refresh')} />
        <IconButton icon="map" label={t('canvas.toggle')} aria-pressed={true} />
        <span className="beacon" />
      </div>
      <input className="text-field" placeholder={t('sessions.searchPlaceholder')} />
      <ListboxSelect label={t('sessions.model')} value={model} options={MODELS} onChange={setModel} />
      <p className="alert">{t('app.error.loadSnapshot')}</p>
      <p className="note">{t('settings.languageHelp')}</p>
    </section>
  );
}

function Select() {
  const [model, setModel] = useState('m5');
  const { t } = useTranslation();
  useEffect(() => document.querySelector<HTMLElement>('[aria-haspopup]')?.click(), []);
  return (
    <ModalDialog
      defaultOpen
      title={t('model.dialog.title')}
      footer={
        <>
          <Button variant="quiet">{t('common.cancel')}</Button>
          <Button>{t('common.save')}</Button>
        </>
      }
    >
      <ListboxSelect portal autoFocus label={t('sessions.model')} value={model} options={MODELS} onChange={setModel} />
      <ListboxSelect
        compact
        portal
        label={t('model.dialog.thinkingLevel')}
        value=""
        placeholder={t('model.dialog.selectThinking')}
        options={MODELS}
        onChange={setModel}
      />
      <p className="alert">{t('model.error.list')}</p>
    </ModalDialog>
  );
}

function Confirmation() {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(true);
  return (
    <ConfirmationDialog
      open={isOpen}
      onOpenChange={setOpen}
      onConfirm={() => undefined}
      title={t('workspaceFlow.deleteWorkspace')}
      description={t('workspaceFlow.deleteWorkspaceCopy', { name: '解放路改善 2026 年第三轮方案比选与交通影响评价' })}
      confirmLabel={t('workspaceFlow.confirmDelete')}
    >
      <code>/home/someone/a-folder-with-a-long-name/another-folder-with-a-long-name/工作区/解放路改善</code>
    </ConfirmationDialog>
  );
}

function Failure() {
  return (
    <ErrorBoundary>
      <Broken />
    </ErrorBoundary>
  );
}

function Broken(): never {
  throw new Error('Failed to fetch dynamically imported module: /assets/map-Cw3x.js');
}

const ANSWER = `## 解放路早高峰延误

最堵的是**解放路（建设街—人民路）东向西**：7:40 至 8:20 车均延误 \`71\` 秒，是相邻路段的 2.3 倍[[cite:e_1]]。原因不在流量，而在左转相位过短[[cite:e_2,e_3]]，见 https://example.com/reports/a_b_c.pdf 与[图纸](https://example.com/x_y_z)。[[cite:e_9]]

1. 先把左转绿灯从 14 秒加到 21 秒；

2. 再核对公交站的停靠时间。

| 路段 | 流量（辆/时） | 延误 | 服务水平 |
|:--|--:|--:|:-:|
| 解放路（建设街—人民路） | 1,284 | 71 秒 | E |
| 解放东路 | 1,102 | 38 秒 | D |

> 排队溢出到上游路口，
> 与视频一致。

- [x] 读取检测器
- [ ] 写入报告

\`\`\`python
def delay(flow: float, capacity: float) -> float:
    """Average delay of a vehicle in seconds."""
    ratio = min(flow / capacity, 0.98)  # never saturated
    return 0.5 * 90 * (1 - 0.45) ** 2 / (1 - 0.45 * ratio)
\`\`\`

---

### English reads as well
An answer in *English* with ~~old~~ new text, <img src=x onerror=alert(1)> and [x](javascript:alert(1)).`;

function Markdown() {
  return (
    <section style={{ font: 'var(--text-lg)/var(--line-reading) var(--font-reading)' }}>
      <MarkdownText
        text={ANSWER}
        numbers={
          new Map([
            ['e_1', 1],
            ['e_2', 2],
            ['e_3', 2],
          ])
        }
      />
    </section>
  );
}

/** A message that is drawn again as soon as one of its citations is opened, as happens while the agent continues. */
function Message() {
  const openCitation = useCitationOpener();
  const [drawing, setDrawing] = useState(0);
  return (
    <article className="conversation-message">
      {/* biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the markers inside are buttons. */}
      <div
        key={drawing}
        onClick={({ target }) => {
          const id = (target as Element).closest('[data-citation-id]')?.getAttribute('data-citation-id');
          if (!id) return;
          openCitation('c', [id]);
          setDrawing(drawing + 1);
        }}
      >
        <MarkdownText
          text="[[cite:e_1]] [[cite:e_2]]"
          numbers={
            new Map([
              ['e_1', 1],
              ['e_2', 2],
            ])
          }
        />
      </div>
    </article>
  );
}

function OpenCitation({ ids }: { ids: string[] }) {
  const openCitation = useCitationOpener();
  useEffect(() => openCitation('c', ids), [openCitation, ids]);
  return null;
}

function Question(request: Record<string, unknown>) {
  const [pending] = useState({ sessionId: 'c', request: { id: '1', ...request } });
  return <ExtensionUiHost pending={pending} />;
}

function Icons() {
  const names =
    'back bell cad check chevron citation close code command copy delete download edit external file folder history home image info layers map maximize menu minimize more panel plus refresh report restore search send settings stop table task tool video warning workspace write';
  return (
    <section className="row" style={{ gap: 20 }}>
      {names.split(' ').map((name) => (
        <span key={name} style={{ display: 'grid', justifyItems: 'center', width: 64, gap: 4 }}>
          <span style={{ zoom: 1.75 }}>
            <Icon name={name as IconName} />
          </span>
          <small>{name}</small>
        </span>
      ))}
    </section>
  );
}

/** An answer of 8,000 characters that arrives in small pieces, one in each frame. */
function Growing() {
  const text = Array.from({ length: 12 }, (_, part) => `${ANSWER}\n\n第 ${part + 2} 节\n\n`)
    .join('')
    .slice(0, 8_000);
  const [length, setLength] = useState(0);
  useEffect(() => {
    if (length >= text.length) return;
    const frame = requestAnimationFrame(() => setLength(length + 16));
    return () => cancelAnimationFrame(frame);
  }, [length, text]);
  return (
    <section
      style={{ font: 'var(--text-lg)/var(--line-reading) var(--font-reading)' }}
      data-done={length >= text.length}
    >
      <MarkdownText text={text.slice(0, length)} streaming={length < text.length} />
    </section>
  );
}
