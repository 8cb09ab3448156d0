import { useCallback, useEffect, useState } from 'react';
import { asRecord } from '../../contracts/common.ts';
import type { PlatformOverview } from '../../contracts/platform-overview.ts';
import { failureCode } from '../i18n/failure-text.ts';
import { hindranceOf } from '../runtime/host-client.ts';
import { useHostReturn } from '../runtime/kernel-hooks.ts';
import { browserKernel } from '../runtime/page.ts';
import { useStoreSelector } from '../runtime/use-store.ts';

const ATTEMPTS = 4;
const PAUSE_MS = 1_000;

export interface OverviewReload {
  /** The latest one that has loaded. */
  readonly overview: PlatformOverview | undefined;
  readonly isLoading: boolean;
  readonly hasFailed: boolean;
  reload(): void;
  /** Shows an overview that a command returned, until the next one loads. */
  replace(overview: PlatformOverview): void;
}

/**
 * Loads what the modules offer the conversation in view or, without one, a new conversation. Loads it again when the
 * agent reports other tools, when the host becomes ready, when the conversation's folder is back after a failure, and
 * when `occasion` changes.
 */
export function usePlatformOverview(occasion: unknown): OverviewReload {
  const { session, runtime } = browserKernel.stores;
  const isHostReady = useStoreSelector(runtime, ({ health }) => health?.dataState === 'ready');
  /** The workbench already says so, and there is nothing to retry. */
  const isHostWaiting = useStoreSelector(runtime, ({ health }) => Boolean(health && hindranceOf(health)));
  const conversationId = useStoreSelector(session, ({ activeSessionId }) => activeSessionId);
  const observation = useStoreSelector(
    session,
    ({ activeSessionId, sessions }) => sessions.find(({ id }) => id === activeSessionId)?.capabilities?.toolObservation,
  );
  const isListed = useStoreSelector(session, ({ activeSessionId, workspaces }) =>
    workspaces.some(({ conversations }) => conversations.some(({ record }) => record.id === activeSessionId)),
  );
  const [count, setCount] = useState(0);
  const [overview, setOverview] = useState<PlatformOverview>();
  const [state, setState] = useState<'loading' | 'loaded' | 'failed'>('loading');

  const revision = observation?.revision;
  const isLive = observation?.live;
  useEffect(() => {
    let isLatest = true;
    setState('loading');
    readOverview(conversationId ?? undefined, () => isLatest).then(
      (answer) => {
        if (!isLatest) return;
        setOverview(answer);
        setState('loaded');
      },
      () => {
        if (isLatest) setState('failed');
      },
    );
    return () => {
      isLatest = false;
    };
  }, [conversationId, revision, isLive, isHostReady, occasion, count]);

  const reload = useCallback(() => setCount((former) => former + 1), []);
  useEffect(() => {
    if (isListed && state === 'failed') reload();
  }, [isListed]);
  useHostReturn(() => {
    if (state === 'failed') reload();
  });

  return {
    overview,
    isLoading: state === 'loading' || isHostWaiting,
    hasFailed: state === 'failed' && !isHostWaiting,
    reload,
    replace: setOverview,
  };
}

/** The host refuses for a moment while a workspace is being moved. Try again before bothering the user. */
async function readOverview(conversationId: string | undefined, isWanted: () => boolean): Promise<PlatformOverview> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await browserKernel.commands.platform.getOverview(conversationId);
    } catch (cause) {
      // This conversation will start with the same plan as a new one.
      if (failureCode(cause) === 'session_plan_missing') return browserKernel.commands.platform.getOverview();
      if (attempt === ATTEMPTS || !asRecord(cause)?.retryable || !isWanted()) throw cause;
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
    }
  }
}
