/*
 * Puts a toolbar, a layer panel and a status line around the page's shared drawing viewer.
 * `useDrawing` borrows that viewer for the host element while the panel is active, and copies its
 * selection, layers and missing entities into React state on each content change. Buttons act on
 * the viewer directly through `cadViewerFor`, and the result comes back through the viewer's
 * reports, not from the click. A change of revision, presentation, view or session, or a reload,
 * ends the current run and starts a new one.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { CadCanvasSelection } from '../../contracts/canvas-cad.ts';
import type { CadView, CanvasRendererProps } from '../canvas/canvas-view.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { useHostReturn } from '../runtime/kernel-hooks.ts';
import { Button } from '../shared/button.tsx';
import { Icon, type IconName } from '../shared/icon.tsx';
import type { CadViewer, LayerState, ViewerChange } from './cad-viewer.ts';
import {
  cadSelectionContext,
  cadViewerFor,
  cadViewportContext,
  detachCadViewer,
  EMPTY_CAD_SELECTION,
  followTheme,
  loadDrawing,
  retainCadViewer,
} from './cad-viewer-host.ts';
import { LayerPanel } from './layer-panel.tsx';
import { type CadToolMode, installPointerSelection, type SelectionRectangle } from './pointer-selection.ts';

type CadCanvasProps = Omit<CanvasRendererProps, 'view'> & { readonly view: CadView };

const MODES: readonly (readonly [CadToolMode, IconName])[] = [
  ['point', 'pointer'],
  ['box', 'selectBox'],
  ['pan', 'hand'],
];
const NOTICE_MS = 4_000;

/**
 * Shows one revision of a drawing. Users can look around in it and attach parts of it to a message, but not change it.
 */
export function CadCanvas({ session, view, active, onContextChange, onAttachContext, contextStatus }: CadCanvasProps) {
  const { t } = useTranslation();
  const host = useRef<HTMLDivElement>(null);
  const [mode, setMode] = useState<CadToolMode>('point');
  const [isLayerPanelOpen, setLayerPanelOpen] = useState(false);
  const [reloads, setReloads] = useState(0);
  const drawing = useDrawing(host, { session, view, active, onContextChange, mode, reloads });
  const { status, failure, selection, layers, rectangle, revision, notice } = drawing;
  const isReady = status === 'ready';
  // Frozen layers count as hidden even if they are on: of 5 layers with one off and another
  // frozen, the button shows 3/5.
  const visible = layers.filter(({ isOn, isFrozen }) => isOn && !isFrozen).length;
  const attachLabel = { done: 'canvas.contextAttached', error: 'canvas.contextFailed' } as const;
  // The agent couldn't tell what is meant, and might take everything.
  const isNameless = selection.count > 0 && selection.handles.length === 0;
  // Counting up, unlike setting a flag, restarts the loading effect on each request, also after
  // the same failure twice.
  const reload = () => setReloads((count) => count + 1);
  // Tries again only if a failure is on display, so a drawing that loaded isn't fetched anew.
  useHostReturn(() => {
    if (failure) reload();
  });

  // The viewer may be in another panel by now. Then `cadViewerFor` returns undefined and the
  // change is dropped instead of reaching another drawing.
  function changeLayers(change: (viewer: CadViewer) => void): void {
    const viewer = cadViewerFor(host.current);
    if (viewer) change(viewer);
  }

  return (
    <div ref={host} className="cad-canvas">
      <div className="view-tools cad-toolbar" role="toolbar" aria-label={t('canvas.cad.tools')}>
        <div className="cad-modes">
          {MODES.map(([name, icon]) => (
            <button
              key={name}
              type="button"
              title={t(`canvas.cad.mode.${name}`)}
              aria-label={t(`canvas.cad.mode.${name}`)}
              aria-pressed={mode === name}
              disabled={!isReady}
              onClick={() => setMode(name)}
            >
              <Icon name={icon} />
            </button>
          ))}
        </div>
        <Button
          variant="outline"
          disabled={!isReady || isNameless || contextStatus === 'busy'}
          onClick={() => onAttachContext()}
        >
          {t(
            contextStatus === 'done' || contextStatus === 'error' ? attachLabel[contextStatus] : 'canvas.attachContext',
          )}
        </Button>
        <span className="view-tools-space" />
        <button
          type="button"
          title={t('canvas.cad.refresh')}
          aria-label={t('canvas.cad.refresh')}
          disabled={status === 'loading'}
          onClick={reload}
        >
          <Icon name="refresh" />
        </button>
        <button
          type="button"
          title={t('canvas.cad.fit')}
          aria-label={t('canvas.cad.fit')}
          disabled={!isReady}
          onClick={() => cadViewerFor(host.current)?.fit()}
        >
          <Icon name="fit" />
        </button>
        <button
          type="button"
          aria-label={`${t('canvas.cad.layers')} ${visible}/${layers.length}`}
          aria-expanded={isLayerPanelOpen}
          onClick={() => setLayerPanelOpen((isOpen) => !isOpen)}
        >
          <Icon name="layers" />
          <span>{t('canvas.cad.layers')}</span> {visible}/{layers.length}
        </button>
      </div>

      {rectangle && <div className="cad-rectangle" style={{ ...rectangle, top: `calc(${rectangle.top}px + 42px)` }} />}
      {!isReady && (
        <div className="cad-overlay" role={failure ? 'alert' : 'status'}>
          <p>{failure || t('common.loading')}</p>
          {failure && (
            <Button variant="outline" onClick={reload}>
              {t('common.retry')}
            </Button>
          )}
        </div>
      )}
      {isReady && isLayerPanelOpen && (
        <LayerPanel
          layers={layers}
          selected={selection.layers}
          onShow={(name, isShown) =>
            changeLayers((viewer) =>
              viewer.changeLayer(name, isShown ? { isOn: true, isFrozen: false } : { isOn: false }),
            )
          }
          onShowAll={() =>
            changeLayers((viewer) => {
              // Sets both flags, since a layer that is on but frozen would still be hidden.
              for (const { name } of layers) viewer.changeLayer(name, { isOn: true, isFrozen: false });
            })
          }
        />
      )}
      {notice !== undefined && (
        <p className="view-notice cad-notice" role="status">
          {t('canvas.cad.revisionUpdated', { revision: notice })}
        </p>
      )}
      <footer className="cad-status">
        {isReady && <SelectionStatus selection={selection} />}
        {isReady && <MissingEntities missing={drawing.missing} />}
        <span title={t('canvas.cad.panHint')}>
          {t('canvas.cad.readOnly')}
          {revision !== undefined && ` · r${revision}`}
        </span>
      </footer>
    </div>
  );
}

/**
 * `count` covers the whole selection, `handles` only those that can be passed on. With 900
 * selected and 200 handles, the line shows 900 and then the truncation text with 200; with 3
 * selected and no handles, it shows the nameless text instead.
 */
function SelectionStatus({ selection: { count, layers, handles, truncated } }: { selection: CadCanvasSelection }) {
  const { t } = useTranslation();
  return (
    <p aria-live="polite" data-active={count > 0} data-nameless={count > 0 && handles.length === 0}>
      {t('canvas.cad.selectedCount', { count })}
      {count > 0 && (
        <span className="cad-selected-layers"> · {t('canvas.cad.selectedLayers', { count: layers.length })}</span>
      )}
      {truncated &&
        ` · ${handles.length > 0 ? t('canvas.cad.selectionTruncated', { count: handles.length }) : t('canvas.cad.nameless')}`}
    </p>
  );
}

/** Names what can't be shown, so that nobody takes an incomplete drawing for the whole one. */
function MissingEntities({ missing }: { missing: CadViewer['missing'] }) {
  const { t } = useTranslation();
  if (missing.length === 0) return null;
  // Entries of 3 HATCH and 2 IMAGE give "HATCH 3, IMAGE 2" here and a count of 5 below.
  const types = missing.map(({ type, count }) => `${type} ${count}`).join(', ');
  const count = missing.reduce((sum, entry) => sum + entry.count, 0);
  return (
    <p className="cad-missing" title={types}>
      {t('canvas.cad.notShown', { count, types })}
    </p>
  );
}

interface DrawingWish extends Pick<CadCanvasProps, 'session' | 'view' | 'active' | 'onContextChange'> {
  readonly mode: CadToolMode;
  /** How often the user has asked to reload. Above 0, the file is always fetched again. */
  readonly reloads: number;
}

/** Loads the drawing while the panel is in front, and reports what is visible and selected in it. */
function useDrawing(host: React.RefObject<HTMLDivElement | null>, wish: DrawingWish) {
  const { session, view, active, reloads } = wish;
  const { id: viewId } = view;
  const [state, setState] = useState<{ status: 'idle' | 'loading' | 'ready' | 'error'; failure: string }>({
    status: 'idle',
    failure: '',
  });
  const [selection, setSelection] = useState(EMPTY_CAD_SELECTION);
  const [layers, setLayers] = useState<readonly LayerState[]>([]);
  const [missing, setMissing] = useState<CadViewer['missing']>([]);
  const [rectangle, setRectangle] = useState<SelectionRectangle>();
  const [revision, setRevision] = useState<number>();
  const [notice, announce] = useNotice();
  // Outlives the single runs of the loading effect, so that a run can tell whether it replaces an
  // earlier revision of the same view.
  const shown = useRef<{ readonly viewKey: string; readonly revision: number }>(undefined);
  // Lets callbacks that live as long as a loaded drawing read the current mode, canvas and
  // `onContextChange`. As dependencies of the loading effect, these would reload the drawing
  // whenever they change. The effect that updates it must stay above the loading effect, because
  // effects run in order and that one reads it at once.
  const latest = useRef(wish);
  useEffect(() => {
    latest.current = wish;
  });
  // On unmount this lets go of the viewer before the loading effect cleans up. That works because
  // the host waits a moment before it destroys the viewer, so the cleanup below can still detach
  // it.
  useEffect(retainCadViewer, []);

  // `view.canvas` is a new object after every event, so only its id and revision tell whether the drawing has changed.
  const { presentationId, revision: wanted } = view.canvas;
  useEffect(() => {
    const panel = host.current;
    if (!active || !panel) return;
    // Each run has its own signal and its own list of things to undo, so a late result of a former
    // run can't touch the present one.
    const run = new AbortController();
    const endings: (() => void)[] = [];
    setState({ status: 'loading', failure: '' });
    setSelection(EMPTY_CAD_SELECTION);
    setLayers([]);

    function begin(viewer: CadViewer): void {
      // Kept between reports: a mere move of the view sends the last selection again without
      // collecting it anew.
      let chosen = EMPTY_CAD_SELECTION;
      const report = (change: ViewerChange) => {
        if (change === 'content') {
          chosen = cadSelectionContext(viewer);
          setSelection(chosen);
          setLayers(viewer.layers);
        }
        latest.current.onContextChange(cadViewportContext(viewer, latest.current.view.canvas), chosen);
      };
      // Must be called by hand once, because what the viewer changed while loading happened before
      // the subscription.
      report('content');
      setMissing(viewer.missing);
      endings.push(viewer.subscribe(report));
      // Takes the mode through a function, so switching tools needs no new installation.
      endings.push(installPointerSelection(viewer, () => latest.current.mode, setRectangle));
      const viewKey = `${session.id}\0${viewId}`;
      // Compares before `shown` is overwritten below. Going from revision 3 to 4 in the same view
      // announces 4; a first showing, a plain reload or another view passes undefined, which also
      // removes a notice that is still up.
      const isNewer = shown.current?.viewKey === viewKey && shown.current.revision < wanted;
      announce(isNewer ? wanted : undefined);
      shown.current = { viewKey, revision: wanted };
      setRevision(wanted);
      setState({ status: 'ready', failure: '' });
    }

    // Reads the canvas from `latest`, since the effect restarts for a new revision or presentation
    // but not for each new canvas object.
    const source = { conversationId: session.id, viewId, canvas: latest.current.view.canvas };
    loadDrawing(panel, source, run.signal, reloads > 0).then(
      (viewer) => {
        // After the cleanup nobody would run `endings` again, so a subscription begun now would
        // never end.
        if (run.signal.aborted) return;
        endings.push(followTheme(viewer, panel));
        begin(viewer);
      },
      (error: unknown) => {
        // Aborting also rejects the load, but that is no failure to show.
        if (!run.signal.aborted) setState({ status: 'error', failure: failureText(error) });
      },
    );
    // Aborts first, so that a pending load can't begin any more. Detaching comes last and saves
    // the view and layers of a drawing that was ready. It uses `panel`, because React may already
    // have cleared `host.current` on unmount.
    return () => {
      run.abort();
      for (const end of endings) end();
      detachCadViewer(panel);
    };
  }, [active, reloads, session.id, viewId, wanted, presentationId]);

  return { ...state, selection, layers, missing, rectangle, revision, notice };
}

/** Announces a new revision for a moment. */
function useNotice() {
  const [notice, setNotice] = useState<number>();
  const timer = useRef<number>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const announce = useCallback((revision: number | undefined) => {
    // Without this, the timer of an earlier notice would cut a later one short: revision 5,
    // announced 3,000 ms after revision 4, would vanish after 1,000 ms.
    clearTimeout(timer.current);
    setNotice(revision);
    if (revision !== undefined) timer.current = window.setTimeout(() => setNotice(undefined), NOTICE_MS);
  }, []);
  return [notice, announce] as const;
}
