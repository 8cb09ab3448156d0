import { type CDPSession, chromium, type Page } from 'playwright-core';
import { programFile } from '../../scripts/programs.mjs';
import { type ChatRequest, startModelServer } from '../model-server/model-server.ts';
import { createConversation, useModel } from '../support/conversations.ts';
import { startHost } from '../support/host.ts';

/**
 * How long a growing answer holds up a slow page, with every kind of text. Work is measured in the page's own time,
 * which other programs on the machine hardly change; the baseline is an answer of plain words.
 */

const LENGTH = 8_000;
const SLOWDOWN = 4;
/** Two frames of 60 a second. */
const LONG_TASK_MS = 33;

const PROSE =
  '早高峰时段，东侧进口道的平均延误为 **71 秒**，超过相邻路口的两倍。The eastern arm carries *1,284 vehicles* an hour; see `flow.csv` and https://example.com/report_1.pdf. ';

/** What each text repeats, behind its first lines. */
const TEXTS: Record<string, [start: string, part: (count: number) => string]> = {
  words: ['', () => 'The junction carries two thousand vehicles an hour.\n\n'],
  prose: ['', () => `${PROSE}${PROSE}\n\n`],
  paragraph: ['', () => PROSE],
  quote: ['', () => `> ${PROSE}\n`],
  citations: ['', (count) => `${PROSE}[[cite:e_${count}]]\n\n`],
  list: [
    '',
    (count) => `- 第 ${count} 个路口 **junction ${count}**\n  - from 14 to ${count} seconds, *then* \`bus_${count}\`\n`,
  ],
  table: [
    '| 路段 | Section | Flow | Delay | Note |\n|:--|:--|--:|--:|:--|\n',
    (count) => `| 环路 ${count} | **Ring** ${count} | ${count * 37} | ${count % 90} s | see \`a_${count}\` |\n`,
  ],
  code: [
    '```python\n',
    (count) =>
      `def delay_${count}(flow: float) -> float:\n    return 0.5 * ${count} * (1 - 0.45) ** 2 / min(flow, 0.98)\n`,
  ],
};

export default async function bench() {
  const server = await startModelServer(({ messages }: ChatRequest) => {
    const asked = JSON.stringify(messages.at(-1));
    const [start, part] = Object.entries(TEXTS).find(([name]) => asked.includes(name))?.[1] ?? ['', String];
    let text = start;
    for (let count = 1; text.length < LENGTH; count++) text += part(count);
    return {
      text: `${text}${start.startsWith('```') ? '```' : ''}\n\nThe end of it.`,
      pieceLength: 8,
      piecesPerSecond: 200,
    };
  });
  const host = await startHost();
  useModel(host, server.baseUrl, { contextWindow: 10_000_000 });
  await host.isReady();
  const browser = await chromium.launch({ executablePath: programFile('browser') });
  const figures: { name: string; long: number; longest: number }[] = [];
  for (const name of Object.keys(TEXTS)) {
    await createConversation(host, { name });
    const page = await browser.newPage({ locale: 'en-US', viewport: { width: 1440, height: 900 } });
    await page.goto(host.url);
    await page.locator('.sidebar-conversation', { hasText: name }).click();
    await page.locator('.header-centre', { hasText: name }).waitFor();
    const tasks = await answerTasks(page, name);
    const long = tasks.filter((time) => time > LONG_TASK_MS).length;
    figures.push({ name, long, longest: Math.max(...tasks) });
    await page.close();
  }
  await browser.close();
  await host.stop();
  await server.close();
  const [words, ...others] = figures;
  return others.flatMap(({ name, long, longest }) => [
    {
      name: `${name}: tasks over ${LONG_TASK_MS} ms at a ${SLOWDOWN}th of the speed`,
      value: long,
      unit: '',
      baseline: words?.long,
    },
    { name: `${name}: the longest`, value: longest, unit: 'ms', baseline: words?.longest },
  ]);
}

/** What the page's main thread did in one go, each time, in milliseconds of its own, from the answer's first word to its last. */
async function answerTasks(page: Page, prompt: string): Promise<number[]> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN });
  await page.getByRole('textbox', { name: 'Message', exact: true }).fill(prompt);
  await page.keyboard.press('Enter');
  await page.locator('.assistant-message').waitFor();
  const events = await trace(devtools, async () => {
    // A look that costs the page nothing.
    const isOver = () => document.querySelector('.send-button') !== null;
    await page.waitForFunction(isOver, null, { timeout: 120_000, polling: 500 });
    // Programs get their colours when the answer is there.
    await page.waitForTimeout(1_000);
  });
  const main = events.find(({ name }) => name === 'FireAnimationFrame');
  return events
    .filter(({ name, pid, tid }) => name === 'ThreadControllerImpl::RunTask' && pid === main?.pid && tid === main.tid)
    .map(({ tdur = 0 }) => tdur / 1_000);
}

interface TraceEvent {
  readonly name: string;
  readonly pid: number;
  readonly tid: number;
  /** In microseconds of the thread's own time. */
  readonly tdur?: number;
}

async function trace(devtools: CDPSession, work: () => Promise<void>): Promise<TraceEvent[]> {
  const events: TraceEvent[] = [];
  devtools.on('Tracing.dataCollected', ({ value }) => events.push(...(value as unknown as TraceEvent[])));
  await devtools.send('Tracing.start', {
    transferMode: 'ReportEvents',
    traceConfig: { includedCategories: ['toplevel', 'devtools.timeline'] },
  });
  await work();
  const isComplete = new Promise((resolve) => devtools.once('Tracing.tracingComplete', resolve));
  await devtools.send('Tracing.end');
  await isComplete;
  return events;
}
