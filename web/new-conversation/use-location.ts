import { useState } from 'react';
import type { CreationTarget } from '../../contracts/workspace.ts';
import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';

/** A folder that becomes a workspace when the conversation is created. */
export interface Location {
  /** With "folder" the directory already exists, with "new" it is created in the parent directory. */
  readonly mode: 'folder' | 'new';
  readonly directory: string;
  /** Empty to let the host choose. */
  readonly parent: string;
  readonly name: string;
}

const NO_LOCATION: Location = { mode: 'folder', directory: '', parent: '', name: '' };

/** Where the new conversation works: in a registered workspace, or else in a folder that the user names here. */
export function useLocation(
  workspace: WorkspaceIndexEntry | undefined,
  workspaces: readonly WorkspaceIndexEntry[],
  onWorkspaceChange: (workspace: WorkspaceIndexEntry | undefined) => void,
) {
  const [location, setLocation] = useState(NO_LOCATION);
  const { mode, directory, name } = location;

  return {
    location,
    isKnown: workspace !== undefined || (name.trim() !== '' && (mode === 'new' || directory.trim() !== '')),
    target: () => targetOf(workspace, location),
    change(changed: Partial<Location>): void {
      setLocation((former) => ({ ...former, ...changed }));
    },
    /**
     * Selects the workspace if the folder is already registered. Otherwise names the new workspace after the folder,
     * unless the user has entered a name.
     */
    changeDirectory(entered: string): void {
      const directory = unquoted(entered);
      const path = normalized(directory);
      const registered = workspaces.find(
        (entry) => entry.availability === 'ready' && entry.kind !== 'standalone' && entry.path === path,
      );
      setLocation((former) => {
        const isNamedByUser = former.name.trim() !== '' && former.name !== lastName(normalized(former.directory));
        return { ...former, directory, name: registered || isNamedByUser ? former.name : lastName(path) };
      });
      if (registered !== workspace) onWorkspaceChange(registered);
    },
  };
}

function targetOf(workspace: WorkspaceIndexEntry | undefined, location: Location): CreationTarget {
  const name = location.name.trim();
  if (workspace) {
    // These are missing only if the workspace isn't ready. The host then refuses it with its own message.
    const { id, revision, defaultsRevision } = workspace;
    return {
      kind: 'existing',
      workspaceId: id,
      expectedRevision: revision ?? 0,
      defaultsRevision: defaultsRevision ?? 0,
    };
  }
  if (location.mode === 'folder') return { kind: 'folder', name, directory: location.directory.trim() };
  const parentDirectory = unquoted(location.parent).trim();
  return { kind: 'new', name, ...(parentDirectory && { parentDirectory }) };
}

/** The Windows Explorer copies paths with quotation marks. */
function unquoted(path: string): string {
  return path.replace(/^\s*"(.+)"\s*$/, '$1');
}

/** Writes a path as the host writes those of its workspaces. */
function normalized(path: string): string {
  return path.trim().replaceAll('\\', '/').replace(/\/$/, '');
}

function lastName(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1);
}
