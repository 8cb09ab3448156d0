import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { CanvasPresentation } from '../../contracts/canvas.ts';
import { CANVAS_PRESENTATION_PROTOCOL, CANVAS_PRESENTATION_VERSION } from '../../contracts/version.ts';
import { conversationHistoryKey } from '../../contracts/workspace.ts';
import { processExited } from '../../node/process-existence.ts';
import { type ModelServer, startModelServer } from '../model-server/model-server.ts';
import { newPage } from '../support/browser.ts';
import { createConversation, openConversation, succeed, useModel } from '../support/conversations.ts';
import { eventually, startHost, type TestHost } from '../support/host.ts';

/** Talking to the agent, in a browser with a real host. */

let model: ModelServer;
let host: TestHost;

beforeAll(async () => {
  model = await startModelServer([]);
});
beforeEach(async () => {
  host = await startHost();
  useModel(host, model.baseUrl);
  await host.isReady();
});
afterAll(async () => {
  await model?.close();
});

/** Opens the workbench with this conversation. */
async function openPage(name: string): Promise<Page> {
  const page = await newPage();
  await page.addInitScript(() => localStorage.setItem('brelk-show-execution-details', 'true'));
  await page.goto(host.url);
  await choose(page, name);
  return page;
}

async function choose(page: Page, name: string): Promise<void> {
  await page.locator('.sidebar-conversation', { hasText: name }).click();
  await page.locator('.header-centre', { hasText: name }).waitFor();
}

const messageField = (page: Page) => page.getByRole('textbox', { name: 'Message', exact: true });

async function say(page: Page, message: string): Promise<void> {
  await messageField(page).fill(message);
  await messageField(page).press('Enter');
}

test('what the agent writes and does appears as it arrives, and only once, even after a reload in the middle', async () => {
  await createConversation(host, { name: 'Counting' });
  const steps = Array.from({ length: 60 }, (_, index) => `Step ${index + 1} of the count.`);
  const command = `echo ${'counted '.repeat(40)}`;
  model.play([
    { toolCalls: [{ name: 'bash', arguments: { command } }], pieceLength: 4, piecesPerSecond: 5 },
    {
      text: ['<img src=x onerror=alert(1)>', '[x](javascript:alert(1))', ...steps].join('\n\n'),
      pieceLength: 12,
      piecesPerSecond: 20,
      heldAfter: 100,
    },
  ]);
  const page = await openPage('Counting');
  await say(page, ' \n\tNorth\n7-8\t12\n');

  const card = page.locator('.tool-card');
  const written = async () => Number.parseInt((await card.getByText(/characters/).textContent()) ?? '', 10);
  const atFirst = await written();
  // The first cell of a table may be empty.
  expect(model.requests.at(-1)?.messages.at(-1)?.content).toBe('\tNorth\n7-8\t12');
  await eventually('more arguments', async () => (await written()) > atFirst);
  model.hurry();
  await card.getByRole('button').click();
  await card.getByText(/^counted counted/).waitFor();

  await page.getByText('Step 9 of').waitFor();
  await page.reload();
  await page.getByText('Step 9 of').waitFor();
  expect(await page.getByText('Step 60 of').count()).toBe(0);
  model.hurry();
  await page.getByText('Step 60 of').waitFor();
  await page.getByRole('button', { name: 'Send message' }).waitFor();
  const answer = page.locator('.assistant-message');
  const paragraphs = ['<img src=x onerror=alert(1)>', 'x', ...steps];
  expect(await answer.locator('p').allTextContents()).toEqual(paragraphs);
  expect(await answer.locator('img, a').count()).toBe(0);
  expect(await card.count()).toBe(1);
});

test('a question of the agent waits in its own conversation, and accepts an answer again if the first one was lost', async () => {
  await createConversation(host, { name: 'Signals' });
  await createConversation(host, { name: 'Parking' });
  const question = { question: 'Which junction?', options: [{ label: 'North', description: 'by the school' }] };
  model.play([{ toolCalls: [{ name: 'brelk_ask_user', arguments: question }], heldAfter: 2 }, { text: 'Done.' }]);
  const page = await openPage('Signals');
  await say(page, 'Improve a junction');
  await page.locator('.tool-card').waitFor();
  await choose(page, 'Parking');
  model.hurry();
  await page.getByTitle('Waiting for your response').waitFor();
  await page.reload();
  await page.getByTitle('Waiting for your response').waitFor();
  expect(await page.getByRole('dialog').count()).toBe(0);

  await choose(page, 'Signals');
  await page.route('**/api/rpc', (route) => route.abort(), { times: 1 });
  await page.getByRole('textbox', { name: 'Type your own answer' }).fill('The one by the station');
  await page.getByRole('button', { name: 'Submit' }).click();
  await page.getByRole('dialog').getByRole('alert').waitFor();
  await page.getByRole('button', { name: 'Submit' }).click();
  await page.getByText('Done.').waitFor();
  expect(JSON.stringify(model.requests.at(-1))).toContain('The one by the station');
});

test('an Enter that chooses a candidate sends nothing, and a draft survives other conversations and a reload', async () => {
  await createConversation(host, { name: 'Signals' });
  await createConversation(host, { name: 'Parking' });
  model.play([{ text: 'Good morning.' }, { text: 'Eastwards.' }]);
  const page = await openPage('Signals');
  await say(page, '你好');
  await page.getByText('Good morning.').waitFor();
  await messageField(page).fill('早高峰');
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Input.imeSetComposition', { text: 'yanwu', selectionStart: 5, selectionEnd: 5 });
  // This is what an input method passes on of a key that it has used.
  await devtools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 13 });
  await devtools.send('Input.insertText', { text: '延误' });

  await choose(page, 'Parking');
  expect(await messageField(page).inputValue()).toBe('');
  await choose(page, 'Signals');
  await page.reload();
  await messageField(page).waitFor();
  expect(await messageField(page).inputValue()).toBe('早高峰延误');
  await messageField(page).press('Enter');
  await page.getByText('Eastwards.').waitFor();
  // Only a screen reader announces this.
  await page.getByRole('status').getByText('The answer is complete').waitFor({ state: 'attached' });
  const speakers = page.locator('.thread-rows').getByRole('heading');
  expect(await speakers.allTextContents()).toEqual(['You', 'Agent', 'You', 'Agent']);
  expect(await page.locator('.user-message .markdown').allTextContents()).toEqual(['你好', '早高峰延误']);
});

test('what the user says scrolls into view, and a second click on the button that sent it stops nothing', async () => {
  const talk = await openConversation(host, await createConversation(host, { name: 'Counting' }));
  model.play(() => ({ text: 'Noted. '.repeat(50) }));
  for (let run = 1; run <= 35; run++) {
    await talk.say(`Junction ${run}`);
    await talk.settled(run);
  }
  const page = await openPage('Counting');
  const isInView = async (part: Locator) => {
    const [shown, field] = [await part.boundingBox(), await messageField(page).boundingBox()];
    return shown && field && shown.y + shown.height < field.y;
  };
  // A busy machine lays out a long conversation long after it has arrived.
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Emulation.setCPUThrottlingRate', { rate: 20 });
  await page.reload();
  await eventually('the latest answer is in view', () => isInView(page.locator('.assistant-message').last()));
  await devtools.send('Emulation.setCPUThrottlingRate', { rate: 1 });

  model.play([{ status: 402 }, { text: 'cars ', isEndless: true, pieceLength: 5, piecesPerSecond: 20 }]);
  await say(page, 'Count them all');
  const failure = page.getByRole('button', { name: 'Edit and ask again' });
  await eventually('the failure is in view', () => isInView(failure));
  // In a narrow window every answer has more lines, as it does beside the canvas.
  await page.setViewportSize({ width: 700, height: 800 });
  await eventually('the failure is in view again', () => isInView(failure));
  await page.setViewportSize({ width: 1280, height: 800 });
  const thread = page.locator('.thread-viewport');
  const height = await thread.evaluate(({ scrollHeight }) => scrollHeight);
  await thread.hover();
  await page.mouse.wheel(0, -100_000);
  await page.getByText('Junction 1', { exact: true }).waitFor({ state: 'attached' });
  // On a slow machine, the page may already have drawn the earlier messages when it opened.
  const hasKeptPlace = ({ scrollTop, scrollHeight }: Element, before: number) =>
    scrollTop >= (scrollHeight - before) / 2;
  await eventually('what is read keeps its place', () => thread.evaluate(hasKeptPlace, height));
  await page.getByText('Junction 30', { exact: true }).scrollIntoViewIfNeeded();

  await messageField(page).fill('Count the cars');
  await page.getByRole('button', { name: 'Send message' }).press('Enter');
  await page.keyboard.press('Enter');
  // The answer's text is drawn again with every piece.
  const answer = page.locator('.assistant-message', { hasText: 'cars cars' });
  await eventually('the answer is in view', () => isInView(answer));
  const written = await answer.textContent();
  await eventually('the answer goes on', async () => (await answer.textContent()) !== written);
});

test("a history that couldn't be loaded isn't mistaken for an empty one", async () => {
  const talk = await openConversation(host, await createConversation(host, { name: 'Counting' }));
  model.play([{ text: 'Twelve.' }]);
  await talk.say('How many cars?');
  await talk.settled();
  const page = await newPage();
  await page.route('**/snapshot*', (route) => route.fulfill({ status: 500, json: { error: 'Disk failure' } }));
  await page.goto(host.url);
  await choose(page, 'Counting');
  await page.getByRole('heading', { name: 'Could not load the task snapshot' }).waitFor();
  // The page also tries again by itself. That attempt gets no answer before the user has asked.
  let answer = () => {};
  const isAsked = new Promise<void>((resolve) => {
    answer = resolve;
  });
  await page.route('**/snapshot*', async (route) => {
    await isAsked;
    await route.continue();
  });
  await page.getByRole('button', { name: 'Retry' }).click();
  answer();
  await page.getByText('Twelve.').waitFor();
});

test('the end of a long conversation comes first, the rest moves nothing, and the canvas waits for it', async () => {
  const { id, directory } = await createConversation(host, { name: 'Counting' });
  const canvas: CanvasPresentation = {
    protocol: CANVAS_PRESENTATION_PROTOCOL,
    version: CANVAS_PRESENTATION_VERSION,
    presentationId: 'p',
    adapterId: 'com.orbanquel.canvas.document',
    kind: 'document',
    viewId: 'report',
    revision: 1,
    operation: 'present',
    title: 'Report',
    resources: [{ scope: 'session-file', path: 'report.md' }],
    payload: { format: 'markdown' },
    generatedAt: '2026-08-15T08:00:00Z',
  };
  const messages = Array.from({ length: 400 }, (_, index) => ({
    ...{ role: index % 2 === 0 ? 'user' : 'assistant', content: `Word ${index}.`, timestamp: index },
    ...(index === 397 && { role: 'toolResult', toolCallId: 'call', toolName: 'canvas_present', details: { canvas } }),
  }));
  const rows = messages.map((message, index) => ({
    type: 'message',
    id: `e${index}`,
    parentId: `e${index - 1}`,
    message,
  }));
  const file = join(host.home, 'agent', 'sessions', conversationHistoryKey(id));
  mkdirSync(dirname(file), { recursive: true });
  const header = { type: 'session', version: 3, id: 'header', cwd: directory };
  writeFileSync(file, [header, ...rows].map((row) => `${JSON.stringify(row)}\n`).join(''));

  const page = await newPage();
  let release = () => {};
  const isReleased = new Promise<void>((resolve) => {
    release = resolve;
  });
  await page.route('**/snapshot', async (route) => {
    await isReleased;
    await route.continue();
  });
  await page.goto(host.url);
  await choose(page, 'Counting');
  await page.getByText('Word 399.').waitFor();
  const goUpTo = async (word: string) => {
    const shown = page.getByText(word, { exact: true });
    await page.locator('.thread-viewport').hover();
    await eventually(word, async () => {
      await page.mouse.wheel(0, -10_000);
      // Rows are drawn above the view before it gets there.
      const { y = -1 } = ((await shown.isVisible()) && (await shown.boundingBox())) || {};
      return y > 0 && y < 800;
    });
    return shown.elementHandle();
  };
  const read = await goUpTo('Word 298.');
  expect(await page.getByRole('tab', { name: 'Report' }).count()).toBe(0);
  release();
  await page.getByRole('tab', { name: 'Report' }).waitFor();
  await page.getByText('Word 296.', { exact: true }).waitFor();
  const place = await read?.boundingBox();
  expect(place?.y).toBeGreaterThan(0);
  expect(place?.y).toBeLessThan(800);
  await goUpTo('Word 0.');
});

test('a page whose host was killed in the middle of a run reconnects, and the next prompt is answered', async () => {
  const { id } = await createConversation(host, { name: 'Counting' });
  model.play([{ text: 'cars ', isEndless: true, pieceLength: 5, piecesPerSecond: 20 }, { text: 'Twelve.' }]);
  const page = await openPage('Counting');
  await say(page, 'Count the cars');
  await page.getByText('cars cars').waitFor();
  const { runtime } = await succeed(host, 'GET', `/api/conversations/${id}/snapshot`);
  host.process.kill('SIGKILL');
  await page.getByText('Disconnected').waitFor();
  // While the old agent is still there, the user would be asked about it.
  await eventually('its agent ends, too', () => processExited(runtime.pid));

  host = await startHost({ home: host.home, parameters: ['--port', String(host.port)] });
  await page.getByText('Connected', { exact: true }).waitFor();
  await page.locator('.header-centre', { hasText: 'Saved' }).waitFor();
  await page.getByText('What was written until then is kept').waitFor();
  await say(page, 'How many?');
  await page.getByText('Twelve.').waitFor();
});

test('an answer whose agent was killed is shown as interrupted, even on another day, until the next one', async () => {
  const { id } = await createConversation(host, { name: 'Counting' });
  model.play([{ text: 'cars ', isEndless: true, pieceLength: 5, piecesPerSecond: 20 }, { text: 'Twelve.' }]);
  const page = await openPage('Counting');
  const note = page.getByText('The answer was broken off');
  await say(page, 'Count the cars');
  await page.getByText('cars cars').waitFor();
  expect(await note.count()).toBe(0);
  const { runtime } = await succeed(host, 'GET', `/api/conversations/${id}/snapshot`);
  process.kill(runtime.pid, 'SIGKILL');
  await note.waitFor();
  expect(await page.getByText('cars cars').count()).toBe(1);
  await page.getByRole('button', { name: 'Edit and ask again' }).waitFor();
  await page.reload();
  await page.getByRole('button', { name: 'Edit and ask again' }).click();
  await note.waitFor();
  expect(await messageField(page).inputValue()).toBe('Count the cars');
  await messageField(page).press('Enter');
  await page.getByText('Twelve.').waitFor();
  expect(await note.count()).toBe(0);
});
