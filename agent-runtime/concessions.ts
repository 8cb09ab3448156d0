import type { HistoryEntry } from '../contracts/extension.ts';
import type { ModelRecord } from '../contracts/model-library.ts';
import type { LeftOutText } from '../contracts/run-feedback.ts';
import type { History } from './history.ts';
import { entryMessage, type Message } from './messages.ts';
import type { ContextRow } from './model-context.ts';
import { searchTexts, textsOf } from './refused-texts.ts';
import { hasThinking } from './returned-thinking.ts';
import { picturesOf } from './shown-pictures.ts';
import type { ModelFailure } from './wire/model-failure.ts';
import type { ModelRequest } from './wire/protocol.ts';
import type { RefusalCause } from './wire/refusal-cause.ts';
import { answersToLastQuestion, isAnswerOf } from './wire/turns.ts';

/** What a model's service is sent otherwise than others, or not at all, because it refused it. */
export interface Concession {
  /** Thinking from before the last question is left out. */
  isShort?: boolean;
  /** The instructions stand before the user's first words. */
  hasInstructionsInside?: boolean;
  /** A short answer stands between the results of tools and what the user says. */
  hasAnswersBetween?: boolean;
  /** Calls that were made at once stand one after the other, each with its result. */
  hasSingleCalls?: boolean;
  /** What the model said before a call is left out. */
  hasBareCalls?: boolean;
  wantsThinking?: ModelRequest['wantsThinking'];
  hasAllMembers?: ModelRequest['hasAllMembers'];
  /** The pictures of these rows are left out. */
  pictureRows?: string[];
  /** The thinking of these rows is left out. */
  thinkingRows?: string[];
  /** These texts are left out. */
  texts?: string[];
}

/** If the service accepts a probe, that only tells where to look further. */
type Trial = Concession & { isProbe?: boolean };

/** The type of the history row that keeps a concession for later requests to the same model. */
const CONCESSION = 'concession';
/** The same for pictures, from earlier versions. */
const REFUSED_PICTURES = 'refused_pictures';

/** The statuses with which a service objects to something in the request itself. */
export const REFUSALS = [400, 413, 415, 422];
/** Nothing that is left out would help against these. */
const INCURABLE: RefusalCause[] = ['length', 'access', 'credit', 'gone', 'tools'];
/** These can be cured whatever the status is. */
const CURABLE: (RefusalCause | undefined)[] = ['content', 'pictures'];
/** A gateway may also answer this if it refuses bodies of this size, however much the model can read. */
export const TOO_LARGE = 413;
/** These words tell that the service objects to what is tried first anyway. */
const NAMED = /image|picture|vision|thinking|reasoning|图/i;
/** How often a request that was refused without a reason is sent again before anything is changed. */
const REPETITIONS = 4;
/** A service may object to several things, one after the other. */
const MOST_SEARCHES = 4;

/**
 * Finds out what has to change so that a service accepts a conversation, with as little as suffices. A cure for a cause
 * that the service names comes first. What helped is kept in the history, for this model only. What didn't is restored.
 */
export class Concessions {
  private readonly history: History;
  /** The number of rows before the current run. What the user says in it is never left out. */
  private readonly runStart: () => number;
  /** What has cured an earlier refusal of the current request. */
  private settled: Concession = {};
  private trial: Trial = {};
  private search: Iterator<Trial, void, boolean> | undefined;
  private searchCount = 0;
  private isAboutContent = false;

  constructor(history: History, runStart: () => number) {
    this.history = history;
    this.runStart = runStart;
  }

  /** Forgets the unsuccessful attempts at the last request. */
  begin(): void {
    this.settled = {};
    this.trial = {};
    this.search = undefined;
    this.searchCount = 0;
  }

  of(model: ModelRecord): Concession {
    return [...this.kept(model), this.settled, this.trial].reduce(merge, {});
  }

  get isProbing(): boolean {
    return this.trial.isProbe === true;
  }

  /** Changes the next request if the service names a cause that this cures, without leaving anything out. */
  cure(model: ModelRecord, { refused }: ModelFailure): boolean {
    const { hasInstructionsInside, hasAnswersBetween, hasSingleCalls, hasBareCalls, wantsThinking, hasAllMembers } =
      this.of(model);
    if (refused === 'turns' && !hasAnswersBetween) return this.settle({ hasAnswersBetween: true });
    // Some templates take the instructions for a turn.
    if ((refused === 'instructions' || refused === 'turns') && !hasInstructionsInside) {
      return this.settle({ hasInstructionsInside: true });
    }
    if (refused === 'calls' && !hasSingleCalls) return this.settle({ hasSingleCalls: true });
    if (refused === 'words' && !hasBareCalls) return this.settle({ hasBareCalls: true });
    if (refused === 'members' && !hasAllMembers) return this.settle({ hasAllMembers: true });
    if (refused !== 'thinking' || wantsThinking === 'always') return false;
    return this.settle({ wantsThinking: wantsThinking ? 'always' : 'with calls' });
  }

  /** Arranges the next attempt after a refusal. Returns false if there is nothing left to try. */
  arrange(model: ModelRecord, failure: ModelFailure, written: readonly ContextRow[]): boolean {
    const { refused, status = 0 } = failure;
    if (this.cure(model, failure)) return true;
    const isAboutContent = refused === 'content';
    if (refused && INCURABLE.includes(refused)) return false;
    if (!CURABLE.includes(refused) && !REFUSALS.includes(status)) return false;
    if (!this.search || this.isAboutContent !== isAboutContent) {
      if (this.searchCount === MOST_SEARCHES) return false;
      this.searchCount += 1;
      this.settle(this.trial);
      this.isAboutContent = isAboutContent;
      this.search = isAboutContent ? this.textTrials(model, written) : this.trials(model, failure, written);
    }
    return this.goOn(false);
  }

  /**
   * Called when the service has accepted a request. Returns the texts that later ones leave out from now on, or nothing
   * if the search for them goes on.
   */
  accept({ provider, id }: ModelRecord): LeftOutText[] | undefined {
    if (this.isProbing) {
      this.goOn(true);
      return undefined;
    }
    const { isProbe: _, ...tried } = merge(this.settled, this.trial) as Trial;
    const helped = Object.entries(tried).filter(([, value]) => !Array.isArray(value) || value.length > 0);
    if (helped.length > 0) {
      this.history.append(CONCESSION, { provider, modelId: id, concession: Object.fromEntries(helped) });
    }
    this.begin();
    const refused = new Set(tried.texts);
    if (refused.size === 0) return [];
    return this.history.entries.flatMap(textsOf).flatMap(({ key, shown }) => (refused.has(key) ? shown : []));
  }

  private settle(concession: Concession): true {
    const { isProbe: _, ...settled } = merge(this.settled, concession) as Trial;
    this.settled = settled;
    return true;
  }

  private goOn(wasAccepted: boolean): boolean {
    const next = this.search?.next(wasAccepted);
    this.trial = next?.value ?? {};
    return next?.done === false;
  }

  private kept({ provider, id }: ModelRecord): Concession[] {
    return concessionsIn(this.history.entries).flatMap((entry) =>
      entry.provider === provider && entry.modelId === id ? entry.concession : [],
    );
  }

  /** What a service may have refused if it doesn't say so. */
  private *trials(
    model: ModelRecord,
    { message: reason, status }: ModelFailure,
    rows: readonly ContextRow[],
  ): Generator<Trial, void, boolean> {
    const isLarge = status === TOO_LARGE;
    // A gateway may have stumbled, or something is missing. Then nothing should be lost. If only one of the servers
    // behind a gateway refuses what it gets, it may come several times in a row.
    if (!isLarge && !NAMED.test(reason)) {
      for (let repetition = 0; repetition < REPETITIONS; repetition += 1) yield {};
      const isResult = (row: ContextRow | undefined) => row?.message.role === 'toolResult';
      if (rows.some((row, index) => row.message.role === 'user' && isResult(rows[index - 1]))) {
        yield { hasAnswersBetween: true };
      }
      if (rows.some(isResult)) yield { hasAllMembers: true };
    }
    const answered = rows.findLastIndex(({ message }) => isAcceptedAnswer(model, message));
    const recentPictures = rows.slice(answered + 1).filter(hasPictures);
    const pictureRows = idsOf(recentPictures.length > 0 ? recentPictures : rows.filter(hasPictures));
    const thoughtful = rows.filter(({ message }) => message.role === 'assistant' && hasThinking(message));
    const thinkingRows = idsOf(thoughtful);
    const recent: Set<unknown> = answersToLastQuestion(rows.map(({ message }) => message));
    if (thoughtful.some(({ message }) => !recent.has(message))) yield { isShort: true };
    // Many services accept only so many pictures at once, and the user asks about the newest ones.
    const olderPictures = idsOf(rows.filter(hasPictures).slice(0, -1));
    if (olderPictures.length > 0) yield { pictureRows: olderPictures };
    if (pictureRows.length > 0) yield { pictureRows };
    if (thinkingRows.length > 0) yield { thinkingRows };
    if (pictureRows.length > 0 && thinkingRows.length > 0) yield { pictureRows, thinkingRows };
    if (isLarge) return;
    const texts = this.textTrials(model, rows);
    // This would repeat the unchanged request.
    texts.next();
    yield* texts;
  }

  /** The newest texts come first, and with them those that the service hasn't accepted yet. */
  private *textTrials(model: ModelRecord, written: readonly ContextRow[]): Generator<Trial, void, boolean> {
    const { entries } = this.history;
    const thisRun = new Set(entries.slice(this.runStart()));
    const ids = new Set(written.map(({ id }) => id));
    const rows = entries.filter((entry) => ids.has(entry.id));
    const answered = rows.findLastIndex((entry) => isAcceptedAnswer(model, entryMessage(entry)));
    const leftOut = new Set(this.of(model).texts);
    const keys = (some: readonly HistoryEntry[]) =>
      some
        .flatMap((entry) => (thisRun.has(entry) ? textsOf(entry).filter(({ isUsers }) => !isUsers) : textsOf(entry)))
        .flatMap(({ key }) => (leftOut.has(key) ? [] : key))
        .reverse();
    const all = keys(rows);
    const refusedElsewhere = new Set(concessionsIn(entries).flatMap(({ concession }) => concession.texts ?? []));
    yield* searchTexts({
      known: all.filter((key) => refusedElsewhere.has(key)),
      // If the service has never answered here, its own fault is more likely than that of a single text.
      recent: answered < 0 && !this.isAboutContent ? [] : keys(rows.slice(Math.max(0, answered))),
      all,
    });
  }
}

/** Returns the concessions of all models. */
function concessionsIn(entries: readonly HistoryEntry[]): (HistoryEntry & { concession: Concession })[] {
  return entries.flatMap((entry) => {
    if (entry.type === REFUSED_PICTURES) return [{ ...entry, concession: { pictureRows: entry.rowIds as string[] } }];
    return entry.type === CONCESSION ? [entry as HistoryEntry & { concession: Concession }] : [];
  });
}

function isAcceptedAnswer(model: ModelRecord, message: Message | undefined): boolean {
  return (
    message !== undefined && isAnswerOf(model, message) && !['aborted', 'error'].includes(message.stopReason ?? '')
  );
}

function hasPictures({ message }: ContextRow): boolean {
  return picturesOf(message).length > 0;
}

function idsOf(rows: readonly ContextRow[]): string[] {
  return rows.flatMap(({ id }) => id ?? []);
}

function merge(one: Concession, other: Concession): Concession {
  const lists = (['pictureRows', 'thinkingRows', 'texts'] as const).map((name) => [
    name,
    [...(one[name] ?? []), ...(other[name] ?? [])],
  ]);
  return { ...one, ...other, ...Object.fromEntries(lists) };
}
