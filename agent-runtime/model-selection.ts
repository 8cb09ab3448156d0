import { type ModelRecord, THINKING_LEVELS, type ThinkingLevel } from '../contracts/model-library.ts';
import { parseThinkingLevel } from '../contracts/model-spec.ts';
import { messageOf } from '../node/failure.ts';
import type { History } from './history.ts';
import { entryMessage } from './messages.ts';
import { type ModelCatalogue, thinkingLevelsOf, type UsableModel } from './model-catalogue.ts';
import type { ModelChoice } from './model-choice.ts';

/** The conversation's model and thinking level. Each change is in the history before anybody is told about it. */
export class ModelSelection {
  private readonly catalogue: ModelCatalogue;
  private readonly history: History;
  private readonly changed: (what: 'model' | 'thinking') => void;
  private chosen: { provider: string; id: string } | undefined;
  private current: UsableModel | undefined;
  private wantedLevel: ThinkingLevel;

  /** Without a choice, the conversation continues with the model and the level in its history. */
  constructor(
    catalogue: ModelCatalogue,
    history: History,
    choice: ModelChoice | undefined,
    changed: (what: 'model' | 'thinking') => void,
  ) {
    this.catalogue = catalogue;
    this.history = history;
    this.changed = changed;
    const lastLevel = history.entries.findLast((entry) => entry.type === 'thinking_level');
    this.chosen = choice ?? lastModelOf(history);
    this.wantedLevel = choice?.level ?? parseThinkingLevel(lastLevel?.level) ?? 'off';
    this.resolve();
  }

  /** Undefined while the chosen model can't be used. */
  get model(): UsableModel | undefined {
    return this.current;
  }

  get record(): ModelRecord | null {
    return this.current?.record ?? null;
  }

  /** The wanted level, or the nearest lower one that the model offers. */
  get level(): ThinkingLevel {
    return this.current ? nearestLevel(this.wantedLevel, thinkingLevelsOf(this.current)) : this.wantedLevel;
  }

  /** Returns the chosen model with its current key, or throws with a reason that the user can read. */
  require(): UsableModel {
    this.refresh();
    if (this.current) return this.current;
    throw new Error(
      this.chosen
        ? `The model ${this.chosen.provider}/${this.chosen.id} is not available. Connect its provider or choose another model.`
        : 'No model is available. Connect a model provider first.',
    );
  }

  /** Reads the model files again. If the model's record has changed, that counts as a change of the model. */
  reload(): void {
    this.catalogue.reload();
    const before = JSON.stringify(this.record);
    this.resolve();
    if (JSON.stringify(this.record) !== before) this.changed('model');
  }

  select(provider: string, id: string): void {
    const model = this.catalogue.find(provider, id);
    if (!model) throw new Error(`The model ${provider}/${id} is not available.`);
    this.history.append('model_change', { provider, modelId: id });
    this.chosen = { provider, id };
    this.current = model;
    this.changed('model');
  }

  selectNext(): void {
    const models = this.catalogue.available();
    const position = models.findIndex(({ record }) => isSame(record, this.record));
    const next = models[(position + 1) % models.length];
    if (!next) throw new Error('No model is available. Connect a model provider first.');
    this.select(next.record.provider, next.record.id);
  }

  setLevel(level: ThinkingLevel): void {
    const before = this.level;
    this.wantedLevel = level;
    if (this.level === before) return;
    this.history.append('thinking_level', { level: this.level });
    this.changed('thinking');
  }

  setNextLevel(): void {
    const levels = this.current ? thinkingLevelsOf(this.current) : [];
    const next = levels[(levels.indexOf(this.level) + 1) % levels.length];
    if (next) this.setLevel(next);
  }

  /**
   * Reads the files before each request, so that a corrected key works for the very next message. Unreadable files
   * change nothing.
   */
  private refresh(): void {
    try {
      this.reload();
    } catch (error) {
      console.error(messageOf(error));
    }
  }

  private resolve(): void {
    this.chosen ??= this.catalogue.available()[0]?.record;
    this.current = this.chosen && this.catalogue.find(this.chosen.provider, this.chosen.id);
  }
}

/**
 * Returns the model that was chosen last or, if the user never chose one, the model that answered last. If it isn't
 * available any more, the user has to choose another.
 */
function lastModelOf({ entries }: History): { provider: string; id: string } | undefined {
  for (const entry of entries.toReversed()) {
    const message = entryMessage(entry);
    const { provider, id } =
      entry.type === 'model_change'
        ? { provider: entry.provider, id: entry.modelId }
        : message?.role === 'assistant'
          ? { provider: message.provider, id: message.model }
          : {};
    if (typeof provider === 'string' && typeof id === 'string') return { provider, id };
  }
  return undefined;
}

function isSame(model: ModelRecord, other: ModelRecord | null): boolean {
  return model.provider === other?.provider && model.id === other.id;
}

function nearestLevel(wanted: ThinkingLevel, levels: ThinkingLevel[]): ThinkingLevel {
  const rank = (level: ThinkingLevel) => THINKING_LEVELS.indexOf(level);
  return levels.findLast((level) => rank(level) <= rank(wanted)) ?? 'off';
}
