/*
 * Joins the live map with its toolbar, legend, layer list and selection tray. MapMount hands over
 * the runtime, whose events fill the draft and error state here. A draft then goes one of two
 * ways: into the user's next message through attach, or to the agent as the answer to a waiting
 * request. Both run through perform, which sets the busy flag and shows failures.
 */
import { type Dispatch, type SetStateAction, useEffect, useEffectEvent, useState } from 'react';
import type { GeoScene, VisualizationEnvelope } from '../../contracts/geo.ts';
import { GEO_CONTEXTS_PER_MESSAGE, type GeoClientContext } from '../../contracts/geo-interaction.ts';
import type { CanvasRendererProps } from '../canvas/canvas-view.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { mapContextStore } from '../runtime/message-contexts.ts';
import { browserKernel } from '../runtime/page.ts';
import { Alert } from '../shared/alert.tsx';
import { Button, IconButton } from '../shared/button.tsx';
import { useConversationStarter } from '../shared/conversation-starter.tsx';
import { Icon, type IconName } from '../shared/icon.tsx';
import { WorkspaceEmptyState } from '../shared/workspace-empty-state.tsx';
import type { InteractionMode } from './draft-interactions.ts';
import type { GeoMapRuntime, MapEvent } from './geo-map-runtime.ts';
import { LayerToggle } from './layer-toggle.tsx';
import { legendOf } from './legend.ts';
import { MapLegend } from './map-legend.tsx';
import { MapMount } from './map-mount.tsx';
import { MapRequestBanner } from './map-request-banner.tsx';
import { useAgentRequest } from './use-agent-request.ts';
import { useInteractionMode } from './use-interaction-mode.ts';
import { useScreenshots } from './use-screenshots.ts';

type MapPanelProps = Pick<CanvasRendererProps, 'session' | 'active' | 'onContextChange'> & {
  readonly envelope: VisualizationEnvelope;
};

/**
 * The order is that of the radio buttons. Each name is also the last part of a translation key, so
 * a new mode needs a text under geo.mode.
 */
const MODES: readonly (readonly [InteractionMode, IconName])[] = [
  ['browse', 'hand'],
  ['feature', 'pointer'],
  ['point', 'pin'],
  ['rectangle', 'selectBox'],
  ['viewport', 'maximize'],
];

/**
 * A map from the agent. Users look at it, select things on it for their next message, and answer the agent's questions
 * with it.
 */
export function MapPanel({ envelope, session, ...props }: MapPanelProps) {
  const { t } = useTranslation();
  const { scene, visualizationId } = envelope;
  if (!scene) {
    return <WorkspaceEmptyState mark="04" title={t('geo.emptyTitle')} description={t('geo.emptyDescription')} />;
  }
  // The key keeps draft, error and layer choices when only the revision changes, and starts afresh
  // for another session or visualization.
  return (
    <LiveMapPanel
      key={`${session.id}:${visualizationId}`}
      envelope={envelope}
      scene={scene}
      session={session}
      {...props}
    />
  );
}

/**
 * Holds the state of one map in one session. It is split from MapPanel so that its hooks run only
 * when there is a scene.
 */
function LiveMapPanel({ envelope, scene, session, active, onContextChange }: MapPanelProps & { scene: GeoScene }) {
  const { t } = useTranslation();
  const { startForUse } = useConversationStarter();
  // Undefined until the first envelope was applied, so every use below has to cope with a missing
  // runtime.
  const [runtime, setRuntime] = useState<GeoMapRuntime>();
  // A copy for display of what the runtime last reported. Clearing goes through the runtime, whose
  // event then sets this to null.
  const [draft, setDraft] = useState<GeoClientContext | null>(null);
  const [error, setError] = useState('');
  const [isBusy, setBusy] = useState(false);
  const [isShown, chooseLayer] = useLayerChoices(scene);

  /** Runs one task at a time and reports its failure. The draft is kept for another try. */
  const perform = async (work: () => Promise<void>) => {
    setBusy(true);
    setError('');
    try {
      await work();
    } catch (cause) {
      // The failure ends here, so the promise of perform resolves either way and the busy flag is
      // reset below.
      setError(failureText(cause));
    }
    setBusy(false);
  };

  const request = useAgentRequest({ session, envelope, runtime, perform, setError });
  const screenshots = useScreenshots({ session, envelope, runtime, active, setError });

  // Sees the current translation and callback on every event, while the subscription is renewed
  // only for another runtime.
  const hear = useEffectEvent((event: MapEvent) => {
    if (event.type === 'draft_changed') {
      setDraft(event.draft);
      onContextChange(undefined, event.draft ?? undefined);
      // Only a new draft removes the message. When a draft is dropped the error stays, so the user
      // can still read why.
      if (event.draft) setError('');
    }
    if (event.type === 'draft_stale') setError(t('geo.draftStale'));
    if (event.type === 'limit_reached') setError(t('geo.limitReached', { count: event.limit }));
    if (event.type === 'unselectable_layer') setError(t('geo.unselectableLayer', { layer: event.layerId }));
  });
  // What subscribe returns becomes the effect's cleanup, which ends the subscription before the
  // next one starts.
  useEffect(() => runtime?.subscribe((event) => hear(event)), [runtime]);

  // A waiting request takes part in choosing the mode, and the fieldset below is disabled for as
  // long as it waits.
  const [mode, setMode] = useInteractionMode(runtime, request.waiting);
  const chooseMode = (next: InteractionMode) => {
    setMode(next);
    setError('');
  };

  // Adds the current draft to the user's next message.
  function attach() {
    // Checked first, so that a full message neither starts a conversation nor creates a context.
    // At exactly the limit nothing more is accepted.
    if (mapContextStore.get(session.id).length >= GEO_CONTEXTS_PER_MESSAGE) return setError(t('geo.contextLimit'));
    // Taken at the click, before the first await. The task uses this draft and doesn't ask the
    // runtime for it again.
    const context = runtime?.getUserDraft();
    if (!context) return;
    void perform(async () => {
      const { mode, summary } = context;
      // The order matters: the conversation is started, then the context is created, and only its
      // id allows attaching it. The draft is cleared last, so a failure in any earlier step leaves
      // it on the map for another try.
      await startForUse(session.id);
      const { contextId } = await browserKernel.commands.geo.createContext(session.id, context);
      // The store gets only the id and what is needed to show the entry; the full context went to
      // the command above.
      mapContextStore.attach(session.id, { contextId, mode, summary });
      runtime?.clearUserDraft();
      chooseMode('browse');
    });
  }

  // While the agent waits for an answer, the modes and the toolbar's attach button are disabled,
  // and the main button in the tray submits to the agent instead of attaching.
  const isAsked = request.waiting !== undefined;
  const clear = () => runtime?.clearUserDraft();
  return (
    <div className="map-panel">
      {request.waiting && (
        <MapRequestBanner
          request={request.waiting}
          isBusy={isBusy}
          canSubmit={draft !== null}
          onSubmit={request.submit}
          onCancel={request.cancel}
        />
      )}
      <div className="view-tools map-toolbar">
        <fieldset className="map-modes" disabled={isAsked} aria-label={t('geo.modeSwitch')}>
          {MODES.map(([name, icon]) => (
            <label key={name} title={t(`geo.mode.${name}`)}>
              <input
                type="radio"
                aria-label={t(`geo.mode.${name}`)}
                name={`mode-${envelope.visualizationId}`}
                checked={mode === name}
                onChange={() => chooseMode(name)}
              />
              <Icon name={icon} />
              <span>{t(`geo.mode.${name}`)}</span>
            </label>
          ))}
        </fieldset>
        <span className="view-tools-space" />
        <span className="map-revision">rev {envelope.revision}</span>
        <IconButton icon="delete" label={t('geo.clear')} disabled={!draft} onClick={clear} />
        {scene.controls?.fitToData !== false && (
          <IconButton icon="fit" label={t('geo.fit')} onClick={() => runtime?.fitToData()} />
        )}
        <IconButton
          icon="image"
          label={t(screenshots.isCapturing ? 'geo.screenshotSaving' : 'geo.screenshot')}
          disabled={!runtime || screenshots.isCapturing}
          onClick={screenshots.save}
        />
        <Button variant="outline" disabled={!draft || isBusy || isAsked} onClick={attach}>
          {t('geo.attach')}
        </Button>
      </div>
      <MapMount envelope={envelope} session={session} active={active} onReady={setRuntime}>
        <MapLegend sections={legendOf(scene, isShown)} />
        {draft && (
          <div className="map-tray">
            <strong>{t(`geo.mode.${draft.mode}`)}</strong>
            <span className="map-summary" title={draft.summary}>
              {draft.summary}
            </span>
            <span className="note">
              {t('geo.contextMeta', { revision: draft.sceneRevision, count: draft.visibleLayerIds.length })}
            </span>
            <Button variant="quiet" onClick={clear}>
              {t('geo.clear')}
            </Button>
            <Button disabled={isBusy} onClick={isAsked ? request.submit : attach}>
              {t(isAsked ? 'geo.submit' : 'geo.attach')}
            </Button>
          </div>
        )}
        <div className="map-messages">
          {screenshots.notice && <p role="status">{screenshots.notice}</p>}
          <Alert>{error}</Alert>
        </div>
      </MapMount>
      {scene.layers.length > 0 && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: makes it scrollable with the keyboard.
        <ul className="map-layers" aria-label={t('geo.layers')} tabIndex={0}>
          {scene.layers.toReversed().map((layer) => (
            <LayerToggle
              key={layer.id}
              layer={layer}
              isShown={isShown(layer)}
              onVisibility={(isVisible) => {
                // Without a runtime the choice would change the checkbox but not the map, so the
                // click is ignored.
                if (!runtime) return;
                chooseLayer(layer.id, isVisible);
                runtime.setLayerVisibility(layer.id, isVisible);
              }}
            />
          ))}
        </ul>
      )}
      {scene.metadata.description && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: makes it scrollable with the keyboard.
        <section className="map-description" aria-label={t('geo.description')} tabIndex={0}>
          {scene.metadata.description}
        </section>
      )}
    </div>
  );
}

/** Like the map itself, this forgets the user's choice for a layer that is removed. */
function useLayerChoices({ layers }: GeoScene) {
  // Holds only layers that the user has switched; the others follow the scene, also when a new
  // revision changes their visibility.
  const [choices, setChoices]: [ReadonlyMap<string, boolean>, Dispatch<SetStateAction<ReadonlyMap<string, boolean>>>] =
    useState<ReadonlyMap<string, boolean>>(new Map());
  // With choices for a and b and a scene that has only a, one entry is kept. As 1 is less than 2,
  // the state is replaced during rendering and React renders again at once. Then 1 is not less
  // than 1, which ends the loop.
  const kept = [...choices].filter(([id]) => layers.some((layer) => layer.id === id));
  if (kept.length < choices.size) setChoices(new Map(kept));
  // The user's choice wins, even against the scene. Without one, a layer is hidden only if visible
  // is exactly false, so a layer that leaves it out is shown.
  const isShown = ({ id, visible }: GeoScene['layers'][number]) => choices.get(id) ?? visible !== false;
  // Copies the map, because React skips an update that returns the same object. Starting from the
  // former state keeps both of two quick choices.
  const choose = (id: string, isVisible: boolean) => setChoices((former) => new Map(former).set(id, isVisible));
  return [isShown, choose] as const;
}
