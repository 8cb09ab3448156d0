import type { ModelRecord } from '../contracts/model-library.ts';

/** The providers that need no more than a key, one for each wire protocol, with the models known when this was built. */
export interface BuiltinProvider {
  id: string;
  name: string;
  api: string;
  baseUrl: string;
  /** The environment variable that may hold its key. */
  keyVariable: string;
  /** Which entries of the provider's model list can hold a conversation with tools. */
  isChatModel: (id: string) => boolean;
  models: Omit<ModelRecord, 'provider' | 'api' | 'baseUrl'>[];
}

const TEXT_AND_IMAGES = ['text', 'image'];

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
      model('gpt-5', 'GPT-5', 400_000, 128_000, true),
      model('gpt-5-mini', 'GPT-5 mini', 400_000, 128_000, true),
      model('gpt-5-nano', 'GPT-5 nano', 400_000, 128_000, true),
      model('gpt-4.1', 'GPT-4.1', 1_047_576, 32_768, false),
      model('gpt-4.1-mini', 'GPT-4.1 mini', 1_047_576, 32_768, false),
      model('gpt-4o', 'GPT-4o', 128_000, 16_384, false),
    ],
  },
];

function model(id: string, name: string, contextWindow: number, maxTokens: number, reasoning: boolean) {
  return { id, name, contextWindow, maxTokens, reasoning, input: TEXT_AND_IMAGES };
}
