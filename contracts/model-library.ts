/**
 * The agent runtime's model library: which providers and models there are, and which credentials are stored. The Agent
 * Host loads it into its own process from `dist/agent-runtime/model-library.js` and awaits every operation.
 */

export const THINKING_LEVELS = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh'] as const;
export type ThinkingLevel = (typeof THINKING_LEVELS)[number];

/** A model as the runtime reports it. It goes to every client, so it never holds a key or a header. */
export interface ModelRecord {
  provider: string;
  id: string;
  name: string;
  /** The wire protocol of its server, such as "openai-completions". */
  api: string;
  baseUrl: string;
  /** In tokens, as is `maxTokens`. */
  contextWindow: number;
  /** The longest answer to ask for. Without it nobody has stated one, and the server decides. */
  maxTokens?: number | undefined;
  reasoning: boolean;
  /** "text", and "image" when the model sees pictures. */
  input: string[];
  /** The kinds of thinking that its server accepts, in the words of the wire protocol, as far as they are known. */
  thinkingKinds?: string[] | undefined;
  /** What its server is told for "off", in the same words. Without it nothing, and the model thinks as it is used to. */
  lowestThinking?: string | undefined;
}

/** What the library file exports. */
export interface ModelLibrary {
  ModelRuntime: {
    /** Reads both files. With `allowModelNetwork` false only `refresh` uses the network. */
    create(options: { authPath: string; modelsPath: string; allowModelNetwork?: boolean }): Promise<ModelRuntime>;
  };
}

export interface ModelRuntime {
  /** Reads both files again. */
  reloadConfig(): Promise<void>;
  /** Why the configuration can't be used, or nothing. */
  getError(): string | undefined;
  /** The built-in providers and those of `models.json`. */
  getProviders(): ModelProvider[];
  getProvider(providerId: string): ModelProvider | undefined;
  getProviderAuthStatus(providerId: string): ProviderAuthStatus;
  getModels(providerId: string): ModelRecord[];
  /** The models that can be used now: their provider is configured and their wire protocol is spoken here. */
  getAvailable(): ModelRecord[];
  listCredentials(): { providerId: string }[];
  /** Asks the configured built-in providers for their models. A provider that fails keeps its old list. */
  refresh(options: { allowNetwork: boolean; force?: boolean; signal?: AbortSignal }): Promise<ModelRefresh>;
  /** Asks for the key through `interaction` and stores it; it stands in `authPath` and nowhere else. */
  login(providerId: string, method: 'api_key', interaction: LoginInteraction): Promise<void>;
  /** Removes the stored credential; a provider without one is left as it is. */
  logout(providerId: string): Promise<void>;
}

export interface ModelProvider {
  id: string;
  name: string;
  auth: { apiKey?: { login: true }; oauth?: object };
}

export interface ProviderAuthStatus {
  configured: boolean;
  /** Where the credential comes from, in words for people. */
  label?: string;
  source?: 'stored' | 'configuration' | 'environment';
}

export interface ModelRefresh {
  errors: Map<string, Error>;
  /** Whether `signal` ended it early. */
  aborted: boolean;
}

export interface LoginInteraction {
  prompt(prompt: { type: 'secret' | 'text'; message: string }): Promise<string> | string;
  notify(notice?: unknown): void;
}
