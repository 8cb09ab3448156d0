import { type ModelChoice, parseModelChoice } from './model-choice.ts';

/** The options with which the host starts a conversation. */
export interface StartOptions {
  systemPrompt: string | undefined;
  appendedPrompt: string;
  /** In the order in which they are loaded. */
  extensions: string[];
  skills: string[];
  /** Without a file, the conversation exists in memory only. */
  historyFile: string | undefined;
  model: ModelChoice | undefined;
}

/**
 * These switches are accepted but have no effect: the runtime never searches for anything, and it contacts only the
 * chosen model's server.
 */
const SWITCHES = [
  '--offline',
  '--no-extensions',
  '--no-skills',
  '--no-prompt-templates',
  '--no-themes',
  '--no-approve',
];
const TEXTS = ['--mode', '--system-prompt', '--append-system-prompt', '--session', '--model'];
const LISTS = ['--extension', '--skill'];

/** Parses the command line, or throws with what is wrong with it. */
export function parseCommandLine(parameters: readonly string[]): StartOptions {
  const values = new Map<string, string[]>();
  const left = [...parameters];
  for (let flag = left.shift(); flag !== undefined; flag = left.shift()) {
    if (SWITCHES.includes(flag)) continue;
    if (!TEXTS.includes(flag) && !LISTS.includes(flag)) throw new Error(`Unknown option: ${flag}`);
    // The next argument is always the value, because a prompt may begin with a dash.
    const value = left.shift();
    if (value === undefined) throw new Error(`${flag} needs a value`);
    values.set(flag, [...(values.get(flag) ?? []), value]);
  }
  const last = (flag: string) => values.get(flag)?.at(-1);
  const mode = last('--mode');
  if (mode !== undefined && mode !== 'rpc') throw new Error(`Unknown mode: ${mode}. This runtime speaks "rpc" only.`);
  return {
    systemPrompt: last('--system-prompt'),
    appendedPrompt: last('--append-system-prompt') ?? '',
    extensions: values.get('--extension') ?? [],
    skills: values.get('--skill') ?? [],
    historyFile: last('--session'),
    model: parseModelChoice(last('--model') ?? ''),
  };
}
