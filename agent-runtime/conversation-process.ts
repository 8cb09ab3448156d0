import { homedir } from 'node:os';
import { join } from 'node:path';
import type { JsonRecord } from '../contracts/common.ts';
import { messageOf } from '../node/failure.ts';
import { watchLease } from '../node/lease-watch.ts';
import { parseCommandLine, type StartOptions } from './command-line.ts';
import { Commands } from './commands.ts';
import { Conversation } from './conversation.ts';
import { Dialogs } from './dialogs.ts';
import { Extensions } from './extension-loader.ts';
import { History } from './history.ts';
import { JsonOutput, readJsonLines } from './json-lines.ts';
import { catalogueFiles, ModelCatalogue } from './model-catalogue.ts';
import { ModelSelection } from './model-selection.ts';
import { onBackgroundChange, stopAllShells } from './shells.ts';
import { readSkills } from './skills.ts';
import { buildSystemPrompt } from './system-prompt.ts';
import { Toolbox } from './toolbox.ts';
import { bashTool } from './tools/bash.ts';
import { editTool } from './tools/edit.ts';
import { readTool } from './tools/read.ts';
import { SeenFiles } from './tools/seen-files.ts';
import { writeTool } from './tools/write.ts';

/** How long the last commands before the end of the input may take to be answered. */
const LAST_ANSWERS_MS = 400;

/**
 * Builds the conversation from the command line and serves it until the input ends or a signal arrives. When the
 * process exits, everything that was accepted is in the history, and nothing that the agent started is still running.
 */
export function startConversation(parameters: readonly string[]): void {
  const output = new JsonOutput();
  let close = () => {};
  let isEnding = false;
  const end = async (status: number) => {
    if (isEnding) return;
    isEnding = true;
    try {
      close();
    } catch (error) {
      console.error(error);
    }
    // Whatever is left is ended together with this process.
    await stopAllShells().catch(console.error);
    await output.flushed();
    process.exit(status);
  };
  const lease = process.env.ORBANQUEL_WORKSPACE_LEASE;
  if (lease) watchLease(lease, () => void end(0));
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP']) process.on(signal, () => void end(0));
  process.on('uncaughtException', (error) => {
    console.error(error);
    void end(1);
  });

  let options: StartOptions;
  try {
    options = parseCommandLine(parameters);
  } catch (error) {
    console.error(messageOf(error));
    process.exitCode = 1;
    return;
  }

  const started = build(options, output);
  started.then(
    ({ conversation }) => {
      close = () => conversation.close();
    },
    (error) => {
      console.error(messageOf(error));
      void end(1);
    },
  );
  // The input is read from the start, because this process must end if the host dies while extensions are loading.
  const answers = new Set<Promise<void>>();
  const take = (command: JsonRecord) => {
    // The host sends this first. As arguments, the prompts could be read by every account of the machine.
    if (command.type === 'set_prompts') {
      options.systemPrompt = String(command.systemPrompt);
      options.appendedPrompt = String(command.appendedPrompt);
      return;
    }
    const answer = started
      .then(({ commands }) => commands.run(command))
      // Only a failed start gets here, and it has been reported.
      .catch(() => {})
      .finally(() => answers.delete(answer));
    answers.add(answer);
  };
  readJsonLines(process.stdin, take, () => {
    const timeout = new Promise((resolve) => setTimeout(resolve, LAST_ANSWERS_MS));
    void Promise.race([Promise.all(answers), timeout]).then(() => end(0));
  });
}

async function build(options: StartOptions, output: JsonOutput) {
  const cwd = process.cwd();
  const announce = (event: JsonRecord) => output.send(event);
  onBackgroundChange((backgroundCommands) => announce({ type: 'background_changed', backgroundCommands }));
  const history = new History(options.historyFile, cwd);
  const catalogue = new ModelCatalogue(
    catalogueFiles(process.env.PI_CODING_AGENT_DIR ?? join(homedir(), '.pi', 'agent')),
  );
  try {
    catalogue.reload();
  } catch (error) {
    console.error(messageOf(error));
  }
  const models: ModelSelection = new ModelSelection(catalogue, history, options.model, (what) => {
    if (what === 'thinking') announce({ type: 'thinking_level_changed', level: models.level });
    // The answer to the command that made the change goes out first.
    setImmediate(() => extensions.changed(what));
  });
  const toolbox = new Toolbox(() => extensions.changed('tools'));
  const dialogs = new Dialogs(announce);
  const extensions: Extensions = new Extensions({ cwd, history, models, toolbox, dialogs, announce });
  const skills = readSkills(options.skills);
  const seesPictures = () => models.record?.input.includes('image') ?? false;
  const seen = new SeenFiles(cwd, history.entries);
  for (const tool of [readTool(cwd, seen, seesPictures), bashTool(cwd), editTool(cwd, seen), writeTool(cwd, seen)]) {
    toolbox.register(tool, '<builtin>');
  }
  const conversation = new Conversation({
    history,
    models,
    toolbox,
    systemPrompt: () =>
      buildSystemPrompt(options.systemPrompt, options.appendedPrompt, toolbox.list(), skills, extensions.failures),
    announce,
    closeDialogs: () => dialogs.closeAll(),
  });
  await extensions.load(options.extensions);
  const commands = new Commands({
    conversation,
    history,
    models,
    extensions,
    dialogs,
    skills,
    historyFile: options.historyFile,
    send: (record) => output.send(record),
  });
  return { conversation, commands };
}
