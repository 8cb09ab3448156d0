import { useEffect, useRef, useState } from 'react';
import type { ProviderSummary } from '../../contracts/model.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { useHostReturn } from '../runtime/kernel-hooks.ts';
import { browserKernel } from '../runtime/page.ts';
import type { DiscoveredModels } from '../runtime/platform-commands.ts';
import { LOCAL_MODEL_SERVICE_URLS } from '../shared/models.ts';
import { detailsBody, type ModelDetails, NO_DETAILS } from './model-details.tsx';

type SetupMode = 'provider' | 'local' | 'custom';
export type LocalPreset = keyof typeof LOCAL_MODEL_SERVICE_URLS;

/** The fields for all three ways to connect a model. */
interface SetupDraft extends ModelDetails {
  readonly provider: string;
  readonly modelId: string;
  readonly api: string;
  readonly baseUrl: string;
  readonly apiKey: string;
  readonly preset: LocalPreset;
  /** Whether the context window was entered for Ollama, and not by the user. */
  readonly isOllamaWindow: boolean;
}

const EMPTY_FIELDS = { ...NO_DETAILS, provider: '', modelId: '', baseUrl: '', apiKey: '' };
const EMPTY_DRAFT: SetupDraft = { ...EMPTY_FIELDS, api: 'openai-responses', preset: 'other', isOllamaWindow: false };
const KNOWN_SERVICES = ['ollama', 'lmstudio'] as const;

export type ModelSetup = ReturnType<typeof useModelSetup>;

/** The state of the dialog that connects models. `onConfigured` receives the name of what was connected. */
export function useModelSetup(isOpen: boolean, onConfigured: (name: string) => void) {
  const { t } = useTranslation();
  const { platform } = browserKernel.commands;
  const [mode, setMode] = useState<SetupMode>('provider');
  const [fields, setFields] = useState(EMPTY_DRAFT);
  const [providers, setProviders] = useState<readonly ProviderSummary[]>([]);
  const [isLoading, setLoading] = useState(false);
  const [isSaving, setSaving] = useState(false);
  const [error, setError] = useState('');
  const [found, setFound] = useState<DiscoveredModels>();
  const [isDetecting, setDetecting] = useState(false);
  /** Rises whenever the answer of an earlier detection becomes useless. */
  const detection = useRef(0);

  const change = (changes: Partial<SetupDraft>) => setFields((former) => changed(former, changes));
  const chosenProvider = providers.find(({ id }) => id === fields.provider) ?? providers[0];
  const draft = mode === 'provider' ? { ...fields, provider: chosenProvider?.id ?? '' } : fields;
  const typedProvider = providers.find(({ id }) => id === draft.provider.trim().toLowerCase());

  useEffect(() => {
    forgetDetection();
    if (!isOpen) return;
    setMode('provider');
    change({ apiKey: '' });
    return loadProviders();
  }, [isOpen]);

  useHostReturn(() => {
    if (isOpen && error && providers.length === 0) loadProviders();
  });

  function loadProviders(): () => void {
    let isWanted = true;
    setError('');
    setLoading(true);
    platform
      .getModelProviders()
      .then((all) => {
        if (isWanted) setProviders(all.filter(({ authMethods }) => authMethods.includes('api_key')));
      })
      .catch((cause) => {
        if (isWanted) setError(failureText(cause, t('model.error.providers')));
      })
      .finally(() => {
        if (isWanted) setLoading(false);
      });
    return () => {
      isWanted = false;
    };
  }

  function forgetDetection() {
    detection.current += 1;
    setFound(undefined);
    setDetecting(false);
  }

  function resetDetection() {
    forgetDetection();
    change({ modelId: '' });
    setError('');
  }

  /** Runs a detection. Its result is used only if nothing has been changed or started since. */
  async function detecting(look: () => Promise<Partial<SetupDraft> & { found: DiscoveredModels }>) {
    resetDetection();
    const mine = detection.current;
    setDetecting(true);
    const answer = await look().catch((cause) => failureText(cause, t('model.local.error')));
    if (detection.current !== mine) return;
    setDetecting(false);
    if (typeof answer === 'string') {
      setError(answer);
      return;
    }
    const { found: discovered, ...changes } = answer;
    setFound(discovered);
    change({ ...changes, baseUrl: discovered.baseUrl, modelId: discovered.models[0]?.id ?? '' });
    setFields((draft) => withOllamaWindow(draft, discovered));
  }

  /** Asks the service at the address or, without an address, looks for local services. */
  function detect() {
    const { baseUrl, apiKey } = draft;
    if (!baseUrl.trim()) return searchLocalServices();
    const key = apiKey.trim() ? { apiKey } : {};
    void detecting(async () => ({ found: await platform.discoverLocalModels({ baseUrl, ...key }) }));
  }

  /** Looks for services at their usual addresses. */
  function searchLocalServices() {
    void detecting(async () => {
      const answers = await Promise.all(
        KNOWN_SERVICES.map((preset) =>
          platform.discoverLocalModels({ baseUrl: LOCAL_MODEL_SERVICE_URLS[preset] }).then(
            (service) => [{ preset, found: service }],
            () => [],
          ),
        ),
      );
      const services = answers.flat();
      const service = services.find(({ found: { models } }) => models.length > 0) ?? services[0];
      if (!service) throw new Error(t('model.local.noneFound'));
      return service;
    });
  }

  function switchMode(next: SetupMode) {
    if (next === mode) return;
    resetDetection();
    setMode(next);
    const isLocalInvolved = next === 'local' || mode === 'local';
    change(isLocalInvolved ? { ...EMPTY_FIELDS, preset: 'other' } : { provider: '', modelId: '' });
  }

  async function save() {
    setSaving(true);
    setError('');
    try {
      if (mode === 'provider') {
        const { name, id } = await platform.connectModelProvider(draft.provider, draft.apiKey);
        change({ apiKey: '' });
        onConfigured(name || id);
      } else {
        const { provider, api, modelId, baseUrl, apiKey } = draft;
        // Custom services have no field for the maximum output, so drop what was entered for another one.
        const details = mode === 'custom' ? { ...draft, maxTokens: '' } : draft;
        const body = { modelId, baseUrl, ...detailsBody(details), ...(apiKey.trim() && { apiKey }) };
        const { reference } = await (mode === 'local'
          ? platform.addLocalModel(body)
          : platform.addModel({ ...body, provider, api }));
        change(EMPTY_FIELDS);
        onConfigured(reference);
      }
    } catch (cause) {
      setError(failureText(cause, t(mode === 'provider' ? 'model.error.connect' : 'model.error.add')));
    } finally {
      setSaving(false);
    }
  }

  /** Whether the host already has a key for the provider that the user typed. */
  const hasCredential = mode === 'custom' && typedProvider?.custom === true && typedProvider.connected;
  return {
    mode,
    switchMode,
    draft,
    change,
    providers,
    isLoading,
    reloadProviders: () => void loadProviders(),
    isSaving,
    error,
    hasCredential,
    isComplete: !isSaving && !isLoading && !isDetecting && isComplete(mode, draft, found, hasCredential),
    save,
    found,
    isDetecting,
    detect,
    choosePreset(preset: LocalPreset) {
      resetDetection();
      // Clear the key, because it must not be sent to another service unless the user enters it there.
      change({ preset, baseUrl: LOCAL_MODEL_SERVICE_URLS[preset], apiKey: '' });
      setFields((draft) => withOllamaWindow(draft));
    },
    chooseModel(modelId: string) {
      change({ modelId });
      setFields((draft) => withOllamaWindow(draft, found));
    },
    changeService(changes: Partial<Pick<SetupDraft, 'baseUrl' | 'apiKey'>>) {
      resetDetection();
      change(changes.baseUrl === undefined ? changes : { ...changes, preset: 'other' });
    },
    /** If the user has set up this service before, its address and protocol are filled in. */
    typeProvider(provider: string) {
      const known = providers.find(({ id, custom }) => custom && id === provider.trim().toLowerCase());
      change({
        provider,
        ...(known?.baseUrl && { baseUrl: known.baseUrl }),
        ...(known?.api && { api: known.api }),
      });
    },
  };
}

function changed(former: SetupDraft, changes: Partial<SetupDraft>): SetupDraft {
  const draft = { ...former, ...changes };
  if (changes.contextWindow !== undefined) return { ...draft, isOllamaWindow: false };
  // Ollama's window says nothing about a service at another address.
  const isUseless = former.isOllamaWindow && draft.baseUrl !== former.baseUrl;
  return isUseless ? { ...draft, contextWindow: '', isOllamaWindow: false } : draft;
}

/**
 * Enters the window with which the README has people start Ollama, unless they have entered one, now or before. Ollama
 * doesn't tell its own, and silently leaves out what exceeds it.
 */
function withOllamaWindow(draft: SetupDraft, found?: DiscoveredModels): SetupDraft {
  const isOllama = draft.preset === 'ollama' || /:11434\b/.test(draft.baseUrl);
  if (!isOllama || (draft.contextWindow && !draft.isOllamaWindow)) return draft;
  const known = found?.models.find(({ id }) => id === draft.modelId)?.contextWindow;
  return { ...draft, contextWindow: String(known ?? 32_768), isOllamaWindow: true };
}

function isComplete(
  mode: SetupMode,
  { provider, apiKey, modelId, baseUrl }: SetupDraft,
  found: DiscoveredModels | undefined,
  hasCredential: boolean,
): boolean {
  if (mode === 'local') return found?.models.some(({ id }) => id === modelId) === true;
  const hasKey = apiKey.trim() !== '';
  if (!provider.trim()) return false;
  return mode === 'provider' ? hasKey : Boolean(modelId.trim() && baseUrl.trim() && (hasKey || hasCredential));
}
