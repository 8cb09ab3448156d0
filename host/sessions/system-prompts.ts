/*
 * Builds the texts an agent starts with from prompt files on disk. One path reads the common
 * prompt and the one for the operating system and joins them. The other treats the plan's own
 * prompt as a template: it fills the placeholders with folders, the Python command and a guide to
 * the plan's skills and assets, and refuses names it doesn't know. A separate note lists what the
 * plan reports as missing. Nothing is cached, so an edited file counts from the next call.
 */
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import {
  moduleEntrypoints,
  planPromptPath,
  planSkills,
  type ResolvedPlanAsset,
  type ResolvedSessionPlan,
} from '../../contracts/session-plan.ts';
import { Failure } from '../../node/failure.ts';
import { hostOperations } from '../../node/host-platform.ts';
import { toPosixPath } from '../../node/path.ts';

/** The two texts with which an agent starts: what it is on this system, and what its conversation offers it. */

export interface PromptSettings {
  appRoot: string;
  /** The prompts for the operating systems are in the same folder. */
  systemPromptFile: string;
  pythonCommand: string;
}

const NOT_INSTALLED = '<not installed>';
/**
 * Only capitals, digits and underscores directly between the braces count. `{{ DATA_ROOT }}` or
 * `{{data_root}}` is neither replaced nor reported as unknown, and stays in the prompt as it is.
 */
const PLACEHOLDER = /\{\{([A-Z0-9_]+)\}\}/g;

/** How the agent is told about the assets of each kind. */
const ASSET_KINDS = {
  knowledge: { variable: 'ORBANQUEL_KNOWLEDGE_ASSETS_JSON', purpose: '原件与知识出处，按需检索' },
  data: { variable: 'ORBANQUEL_DATA_ASSETS_JSON', purpose: '数据集与表结构，按需读取/查询' },
  template: { variable: undefined, purpose: '输出模板，按需使用' },
} as const;

export function loadSystemPrompt({ systemPromptFile }: PromptSettings, platform: string = process.platform): string {
  const systemFile = join(dirname(systemPromptFile), hostOperations(platform).systemPrompt);
  return [systemPromptFile, systemFile].map(readPrompt).join('\n\n');
}

/**
 * Throws for a missing file and also for one with nothing but whitespace, so a joined system
 * prompt has text from both files.
 */
function readPrompt(file: string): string {
  if (!existsSync(file)) throw new Failure(`System prompt not found: ${file}`);
  const text = readFileSync(file, 'utf8').trim();
  if (text === '') throw new Failure(`System prompt is empty: ${file}`);
  return text;
}

export function loadProjectPrompt(settings: PromptSettings, directory: string, plan: ResolvedSessionPlan): string {
  const file = planPromptPath(plan);
  if (!file) throw new Failure('Resolved session plan has no domain prompt.');
  if (!existsSync(file)) throw new Failure(`Project prompt not found: ${file}`);
  return renderProjectPrompt(settings, readFileSync(file, 'utf8'), directory, plan);
}

/** Tells the agent what its conversation has lost, because earlier messages may speak of it. */
export function missingPartsNote({ missing = [] }: ResolvedSessionPlan): string {
  if (missing.length === 0) return '';
  const names = missing.map((id) => `\`${id}\``).join('、');
  return `### 本会话缺少的部分

以下模块或数据已被移除或暂不可用，本次启动不包含它们：${names}。不要尝试使用它们。用户的请求需要它们时，请如实说明；重新安装或恢复后，会话下次启动时会自动使用。`;
}

function renderProjectPrompt(
  { appRoot, pythonCommand }: PromptSettings,
  template: string,
  directory: string,
  plan: ResolvedSessionPlan,
): string {
  const values = new Map([
    ['PROJECT_ROOT', appRoot],
    ['TASK_WORKING_DIRECTORY', directory],
    ['PYTHON_COMMAND', pythonCommand],
    ['KNOWLEDGE_ROOT', assetRoots(plan, 'knowledge')],
    ['DATA_ROOT', assetRoots(plan, 'data')],
    ['MODULE_RESOURCE_GUIDE', moduleResourceGuide(plan)],
  ]);
  // Unknown tokens are collected instead of thrown at once, so that one failure names them all,
  // and a token used twice appears once.
  const unknown = new Set<string>();
  // Everything is replaced in one pass, because a folder's name may look like a placeholder.
  const text = template.replace(PLACEHOLDER, (token, name) => {
    const value = values.get(name);
    if (value === undefined) unknown.add(token);
    // In a command, Bash would drop the backslashes.
    return (process.platform === 'win32' ? toPosixPath(value) : value) ?? token;
  });
  if (unknown.size > 0) throw new Failure(`Unknown project prompt placeholders: ${[...unknown].join(', ')}`);
  return text.trim();
}

/**
 * Gives one `id=path` line for each asset of the kind: `a` in `/x` and `b` in `/y` become `a=/x`
 * and `b=/y`. Without any, the marker is returned, so the prompt never has a blank there.
 */
function assetRoots({ assets }: ResolvedSessionPlan, kind: ResolvedPlanAsset['kind']): string {
  const roots = assets.filter((asset) => asset.kind === kind).map(({ id, path }) => `${id}=${path}`);
  return roots.join('\n') || NOT_INSTALLED;
}

function moduleResourceGuide(plan: ResolvedSessionPlan): string {
  const skills = planSkills(plan).map(
    (path) => `- Skill 根目录：\`${dirname(path)}\`（入口：\`${path}\`；脚本和参考文件均相对此目录）`,
  );
  // Assets of every kind are listed here, also templates, which have no placeholder for their
  // roots.
  const assets = plan.assets.map((asset) => assetLine(plan, asset));
  return [
    ['### 已加载 Skill', ...(skills.length > 0 ? skills : ['- 本会话没有加载 Skill。'])].join('\n'),
    ['### 已选资产', ...(assets.length > 0 ? assets : ['- 本会话没有选中的 Data、Knowledge 或 Template 资产。'])].join(
      '\n',
    ),
  ].join('\n\n');
}

function assetLine({ modules }: ResolvedSessionPlan, { id, kind, path, moduleId }: ResolvedPlanAsset): string {
  const { variable, purpose } = ASSET_KINDS[kind];
  const module = modules.find((candidate) => candidate.id === moduleId);
  const skills = module ? moduleEntrypoints(module, 'skill').map((skill) => `\`${skill}\``) : [];
  // An asset whose module isn't in the plan and one whose module declares no skills get the same
  // notice, because both leave the list empty and its joined text is then empty too.
  const entries = skills.join('、') || '该 Module 未声明浏览/检索 Skill；请先确认其目录入口，不自动扫描全库';
  const mapping = variable ? `；运行时目录映射：\`${variable}\`` : '';
  return `- ${kind} 资产 \`${id}\`：\`${path}\`${mapping}；用途：${purpose}；所属 Module 入口：${entries}`;
}
