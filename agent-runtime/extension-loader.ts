import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { JsonRecord } from '../contracts/common.ts';
import type { ActivateExtension, CommandDefinition, ExtensionHost } from '../contracts/extension.ts';
import { messageOf } from '../node/failure.ts';
import { readJsonObject } from '../node/json-storage.ts';
import type { Dialogs } from './dialogs.ts';
import type { History } from './history.ts';
import type { ModelSelection } from './model-selection.ts';
import type { Toolbox } from './toolbox.ts';

/**
 * Loads the extensions and gives each of them access to the conversation. A failure in one never affects the others.
 */

export interface ExtensionParts {
  cwd: string;
  history: History;
  models: ModelSelection;
  toolbox: Toolbox;
  dialogs: Dialogs;
  announce: (event: JsonRecord) => void;
}

type Change = 'tools' | 'model' | 'thinking';

/** The host gives up the whole start after ten seconds. */
const START_LIMIT_MS = 9_000;
/** A module gets this part of the time that is left, so that the others still load if several of them hang. */
const LARGEST_SHARE = 2 / 3;
const SHORTEST_LIMIT_MS = 1_000;

export class Extensions {
  /** The commands by name, each with the file that registered it. */
  readonly commands = new Map<string, CommandDefinition & { path: string }>();
  /** The modules whose tools are missing, each with the reason. */
  readonly failures: string[] = [];
  private readonly parts: ExtensionParts;
  private readonly startListeners: (() => void | Promise<void>)[] = [];
  private readonly changeListeners: ((what: Change) => void | Promise<void>)[] = [];
  private hasStarted = false;

  constructor(parts: ExtensionParts) {
    this.parts = parts;
  }

  /** Loads the files in order and then calls their start listeners, in order too. */
  async load(paths: readonly string[]): Promise<void> {
    for (const path of paths) {
      try {
        await withinLimit(this.activate(path));
      } catch (error) {
        console.error(`Extension not loaded: ${path}: ${describe(error)}`);
        const failure = `${moduleOf(path)}: ${messageOf(error)}`;
        this.failures.push(failure);
        this.parts.announce({ type: 'extension_error', error: `Extension not loaded: ${failure}`, missing: failure });
      }
    }
    this.hasStarted = true;
    for (const listener of this.startListeners) await this.guard(listener);
  }

  private async activate(path: string): Promise<void> {
    const { default: activate } = (await import(pathToFileURL(path).href)) as { default?: ActivateExtension };
    if (typeof activate !== 'function') throw new Error('it has no default export to call');
    await activate(this.hostFor(path));
  }

  /**
   * Tells the extensions about a change. Nobody needs telling before the start, because extensions look at the state
   * themselves then.
   */
  changed(what: Change): void {
    if (!this.hasStarted) return;
    for (const listener of this.changeListeners) void this.guard(() => listener(what));
  }

  private async guard(listener: () => void | Promise<void>): Promise<void> {
    try {
      await listener();
    } catch (error) {
      console.error(describe(error));
      this.parts.announce({
        type: 'extension_error',
        error: messageOf(error),
      });
    }
  }

  private hostFor(path: string): ExtensionHost {
    const { cwd, history, models, toolbox, dialogs, announce } = this.parts;
    return {
      cwd,
      path,
      registerTool: (tool) => {
        if (!toolbox.register(tool, path))
          console.error(`Tool "${tool.name}" of ${path} is left out: the name is taken`);
      },
      registerCommand: (name, command) => {
        if (this.commands.has(name)) console.error(`Command "${name}" of ${path} is left out: the name is taken`);
        else this.commands.set(name, { ...command, path });
      },
      tools: () => toolbox.list(),
      setActiveTools: (names) => toolbox.setActive(names),
      branch: () => [...history.entries],
      appendCustom: (customType, data) => {
        const entry = history.append('custom', { customType, data });
        announce({ type: 'entry_appended', entry });
        return entry.id;
      },
      onStart: (listener) => void this.startListeners.push(listener),
      onChange: (listener) => void this.changeListeners.push(listener),
      model: () => models.record,
      thinkingLevel: () => models.level,
      reloadModels: async () => models.reload(),
      ui: dialogs.ui,
    };
  }
}

function describe(error: unknown): string {
  return error instanceof Error ? (error.stack ?? error.message) : String(error);
}

async function withinLimit(loading: Promise<void>): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const tooLate = new Promise<never>((_, reject) => {
    const limit = Math.max(SHORTEST_LIMIT_MS, LARGEST_SHARE * (START_LIMIT_MS - performance.now()));
    const fail = () => reject(new Error(`it didn't finish loading within ${Math.round(limit / 1_000)} seconds`));
    timer = setTimeout(fail, limit);
  });
  await Promise.race([loading, tooLate]).finally(() => clearTimeout(timer));
}

/** Returns the id of the module to which the file belongs, or else its path. */
function moduleOf(path: string): string {
  for (let folder = dirname(path); folder !== dirname(folder); folder = dirname(folder)) {
    const manifest = join(folder, 'manifest.json');
    if (existsSync(manifest)) return String(readJsonObject(manifest).id);
  }
  return path;
}
