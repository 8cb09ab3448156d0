import type { ModelRecord } from '../contracts/model-library.ts';

/** The providers that need no more than a key, with the models known when this was built. */
export interface BuiltinProvider {
  id: string;
  name: string;
  api: string;
  baseUrl: string;
  /** The environment variable that may hold its key. */
  keyVariable: string;
  /** Which entries of the provider's model list can hold a conversation with tools. */
  isChatModel: (id: string) => boolean;
  models: ({ id: string; name: string } & ModelAbilities)[];
  /** What can be said of a model that the provider has named since. */
  newer: ModelAbilities;
}

type ModelAbilities = Pick<ModelRecord, 'contextWindow' | 'maxTokens' | 'reasoning' | 'input'>;

export const BUILTIN_PROVIDERS: readonly BuiltinProvider[] = [
  {
    id: 'openai',
    name: 'OpenAI',
    api: 'openai-completions',
    baseUrl: 'https://api.openai.com/v1',
    keyVariable: 'OPENAI_API_KEY',
    isChatModel: (id) =>
      /^(gpt-[4-9]|o\d)/.test(id) && !/audio|realtime|transcribe|tts|image|search|research|codex|-pro|-\d{4}/.test(id),
    models: [
      { id: 'gpt-5', name: 'GPT-5', ...abilities(400_000, 128_000, true) },
      { id: 'gpt-5-mini', name: 'GPT-5 mini', ...abilities(400_000, 128_000, true) },
      { id: 'gpt-5-nano', name: 'GPT-5 nano', ...abilities(400_000, 128_000, true) },
      { id: 'gpt-4.1', name: 'GPT-4.1', ...abilities(1_047_576, 32_768, false) },
      { id: 'gpt-4.1-mini', name: 'GPT-4.1 mini', ...abilities(1_047_576, 32_768, false) },
      { id: 'gpt-4o', name: 'GPT-4o', ...abilities(128_000, 16_384, false) },
    ],
    newer: abilities(128_000, 16_384, false),
  },
  {
    id: 'anthropic',
    name: 'Anthropic',
    api: 'anthropic-messages',
    baseUrl: 'https://api.anthropic.com/v1',
    keyVariable: 'ANTHROPIC_API_KEY',
    isChatModel: (id) => id.startsWith('claude-'),
    models: [
      { id: 'claude-opus-4-5', name: 'Claude Opus 4.5', ...abilities(200_000, 64_000, true) },
      { id: 'claude-sonnet-4-5', name: 'Claude Sonnet 4.5', ...abilities(200_000, 64_000, true) },
      { id: 'claude-haiku-4-5', name: 'Claude Haiku 4.5', ...abilities(200_000, 64_000, true) },
    ],
    newer: abilities(200_000, 32_000, true),
  },
  {
    id: 'google',
    name: 'Google Gemini',
    api: 'google-generative-ai',
    baseUrl: 'https://generativelanguage.googleapis.com/v1beta',
    keyVariable: 'GEMINI_API_KEY',
    isChatModel: (id) => /^gemini-\d/.test(id) && !/audio|computer|embedding|image|live|robotics|tts/.test(id),
    models: [
      { id: 'gemini-2.5-pro', name: 'Gemini 2.5 Pro', ...abilities(1_048_576, 65_536, true) },
      { id: 'gemini-2.5-flash', name: 'Gemini 2.5 Flash', ...abilities(1_048_576, 65_536, true) },
      { id: 'gemini-2.5-flash-lite', name: 'Gemini 2.5 Flash-Lite', ...abilities(1_048_576, 65_536, true) },
    ],
    newer: abilities(1_048_576, 65_536, true),
  },
];

function abilities(contextWindow: number, maxTokens: number, reasoning: boolean): ModelAbilities {
  return { contextWindow, maxTokens, reasoning, input: ['text', 'image'] };
}
