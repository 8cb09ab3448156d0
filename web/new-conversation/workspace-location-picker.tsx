/*
 * Shows either the chosen location as a card or the ways to choose one. The workspace and the
 * location belong to the caller: choices go out through the callbacks and come back as props. The
 * component itself only remembers whether the name is being edited, whether the path is being
 * typed and which refusal it saw last. Opening a folder uses the system's dialog where there is
 * one, and otherwise a text field for the path.
 */
import { useState } from 'react';
import { MAXIMUM_NAME_LENGTH } from '../../contracts/workspace.ts';
import type { ConversationIndexEntry, WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { Alert } from '../shared/alert.tsx';
import { Button, IconButton } from '../shared/button.tsx';
import { copyText } from '../shared/copy-text.ts';
import { Icon } from '../shared/icon.tsx';
import type { Location } from './use-location.ts';

/** Offers recent workspaces and ways to choose another folder, or shows the choice. */
export function WorkspaceLocationPicker({
  workspace,
  workspaces,
  location,
  isBusy,
  error,
  onWorkspaceChange,
  onChange,
  onDirectoryChange,
  onPickFolder,
}: {
  /**
   * Takes precedence over `location`: while it is set, the card shows its name and path.
   */
  workspace: WorkspaceIndexEntry | undefined;
  workspaces: readonly WorkspaceIndexEntry[];
  location: Location;
  isBusy: boolean;
  /** Why the host refuses the folder, or empty. */
  error: string;
  onWorkspaceChange: (workspace: WorkspaceIndexEntry | undefined) => void;
  onChange: (change: Partial<Location>) => void;
  /**
   * Separate from `onChange`, because a new directory can also rename the location or select a
   * registered workspace, as `changeDirectory` in use-location.ts does.
   */
  onDirectoryChange: (directory: string) => void;
  /** Undefined where the system's folder dialog isn't available. */
  onPickFolder: (() => void) | undefined;
}) {
  const { t } = useTranslation();
  // Applies to a folder that isn't registered yet. It ends when the name field loses focus,
  // whereas a new folder shows its name field all the time.
  const [isNaming, setNaming] = useState(false);
  // Stays true until the user confirms the path, even if the typed path selects a workspace in the
  // meantime.
  const [isTyping, setTyping] = useState(false);
  // The mode can still be "new" when a workspace is given, and the workspace then wins.
  const isNew = !workspace && location.mode === 'new';
  // The first character typed as a directory already counts as a choice and brings up the card.
  // That is why the path field is rendered outside of both branches.
  const isChosen = workspace !== undefined || isNew || location.directory !== '';
  // For a new folder this is the parent, not the folder itself. If it is empty, the card shows the
  // text for the default parent and no copy button.
  const path = workspace?.path ?? (isNew ? location.parent : location.directory);
  const recent = recentWorkspaces(workspaces);

  // Show the field again, so that the user can correct the path.
  const [refusal, setRefusal] = useState(error);
  // Setting state during rendering makes React render again at once, and remembering the error
  // ends this after one round. Because only a change of the error counts, the user can close the
  // field while the same error is still shown.
  if (refusal !== error) {
    setRefusal(error);
    if (error && !onPickFolder) setTyping(true);
  }

  // With a system dialog, the present choice is left as it is when the dialog is requested.
  // Without one, the choice is cleared first, and then the empty path field opens.
  function changeFolder() {
    if (onPickFolder) return onPickFolder();
    // Otherwise the card would go on showing the workspace instead of the folder being typed.
    onWorkspaceChange(undefined);
    // The path field is only rendered in this mode, so after "new" it would stay hidden.
    onChange({ mode: 'folder' });
    // Also removes the name that was taken from the previous folder.
    onDirectoryChange('');
    setTyping(true);
  }

  return (
    <section className="location" aria-label={t('workspaceFlow.workspace')}>
      {isChosen ? (
        <div className="location-card">
          <Icon name="workspace" />
          <div className="location-texts">
            {isNew || (isNaming && !workspace) ? (
              <input
                className="text-field"
                aria-label={t('workspaceFlow.name')}
                placeholder={t('workspaceFlow.name')}
                value={location.name}
                required
                maxLength={MAXIMUM_NAME_LENGTH}
                // biome-ignore lint/a11y/noAutofocus: the user asked for it, or a new folder needs only this field.
                autoFocus
                onChange={({ target }) => onChange({ name: target.value })}
                onBlur={() => setNaming(false)}
              />
            ) : (
              <b>{workspace?.name ?? location.name}</b>
            )}
            <small title={path || undefined}>{path ? shortPath(path) : t('workspaceFlow.defaultParent')}</small>
          </div>
          {!isNew && !workspace && !isNaming && (
            <IconButton icon="edit" label={t('workspaceFlow.editName')} onClick={() => setNaming(true)} />
          )}
          {path && <CopyPathButton path={path} />}
          <Button variant="outline" disabled={isBusy} onClick={changeFolder}>
            {t('workspaceFlow.changeFolder')}
          </Button>
        </div>
      ) : (
        <>
          {recent.length > 0 && (
            <div>
              <span className="field-label">{t('workspaceFlow.recent')}</span>
              <div className="location-recent">
                {recent.map((entry) => (
                  <button key={entry.id} type="button" onClick={() => onWorkspaceChange(entry)}>
                    <Icon name="workspace" />
                    <b>{entry.name}</b>
                    <small title={entry.path}>
                      <bdi>{shortPath(entry.path)}</bdi>
                    </small>
                  </button>
                ))}
              </div>
            </div>
          )}
          <div className="location-ways">
            <Button variant="outline" disabled={isBusy} onClick={onPickFolder ?? (() => setTyping(true))}>
              <Icon name="folder" />
              {t('workspaceFlow.openFolder')}
            </Button>
            <Button variant="outline" disabled={isBusy} onClick={() => onChange({ mode: 'new' })}>
              <Icon name="plus" />
              {t('workspaceFlow.createDirectory')}
            </Button>
          </div>
        </>
      )}
      {/* Stay open while the user types, even if the path so far is that of a registered workspace. */}
      {isTyping && location.mode === 'folder' && (
        <div className="location-path">
          <label>
            <span className="field-label">{t('workspaceFlow.directory')}</span>
            <input
              className="text-field"
              value={location.directory}
              aria-invalid={error !== ''}
              placeholder={t('workspaceFlow.directoryPlaceholder')}
              // biome-ignore lint/a11y/noAutofocus: the user asked for this field.
              autoFocus
              onChange={({ target }) => onDirectoryChange(target.value)}
            />
          </label>
          <Button variant="outline" disabled={!location.directory.trim()} onClick={() => setTyping(false)}>
            {t('workspaceFlow.useDirectory')}
          </Button>
        </div>
      )}
      {isNew && (
        <details open={error !== '' || undefined}>
          <summary>{t('workspaceFlow.parent')}</summary>
          <input
            className="text-field"
            aria-label={t('workspaceFlow.parent')}
            placeholder={t('workspaceFlow.defaultParent')}
            aria-invalid={error !== ''}
            value={location.parent}
            onChange={({ target }) => onChange({ parent: target.value })}
          />
        </details>
      )}
      <Alert>{error}</Alert>
    </section>
  );
}

/**
 * Reports the result through its label: after a failed copy it says so until a later copy
 * succeeds.
 */
function CopyPathButton({ path }: { path: string }) {
  const { t } = useTranslation();
  const [hasFailed, setFailed] = useState(false);
  return (
    <IconButton
      icon="copy"
      label={t(hasFailed ? 'workspaceFlow.copyFailed' : 'workspaceFlow.copyPath')}
      onClick={() =>
        copyText(path).then(
          () => setFailed(false),
          () => setFailed(true),
        )
      }
    />
  );
}

/** Returns the workspaces that are ready, most recently used first. */
function recentWorkspaces(workspaces: readonly WorkspaceIndexEntry[]): WorkspaceIndexEntry[] {
  // Leaves out the same entries as `changeDirectory` in use-location.ts does when it looks for a
  // registered folder. The filter creates a new array, so sorting doesn't reorder the caller's
  // list.
  return workspaces
    .filter((entry) => entry.availability === 'ready' && entry.kind !== 'standalone')
    .map((entry) => ({ entry, time: latestTime(entry) }))
    .sort((one, other) => other.time - one.time)
    .map(({ entry }) => entry);
}

/**
 * The creation time counts too, so a new workspace without conversations still ranks by its age.
 * For a workspace created on 1 January with conversations on 1 March and without a time, the
 * result is 1 March.
 */
function latestTime(workspace: WorkspaceIndexEntry): number {
  const conversations: readonly ConversationIndexEntry[] = workspace.conversations;
  const created = workspace.availability === 'ready' ? workspace.createdAt : '';
  const times = [created, ...conversations.map(({ lastConversationAt }) => lastConversationAt ?? '')];
  // An empty or unreadable time parses to NaN and becomes 0. A single NaN would make the maximum
  // NaN and upset the sorting.
  return Math.max(...times.map((time) => Date.parse(time) || 0));
}

/** Shortens a long path to its end, which says more than its beginning. */
function shortPath(path: string): string {
  // Typed paths may contain backslashes, so both separators count. "D:/work/city/roads" has four
  // parts and stays whole. "/srv/data/city/roads" has five, because the part before the first
  // slash is empty, and becomes "…/data/city/roads".
  const parts = path.split(/[/\\]/);
  return parts.length > 4 ? `…/${parts.slice(-3).join('/')}` : path;
}
