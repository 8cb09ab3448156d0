import { FAILURE_TEXTS, type TextLanguage, type TextPair, textTranslator } from '../contracts/failure-texts.ts';

/**
 * The client's own messages, in the language of the person at the terminal. Files and programs always get the same
 * language, because scripts search for these texts.
 */

type Output = { isTTY?: boolean };

const TEXTS: TextPair[] = [
  ['模型：{{model}}', 'Model: {{model}}'],
  ['模块：{{modules}}', 'Modules: {{modules}}'],
  ['工作区：{{directory}}', 'Workspace: {{directory}}'],
  ['（无）', '(none)'],
  ['[工具] {{call}}', '[tool] {{call}}'],
  ['已随会话结束：{{command}}', 'Ended with the conversation: {{command}}'],
  ['报告：{{report}}', 'Report: {{report}}'],
  ['迁移条目：{{item}}', 'Migration item: {{item}}'],
  ['orbanquel：{{failure}}', 'orbanquel: {{failure}}'],

  ['用法：', 'Usage:'],
  ['  orbanquel [chat] [选项] [提示]', '  orbanquel [chat] [options] [prompt]'],
  ['选项：', 'Options:'],
  ['  -p, --print             执行一条提示后退出', '  -p, --print             Run one prompt and exit'],
  ['  -m, --module <id[@版本]> 选择模块（可重复）', '  -m, --module <id[@ver]> Select a Module (repeatable)'],
  ['      --no-modules        不加载可选模块', '      --no-modules        Load no optional Modules'],
  [
    '                           追加一个 UTF-8 系统提示文件',
    '                           Append a UTF-8 system prompt file',
  ],
  ['  -n, --name <名称>       为任务工作区命名', '  -n, --name <name>       Name the task workspace'],
  [
    '      --cwd <目录>        任务工作区的上级目录',
    '      --cwd <directory>   Parent directory for the task workspace',
  ],
  ['      --json              输出一个最终的 JSON 对象', '      --json              Print one final JSON object'],
  ['      --jsonl             逐条输出 JSON 事件', '      --jsonl             Print streaming JSON events'],
  ['      --verbose           显示工具参数', '      --verbose           Show tool arguments'],
  ['默认模块：', 'Default Modules:'],
  ['  （无）', '  (none)'],

  ['用法：{{usage}}', 'Usage: {{usage}}'],
  ['未知选项：{{option}}', 'Unknown option: {{option}}'],
  ['{{option}} 需要一个值', '{{option}} requires a value'],
  ['--json 和 --jsonl 不能同时使用', '--json and --jsonl cannot be used together'],
  ['--json 和 --jsonl 须与 --print 一起使用', '--json and --jsonl require --print'],
  ['--no-modules 不能与 --module 一起使用', '--no-modules cannot be combined with --module'],
  ['--print 需要提示内容', '--print requires a prompt'],
  ['追加的系统提示文件为空：{{file}}', 'Appended system prompt file is empty: {{file}}'],
  ['无法读取追加的系统提示文件：{{file}}', 'Cannot read appended system prompt file: {{file}}'],
  ['模块未对新会话启用：{{id}}', 'Module is not enabled for new sessions: {{id}}'],
  ['领域不能作为可选模块：{{id}}', 'A Domain cannot be selected as an optional Module: {{id}}'],
  ['每个模块只能选择一次', 'Each Module may be selected only once'],

  ['工作台服务启动超时：{{reason}}', 'Agent Host startup timed out: {{reason}}'],
  ['工作台服务启动超时', 'Agent Host startup timed out'],
  ['无法启动工作台服务：{{reason}}', 'Cannot start Agent Host: {{reason}}'],
  ['工作台服务在启动时退出（{{code}}）：{{reason}}', 'Agent Host exited during startup ({{code}}): {{reason}}'],
  ['工作台服务在启动时退出（{{code}}）', 'Agent Host exited during startup ({{code}})'],
  ['工作台服务不兼容，请更新或重启。', 'Agent Host is incompatible. Upgrade or restart it.'],
  [
    '工作台服务的数据暂不可用。{{reason}} 报告：{{report}}',
    'Agent Host storage is blocked. {{reason}} Report: {{report}}',
  ],
  [
    '工作台或另一个终端会话正在使用您的数据。请先关闭它，或在那里继续。',
    'The workbench, or another run in a terminal, is using your data. Close it first, or go on there.',
  ],
  [
    '“{{machine}}”上的 Orbanquel Agent 正在使用您的数据，正在等待它结束。',
    'Waiting for Orbanquel Agent on {{machine}}, which is using your data.',
  ],
  ['工作台服务的启动已取消。', 'Agent Host initialization was cancelled.'],
  ['与工作台服务的连接失败：{{reason}}', 'Agent Host connection failed: {{reason}}'],
  ['工作台服务的连接在回答完成前关闭', 'Agent Host connection closed before the response completed'],
  ['没有已配置的模型。请在工作台中添加一个。', 'No configured model is available. Add one in the workbench.'],
  ['命令失败：{{command}}', 'Command failed: {{command}}'],
  ['Agent 响应超时', 'Agent response timed out'],
  ['Agent 已结束：{{reason}}', 'The agent has ended: {{reason}}'],
  ['Agent 结束时没有给出回答。', 'The agent ended without an answer.'],
  ['此请求需要在桌面工作台中操作。', 'This request requires interaction in the desktop workbench.'],
  ['回答达到输出上限，未完成。', 'The response reached the output limit and is incomplete.'],
  [
    '模型供应商请求失败（{{reason}}）。',
    'The model’s provider failed ({{reason}}).',
    "The model's provider failed ({{reason}}).",
  ],
];

const translate = textTranslator([...TEXTS, ...FAILURE_TEXTS]);

export function inTerminalLanguage(text: string, output: Output): string {
  if (!output.isTTY) return text;
  const language = terminalLanguage();
  return text
    .split('\n')
    .map((line) => translate(line, language))
    .join('\n');
}

export function inputPrompt(output: Output): string {
  return output.isTTY && terminalLanguage() === 'en-US' ? 'You> ' : '你> ';
}

function terminalLanguage(): TextLanguage {
  return /^en\b/i.test(Intl.DateTimeFormat().resolvedOptions().locale) ? 'en-US' : 'zh-CN';
}
