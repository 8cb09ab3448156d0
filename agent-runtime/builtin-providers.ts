import type { ModelRecord } from '../contracts/model-library.ts';

/** The providers that only need a key, with the models known at the time of the build. */
export interface BuiltinProvider {
  id: string;
  name: string;
  api: string;
  /** The protocol to use if the user gives this provider another address. Absent if it is the same. */
  apiElsewhere?: string;
  baseUrl: string;
  /** The environment variable that may hold the provider's key. */
  keyVariable: string;
  /** Tells which entries of the provider's model list can hold a conversation with tools. */
  isChatModel: (id: string) => boolean;
  models: ({ id: string; name: string } & Partial<ModelAbilities>)[];
  /** What is assumed about any of its models, later ones included, when the provider itself says nothing. */
  abilities: (id: string) => ModelAbilities;
}

type ModelAbilities = Pick<
  ModelRecord,
  'contextWindow' | 'maxTokens' | 'reasoning' | 'input' | 'thinkingKinds' | 'lowestThinking'
>;

const INPUT = ['text', 'image'];

export const BUILTIN_PROVIDERS: readonly BuiltinProvider[] = [
  {
    id: 'openai',
    name: 'OpenAI',
    api: 'openai-responses',
    apiElsewhere: 'openai-completions',
    baseUrl: 'https://api.openai.com/v1',
    keyVariable: 'OPENAI_API_KEY',
    isChatModel: (id) =>
      /^(gpt-([4-9]|\d\d)|o\d)/.test(id) &&
      !/audio|realtime|transcribe|tts|image|search|research|cyber|gpt-5-chat|-pro|-\d{4}/.test(id),
    models: [
      { id: 'gpt-6.3-astra', name: 'GPT-6.3 Astra' },
      { id: 'gpt-6.2-sol', name: 'GPT-6.2 Sol' },
      { id: 'gpt-6.1-terra', name: 'GPT-6.1 Terra' },
      { id: 'gpt-6-luna', name: 'GPT-6 Luna' },
      { id: 'gpt-5.5', name: 'GPT-5.5' },
      { id: 'gpt-5.4', name: 'GPT-5.4' },
      { id: 'gpt-5.4-mini', name: 'GPT-5.4 mini' },
      { id: 'gpt-5.4-nano', name: 'GPT-5.4 nano' },
      { id: 'gpt-5', name: 'GPT-5' },
      { id: 'gpt-5-mini', name: 'GPT-5 mini' },
      { id: 'gpt-5-nano', name: 'GPT-5 nano' },
      { id: 'gpt-4.1', name: 'GPT-4.1', contextWindow: 1_047_576 },
      { id: 'gpt-4.1-mini', name: 'GPT-4.1 mini', contextWindow: 1_047_576 },
      { id: 'gpt-4o', name: 'GPT-4o' },
    ],
    abilities: (id) => {
      const lowestThinking = lowestEffort(id);
      // These models read no more than this. The rest of their window is for the answer.
      const contextWindow = id.startsWith('gpt-') && lowestThinking !== undefined ? 272_000 : 128_000;
      return { contextWindow, reasoning: lowestThinking !== undefined, input: INPUT, lowestThinking };
    },
  },
  {
    id: 'anthropic',
    name: 'Anthropic',
    api: 'anthropic-messages',
    baseUrl: 'https://api.anthropic.com/v1',
    keyVariable: 'ANTHROPIC_API_KEY',
    isChatModel: (id) => id.startsWith('claude-'),
    models: [
      { id: 'claude-opus-5-6', name: 'Claude Opus 5.6' },
      { id: 'claude-sonnet-5-6', name: 'Claude Sonnet 5.6' },
      { id: 'claude-fable-5-2', name: 'Claude Fable 5.2' },
      { id: 'claude-haiku-5-5', name: 'Claude Haiku 5.5' },
      { id: 'claude-opus-4-8', name: 'Claude Opus 4.8' },
      { id: 'claude-sonnet-4-6', name: 'Claude Sonnet 4.6' },
      { id: 'claude-haiku-4-5', name: 'Claude Haiku 4.5', thinkingKinds: ['disabled', 'enabled'] },
      { id: 'claude-opus-4-5', name: 'Claude Opus 4.5', thinkingKinds: ['disabled', 'enabled'] },
    ],
    abilities: () => ({
      contextWindow: 200_000,
      // This provider requires a limit, and every model that it still serves supports this one.
      maxTokens: 32_000,
      reasoning: true,
      input: INPUT,
      thinkingKinds: ['disabled', 'enabled', 'adaptive'],
      lowestThinking: 'disabled',
    }),
  },
  {
    id: 'google',
    name: 'Google Gemini',
    api: 'google-generative-ai',
    baseUrl: 'https://generativelanguage.googleapis.com/v1beta',
    keyVariable: 'GEMINI_API_KEY',
    isChatModel: (id) =>
      /^gemini-\d/.test(id) && !/audio|computer|embedding|image|live|robotics|transcribe|tts/.test(id),
    models: [
      { id: 'gemini-3.8-flash', name: 'Gemini 3.8 Flash' },
      { id: 'gemini-4-argon', name: 'Gemini 4 Argon' },
      { id: 'gemini-4-carbon', name: 'Gemini 4 Carbon' },
      { id: 'gemini-4-hydrogen', name: 'Gemini 4 Hydrogen' },
      { id: 'gemini-4-neon', name: 'Gemini 4 Neon' },
      { id: 'gemini-3.5-flash-lite', name: 'Gemini 3.5 Flash-Lite' },
      { id: 'gemini-3.1-pro-preview', name: 'Gemini 3.1 Pro Preview' },
      { id: 'gemini-2.5-pro', name: 'Gemini 2.5 Pro' },
      { id: 'gemini-2.5-flash', name: 'Gemini 2.5 Flash' },
      { id: 'gemini-2.5-flash-lite', name: 'Gemini 2.5 Flash-Lite' },
    ],
    abilities: (id) => ({
      contextWindow: 1_048_576,
      reasoning: true,
      input: INPUT,
      lowestThinking: lowestGeminiThinking(id),
    }),
  },
];

/** Each generation has a different lowest effort. Returns nothing for models that don't reason. */
function lowestEffort(id: string): string | undefined {
  const [, generation = '0', version] = /^gpt-(\d+)(\.\d+)?/.exec(id) ?? [];
  if (/^o\d/.test(id)) return 'low';
  if (Number(generation) < 5) return undefined;
  if (id.includes('codex')) return 'low';
  return generation === '5' && version === undefined ? 'minimal' : 'none';
}

/** The second generation takes a budget in tokens, later ones a level. */
function lowestGeminiThinking(id: string): string {
  const isFlash = id.includes('flash');
  if (id.startsWith('gemini-2')) return isFlash ? '0' : '128';
  return isFlash ? 'MINIMAL' : 'LOW';
}
