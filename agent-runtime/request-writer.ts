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

/** The part of the window that is kept free for the answer, unless the answer's own limit is lower. */
const ANSWER_SHARE = 0.25;
/** What the results of one answer may take of the rest; a summary and the next results need their place too. */
const RESULTS_SHARE = 0.6;
/** Of the window, for the results of one answer, however long the prompt is. */
const SMALLEST_RESULTS_SHARE = 0.1;
/** How much smaller than a refused request the next one is. */
const SHRINKAGE = 0.7;

/** The row that keeps pictures out of the requests to the model whose service has refused them. */
const REFUSED_PICTURES = 'refused_pictures';

/** What the next request does without, because the service has refused the last one. */
interface Trial {
  /** Without thoughts from before the last question. */
  isShort?: boolean;
  /** Without the pictures of these rows. */
  pictureRows?: string[];
  /** Without the thoughts of these rows. */
  thinkingRows?: string[];
}

/**
 * Writes the conversation as requests that the model's service takes. Each begins as the one before it, so that the service
 * needs to read only what is new. What a service refuses is left out from then on.
 */
export class RequestWriter {
  private readonly parts: RequestParts;
  /** By model, where its window has shown to be smaller than anybody has said, or the text denser than others. */
  private readonly knownWindows = new Map<string, number>();
  /** The models whose servers refuse thoughts from before the last question. */
  private readonly forgetful = new Set<string>();
  /** The rows whose thoughts a server has refused even so: they come from another account, for example. */
  private readonly forgottenRows = new Set<string>();
  /** The context of the last request. */
  private written: readonly ContextRow[] = [];
  /** Until the service takes a request, nobody knows what it has refused. */
  private trial: Trial = {};
  private trials: Trial[] | undefined;
  private triedWindow: number | undefined;

  constructor(parts: RequestParts) {
    this.parts = parts;
  }

  /** Forgets what the last answer was tried with in vain. */
  begin(): void {
    this.trial = {};
    this.trials = undefined;
    this.triedWindow = undefined;
  }

  /** `askedWith` belongs into the answer, if there is one. */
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

  /** How many tokens the next request takes. */
  tokens(model: UsableModel | undefined): number {
    return contextTokens(this.rows(model), this.overhead());
  }

  /** The longest answer that the next request asks for. */
  outputLimit(model: UsableModel): number | undefined {
    return outputLimitOf(model, this.window(model) - this.tokens(model));
  }

  /** How many tokens a request may take together with its answer, as far as is known. */
  window({ record }: UsableModel): number {
    const known = this.triedWindow ?? this.knownWindows.get(keyOf(record));
    return Math.min(record.contextWindow, known ?? Number.POSITIVE_INFINITY);
  }

  /** After a request of so many tokens that was too long. */
  shrinkWindow(model: UsableModel, tokens: number): void {
    this.triedWindow = Math.floor(Math.min(this.window(model), tokens) * SHRINKAGE);
  }

  /**
   * Has the next request do without something that the service may have refused. Gives false when everything has been
   * tried. What was left out in vain is there again in the next attempt.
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

  /** Has the requests stay as the service has just taken one. */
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

  /** In characters, for the results of one answer. */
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

/** Newer models of this protocol take their thoughts back only behind exactly what they were asked with. */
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
