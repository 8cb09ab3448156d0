/*
 * Gathers what a client can show about an agent's skills and tools from two sources. Skills come
 * from asking the agent process for its commands, while tools come from the conversation's
 * entries. If the entries contain a bridge envelope, its list of tools decides what is shown, and
 * the observed calls only add the usage. Otherwise the built-in tools and those already called
 * have to do.
 */
import { latestPiWebBridgeEnvelope } from '../../contracts/bridge.ts';
import { asRecord, firstText, isFilledText, type JsonRecord } from '../../contracts/common.ts';
import { errorMessage } from '../http/answers.ts';
import type { PiRpcSession } from './pi-rpc-session.ts';

/** The skills and tools of a running conversation's agent, and what it has used so far. */

export interface SessionResources {
  skills: SkillSummary[];
  tools: ToolSummary[];
  /** False if only the built-in tools and those already called are known. */
  toolsComplete: boolean;
  /** The reason why there are no skills. Absent if the agent answered. */
  commandsError?: string;
}

interface SkillSummary {
  name: string;
  description: string;
  path: string;
  scope: string;
}

interface ToolSummary {
  name: string;
  label: string;
  description: string;
  /** How often the conversation has called the tool. */
  usedCount: number;
  /** A short description of the last call. */
  lastPreview: string;
  /**
   * Either what the envelope says about the origin, or one of the fixed texts 'pi-manifest',
   * 'builtin' and 'observed'.
   */
  source: unknown;
  /**
   * This and the fields below are filled only from an envelope.
   */
  active?: unknown;
  parameters?: unknown;
  promptGuidelines?: unknown;
}

const COMMANDS_TIMEOUT_MS = 5_000;
const BUILTIN_TOOLS = [
  ['read', '读取', '读取文件内容'],
  ['bash', '命令', '执行终端命令'],
  ['edit', '编辑', '修改已有文件'],
  ['write', '创建', '创建或覆盖文件'],
] as const;

export async function sessionResources(session: PiRpcSession): Promise<SessionResources> {
  let commands: JsonRecord[] = [];
  let commandsError: string | undefined;
  // A failed or late answer costs only the skills. The error is kept as text, and the tools are
  // still returned.
  try {
    commands = commandsOf(await session.send({ type: 'get_commands' }, { timeoutMs: COMMANDS_TIMEOUT_MS }));
  } catch (error) {
    commandsError = errorMessage(error);
  }
  // The entries are read after the wait for the commands, so calls that arrived in the meantime
  // are counted too.
  const observed = observedTools(session.entries);
  const envelope = latestPiWebBridgeEnvelope(session.entries);
  return {
    skills: commands.filter(({ source }) => source === 'skill').flatMap(skillSummary),
    tools: envelope
      ? envelope.tools.map(({ name, description, sourceInfo, active, parameters, promptGuidelines }) => {
          // A listed tool that was never called gets zero and an empty preview. A called tool that
          // the envelope doesn't list is left out of the result.
          const { usedCount = 0, lastPreview = '' } = observed.get(name) ?? {};
          const source = sourceInfo ?? 'pi-manifest';
          return {
            name,
            label: name,
            description,
            usedCount,
            lastPreview,
            source,
            active,
            parameters,
            promptGuidelines,
          };
        })
      : [...observed.values()].sort((a, b) => b.usedCount - a.usedCount || a.label.localeCompare(b.label)),
    toolsComplete: envelope !== undefined,
    ...(commandsError !== undefined && { commandsError }),
  };
}

function commandsOf(response: JsonRecord): JsonRecord[] {
  // The commands may be under data, under result or directly in the response, and the first of
  // these that is a record is used, even if it has no commands.
  const { commands } = asRecord(response.data) ?? asRecord(response.result) ?? response;
  return recordsOf(commands);
}

function skillSummary({ name, description, path, location, sourceInfo }: JsonRecord): SkillSummary[] {
  const source = asRecord(sourceInfo);
  const skill = {
    name: firstText(name) ?? '',
    description: firstText(description) ?? '',
    path: firstText(source?.path, path) ?? '',
    scope: firstText(source?.scope, location) ?? '',
  };
  // Returning a list lets flatMap drop a skill without a name.
  return skill.name ? [skill] : [];
}

function observedTools(entries: readonly JsonRecord[]): Map<string, ToolSummary> {
  const tools = new Map<string, ToolSummary>();
  // The built-in tools go in first, so that they are listed even when unused and keep their own
  // labels when a call is counted.
  for (const [name, label, description] of BUILTIN_TOOLS) {
    tools.set(name, { name, label, description, usedCount: 0, lastPreview: '', source: 'builtin' });
  }
  for (const call of entries.flatMap(toolCalls)) {
    const name = firstText(call.name)?.trim();
    if (!name) continue;
    const description = '会话中出现过的工具调用';
    const tool = tools.get(name) ?? {
      name,
      label: name,
      description,
      usedCount: 0,
      lastPreview: '',
      source: 'observed',
    };
    // The count adds up while the preview is replaced. After reads of a.txt and then b.txt, the
    // tool has a count of 2 and the preview 'b.txt'. A last call without any usable text empties
    // the preview.
    tools.set(name, { ...tool, usedCount: tool.usedCount + 1, lastPreview: argumentPreview(call.arguments) });
  }
  return tools;
}

function toolCalls({ type, message }: JsonRecord): JsonRecord[] {
  const { role, content } = asRecord(message) ?? {};
  // Only the assistant's messages contain the calls themselves, so each call counts once, whatever
  // became of it.
  if (type !== 'message' || role !== 'assistant') return [];
  return recordsOf(content).filter((block) => block.type === 'toolCall');
}

function recordsOf(value: unknown): JsonRecord[] {
  // Anything other than an array counts as empty, and members that aren't records are skipped, so
  // malformed entries don't make the whole request fail.
  return Array.isArray(value) ? value.map(asRecord).filter((member) => member !== undefined) : [];
}

function argumentPreview(value: unknown): string {
  const { path, command, query, url, ...others } = asRecord(value) ?? {};
  return [path, command, query, url, ...Object.values(others)].find(isFilledText) ?? '';
}
