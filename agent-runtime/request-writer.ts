import type { HistoryEntry } from '../contracts/extension.ts';
import type { ModelRecord } from '../contracts/model-library.ts';
import type { LeftOutText } from '../contracts/run-feedback.ts';
import type { RequestSizes } from './compaction.ts';
import { Concessions } from './concessions.ts';
import type { History } from './history.ts';
import type { MessageLog } from './message-log.ts';
import { outputLimitOf, type UsableModel } from './model-catalogue.ts';
import { CHARACTERS_A_TOKEN, type ContextRow, contextRows, contextTokens, estimateTokens } from './model-context.ts';
import type { ModelSelection } from './model-selection.ts';
import { withoutTexts } from './refused-texts.ts';
import { returnThinking } from './returned-thinking.ts';
import { showPictures } from './shown-pictures.ts';
import type { Toolbox } from './toolbox.ts';
import type { ModelFailure } from './wire/model-failure.ts';
import type { ModelRequest } from './wire/protocol.ts';
import { withSingleTypes } from './wire/tool-schemas.ts';
import { withAnswersBetween, withBareCalls, withInstructionsInside, withSingleCalls } from './wire/turns.ts';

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
  /** The messages of the last request. */
  private written: readonly ContextRow[] = [];
  private triedWindow: number | undefined;
  private readonly concessions: Concessions;

  /** `runStart` returns the number of rows before the current run. */
  constructor(parts: RequestParts, runStart: () => number) {
    this.parts = parts;
    this.concessions = new Concessions(parts.history, runStart);
  }

  /** Forgets the unsuccessful attempts at the last answer. */
  begin(): void {
    this.concessions.begin();
    this.triedWindow = undefined;
  }

  /** If `askedWith` is set, it must be stored in the answer. */
  write(model: UsableModel, signal: AbortSignal): { request: ModelRequest; askedWith: string | undefined } {
    const { log, models, systemPrompt } = this.parts;
    const { record } = model;
    const system = systemPrompt();
    const tools = this.activeTools();
    const concession = this.concessions.of(record);
    const rows = showPictures(this.rows(model), {
      isSeen: record.input.includes('image'),
      dataOf: (part) => log.pictureData(part),
      refusedRows: new Set(concession.pictureRows),
    });
    const { rows: written, askedWith } = returnThinking(rows, {
      model: record,
      isShort: concession.isShort === true,
      forgottenRows: new Set(concession.thinkingRows),
      opening: tiesThinking(record) ? JSON.stringify([system, tools]) : undefined,
    });
    this.written = written;
    const said = written.map(({ message }) => message);
    const bare = concession.hasBareCalls ? withBareCalls(said) : said;
    const messages = concession.hasSingleCalls ? withSingleCalls(bare) : bare;
    const request: ModelRequest = {
      model: record,
      apiKey: model.apiKey,
      outputLimit: this.outputLimit(model),
      thinkingLevel: models.level,
      system,
      messages: concession.hasAnswersBetween ? withAnswersBetween(messages) : messages,
      wantsThinking: concession.wantsThinking,
      hasAllMembers: concession.hasAllMembers,
      tools,
      signal,
    };
    return { request: concession.hasInstructionsInside ? withInstructionsInside(request) : request, askedWith };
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
  window(model: UsableModel): number {
    return Math.min(this.acceptedWindow(model), this.triedWindow ?? Number.POSITIVE_INFINITY);
  }

  /** What a summary of the conversation has to fit. */
  sizes(model: UsableModel): RequestSizes {
    // The agent was sent its results before the last request was refused.
    const resultRoom = this.resultRoom(model, this.acceptedWindow(model));
    return { contextWindow: this.window(model), overhead: this.overhead(), resultRoom };
  }

  /** Whether the instructions and the tools leave room for anything else. */
  hasRoom(model: UsableModel): boolean {
    return this.overhead() < this.window(model);
  }

  /** Called after a request with this many tokens was too long. */
  shrinkWindow(model: UsableModel, tokens: number): void {
    this.triedWindow = Math.floor(Math.min(this.window(model), tokens) * SHRINKAGE);
  }

  /** Whether the next request only finds out what the service refuses. Nobody needs the answer. */
  get isProbing(): boolean {
    return this.concessions.isProbing;
  }

  /** Changes the next request after a refusal. Returns false when everything has been tried. */
  concede({ record }: UsableModel, failure: ModelFailure): boolean {
    return this.concessions.arrange(record, failure, this.written);
  }

  /**
   * Called when the service has accepted a request: later ones leave out the same things. Returns the texts among them.
   */
  accept({ record }: UsableModel): LeftOutText[] {
    const leftOut = this.concessions.accept(record);
    if (!leftOut) return [];
    if (this.triedWindow !== undefined) this.knownWindows.set(keyOf(record), this.triedWindow);
    this.triedWindow = undefined;
    return leftOut;
  }

  /** The history as the model may see it. */
  entries(model: UsableModel | undefined): readonly HistoryEntry[] {
    const { entries } = this.parts.history;
    return model ? withoutTexts(entries, this.concessions.of(model.record).texts) : entries;
  }

  private acceptedWindow({ record }: UsableModel): number {
    return Math.min(record.contextWindow, this.knownWindows.get(keyOf(record)) ?? Number.POSITIVE_INFINITY);
  }

  /** The room for the results of one answer, in characters. */
  private resultRoom(model: UsableModel, window = this.window(model)): number {
    const answer = Math.min(model.record.maxTokens ?? Number.POSITIVE_INFINITY, window * ANSWER_SHARE);
    const room = (window - this.overhead() - answer) * RESULTS_SHARE;
    return Math.max(room, window * SMALLEST_RESULTS_SHARE) * CHARACTERS_A_TOKEN;
  }

  private rows(model: UsableModel | undefined): ContextRow[] {
    return contextRows(this.entries(model), model ? this.resultRoom(model) : Number.POSITIVE_INFINITY);
  }

  private overhead(): number {
    return estimateTokens(this.parts.systemPrompt() + JSON.stringify(this.activeTools()));
  }

  private activeTools(): ModelRequest['tools'] {
    return this.parts.toolbox
      .list()
      .filter((tool) => tool.active)
      .map(({ name, description, parameters }) => ({ name, description, parameters: withSingleTypes(parameters) }));
  }
}

/** Newer models with this protocol accept their thinking only after exactly the same input. */
function tiesThinking({ api, thinkingKinds }: ModelRecord): boolean {
  return api === 'anthropic-messages' && thinkingKinds?.includes('adaptive') !== false;
}

export function keyOf({ provider, id }: ModelRecord): string {
  return JSON.stringify([provider, id]);
}
