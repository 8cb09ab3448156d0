/*
 * Feeds messages directly into a browser kernel, without a socket or a page, and times how it
 * takes them in. `stream` creates a kernel, announces a live session, loads earlier entries,
 * delivers all deltas and a final message, and disposes of the kernel. It runs with no earlier
 * entries and with 5,000 of them, while `joinOnly` gives the baseline for the same deltas.
 */
import type { JsonRecord } from '../../contracts/common.ts';
import { createBrowserKernel } from '../../web/runtime/browser-kernel.ts';
import type { TransportSignal } from '../../web/runtime/websocket-transport.ts';

/**
 * What a streaming answer costs the page before anything is drawn. The baseline takes the same frames and only joins
 * their text.
 */

const DELTAS = 20_000;
const EARLIER_ENTRIES = 5_000;

export default async function bench() {
  // Warms up the code, so that the short run isn't slower just for being the first.
  await stream([]);
  const short = await stream([]);
  const long = await stream(history());
  const baseline = joinOnly();
  // One of the rows is a check and not a time: it is 0 if both runs ended with the whole text,
  // otherwise 1.
  return [
    { name: `${DELTAS} deltas at full speed`, value: short.ms, unit: 'ms', baseline },
    { name: `the same behind ${EARLIER_ENTRIES} entries`, value: long.ms, unit: 'ms', baseline: short.ms },
    {
      name: 'store notifications on the way, and frames',
      value: short.notifications,
      unit: '',
      baseline: short.frames,
    },
    { name: 'final text differs', value: Number(!short.isWhole || !long.isWhole), unit: '', baseline: 0 },
    { name: `opening ${EARLIER_ENTRIES} entries`, value: long.openingMs, unit: 'ms' },
    { name: 'the next message behind them', value: long.messageMs, unit: 'ms' },
  ];
}

async function stream(entries: JsonRecord[]) {
  // Replaced by the kernel's listener once it subscribes. That has to happen during its creation,
  // or the state message below would go to this empty function.
  let receive: (signal: TransportSignal) => void = () => {};
  let revision = 0;
  const { stores, dispatch, dispose } = createBrowserKernel({
    transport: {
      subscribe(listener) {
        receive = listener;
        return () => {};
      },
    },
    // There is no host, so a request of the kernel fails at once.
    http: () => Promise.reject(new Error('No host')),
  });
  // The state message has revision 0, and `deliver` raises the number before each event, so the
  // first event has 1.
  const clock = () => ({ hostGeneration: 'bench', revision });
  const deliver = (event: JsonRecord) => {
    revision += 1;
    receive({ kind: 'message', message: { type: 'event', sessionId: 'live', event, ...clock() } });
  };
  // Links the two ids in use here: events are addressed to `live`, whereas the snapshot and the
  // final lookup use `conv`.
  const liveSessions = [{ id: 'live', conversationId: 'conv', workspaceId: 'ws', isStreaming: true }];
  receive({ kind: 'message', message: { type: 'state', liveSessions, ...clock() } });

  const openingMs = time(() =>
    dispatch({ type: 'session/snapshotReceived', sessionId: 'conv', snapshot: { entries, isStreaming: true } }),
  );
  let notifications = 0;
  let frames = 0;
  let isOver = false;
  stores.conversation.subscribe(() => {
    notifications += 1;
  });
  // Imitates a display with about 60 frames a second, as a yardstick for the number of
  // notifications.
  const countFrames = () => {
    frames += 1;
    if (!isOver) setTimeout(countFrames, 16);
  };

  deliver({ type: 'message_start', message: { role: 'assistant' } });
  // Leaves out what the opening and the start of the message have caused, so that the count
  // belongs to the deltas.
  notifications = 0;
  countFrames();
  // Built before the clock starts, like the events in `joinOnly`, so that neither time includes
  // creating them.
  const pieces = DELTA_TEXTS.map(update);
  const startedAt = performance.now();
  for (const [index, piece] of pieces.entries()) {
    deliver(piece);
    // Lets the frames be drawn between the pieces, as a socket would.
    if (index % 100 === 0) await new Promise((resolve) => setImmediate(resolve));
  }
  const ms = performance.now() - startedAt;
  isOver = true;
  const message = { role: 'assistant', timestamp: 1, responseId: 'r', content: [{ type: 'text', text: '' }] };
  // Taken before the final message, whose notifications would otherwise be counted as well.
  const counted = notifications;
  const messageMs = time(() => deliver({ type: 'message_end', message }));
  const last = stores.conversation.find('conv')?.snapshotEntries.at(-1)?.message?.content as { text: string }[];
  dispose();
  return { ms, openingMs, messageMs, notifications: counted, frames, isWhole: last[0]?.text === DELTA_TEXTS.join('') };
}

const DELTA_TEXTS = Array.from({ length: DELTAS }, (_, index) => `word ${index} `);

function update(delta: string): JsonRecord {
  return { type: 'message_update', assistantMessageEvent: { type: 'text_delta', delta } };
}

function joinOnly(): number {
  // All events exist before the measurement, which thus covers just the joining and the check of
  // its result.
  const events = DELTA_TEXTS.map(update);
  let text = '';
  return time(() => {
    for (const { assistantMessageEvent } of events) text += (assistantMessageEvent as { delta: string }).delta;
    if (text.length === 0) throw new Error('No text');
  });
}

/** Returns turns that consist of a question, an answer with a tool call, its result and a conclusion. */
function history(): JsonRecord[] {
  const paragraph = 'The junction carries two thousand vehicles an hour. '.repeat(10);
  return Array.from({ length: EARLIER_ENTRIES }, (_, index): JsonRecord => {
    const id = `entry_${index}`;
    const timestamp = index;
    // Four entries make a turn, so 5,000 entries are 1,250 turns. The remainders 1 and 3 share the
    // last return.
    const turn = index % 4;
    if (turn === 0) return { id, message: { role: 'user', content: paragraph, timestamp } };
    if (turn === 2) {
      const result = { toolCallId: `call_${index}`, toolName: 'bash', content: [{ type: 'text', text: paragraph }] };
      return { id, message: { role: 'toolResult', ...result, timestamp } };
    }
    return {
      id,
      message: { role: 'assistant', responseId: id, content: [{ type: 'text', text: paragraph }], timestamp },
    };
  });
}

/**
 * Suits synchronous work only, because it doesn't wait for a promise.
 */
function time(work: () => void): number {
  const startedAt = performance.now();
  work();
  return performance.now() - startedAt;
}
