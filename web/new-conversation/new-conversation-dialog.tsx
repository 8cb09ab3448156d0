/*
 * Collects a conversation's place, model, modules and scope, and sends them to the host in the way
 * that the mode demands. The choices come from useSessionChoices, and each render derives from
 * them the problems that block submission. The function submit calls create, saveDefaults or
 * confirmConfiguration, which throw on failure, and turns what they throw into the error, the
 * refused place and the outdated state that the form shows. A quick creation takes the same path
 * while the dialog is hidden, and shows the form if it can't finish.
 */
import { type FormEvent, type SyntheticEvent, useEffect, useRef, useState } from 'react';
import { MAXIMUM_NAME_LENGTH } from '../../contracts/workspace.ts';
import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import { failureCode, failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { randomUuid } from '../runtime/identity.ts';
import { browserKernel } from '../runtime/page.ts';
import { bringIntoView } from '../shared/alert.tsx';
import { Button } from '../shared/button.tsx';
import { afterLastRun } from '../shared/last-run.ts';
import { ListboxSelect } from '../shared/listbox-select.tsx';
import { ModalDialog } from '../shared/modal-dialog.tsx';
import { endingWork } from '../shared/running-work.ts';
import { ChoiceProblems } from './choice-problems.tsx';
import { ModulePicker } from './module-picker.tsx';
import {
  assetProblems,
  DEFAULT_DOMAIN_ID,
  DEFAULT_TIME_ZONE,
  moduleGroups,
  profileFor,
  unavailableChoices,
} from './session-choices.ts';
import { TaskScopeFields } from './task-scope-fields.tsx';
import { useLocation } from './use-location.ts';
import { useSessionChoices } from './use-session-choices.ts';
import { WorkspaceLocationPicker } from './workspace-location-picker.tsx';

/**
 * "create" creates a conversation. "defaults" edits the defaults for a workspace's future conversations. "confirmation"
 * sets the configuration of an old conversation that has no fixed plan yet, so that it can start.
 */
export type NewConversationMode = 'create' | 'defaults' | 'confirmation';

/**
 * Choosing this option calls onAddModel and leaves the model as it is, so no model's reference may
 * have this value.
 */
const ADD_MODEL = '__add_model__';
/** The host's errors for folders that can't become a workspace. */
const PLACE_REFUSALS: readonly unknown[] = [
  'workspace_missing',
  'workspace_identity_conflict',
  'workspace_migration_required',
  'workspace_drive_away',
  'workspace_copy_ambiguous',
  'workspace_of_somebody_else',
  'EACCES',
  'EROFS',
];

/** The form for a conversation's workspace, model and fixed configuration. */
export function NewConversationDialog({
  open,
  mode,
  workspace,
  workspaces,
  confirmationId,
  quickCreate = false,
  onWorkspaceChange,
  onOpenChange,
  onCreated,
  onAddModel,
  onQuickCreateFinished,
}: {
  open: boolean;
  mode: NewConversationMode;
  /** Undefined while the location is a folder that is yet to become a workspace. */
  workspace: WorkspaceIndexEntry | undefined;
  workspaces: readonly WorkspaceIndexEntry[];
  /** The conversation to start in confirmation mode. */
  confirmationId?: string;
  /** Creates the conversation at once, without showing the form, if the workspace's defaults are complete. */
  quickCreate?: boolean;
  /**
   * Also called with undefined when a reload in create mode no longer finds the workspace.
   */
  onWorkspaceChange: (workspace: WorkspaceIndexEntry | undefined) => void;
  onOpenChange: (open: boolean) => void;
  /**
   * Called after a creation and after a confirmation, but not when defaults are saved. The flag is
   * true only if the form was skipped.
   */
  onCreated: (conversationId: string, isQuick: boolean) => void;
  onAddModel: () => void;
  /**
   * Called when the quick attempt ends, whether it succeeded, failed or was never sent.
   */
  onQuickCreateFinished: () => void;
}) {
  const { t, language } = useTranslation();
  const place = useLocation(workspace, workspaces, onWorkspaceChange);
  const [taskName, setTaskName] = useState('');
  const [isSubmitting, setSubmitting] = useState(false);
  // Takes the prop's first value and can only turn false afterwards, so setting quickCreate on a
  // mounted dialog has no effect.
  const [isQuick, setQuick] = useState(quickCreate);
  // In create mode the section starts closed, and opens by itself when a problem or an error needs
  // attention.
  const [isAdvancedOpen, setAdvancedOpen] = useState(mode !== 'create');
  const [error, setError] = useState('');
  // The host has refused a request because its revision was old. With a workspace, this blocks
  // submission until the configuration is reloaded.
  const [isOutdated, setOutdated] = useState(false);
  /** The error concerns the folder, and is shown beside it. */
  const [isPlaceRefused, setPlaceRefused] = useState(false);
  // A ref, because it must change at once and without another render. It lets the quick attempt be
  // decided only once.
  const isQuickDecided = useRef(false);
  /** A repeated request keeps its id, so that the host returns the conversation that it has already created. */
  const requestIds = useRef(new Map<string, string>());

  const { models, modules, choices, change, isLoading, loadError, reload } = useSessionChoices(open, workspace, () => {
    setError('');
    setOutdated(false);
  });
  const { model, scope } = choices;
  const defaults = workspace?.defaults;
  const profile = profileFor(defaults?.profile, scope, choices.modules);
  const domainId = defaults?.domainId ?? DEFAULT_DOMAIN_ID;

  const options = [
    ...models.map(({ reference, ...texts }) => ({ value: reference, ...texts })),
    { value: ADD_MODEL, label: t('sessions.addModel') },
  ];
  // An empty model means that none is chosen yet, which isn't an unknown model. It blocks
  // submission through its own condition below.
  const isModelUnknown = !isLoading && model !== '' && !options.some(({ value }) => value === model);
  const groups = moduleGroups(modules);
  const damaged = assetProblems(choices.modules, modules, t, language);
  // While the modules are loading, a valid choice could look unavailable, so nothing is reported
  // yet.
  const unavailable = isLoading ? [] : unavailableChoices(choices.modules, modules);
  const hasProblem = isModelUnknown || damaged.length > 0 || unavailable.length > 0;
  // An outdated state matters only with a workspace, because the revision belongs to one. The
  // place matters only in create mode, because the other modes send the id of an existing
  // workspace.
  const canSubmit =
    !isSubmitting &&
    !isLoading &&
    loadError === undefined &&
    !(isOutdated && workspace) &&
    model !== '' &&
    !hasProblem &&
    (mode !== 'create' || place.isKnown);

  // Runs only when one of these values changes, so the user can close the section again while the
  // same problem lasts.
  useEffect(() => {
    if (hasProblem || loadError !== undefined) setAdvancedOpen(true);
  }, [hasProblem, loadError]);

  // Has no dependency list, so it runs after every render until loading ends, and then uses that
  // render's canSubmit and submit.
  useEffect(() => {
    if (!open || !isQuick || isLoading || isQuickDecided.current) return;
    // Must be set before submit is called. Submitting makes canSubmit false, and the next render
    // would otherwise take the other branch and show the form during the request.
    isQuickDecided.current = true;
    // All three must be stored with the workspace. If only the model is missing, for example, the
    // form opens even though the profile is complete.
    const isComplete = defaults?.profile && defaults.domainId && defaults.modelSpec;
    if (mode === 'create' && isComplete && canSubmit && !error) void submit();
    else {
      setAdvancedOpen(true);
      endQuickCreation();
    }
  });

  // Turning isQuick off reveals the dialog if the parent still has it open. After a success it
  // stays hidden, because create has already asked the parent to close it.
  function endQuickCreation() {
    setQuick(false);
    onQuickCreateFinished();
  }

  /** The dialog may be hidden behind this window. The form stays usable, and a second press brings a new dialog. */
  async function pickFolder(choose: () => Promise<string | null>) {
    setError('');
    try {
      const directory = await choose();
      // Without a chosen folder, the location stays as it was.
      if (!directory) return;
      place.change({ mode: 'folder' });
      place.changeDirectory(directory);
    } catch (cause) {
      setError(failureText(cause));
    }
  }

  /** The host has already made the change by now, so a failure here must not be reported as one of the change. */
  const refreshIndex = () => browserKernel.commands.session.list().catch(() => undefined);

  // The form passes its event, whose default action would load a new page. The quick creation
  // calls this without one.
  async function submit(event?: FormEvent) {
    event?.preventDefault();
    setSubmitting(true);
    setError('');
    try {
      if (mode === 'create') await create();
      else if (mode === 'defaults') await saveDefaults();
      else await confirmConfiguration();
    } catch (cause) {
      const code = failureCode(cause);
      // Only a creation without a workspace can be refused because of its folder. EACCES for a
      // known workspace, for example, is shown as a general error.
      const isAboutPlace = mode === 'create' && !workspace && PLACE_REFUSALS.includes(code);
      setError(failureText(cause, t('sessions.createFailed')));
      setPlaceRefused(isAboutPlace);
      // The refusal may name a workspace that the page doesn't know yet.
      if (isAboutPlace) void refreshIndex();
      // An error about the place appears beside the location picker, which is outside this
      // section.
      if (!isAboutPlace) setAdvancedOpen(true);
      // Assigned on every failure, so a different error also ends an earlier outdated state.
      setOutdated(code === 'workspace_revision_conflict');
    } finally {
      // Runs after success and failure alike. Here isQuick still has its value from the render
      // that started the request.
      setSubmitting(false);
      if (isQuick) endQuickCreation();
    }
  }

  const stopQuestion = {
    title: t(titleOf(mode, workspace)),
    text: t('workspaceFlow.stopSwitch'),
    consent: t('workspaceFlow.stopAndSwitch'),
  };

  async function create() {
    // A name of nothing but spaces counts as empty and gets a default, which depends on whether a
    // workspace exists.
    const name = taskName.trim() || t(workspace ? 'workspaceFlow.untitled' : 'workspaceFlow.initialAnalysis');
    const input = { workspace: place.target(), name, model, profile, domainId };
    const text = JSON.stringify(input);
    // The whole input is the key. Pressing again after a failure finds the same id, a changed name
    // gets a new one, and changing the name back finds the first id again. The id is stored before
    // the request, so a failed request keeps it.
    const requestId = requestIds.current.get(text) ?? randomUuid();
    requestIds.current.set(text, requestId);
    const { session: commands } = browserKernel.commands;
    // An agent may still be working in a folder that was renamed.
    const session = await endingWork(async (_, work) => {
      // Closes one conversation after the other. If one can't be closed, the error ends the loop
      // and nothing is created.
      for (const { conversationId } of work) await commands.close(conversationId, true);
      return commands.create({ ...input, requestId });
    }, stopQuestion);
    // Comes before the refresh, whose failure is ignored, so the page knows the new session in any
    // case.
    browserKernel.dispatch({ type: 'session/created', session });
    await refreshIndex();
    // The model and the name don't carry over to the next conversation. The empty model also
    // blocks another submission until one is set.
    change({ model: '' });
    setTaskName('');
    onOpenChange(false);
    onCreated(session.id, isQuick);
  }

  async function saveDefaults() {
    // Without a revision, the host would have nothing to compare, so no request is sent.
    if (!workspace || workspace.defaultsRevision === null) throw new Error(t('workspaceFlow.reload'));
    // Replaces the domain, model and profile together. The revision tells the host which state of
    // the defaults the user has edited.
    await browserKernel.commands.session.updateWorkspace(workspace.id, {
      expectedDefaultsRevision: workspace.defaultsRevision,
      defaults: { domainId, modelSpec: model, profile },
    });
    await refreshIndex();
    onOpenChange(false);
  }

  async function confirmConfiguration() {
    // This mode depends on the revision of the workspace itself, and not on that of its defaults.
    if (!workspace || workspace.revision === null || !confirmationId) throw new Error(t('workspaceFlow.reload'));
    const { session } = browserKernel.commands;
    // Sent only while stopCurrent is false. A call that stops running work carries just that flag.
    const confirmCurrentConfiguration = {
      expectedRevision: workspace.revision,
      domainId,
      modelSpec: model,
      profile,
    };
    // When the host refuses to end something, it has already stored the configuration.
    const activate = (stopCurrent: boolean) =>
      session.activate(confirmationId, stopCurrent ? { stopCurrent } : { confirmCurrentConfiguration });
    await afterLastRun(session, [workspace.id], () => endingWork(activate, stopQuestion));
    await refreshIndex();
    onCreated(confirmationId, false);
    onOpenChange(false);
  }

  // Asks for the list directly, because it needs the result and must report a failure, which
  // refreshIndex would swallow.
  async function reloadConfiguration() {
    try {
      const { workspaces: current } = await browserKernel.commands.session.list();
      const fresh = current.find(({ id }) => id === workspace?.id);
      // In create mode a vanished workspace leaves the form without one, so the user can choose
      // another place. The other modes can't go on without it.
      if (!fresh && mode !== 'create') throw new Error(t('workspaceFlow.reload'));
      onWorkspaceChange(fresh);
      // Reached only after the fresh entry is handed over. If the list can't be loaded, submission
      // stays blocked and the button remains.
      setOutdated(false);
      setError('');
    } catch (cause) {
      setError(failureText(cause));
    }
  }

  // Undefined where the page runs without the desktop bridge. The location picker then gets no
  // function for choosing a folder.
  const selectFolder = window.orbanquelDesktop?.selectWorkspaceDirectory;
  // Lets the summary mention the task context while the section is closed.
  const hasContext = scope.city || scope.spatialScope || scope.start;
  // The same text is shown in only one of two places. If the place is refused, it goes beside the
  // picker, and the general alert is left to a loading error. Otherwise the form's own error comes
  // before the loading error.
  const placeError = isPlaceRefused ? error : '';
  const shownError = (!placeError && error) || loadError;

  /** An error about the previous folder doesn't apply to the new one. */
  function changingPlace<Change>(change: (changed: Change) => void) {
    return (changed: Change) => {
      // Errors that don't concern the place, such as an outdated revision, stay visible.
      if (placeError) setError('');
      change(changed);
    };
  }

  return (
    <ModalDialog
      open={open && !isQuick}
      // Closing the form wouldn't cancel the request that is being sent.
      onOpenChange={(isOpen) => !isSubmitting && onOpenChange(isOpen)}
      className="new-conversation"
      title={t(titleOf(mode, workspace))}
    >
      <form onSubmit={submit}>
        {mode === 'create' ? (
          <WorkspaceLocationPicker
            workspace={workspace}
            workspaces={workspaces}
            location={place.location}
            isBusy={isSubmitting}
            error={placeError}
            onWorkspaceChange={changingPlace(onWorkspaceChange)}
            onChange={changingPlace(place.change)}
            onDirectoryChange={changingPlace(place.changeDirectory)}
            onPickFolder={selectFolder && (() => void pickFolder(selectFolder))}
          />
        ) : (
          <p>
            <b>{workspace?.name}</b>
            <br />
            {t(mode === 'confirmation' ? 'workspaceFlow.missingPlan' : 'workspaceFlow.futureOnly')}
          </p>
        )}

        <div className="new-conversation-model">
          <ListboxSelect
            compact
            portal
            label={t('sessions.model')}
            value={model}
            options={options}
            placeholder={isLoading ? t('sessions.loadingModels') : model || t('sessions.noModels')}
            disabled={isLoading || isSubmitting}
            onChange={(value) => (value === ADD_MODEL ? onAddModel() : change({ model: value }))}
          />
          {!isLoading && models.length === 0 ? (
            <Button variant="outline" onClick={onAddModel}>
              {t('sessions.addModel')}
            </Button>
          ) : (
            <small>
              {t(model && model === defaults?.modelSpec ? 'workspaceFlow.defaultModel' : 'workspaceFlow.sessionModel')}
            </small>
          )}
        </div>

        <ChoiceProblems
          isModelUnknown={isModelUnknown}
          damaged={damaged}
          unavailable={unavailable}
          onRemove={(id) => change({ modules: new Map([...choices.modules].filter(([other]) => other !== id)) })}
        />

        <details
          className="new-conversation-advanced"
          open={isAdvancedOpen}
          onToggle={({ currentTarget }) => setAdvancedOpen(currentTarget.open)}
          onInvalidCapture={openSection}
        >
          <summary>
            {t('workspaceFlow.advanced')}
            <small>
              {t('workspaceFlow.configurationSummary', { count: choices.modules.size })}
              {hasContext && ` · ${t('sessions.taskContext')}`}
            </small>
          </summary>
          <div className="new-conversation-section">
            {mode === 'create' && (
              <label>
                <span className="field-label">{t('sessions.taskName')}</span>
                <input
                  className="text-field"
                  value={taskName}
                  maxLength={MAXIMUM_NAME_LENGTH}
                  placeholder={t(workspace ? 'sessions.taskNamePlaceholder' : 'workspaceFlow.initialAnalysis')}
                  onChange={({ target }) => setTaskName(target.value)}
                />
              </label>
            )}
            {groups.length > 0 && (
              <ModulePicker groups={groups} choice={choices.modules} onChange={(next) => change({ modules: next })} />
            )}
            <details onInvalidCapture={openSection}>
              <summary>{t('sessions.taskContext')}</summary>
              <TaskScopeFields
                scope={scope}
                timeZone={defaults?.profile?.task.timeRange?.timezone ?? DEFAULT_TIME_ZONE}
                onChange={(changed) => change({ scope: { ...scope, ...changed } })}
              />
            </details>
          </div>
        </details>

        {shownError && (
          <div ref={bringIntoView} className="new-conversation-alert" role="alert">
            <p className="alert">{shownError}</p>
            {isOutdated && workspace && (
              <Button variant="outline" onClick={() => void reloadConfiguration()}>
                {t('workspaceFlow.reloadConfiguration')}
              </Button>
            )}
            {loadError !== undefined && (
              <Button variant="outline" onClick={reload}>
                {t('common.retry')}
              </Button>
            )}
          </div>
        )}

        <div className="new-conversation-actions">
          <Button variant="quiet" disabled={isSubmitting} onClick={() => onOpenChange(false)}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" disabled={!canSubmit}>
            {t(isSubmitting ? 'common.saving' : submitLabelOf(mode, workspace))}
          </Button>
        </div>
      </form>
    </ModalDialog>
  );
}

/**
 * Returns a key for t. In create mode, a missing workspace means that the folder is yet to be
 * opened as one.
 */
function titleOf(mode: NewConversationMode, workspace: WorkspaceIndexEntry | undefined) {
  if (mode === 'defaults') return 'workspaceFlow.defaults';
  if (mode === 'confirmation') return 'workspaceFlow.confirmation';
  return workspace ? 'workspaceFlow.newConversation' : 'workspaceFlow.openWorkspace';
}

/**
 * Distinguishes the same cases as titleOf. A new mode would silently get the texts for creation in
 * both functions, so extend them together.
 */
function submitLabelOf(mode: NewConversationMode, workspace: WorkspaceIndexEntry | undefined) {
  if (mode === 'defaults') return 'workspaceFlow.saveDefaults';
  if (mode === 'confirmation') return 'workspaceFlow.confirmActivate';
  return workspace ? 'workspaceFlow.create' : 'workspaceFlow.enterWorkspace';
}

/** Open the section, because the browser can't point out an invalid field in a closed one. */
function openSection({ currentTarget }: SyntheticEvent<HTMLDetailsElement>): void {
  // Changes the element directly. For the outer section, the toggle event that follows updates
  // isAdvancedOpen. The handlers listen in the capture phase because an invalid event doesn't
  // bubble, and a field in the inner section opens both.
  currentTarget.open = true;
}
