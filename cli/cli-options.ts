/*
 * Turns the words of the command line into one options object, or throws a usage error, which
 * carries exit code 2. A leading subcommand is taken off first. The loop then takes words from the
 * front of a queue, and options that need a value take it from that same queue. Words that aren't
 * options become the prompt. Combinations are checked only after the loop, so the order in which
 * options are given doesn't matter to them.
 */
import { resolve } from 'node:path';
import { usageError } from './cli-error.ts';

export interface CliOptions {
  command: 'chat' | 'modules' | 'help' | 'version';
  prompt: string;
  /** Whether the client ends after the prompt from the command line. */
  print: boolean;
  json: boolean;
  jsonl: boolean;
  verbose: boolean;
  noModules: boolean;
  /** As the user wrote them: an id, or an id and a version joined by "@". */
  modules: string[];
  /** Empty for the first configured model. */
  model: string;
  name: string;
  /** The folder in which the new task directory is created. */
  cwd: string;
  /** Absolute, or empty. */
  appendSystemPromptFile: string;
}

export function parseCliArgs(argv: readonly string[]): CliOptions {
  const options: CliOptions = {
    command: 'chat',
    prompt: '',
    print: false,
    json: false,
    jsonl: false,
    verbose: false,
    noModules: false,
    modules: [],
    model: '',
    name: '',
    cwd: process.cwd(),
    appendSystemPromptFile: '',
  };
  const words = [...argv];
  // Only the first word can be a subcommand. "chat list modules" has the prompt "list modules",
  // and a later "modules" is ordinary prompt text.
  if (words[0] === 'chat') words.shift();
  else if (words[0] === 'modules') {
    options.command = 'modules';
    if (words.length > 1 && words[1] !== 'list') throw usageError('Usage: orbanquel modules list');
    // Removes both "modules" and "list". A bare "modules" means the same, and splice copes with
    // the shorter array.
    words.splice(0, 2);
  }

  const promptWords: string[] = [];
  // Compares with undefined because an empty argument is a word too and must not end the loop
  // early.
  for (let word = words.shift(); word !== undefined; word = words.shift()) {
    const option = word;
    const value = () => {
      const next = words.shift();
      // An empty value is refused like a missing one, so an empty field in the result means that
      // the option wasn't given. "-m --json" fails here instead of selecting a module called
      // "--json".
      if (!next || next.startsWith('-')) throw usageError(`${option} requires a value`);
      return next;
    };
    switch (option) {
      case '-h':
      case '--help':
        // The loop goes on, so an unknown option after --help is still refused.
        options.command = 'help';
        break;
      case '-v':
      case '--version':
        options.command = 'version';
        break;
      case '-p':
      case '--print':
        options.print = true;
        break;
      case '-m':
      case '--module':
        options.modules.push(value());
        break;
      case '--no-modules':
        options.noModules = true;
        break;
      case '--model':
        options.model = value();
        break;
      case '--append-system-prompt-file':
        options.appendSystemPromptFile = resolve(value());
        break;
      case '-n':
      case '--name':
        options.name = value();
        break;
      case '--cwd':
        options.cwd = resolve(value());
        break;
      case '--json':
        options.json = true;
        break;
      case '--jsonl':
        options.jsonl = true;
        break;
      case '--verbose':
        options.verbose = true;
        break;
      default:
        if (option.startsWith('-')) throw usageError(`Unknown option: ${option}`);
        promptWords.push(option);
    }
  }
  // Options may stand between prompt words: "how --model a/b many" gives "how many".
  options.prompt = promptWords.join(' ').trim();

  const { command, print, json, jsonl, noModules, modules } = options;
  if (json && jsonl) throw usageError('--json and --jsonl cannot be used together');
  // Limited to chat, because "modules list --json" and "--json --help" are valid without --print.
  if (command === 'chat' && (json || jsonl) && !print) throw usageError('--json and --jsonl require --print');
  if (noModules && modules.length > 0) throw usageError('--no-modules cannot be combined with --module');
  return options;
}

export function helpText(version: string, defaultModules: readonly string[]): string {
  return `Orbanquel Agent ${version}

Usage:
  orbanquel [chat] [options] [prompt]
  orbanquel modules list [--json]

Options:
  -p, --print             Run one prompt and exit
  -m, --module <id[@ver]> Select a Module (repeatable)
      --no-modules        Load no optional Modules
      --model <provider/model>
      --append-system-prompt-file <path>
                           Append a UTF-8 system prompt file
  -n, --name <name>       Name the task workspace
      --cwd <directory>   Parent directory for the task workspace
      --json              Print one final JSON object
      --jsonl             Print streaming JSON events
      --verbose           Show tool arguments
  -h, --help
  -v, --version

Default Modules:
${(defaultModules.length > 0 ? defaultModules : ['(none)']).map((id) => `  ${id}`).join('\n')}`;
}
