/**
 * The agent runtime's model library, which knows the available providers and models and the stored credentials. The
 * Agent Host loads it into its own process from `dist/agent-runtime/model-library.js` and awaits every operation.
 */

export const THINKING_LEVELS = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh'] as const;
export type ThinkingLevel = (typeof THINKING_LEVELS)[number];

/** A model as the runtime reports it. Every client can see it, so it never contains a key or a header. */
export interface ModelRecord {
  provider: string;
  id: string;
  name: string;
  /** The wire protocol of the model's server, such as "openai-completions". */
  api: string;
  baseUrl: string;
  /** In tokens, like `maxTokens`. */
  contextWindow: number;
  /** The limit to set for an answer. Without it the server decides. */
  maxTokens?: number | undefined;
  reasoning: boolean;
  /** "text", and also "image" if the model can see pictures. */
  input: string[];
  /** The kinds of thinking that the server accepts, as far as they are known, in the words of the wire protocol. */
  thinkingKinds?: string[] | undefined;
  /**
   * What the server is sent for "off", in the same words. If absent, it is sent nothing, and the model thinks as it
   * does by default.
   */
  lowestThinking?: string | undefined;
}

/** The exports of the library's file. */
export interface ModelLibrary {
  ModelRuntime: {
    /** Reads both files. If `allowModelNetwork` is false, only `refresh` uses the network. */
    create(options: { authPath: string; modelsPath: string; allowModelNetwork?: boolean }): Promise<ModelRuntime>;
  };
}

export interface ModelRuntime {
  /** Reads both files again. */
  reloadConfig(): Promise<void>;
  /** The reason why the configuration can't be used, or nothing. */
  getError(): string | undefined;
  /** Returns the built-in providers and those in `models.json`. */
  getProviders(): ModelProvider[];
  getProvider(providerId: string): ModelProvider | undefined;
  getProviderAuthStatus(providerId: string): ProviderAuthStatus;
  getModels(providerId: string): ModelRecord[];
  /**
   * Returns the models that are ready to use: their provider is configured, and this build speaks their wire protocol.
   */
  getAvailable(): ModelRecord[];
  listCredentials(): { providerId: string }[];
  /**
   * Asks the configured built-in providers for their models. If one fails, its old list is kept. Nothing changes before
   * all have answered, so other operations needn't wait for this one.
   */
  refresh(options: { allowNetwork: boolean; force?: boolean; signal?: AbortSignal }): Promise<ModelRefresh>;
  /** Asks for the key through `interaction` and stores it in `authPath` and nowhere else. */
  login(providerId: string, method: 'api_key', interaction: LoginInteraction): Promise<void>;
  /** Removes the stored credential. A provider without one is left as it is. */
  logout(providerId: string): Promise<void>;
}

export interface ModelProvider {
  id: string;
  name: string;
  auth: { apiKey?: { login: true }; oauth?: object };
}

export interface ProviderAuthStatus {
  configured: boolean;
  /** Describes for people where the credential comes from. */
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
