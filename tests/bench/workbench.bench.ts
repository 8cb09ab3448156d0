/*
 * Runs the workbench in a browser against a host and a model server that answers at a fixed pace.
 * First come two visits and the opening of a short and a long conversation, with key strokes in
 * each, then a streamed answer on a slowed processor, a reload in the middle of another, and a
 * flood of deltas at normal speed. The helpers work on one page in turn, and some collect their
 * numbers on its `window`. Their order matters, as the later visit relies on the cache of the
 * first and the last key strokes on the scrolling before them.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { chromium, type Page } from 'playwright-core';
import { programFile } from '../../scripts/programs.mjs';
import { type ChatRequest, startModelServer } from '../model-server/model-server.ts';
import { createConversation, useModel } from '../support/conversations.ts';
import { startHost } from '../support/host.ts';

/**
 * How responsive the workbench is in a browser: while an answer streams, after a long history, and at the first visit.
 */

const DELTAS = 20_000;
/**
 * At this pace the 20,000 deltas take 20 seconds, well below the 90 seconds that `stream` waits.
 */
const DELTAS_PER_SECOND = 1_000;
const EARLIER_ENTRIES = 5_000;
const SLOWDOWN = 4;
/** Two frames at 60 a second take 33.3 ms. */
const LONG_FRAME_MS = 34;

export default async function bench() {
  const answer = sampleAnswer(8_000);
  // Each word has 7 characters, such as `w00012 ` with its space. The length divided by the number
  // of deltas is therefore 7, and each piece is exactly one word.
  const words = Array.from({ length: DELTAS }, (_, index) => `w${String(index).padStart(5, '0')} `).join('');
  const server = await startModelServer(({ messages }: ChatRequest) => {
    // Looks at the last message alone. With the whole conversation, each answer after a flood
    // would be another flood.
    const isFlood = JSON.stringify(messages.at(-1)).includes('flood');
    return isFlood
      ? { text: words, pieceLength: words.length / DELTAS, piecesPerSecond: DELTAS_PER_SECOND }
      : { text: answer, pieceLength: 8, piecesPerSecond: 200 };
  });
  const host = await startHost();
  useModel(host, server.baseUrl, { contextWindow: 10_000_000 });
  await host.isReady();
  await createConversation(host, { name: 'Short' });
  const long = await createConversation(host, { name: 'Long' });
  // Written before the browser starts, so that the page finds the complete history when it opens
  // this conversation.
  writeHistory(join(host.home, 'agent', 'sessions', 'orbanquel', `${long.id}.jsonl`), long.directory);

  const browser = await chromium.launch({ executablePath: programFile('browser') });
  const page = await browser.newPage({ locale: 'en-US', viewport: { width: 1440, height: 900 } });
  await page.goto(host.url);
  // The browser is new and its cache empty, so this is the full amount. The reload after it counts
  // what the cache could not supply.
  const firstVisit = await sentFiles(page);
  await page.reload();
  const nextVisit = await sentFiles(page);
  const shortOpening = await open(page, 'Short', 'Start analyzing');
  const shortKey = await keyStroke(page);
  const longOpening = await open(page, 'Long', 'The last word of all.');
  const longKey = await keyStroke(page);
  // Has to come between the two measurements: `longKey` is taken before the earlier messages are
  // drawn, `laterKey` afterwards.
  await scrollToFirstMessage(page);
  const laterKey = await keyStroke(page);

  // Goes back to the short conversation, so that the streams aren't burdened by the long history.
  await open(page, 'Short', 'Start analyzing');
  const devtools = await page.context().newCDPSession(page);
  // Stays in force until the rate is set back to 1, so it covers the first stream and the reload,
  // but not the flood.
  await devtools.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN });
  const slow = await stream(page, 'answer');
  const retyped = await reloadWhileStreaming(page);
  await devtools.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  const flood = await stream(page, 'flood');
  const shown = await page.locator('.assistant-message').last().locator('.markdown').textContent();

  await browser.close();
  await host.stop();
  await server.close();
  // Baselines written as plain numbers, such as 2 frames, 600 ms or 300 KB, are fixed here, while
  // the others are measured in the same run. The final text is trimmed before it is compared,
  // because `words` ends with a space.
  return [
    {
      name: `frames over ${LONG_FRAME_MS} ms, 8,000 characters at a ${SLOWDOWN}th of the speed`,
      value: slow.long,
      unit: '',
      baseline: 2,
    },
    { name: 'the longest of them', value: slow.longest, unit: 'ms', baseline: 600 },
    { name: 'characters typed again after a reload', value: retyped, unit: '', baseline: 0 },
    { name: `drawings of ${DELTAS} deltas, and frames`, value: flood.drawings, unit: '', baseline: flood.frames },
    { name: 'final text differs', value: Number(shown?.trim() !== words.trim()), unit: '', baseline: 0 },
    {
      name: `${EARLIER_ENTRIES} entries to the first drawing, and none`,
      value: longOpening,
      unit: 'ms',
      baseline: shortOpening,
    },
    { name: 'a key stroke beside them, and beside none', value: longKey, unit: 'ms', baseline: shortKey },
    { name: 'a key stroke once all of them are drawn', value: laterKey, unit: 'ms', baseline: longKey },
    { name: 'files sent for a later visit, and for the first', value: nextVisit, unit: 'KB', baseline: firstVisit },
    { name: 'the first script, compressed', value: firstScriptSize(), unit: 'KB', baseline: 300 },
  ];
}

/** Returns the size of the files in KB, without those already in the browser's cache. */
async function sentFiles(page: Page): Promise<number> {
  // Once the sidebar shows a conversation, the scripts that draw it must have arrived.
  await page.locator('.sidebar-conversation').first().waitFor();
  return page.evaluate(() => {
    // The entry for the navigation is a resource entry as well, so the HTML page is included.
    const entries = performance.getEntries().filter((entry) => entry instanceof PerformanceResourceTiming);
    const files = entries.filter(({ name }) => !name.includes('/api/'));
    return files.reduce((sum, { transferSize }) => sum + transferSize, 0) / 1_000;
  });
}

/** Returns the time from clicking a conversation until its text is drawn. */
function open(page: Page, name: string, text: string): Promise<number> {
  // Runs inside the page, so that the messages between the test and the browser don't add to the
  // time. The text is looked for once per frame, which makes a frame the smallest step of the
  // result.
  return page.locator('.sidebar-conversation', { hasText: name }).evaluate(async (row: HTMLElement, text) => {
    const startedAt = performance.now();
    row.click();
    while (!document.querySelector('.thread-rows')?.textContent?.includes(text)) {
      await new Promise(requestAnimationFrame);
    }
    return performance.now() - startedAt;
  }, text);
}

/** Scrolls up as a user does, so that the page draws every message on the way. */
async function scrollToFirstMessage(page: Page): Promise<void> {
  // The wheel acts on what is under the mouse, so the pointer has to be over the messages first.
  await page.locator('.thread-viewport').hover();
  // Ends when the element for the rows not yet drawn is gone. The pause after each turn of the
  // wheel gives the page time to draw the next ones.
  while ((await page.locator('.earlier-rows').count()) > 0) {
    await page.mouse.wheel(0, -20_000);
    await page.waitForTimeout(50);
  }
}

/** Returns the median time that the page needs for one keystroke until it is drawn. */
async function keyStroke(page: Page): Promise<number> {
  const field = page.getByRole('textbox', { name: 'Message', exact: true });
  await field.evaluate((element) => {
    const times: number[] = [];
    // Each call puts a new array on the window. Listeners of an earlier call may still be
    // attached, but they go on filling their own array and don't disturb this one.
    Object.assign(window, { times });
    let startedAt = 0;
    // Capturing on the window comes before the handlers of the page's elements, so that their work
    // is included. The callback below runs after the next frame, through a timer set in it, and so
    // includes the drawing.
    window.addEventListener('keydown', () => (startedAt = performance.now()), { capture: true });
    element.addEventListener('input', () =>
      requestAnimationFrame(() => setTimeout(() => times.push(performance.now() - startedAt))),
    );
  });
  const question = 'What about the evening peak?';
  await field.pressSequentially(question);
  // The times arrive after the drawing and thus later than the keys. The last of the 28 has to be
  // there before they are read.
  await page.waitForFunction(
    (count) => (window as unknown as { times: number[] }).times.length === count,
    question.length,
  );
  const times = await page.evaluate(() => (window as unknown as { times: number[] }).times);
  // Setting the field fires `input` as well and would add another time, so it happens after the
  // times have been read.
  await field.fill('');
  // Sorts as numbers, since the default order is by text. Of 28 times it takes the one at index
  // 14, the upper of the two in the middle.
  return times.sort((one, other) => one - other)[Math.floor(times.length / 2)] ?? Number.NaN;
}

/** Sends a prompt. Until the answer is complete, it counts frames and how often the answer is drawn. */
async function stream(page: Page, prompt: string) {
  // The counters are installed before the prompt is sent, so that they see the answer from its
  // beginning. The limit is handed over because a function run in the page can't see the constants
  // of this module. Nothing here stops the frame loop or the observer; between the two streams,
  // the reload removes them.
  await page.evaluate((limit) => {
    const seen = { frames: 0, long: 0, longest: 0, drawings: 0 };
    Object.assign(window, { seen });
    let last = performance.now();
    const frame = (now: number) => {
      seen.frames += 1;
      // At 60 frames a second, a gap of 16.7 ms is normal and one missed frame gives 33.3 ms,
      // which still passes. A gap of 50 ms counts as long.
      if (now - last > limit) seen.long += 1;
      seen.longest = Math.max(seen.longest, now - last);
      last = now;
      requestAnimationFrame(frame);
    };
    requestAnimationFrame(frame);
    const options = { subtree: true, childList: true, characterData: true };
    // The observer is called once for a batch of changes, so a drawing counts once, however many
    // nodes it touches.
    new MutationObserver((changes) => {
      // Changed text nodes have no `closest`, hence the step to the parent. A change to the
      // children of the message element itself is therefore not counted.
      const isAnswer = changes.some(({ target }) =>
        target.parentElement?.closest('.assistant-message[data-streaming]'),
      );
      if (isAnswer) seen.drawings += 1;
    }).observe(document.body, options);
  }, LONG_FRAME_MS);
  await page.getByRole('textbox', { name: 'Message', exact: true }).fill(prompt);
  await page.keyboard.press('Enter');
  // Without waiting for the start, the check below could find no streaming message and end at
  // once.
  await page.locator('.assistant-message[data-streaming]').waitFor();
  // This check costs the page nothing.
  const isOver = () =>
    !document.querySelector('.assistant-message[data-streaming]') && document.querySelector('.send-button') !== null;
  // Checked every half second, so the counted frames can include a short quiet time after the end.
  await page.waitForFunction(isOver, null, { timeout: 90_000, polling: 500 });
  return page.evaluate(
    () => (window as unknown as { seen: Record<'frames' | 'long' | 'longest' | 'drawings', number> }).seen,
  );
}

/** Returns how much of an answer is missing at first if the page is reloaded in the middle of it. */
async function reloadWhileStreaming(page: Page): Promise<number> {
  // A locator searches anew at each use, so the same one works before and after the reload.
  const answer = page.locator('.assistant-message').last();
  const length = async () => (await answer.locator('.markdown').textContent())?.length ?? 0;
  await page.getByRole('textbox', { name: 'Message', exact: true }).fill('Once more');
  await page.keyboard.press('Enter');
  // The table comes after the first paragraphs of the sample answer, so by then a good part of the
  // text is there. The prompt doesn't contain `flood` and gets that answer.
  await page.locator('[data-streaming] table').first().waitFor();
  const before = await length();
  await page.reload();
  await page.locator('[data-streaming] .markdown').first().waitFor();
  const after = await length();
  // Waits until the answer is complete, so that the next prompt doesn't meet one still in
  // progress.
  await page.getByRole('button', { name: 'Send message' }).waitFor();
  // The answer goes on growing during the reload, so more text than before counts as nothing
  // missing. 900 characters before and 700 after give 200, but 950 after give 0.
  return Math.max(0, before - after);
}

/** Returns headings, lists, tables and code, repeated up to this length, and a last line. */
function sampleAnswer(length: number): string {
  const part = `## The ring road in the morning

The longest delay is on the **eastern arm**: 71 seconds a vehicle between 7:40 and 8:20, more than twice its neighbours.

- First give the left turn 21 seconds of green instead of 14;
- then look at the bus stop behind the junction.

| Section | Flow | Delay |
|:--|--:|--:|
| Eastern arm | 1,284 | 71 s |
| Western arm | 960 | 18 s |

\`\`\`python
def delay(flow: float, capacity: float) -> float:
    return 0.5 * 90 * (1 - 0.45) ** 2 / (1 - 0.45 * min(flow / capacity, 0.98))
\`\`\`

`;
  // Cuts the repeated parts at exactly `length` characters, wherever that falls. The fence and the
  // last line are added on top of it.
  return `${part.repeat(Math.ceil(length / part.length)).slice(0, length)}\n\`\`\`\n\nThe end of it.`;
}

/**
 * Writes turns that consist of a question, an answer with a tool call, its result and a conclusion, as the agent stores
 * them.
 */
function writeHistory(file: string, cwd: string): void {
  const paragraph = 'The junction carries **two thousand vehicles** an hour. '.repeat(10);
  const messages = Array.from({ length: EARLIER_ENTRIES }, (_, index) => {
    const turn = index % 4;
    const timestamp = 1_780_000_000_000 + index;
    // The last index is 4,999, whose remainder is 3. It is a conclusion with nothing but text, and
    // its words are what the opening of the long conversation waits for.
    const text = { type: 'text', text: index === EARLIER_ENTRIES - 1 ? 'The last word of all.' : paragraph };
    if (turn === 0) return { role: 'user', content: [text], timestamp };
    if (turn === 2) {
      // Most of a history is the output of tools.
      const content = [{ type: 'text', text: paragraph.repeat(25) }];
      // A result belongs to the call in the entry just before it: entry 6 answers `call_5`.
      return { role: 'toolResult', toolCallId: `call_${index - 1}`, toolName: 'bash', content, timestamp };
    }
    const call = { type: 'toolCall', id: `call_${index}`, name: 'bash', arguments: { command: 'ls' } };
    return { role: 'assistant', content: turn === 1 ? [text, call] : [text], stopReason: 'stop', timestamp };
  });
  const rows = messages.map((message, index) => {
    // Each entry names the one before it as its parent, which makes the history a single chain.
    // Only the first has none.
    const parentId = index === 0 ? null : `entry_${index - 1}`;
    return { type: 'message', id: `entry_${index}`, parentId, timestamp: new Date(message.timestamp), message };
  });
  const header = { type: 'session', version: 3, id: 'header', timestamp: new Date(), cwd };
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, [header, ...rows].map((row) => `${JSON.stringify(row)}\n`).join(''));
}

function firstScriptSize(): number {
  // Reads the built web files, so they have to exist before this runs.
  const folder = join(import.meta.dirname, '..', '..', 'dist', 'web');
  // Takes the first script with an address in the page. `join` keeps the path below the folder,
  // even if that address starts with a slash.
  const [, script = ''] = /<script[^>]* src="([^"]+)"/.exec(readFileSync(join(folder, 'index.html'), 'utf8')) ?? [];
  return gzipSync(readFileSync(join(folder, script))).length / 1_000;
}
