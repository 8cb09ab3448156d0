import type { ModelRecord } from '../contracts/model-library.ts';
import type { History } from './history.ts';
import type { MessageLog } from './message-log.ts';
import type { Message } from './messages.ts';
import { outputLimitOf, type UsableModel } from './model-catalogue.ts';
import { CHARACTERS_A_TOKEN, type ContextRow, contextRows, contextTokens, estimateTokens } from './model-context.ts';
import type { ModelSelection } from './model-selection.ts';
import { hasThinking, returnThinking } from './returned-thinking.ts';
import { picturesOf, showPictures } from './shown-pictures.ts';
import type { Toolbox } from './toolbox.ts';
import type { ModelRequest } from './wire/protocol.ts';
import { answersToLastQuestion, isAnswerOf } from './wire/turns.ts';

export interface RequestParts {
  history: History;
  models: ModelSelection;
  toolbox: Toolbox;
  log: MessageLog;
  systemPrompt: () => string;
}

/** The share of the window that is kept free for the answer, unless the answer's own limit is lower. */
const ANSWER_SHARE = 0.25;
/**
 * The share of the remaining window that the results of one answer may take. A summary and later results need room too.
 */
const RESULTS_SHARE = 0.6;
/** The share of the window that the results of one answer always get, however long the prompt is. */
const SMALLEST_RESULTS_SHARE = 0.1;
/** The size of the next request compared with one that was refused as too long. */
const SHRINKAGE = 0.7;

/** The type of the history row that keeps refused pictures out of later requests to the same model. */
const REFUSED_PICTURES = 'refused_pictures';

/** What the next request leaves out because the service refused the last one. */
interface Trial {
  /** Leaves out all thinking from before the last question. */
  isShort?: boolean;
  /** Leaves out the pictures of these rows. */
  pictureRows?: string[];
  /** Leaves out the thinking of these rows. */
  thinkingRows?: string[];
}

/**
 * Writes the conversation as requests that the model's service accepts. Each request begins like the previous one, so
 * that the service only has to read what is new. Whatever a service has refused is left out from then on.
 */
export class RequestWriter {
  private readonly parts: RequestParts;
  /**
   * The window of models for which it proved smaller than stated, or for which the text had more tokens than estimated.
   */
  private readonly knownWindows = new Map<string, number>();
  /** The models whose servers refuse thinking from before the last question. */
  private readonly forgetful = new Set<string>();
  /**
   * The rows whose thinking a server has refused for other reasons, for example because it comes from another account.
   */
  private readonly forgottenRows = new Set<string>();
  /** The messages of the last request. */
  private written: readonly ContextRow[] = [];
  /** What the current attempt leaves out. If the service accepts it, this must be what it had refused. */
  private trial: Trial = {};
  private trials: Trial[] | undefined;
  private triedWindow: number | undefined;

  constructor(parts: RequestParts) {
    this.parts = parts;
  }

  /** Forgets the unsuccessful attempts at the last answer. */
  begin(): void {
    this.trial = {};
    this.trials = undefined;
    this.triedWindow = undefined;
  }

  /** If `askedWith` is set, it must be stored in the answer. */
  write(model: UsableModel, signal: AbortSignal): { request: ModelRequest; askedWith: string | undefined } {
    const { log, models, systemPrompt } = this.parts;
    const { record } = model;
    const system = systemPrompt();
    const tools = this.activeTools();
    const rows = showPictures(this.rows(model), {
      isSeen: record.input.includes('image'),
      dataOf: (part) => log.pictureData(part),
      refusedRows: new Set([...this.refusedRows(record), ...(this.trial.pictureRows ?? [])]),
    });
    const { rows: written, askedWith } = returnThinking(rows, {
      model: record,
      isShort: this.trial.isShort ?? this.forgetful.has(keyOf(record)),
      forgottenRows: new Set([...this.forgottenRows, ...(this.trial.thinkingRows ?? [])]),
      opening: tiesThinking(record) ? JSON.stringify([system, tools]) : undefined,
    });
    this.written = written;
    const request: ModelRequest = {
      model: record,
      apiKey: model.apiKey,
      outputLimit: this.outputLimit(model),
      thinkingLevel: models.level,
      system,
      messages: written.map(({ message }) => message),
      tools,
      signal,
    };
    return { request, askedWith };
  }

  /** The size of the next request in tokens. */
  tokens(model: UsableModel | undefined): number {
    return contextTokens(this.rows(model), this.overhead());
  }

  /** The limit that the next request sets for its answer. */
  outputLimit(model: UsableModel): number | undefined {
    return outputLimitOf(model, this.window(model) - this.tokens(model));
  }

  /** How many tokens a request and its answer may have together, as far as is known. */
  window({ record }: UsableModel): number {
    const known = this.triedWindow ?? this.knownWindows.get(keyOf(record));
    return Math.min(record.contextWindow, known ?? Number.POSITIVE_INFINITY);
  }

  /** Called after a request with this many tokens was too long. */
  shrinkWindow(model: UsableModel, tokens: number): void {
    this.triedWindow = Math.floor(Math.min(this.window(model), tokens) * SHRINKAGE);
  }

  /**
   * Leaves out the next thing that the service may have refused, and restores what was left out in vain. Returns false
   * when everything has been tried.
   */
  leaveOutMore({ record }: UsableModel): boolean {
    this.trials ??= this.possibleTrials(record);
    const next = this.trials.shift();
    this.trial = next ?? {};
    return next !== undefined;
  }

  private possibleTrials(model: ModelRecord): Trial[] {
    const rows = this.written;
    const answered = rows.findLastIndex(
      ({ message }) => isAnswerOf(model, message) && message.stopReason !== 'aborted',
    );
    const recentPictures = rows.slice(answered + 1).filter(hasPictures);
    const pictureRows = idsOf(recentPictures.length > 0 ? recentPictures : rows.filter(hasPictures));
    const thoughtful = rows.filter(hasThoughts);
    const thinkingRows = idsOf(thoughtful);
    const recent: Set<Message> = answersToLastQuestion(rows.map(({ message }) => message));
    return [
      ...(thoughtful.some(({ message }) => !recent.has(message)) ? [{ isShort: true }] : []),
      ...(pictureRows.length > 0 ? [{ pictureRows }] : []),
      ...(thinkingRows.length > 0 ? [{ thinkingRows }] : []),
      ...(pictureRows.length > 0 && thinkingRows.length > 0 ? [{ pictureRows, thinkingRows }] : []),
    ];
  }

  /** Called when the service has accepted a request: later ones leave out the same things. */
  keep({ record }: UsableModel): void {
    const { isShort, pictureRows, thinkingRows = [] } = this.trial;
    const { provider, id } = record;
    if (pictureRows) this.parts.history.append(REFUSED_PICTURES, { provider, modelId: id, rowIds: pictureRows });
    for (const row of thinkingRows) this.forgottenRows.add(row);
    if (isShort) this.forgetful.add(keyOf(record));
    if (this.triedWindow !== undefined) this.knownWindows.set(keyOf(record), this.triedWindow);
    this.begin();
  }

  private rows(model: UsableModel | undefined): ContextRow[] {
    return contextRows(this.parts.history.entries, model ? this.resultRoom(model) : Number.POSITIVE_INFINITY);
  }

  /** The room for the results of one answer, in characters. */
  private resultRoom(model: UsableModel): number {
    const window = this.window(model);
    const answer = Math.min(model.record.maxTokens ?? Number.POSITIVE_INFINITY, window * ANSWER_SHARE);
    const room = (window - this.overhead() - answer) * RESULTS_SHARE;
    return Math.max(room, window * SMALLEST_RESULTS_SHARE) * CHARACTERS_A_TOKEN;
  }

  private overhead(): number {
    return estimateTokens(this.parts.systemPrompt() + JSON.stringify(this.activeTools()));
  }

  private activeTools(): ModelRequest['tools'] {
    return this.parts.toolbox
      .list()
      .filter((tool) => tool.active)
      .map(({ name, description, parameters }) => ({ name, description, parameters }));
  }

  private refusedRows({ provider, id }: ModelRecord): string[] {
    return this.parts.history.entries.flatMap((entry) =>
      entry.type === REFUSED_PICTURES && entry.provider === provider && entry.modelId === id
        ? (entry.rowIds as string[])
        : [],
    );
  }
}

/** Newer models with this protocol accept their thinking only after exactly the same input. */
function tiesThinking({ api, thinkingKinds }: ModelRecord): boolean {
  return api === 'anthropic-messages' && thinkingKinds?.includes('adaptive') !== false;
}

function hasThoughts({ message }: ContextRow): boolean {
  return message.role === 'assistant' && hasThinking(message);
}

function hasPictures({ message }: ContextRow): boolean {
  return picturesOf(message).length > 0;
}

function idsOf(rows: readonly ContextRow[]): string[] {
  return rows.flatMap(({ id }) => id ?? []);
}

function keyOf({ provider, id }: ModelRecord): string {
  return JSON.stringify([provider, id]);
}
