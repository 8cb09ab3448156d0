import { useCallback, useEffect, useRef, useState } from 'react';
import { failureText } from '../i18n/failure-text.ts';
import { useHostReturn } from '../runtime/kernel-hooks.ts';
import { browserKernel } from '../runtime/page.ts';
import type { FileListing } from '../runtime/session-commands.ts';
import { useStoreSelector } from '../runtime/use-store.ts';
import { useFileMoments } from '../shared/use-file-version.ts';

interface FileListingState {
  /** The folder's path as the host returned it, or undefined before the first listing. */
  readonly folder: string | undefined;
  readonly items: FileListing['items'];
  readonly isLoading: boolean;
  /** Empty if the failure has no message. */
  readonly error: string | undefined;
  setError(error: string | undefined): void;
  /** Without a path, lists the workspace itself. */
  list(path?: string): Promise<void>;
}

/**
 * Lists the files of one folder. This is the conversation's workspace whenever the list is opened or the conversation
 * moves to another one, and then the folder that the user goes to. The list is loaded again when an agent may have made
 * files, and when the conversation gets attachments, because they are files of the workspace.
 */
export function useFileListing(
  conversationId: string | undefined,
  workspace: string | undefined,
  isOpen: boolean,
): FileListingState {
  const [listing, setListing] = useState<{ readonly owner: string; readonly answer: FileListing }>();
  const [isLoading, setLoading] = useState(false);
  const [error, setError] = useState<string>();
  /** Only the latest request counts, so that an earlier folder never appears with a newer conversation. */
  const latest = useRef(0);
  const isBusy = useRef(false);
  const asked = useRef<string>(undefined);

  const list = useCallback(
    async (path?: string) => {
      latest.current += 1;
      asked.current = path;
      const request = latest.current;
      setError(undefined);
      setLoading(conversationId !== undefined);
      if (!conversationId) return;
      isBusy.current = true;
      try {
        const answer = await browserKernel.commands.session.listFiles(conversationId, path);
        if (request === latest.current) setListing({ owner: conversationId, answer });
      } catch (cause) {
        if (request !== latest.current) return;
        setListing((former) => former && { ...former, answer: { ...former.answer, items: [] } });
        setError(failureText(cause, ''));
      } finally {
        if (request === latest.current) {
          isBusy.current = false;
          setLoading(false);
        }
      }
    },
    [conversationId],
  );

  useEffect(() => {
    if (isOpen) void list();
  }, [isOpen, list, workspace]);

  const revision = useStoreSelector(
    browserKernel.stores.session,
    ({ attachmentRevisionBySession }) => (conversationId && attachmentRevisionBySession[conversationId]) || 0,
  );
  const known = useRef({ conversationId, revision });
  const current = listing?.owner === conversationId ? listing?.answer : undefined;
  const folder = current?.path;
  useFileMoments(isOpen ? conversationId : undefined, () => {
    // What went wrong stays for the user to read, and a folder that is being opened is new anyway.
    if (!isBusy.current && error === undefined) void list(folder);
  });
  useHostReturn(() => {
    if (isOpen && error !== undefined) void list(asked.current);
  });
  useEffect(() => {
    const isNews = known.current.conversationId === conversationId && known.current.revision !== revision;
    known.current = { conversationId, revision };
    if (isNews && isOpen && revision !== 0) void list(folder);
  }, [conversationId, revision, isOpen, list, folder]);

  return { folder, items: current?.items ?? [], isLoading, error, setError, list };
}
