/*
 * Loads login state, overview, models and providers for the settings page, and returns them with
 * setters, so that callers can put in newer values without another request. One effect sends all
 * requests at once, and a change of conversation, data state or attempt counter runs it again.
 * Failures become text in the shared operations object. Earlier data stays in place during a
 * reload, when only the loading flags show that it may be outdated.
 */
import { useEffect, useState } from 'react';
import type { AvailableModel, ProviderSummary } from '../../contracts/model.ts';
import type { PlatformOverview } from '../../contracts/platform-overview.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';
import { useHostReturn } from '../runtime/kernel-hooks.ts';
import { browserKernel } from '../runtime/page.ts';
import { useStoreSelector } from '../runtime/use-store.ts';
import { type Operations, useOperations } from '../shared/use-operations.ts';

export interface SettingsData {
  readonly operations: Operations;
  readonly login: { readonly configured: boolean; readonly enabled: boolean };
  setLoginEnabled(enabled: boolean): void;
  /** The latest one that has loaded, if any. */
  readonly overview: PlatformOverview | undefined;
  setOverview(overview: PlatformOverview): void;
  readonly isOverviewLoading: boolean;
  /** The latest ones that have loaded, if any. */
  readonly models: readonly AvailableModel[] | undefined;
  setModels(models: readonly AvailableModel[]): void;
  readonly providers: readonly ProviderSummary[];
  setProviders(providers: readonly ProviderSummary[]): void;
  readonly areModelsLoading: boolean;
}

/**
 * What the settings page shows about the host. Each part appears as soon as it has loaded, even if others fail.
 * Everything is loaded again when another conversation comes into view, and when the host's data becomes ready.
 */
export function useSettingsData(session: ConversationView | undefined): SettingsData {
  const { t } = useTranslation();
  const operations = useOperations();
  // Both values start as false and stay so if the first request fails, so false may just mean that
  // nothing is known yet.
  const [login, setLogin] = useState({ configured: false, enabled: false });
  const [overview, setOverview] = useState<PlatformOverview>();
  const [models, setModels] = useState<readonly AvailableModel[]>();
  const [providers, setProviders] = useState<readonly ProviderSummary[]>([]);
  const [isOverviewLoading, setOverviewLoading] = useState(true);
  const [areModelsLoading, setModelsLoading] = useState(true);
  const dataState = useStoreSelector(browserKernel.stores.runtime, ({ health }) => health?.dataState);
  const { error, setError } = operations;
  const [attempt, setAttempt] = useState(0);
  useHostReturn(() => {
    // Any error in operations counts, not just one from loading. The number has no meaning of its
    // own: a new one makes the effect below run again.
    if (error) setAttempt(attempt + 1);
  });
  const conversationId = session?.id;

  useEffect(() => {
    const { platform } = browserKernel.commands;
    let isShown = true;
    // Turns a failed request into text instead of rejecting, so the steps chained below also run
    // after a failure and can end the loading state.
    async function read<Answer>(request: Promise<Answer>, take: (answer: Answer) => void): Promise<void> {
      try {
        const answer = await request;
        if (isShown) take(answer);
      } catch (cause) {
        if (isShown) setError(failureText(cause, t('settings.error.partial')));
      }
    }
    setError('');
    setOverviewLoading(true);
    setModelsLoading(true);
    void read(platform.getAuth(), setLogin);
    // A replaced run must leave the flag alone, because the next run has already raised it for its
    // own request.
    void read(platform.getOverview(), setOverview).then(() => isShown && setOverviewLoading(false));
    void Promise.all([
      read(platform.getAvailableModels(conversationId), setModels),
      read(platform.getModelProviders(), setProviders),
    ]).then(() => isShown && setModelsLoading(false));
    return () => {
      // From here on, late answers are dropped. Otherwise a slow model list for the former
      // conversation could replace the new one's.
      isShown = false;
    };
  }, [conversationId, dataState, attempt, setError]);

  return {
    operations,
    login,
    setLoginEnabled: (enabled) => setLogin((former) => ({ ...former, enabled })),
    overview,
    setOverview,
    isOverviewLoading,
    models,
    setModels,
    providers,
    setProviders,
    areModelsLoading,
  };
}
