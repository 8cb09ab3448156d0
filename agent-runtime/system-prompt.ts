import type { ToolState } from '../contracts/extension.ts';
import type { Skill } from './skills.ts';

const OWN_PROMPT = 'You are an agent that works in the folder of its user with the tools at hand.';

/**
 * Joins the host's prompts with what only the runtime knows: the rules of the active tools and the purposes of the
 * skills.
 */
export function buildSystemPrompt(
  prompt: string | undefined,
  appendedPrompt: string,
  tools: readonly ToolState[],
  skills: readonly Skill[],
  failures: readonly string[],
): string {
  const guidelines = new Set(tools.filter((tool) => tool.active).flatMap((tool) => tool.promptGuidelines ?? []));
  return [
    prompt ?? OWN_PROMPT,
    appendedPrompt,
    section('Rules for the tools:', [...guidelines]),
    section(
      'Skills. Before a task that one of them covers, read its file with the tool "read" and follow it:',
      skills.map(({ name, description, path }) => `${name}: ${description} (${path})`),
    ),
    section('These modules did not load, and their tools are missing. Say so if a request needs them:', [...failures]),
  ]
    .filter((part) => part !== '')
    .join('\n\n');
}

function section(heading: string, lines: string[]): string {
  return lines.length === 0 ? '' : [heading, ...lines.map((line) => `- ${line}`)].join('\n');
}
