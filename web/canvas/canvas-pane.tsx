import {
  type ComponentType,
  type CSSProperties,
  type KeyboardEvent,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { present } from '../../contracts/parser-kit.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';
import { Button, IconButton } from '../shared/button.tsx';
import { ErrorBoundary } from '../shared/error-boundary.tsx';
import { Icon, type IconName } from '../shared/icon.tsx';
import type { CanvasTabState } from './canvas-tabs.ts';
import type { CanvasRendererProps, CanvasView, DocumentPosition } from './canvas-view.ts';
import { isLegacyPresentation } from './legacy-presentations.ts';

/** What the user attaches from a view, as it is in the revision that they see. */
export interface CanvasAttachRequest {
  readonly viewId: string;
  readonly revision: number;
  readonly target?: unknown;
  readonly selection?: unknown;
}

interface ReportedContext {
  readonly revision: number | undefined;
  readonly target?: unknown;
  readonly selection?: unknown;
}

type AttachStatus = CanvasRendererProps['contextStatus'];

/** Returns the component that draws a view. It must be the same one at every call. */
type RendererFor = (view: CanvasView) => ComponentType<CanvasRendererProps>;

const KIND_ICONS: Record<CanvasView['kind'], IconName> = { geo: 'map', video: 'video', cad: 'cad', document: 'file' };

/** Browsers discard the oldest WebGL canvas when a page has more than sixteen, and its map would stay blank. */
const MAXIMUM_DRAWN = 8;

/**
 * Shows a conversation's results in tabs. A view is drawn when its tab first comes to the front, and is kept until
 * enough others have been there.
 */
export function CanvasPane({
  session,
  views,
  state,
  documentPositions,
  rendererFor,
  onActivate,
  onCloseTab,
  onClose,
  onShareContext,
}: {
  session: ConversationView | null;
  views: readonly CanvasView[];
  state: CanvasTabState;
  documentPositions: Map<string, DocumentPosition>;
  rendererFor: RendererFor;
  onActivate: (viewId: string) => void;
  onCloseTab: (viewId: string) => void;
  onClose: () => void;
  onShareContext: (request: CanvasAttachRequest) => Promise<void>;
}) {
  const { t } = useTranslation();
  const tabs = state.tabIds.flatMap((id) => views.find((view) => view.id === id) ?? []);
  const closed = views.filter(({ id }) => !state.tabIds.includes(id));
  const active = tabs.find(({ id }) => id === state.activeId);
  const { status, report, attach, canAttach } = useAttachment(active, onShareContext);

  /** The view in front comes last. */
  const [drawn, setDrawn] = useState<readonly string[]>([]);
  if (state.open && active && drawn.at(-1) !== active.id) {
    setDrawn([...drawn.filter((id) => id !== active.id), active.id].slice(-MAXIMUM_DRAWN));
  }

  const attachLabel = { done: 'canvas.contextAttached', error: 'canvas.contextFailed' } as const;
  const attachText = t(status === 'done' || status === 'error' ? attachLabel[status] : 'canvas.attachContext');
  return (
    <aside className="canvas-pane" aria-label={t('canvas.title')}>
      <header className="canvas-header" style={{ '--tabs': tabs.length } as CSSProperties}>
        <CanvasTabs tabs={tabs} state={state} onActivate={onActivate} onCloseTab={onCloseTab} />
        {closed.length > 0 && (
          <span className="canvas-reopen">
            <Icon name="plus" />
            <select
              aria-label={t('canvas.reopen')}
              title={t('canvas.reopen')}
              value=""
              onChange={({ target }) => onActivate(target.value)}
            >
              <option value="" disabled>
                ＋
              </option>
              {closed.map(({ id, title }) => (
                <option key={id} value={id}>
                  {title}
                </option>
              ))}
            </select>
          </span>
        )}
        {active?.kind !== 'cad' && (
          <Button variant="outline" data-status={status} title={attachText} disabled={!canAttach} onClick={attach}>
            <Icon name={status === 'done' ? 'check' : status === 'error' ? 'warning' : 'attach'} />
            <span>{attachText}</span>
          </Button>
        )}
        <IconButton icon="close" label={t('canvas.hide')} onClick={onClose} />
      </header>
      <div className="canvas-body">
        {session &&
          tabs.map((view) => (
            <div
              key={view.id}
              id={`canvas-panel-${view.id}`}
              className="canvas-panel"
              role="tabpanel"
              aria-labelledby={`canvas-tab-${view.id}`}
              hidden={view !== active}
            >
              {drawn.includes(view.id) && (
                <ErrorBoundary>
                  <CanvasRenderer
                    rendererFor={rendererFor}
                    session={session}
                    view={view}
                    active={state.open && view === active}
                    documentPositions={documentPositions}
                    onContextChange={(target, selection) => report(view, target, selection)}
                    onAttachContext={attach}
                    contextStatus={status}
                  />
                </ErrorBoundary>
              )}
            </div>
          ))}
      </div>
    </aside>
  );
}

function CanvasRenderer({ rendererFor, ...props }: CanvasRendererProps & { rendererFor: RendererFor }) {
  const Renderer = rendererFor(props.view);
  return <Renderer {...props} />;
}

function CanvasTabs({
  tabs,
  state,
  onActivate,
  onCloseTab,
}: {
  tabs: readonly CanvasView[];
  state: CanvasTabState;
  onActivate: (viewId: string) => void;
  onCloseTab: (viewId: string) => void;
}) {
  const { t } = useTranslation();
  const { activeId, open } = state;
  const list = useRef<HTMLDivElement>(null);

  useEffect(() => {
    if (!open || !activeId || !list.current) return;
    const tab = tabOf(list.current, activeId)?.parentElement;
    if (!tab) return;
    // With its button to close it, which stands beside the tab, and also while the canvas is still opening.
    const observer = new ResizeObserver(() => tab.scrollIntoView({ block: 'nearest', inline: 'nearest' }));
    for (const element of [list.current, tab]) observer.observe(element);
    return () => observer.disconnect();
  }, [open, activeId, tabs.length]);

  function moveByKey(event: KeyboardEvent, index: number) {
    const next = { ArrowRight: index + 1, ArrowLeft: index - 1, Home: 0, End: -1 }[event.key];
    const view = next === undefined ? undefined : tabs.at(next % tabs.length);
    if (!view) return;
    event.preventDefault();
    onActivate(view.id);
    tabOf(list.current, view.id)?.focus();
  }

  // Closing a tab would lose the focus, so move it to the tab that is now in front.
  const isClosing = useRef(false);
  useLayoutEffect(() => {
    if (isClosing.current && open && activeId) tabOf(list.current, activeId)?.focus();
    isClosing.current = false;
  }, [tabs.length]);

  return (
    <div ref={list} className="canvas-tabs">
      {/* The close buttons between the tabs aren't tabs themselves. */}
      <div
        role="tablist"
        aria-label={t('canvas.views')}
        aria-owns={tabs.map(({ id }) => `canvas-tab-${id}`).join(' ')}
      />
      {tabs.map(({ id, title, kind }, index) => (
        <span key={id} className="canvas-tab" data-active={id === activeId}>
          <button
            type="button"
            role="tab"
            id={`canvas-tab-${id}`}
            aria-controls={`canvas-panel-${id}`}
            aria-selected={id === activeId}
            tabIndex={id === activeId ? 0 : -1}
            title={title}
            onClick={() => onActivate(id)}
            onKeyDown={(event) => moveByKey(event, index)}
          >
            <Icon name={KIND_ICONS[kind]} />
            <span>{title}</span>
          </button>
          <button
            type="button"
            className="mini-button"
            aria-label={t('canvas.closeView', { title })}
            tabIndex={id === activeId ? 0 : -1}
            onClick={() => {
              isClosing.current = true;
              onCloseTab(id);
            }}
          >
            <Icon name="close" />
          </button>
        </span>
      ))}
    </div>
  );
}

function tabOf(list: HTMLElement | null, id: string): HTMLElement | null {
  return list?.querySelector<HTMLElement>(`#${CSS.escape(`canvas-tab-${id}`)}`) ?? null;
}

/** Attaches one thing at a time. The outcome is shown only while its view is still in front. */
function useAttachment(
  active: CanvasView | undefined,
  onShareContext: (request: CanvasAttachRequest) => Promise<void>,
) {
  const reported = useRef(new Map<string, ReportedContext>());
  const attached = useRef('');
  const [status, setStatus] = useState<AttachStatus>('idle');
  const presentation = active?.canvas && !isLegacyPresentation(active.canvas) ? active.canvas : undefined;

  const inFront = active && `${active.id}:${active.canvas?.revision}`;
  const front = useRef(inFront);
  const [shown, setShown] = useState(inFront);
  if (shown !== inFront) {
    setShown(inFront);
    setStatus('idle');
  }
  useEffect(() => {
    front.current = inFront;
  }, [inFront]);

  const canAttach = presentation !== undefined && status !== 'busy';
  return {
    status,
    canAttach,
    report({ id, canvas }: CanvasView, target?: unknown, selection?: unknown) {
      const context = { ...(target !== undefined && { target }), ...(selection !== undefined && { selection }) };
      reported.current.set(id, { revision: canvas?.revision, ...context });
      if (status === 'idle' || id !== active?.id) return;
      // The user has selected something else or moved on, and that isn't attached yet.
      const isOther = contentOf(active, contextOf(context)) !== attached.current;
      if (isOther) setStatus((former) => (former === 'busy' ? former : 'idle'));
    },
    attach() {
      if (!active || !canAttach) return;
      const { revision, target } = presentation;
      const known = reported.current.get(active.id);
      const context = contextOf(known?.revision === revision ? known : { target });
      const content = contentOf(active, context);
      attached.current = content;
      setStatus('busy');
      const end = (result: AttachStatus) => () => {
        if (front.current !== inFront) return;
        const latest = reported.current.get(active.id);
        const isSame = !latest || latest === known || contentOf(active, contextOf(latest)) === content;
        setStatus(isSame ? result : 'idle');
      };
      onShareContext({ viewId: active.id, revision, ...context }).then(end('done'), end('error'));
    },
  };
}

function contextOf({ target, selection }: Pick<ReportedContext, 'target' | 'selection'>) {
  return present({ target: typeof target === 'function' ? target() : target, selection });
}

/** Identifies what the user has selected, or else where they are. A video stays the same while it plays. */
function contentOf({ kind }: CanvasView, { target, selection }: Pick<ReportedContext, 'target' | 'selection'>): string {
  return kind === 'video' ? '' : (JSON.stringify(selection ?? target) ?? '');
}
