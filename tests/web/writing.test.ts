import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { ModelServer } from '../model-server/model-server.ts';
import { newPage } from '../support/browser.ts';
import { createConversation, succeed } from '../support/conversations.ts';
import { eventually } from '../support/host.ts';
import { startScriptedHost } from '../support/scripted-host.ts';

/** What people write stays theirs, whatever the agent, other windows and the host do meanwhile. */

/** Opens a conversation whose agent asks as soon as it is told to hurry. */
async function openAsking(question: object) {
  const { host, server } = await startScriptedHost();
  const { id } = await createConversation(host, { name: 'Signals' });
  server.play([{ toolCalls: [{ name: 'brelk_ask_user', arguments: question }], heldAfter: 2 }, { text: 'Done.' }]);
  const page = await newPage();
  await page.goto(host.url);
  await page.locator('.sidebar-conversation', { hasText: 'Signals' }).click();
  // Whoever pastes by the browser's menu presses a button that the page never sees released.
  await messageField(page).dispatchEvent('pointerdown', { button: 2 });
  await messageField(page).fill('Improve a junction');
  await messageField(page).press('Enter');
  await page.getByRole('button', { name: 'Send guidance' }).waitFor();
  return { host, server, page, id };
}

const messageField = (page: Page) => page.getByRole('textbox', { name: 'Message', exact: true });
const answerButton = (page: Page) => page.getByRole('button', { name: 'Answer' });
const write = (page: Page, text: string) => page.keyboard.type(text, { delay: 40 });

async function answered(server: ModelServer): Promise<string> {
  await eventually('an answer', () => server.requests.length > 1);
  return JSON.stringify(server.requests.at(-1));
}

test('a question waits beside what somebody writes, until they go to it', async () => {
  const { server, page } = await openAsking({ question: 'Which junction?' });
  await write(page, 'The one');
  server.hurry();
  await answerButton(page).waitFor();
  await write(page, ' by the');
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Input.imeSetComposition', { text: 'chezhan', selectionStart: 7, selectionEnd: 7 });
  await devtools.send('Input.insertText', { text: '车站' });
  expect(await messageField(page).inputValue()).toBe('The one by the车站');

  // A form keeps the focus and the clicks to itself, but the question stays in reach.
  await page.keyboard.press('Control+n');
  await page.locator('.new-conversation-advanced > summary').click();
  const name = page.getByRole('textbox', { name: 'Conversation name' });
  await name.click();
  await write(page, 'Par');
  await answerButton(page).click();
  await write(page, 'North');
  await page.keyboard.press('Enter');
  expect(await answered(server)).toContain('The user answered: North');
  await write(page, 'king');
  expect(await name.inputValue()).toBe('Parking');

  const question = page.waitForEvent('dialog');
  page.reload().catch(() => {}); // The user stays.
  await (await question).dismiss();
  expect(await name.inputValue()).toBe('Parking');
});

test('a question takes the focus where nobody writes, but no click or key that was meant for the page', async () => {
  const options = ['Delete the old counts', 'Keep them'].map((label) => ({ label }));
  const { server, page, id, host } = await openAsking({ question: 'And the old counts?', options });
  server.hurry();
  const dialog = page.getByRole('dialog');
  await dialog.waitFor();
  // Right after a question has appeared, nobody can have read it.
  await page.clock.install();
  // The browser refuses a moment that has already passed when it hears of it.
  await page.clock.pauseAt(Date.now() + 60_000);
  await page.reload();
  await eventually('the question', async () => {
    await page.clock.runFor(50);
    return dialog.isVisible();
  });
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  expect(await dialog.evaluate((element) => element.contains(document.activeElement))).toBe(true);
  const { x = 0, y = 0 } = (await page.locator('.composer textarea').boundingBox()) ?? {};
  await page.mouse.click(x + 5, y + 5);
  await write(page, 'Wait');
  expect(await messageField(page).inputValue()).toBe('Wait');
  await page.clock.resume();
  await answerButton(page).click();
  await page.mouse.click(5, 5);
  const { snapshot } = await succeed(host, 'GET', `/api/conversations/${id}/snapshot`);
  expect(snapshot.pendingExtensionUiRequests).toHaveLength(1);
  await dialog.getByRole('button', { name: 'Keep them' }).click();
  expect(await answered(server)).toContain('The user answered: Keep them');
});

test('an answer outlives a reload, and goes to the message field when it is answered in another window', async () => {
  const { server, page } = await openAsking({ question: 'Which junction?' });
  server.hurry();
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('textbox').click();
  await write(page, 'The one');
  await page.reload();
  await dialog.getByRole('textbox').click();
  await page.keyboard.press('End');
  await write(page, ' by the');

  const opened = page.context().waitForEvent('page');
  await page.evaluate(() => window.open(location.href, '_blank', 'noopener'));
  const other = await opened;
  await other.getByRole('dialog').getByRole('textbox').fill('North');
  await other.keyboard.press('Enter');
  await page.getByText('The question has ended').waitFor();
  await write(page, ' station');
  expect(await messageField(page).inputValue()).toBe('The one by the station');
  expect(await answered(server)).toContain('The user answered: North');

  await messageField(other).fill('Thanks');
  await page.reload();
  await messageField(page).waitFor();
  expect(await messageField(page).inputValue()).toBe('The one by the station');
});

test('an input method that was composing in a question ends with it', async () => {
  const { server, page, host, id } = await openAsking({ question: 'Which junction?' });
  server.hurry();
  await page.getByRole('dialog').getByRole('textbox').click();
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Input.imeSetComposition', { text: 'bei', selectionStart: 3, selectionEnd: 3 });
  await succeed(host, 'POST', `/api/conversations/${id}/close`, { stopCurrent: true });
  await page.getByText('The question has ended').waitFor();
  await page.keyboard.press('Enter');
  await page.locator('.user-message', { hasText: 'bei' }).waitFor();
  await eventually('an empty field', async () => (await messageField(page).inputValue()) === '');
});

test('who answers in front of a form finishes there when somebody else was faster, and no key goes behind the form', async () => {
  const { server, page, host } = await openAsking({ question: 'Which junction?' });
  await page.keyboard.press('Control+n');
  await page.locator('.new-conversation-advanced > summary').click();
  const name = page.getByRole('textbox', { name: 'Conversation name' });
  await name.fill('Park');
  await page.keyboard.press('Control+k');
  await write(page, 'set');
  expect(await page.getByRole('textbox', { name: 'Search commands' }).inputValue()).toBe('set');
  await page.keyboard.press('Escape');
  await page.locator('.command-palette').waitFor({ state: 'detached' });
  server.hurry();
  await answerButton(page).click();
  await write(page, 'The one');
  const other = await newPage();
  await other.goto(host.url);
  await other.getByRole('dialog').getByRole('textbox').fill('North');
  await other.keyboard.press('Enter');
  await page.getByText('The question has ended').waitFor();
  await write(page, ' by the station');
  await page.keyboard.press('Enter');
  await page.getByText('What you wrote is now in the message field').waitFor();
  await eventually('the form', () => name.evaluate((field) => field === document.activeElement));
  await write(page, 'ing');
  expect(await name.inputValue()).toBe('Parking');
  expect(await page.locator('.composer textarea').inputValue()).toBe('The one by the station');
});

/** Opens a conversation with an agent that answers everything at once. */
async function openQuiet() {
  const { host, server } = await startScriptedHost();
  server.play(() => ({ text: 'Noted.' }));
  const { id } = await createConversation(host, { name: 'Signals' });
  const page = await newPage();
  await page.goto(host.url);
  await page.locator('.sidebar-conversation', { hasText: 'Signals' }).click();
  return { host, server, page, id };
}

async function say(page: Page, text: string): Promise<void> {
  await messageField(page).fill(text);
  await messageField(page).press('Enter');
}

test('nobody has to wait for a long history before they write', async () => {
  const { host, page } = await openQuiet();
  await createConversation(host, { name: 'Parking' });
  let load = () => {};
  const isAllowed = new Promise<void>((resolve) => {
    load = resolve;
  });
  await page.route('**/snapshot*', async (route) => {
    await isAllowed;
    await route.fallback();
  });
  await page.locator('.sidebar-conversation', { hasText: 'Parking' }).click();
  await write(page, 'How many');
  load();
  await page.getByText('Start analyzing').waitFor();
  await write(page, ' cars?');
  expect(await messageField(page).inputValue()).toBe('How many cars?');
  await page.keyboard.press('Control+z');
  expect(['', 'How many']).toContain(await messageField(page).inputValue());

  // Whoever takes back too much gets their own words again, and nothing of what they have sent.
  await say(page, 'How many cars?');
  await eventually('an empty field', async () => (await messageField(page).inputValue()) === '');
  await write(page, 'And trucks?');
  // On a busy machine, the browser may count the words as two steps.
  for (const key of ['Control+z', 'Control+Shift+z']) {
    for (let step = 0; step < 2; step += 1) await page.keyboard.press(key);
  }
  expect(await messageField(page).inputValue()).toBe('And trucks?');
});

test('a message is sent once, even if the answer of the host is lost or its user looks elsewhere meanwhile', async () => {
  const { host, server, page } = await openQuiet();
  await createConversation(host, { name: 'Parking' });
  let start = () => {};
  const isAllowed = new Promise<void>((resolve) => {
    start = resolve;
  });
  await page.route('**/activate', async (route) => {
    await isAllowed;
    await route.continue();
  });
  await say(page, 'Count');
  await page.getByText('Activating…').waitFor();
  await page.locator('.sidebar-conversation', { hasText: 'Parking' }).click();
  await page.locator('.sidebar-conversation', { hasText: 'Signals' }).click();
  await messageField(page).press('Enter');
  start();
  const said = (text: string) => page.locator('.user-message', { hasText: text });
  await said('Count').waitFor();
  await page.getByText('Noted.').waitFor();

  const isPrompt = (body: string | null) => body?.includes('"type":"prompt"');
  await page.route('**/api/rpc', async (route) => {
    if (!isPrompt(route.request().postData())) return route.fallback();
    await page.unroute('**/api/rpc');
    await route.fetch();
    await route.abort();
  });
  await say(page, 'Go on');
  await write(page, 'Next');
  await said('Go on').waitFor();
  await eventually('only the new words', async () => (await messageField(page).inputValue()) === 'Next');
  for (const [index, text] of ['Stop', 'Go on'].entries()) {
    await eventually('the next answer', async () => (await page.getByText('Noted.').count()) === index + 2);
    await say(page, text);
  }
  await eventually('the last answer', async () => (await page.getByText('Noted.').count()) === 4);
  expect(server.requests).toHaveLength(4);

  // The page is loaded again before the host could answer.
  await page.route('**/api/rpc', async (route) => {
    if (isPrompt(route.request().postData())) await route.fetch();
    else await route.fallback();
  });
  await say(page, 'Thanks');
  await said('Thanks').waitFor();
  await page.reload();
  await said('Thanks').waitFor();
  await eventually('an empty field', async () => (await messageField(page).inputValue()) === '');
});

test('a message waits for its files, unless its user changes it or one of them fails', async () => {
  const { page, server } = await openQuiet();
  const uploads: ((isBroken?: boolean) => Promise<void>)[] = [];
  await page.route('**/attachments?*', (route) => {
    uploads.push((isBroken) => (isBroken ? route.abort() : route.continue()));
  });
  const upload = async (isBroken?: boolean) => {
    await eventually('an upload', () => uploads.length > 0);
    await uploads.shift()?.(isBroken);
  };
  const attach = (...names: string[]) =>
    page
      .locator('input[type="file"]')
      .setInputFiles(names.map((name) => ({ name, mimeType: 'text/csv', buffer: Buffer.from(name) })));
  const isSending = page.getByText('Sending…');

  await attach('north.csv', 'south.csv');
  await say(page, 'Compare');
  await isSending.waitFor();
  await upload();
  await upload();
  const sent = page.locator('.user-message', { hasText: 'Compare' });
  await sent.getByText('south.csv').waitFor();
  expect(await sent.locator('.content-chip').count()).toBe(2);
  await page.getByText('Noted.').waitFor();

  const changes = [() => write(page, ' the peaks').then(() => upload()), () => upload(true)];
  for (const change of changes) {
    await attach('east.csv');
    await say(page, 'Count');
    await isSending.waitFor();
    await change();
    await eventually('that it can be sent', () => page.getByRole('button', { name: 'Send message' }).isEnabled());
    expect(await messageField(page).inputValue()).toContain('Count');
  }
  expect(server.requests).toHaveLength(1);
});

test('guidance that the agent has received leaves the field, even if the page crashes before the host answers', async () => {
  const { page: crashing, host } = await openAsking({ question: 'Which junction?' });
  const opened = crashing.context().waitForEvent('page');
  await crashing.evaluate(() => window.open('about:blank', '_blank', 'noopener'));
  const page = await opened;
  await crashing.route('**/api/rpc', async (route) => {
    if (route.request().postData()?.includes('"type":"steer"')) await route.fetch();
    else await route.fallback();
  });
  await say(crashing, 'Only the north');
  await crashing.getByText('Guidance', { exact: true }).waitFor();
  // A page that is only loaded again can still clear the field itself.
  const crash = crashing.waitForEvent('crash');
  crashing.goto('chrome://crash').catch(() => {});
  await crash;
  await page.goto(host.url);
  await page.getByText('Guidance', { exact: true }).waitFor();
  await eventually('an empty field', async () => (await messageField(page).inputValue()) === '');

  await page.getByRole('button', { name: 'Stop' }).click();
  const unanswered = page.getByText('This message was not answered.');
  await unanswered.waitFor();
  await page.reload();
  await unanswered.waitFor();
});

test('cells and dragged words arrive as text, files stay with their message, and a deleted one is named', async () => {
  const { page, id, host } = await openQuiet();
  const paste = (data: Record<string, string>) =>
    messageField(page).evaluate((field, texts) => {
      const clipboardData = new DataTransfer();
      for (const [type, text] of Object.entries(texts)) clipboardData.setData(type, text);
      clipboardData.items.add(new File(['x'], 'image.png', { type: 'image/png' }));
      return field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    }, data);
  // The browser itself pastes what nobody else has taken.
  expect(await paste({ 'text/plain': '7\t310' })).toBe(true);
  expect(await paste({ 'text/html': '<img src="a.png">' })).toBe(false);
  const isInserted = await messageField(page).evaluate((field) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.setData('text/plain', 'dragged words');
    return field.dispatchEvent(new DragEvent('dragover', { dataTransfer, bubbles: true, cancelable: true }));
  });
  expect(isInserted).toBe(true);
  const chip = page.locator('.content-chip', { hasText: 'Pending' });
  await chip.waitFor();
  const name = (await chip.locator('b').textContent()) ?? '';
  await messageField(page).fill('See reports/cited.csv');
  expect(await page.getByRole('listbox').count()).toBe(0);
  await page.reload();
  await chip.waitFor();
  await write(page, ', please');
  const { attachments } = await succeed(host, 'GET', `/api/conversations/${id}/attachments`);
  await succeed(host, 'DELETE', `/api/conversations/${id}/attachments/${attachments[0].id}`);
  await messageField(page).press('Enter');
  await page.getByRole('alert').getByText(name).waitFor();
  expect(await messageField(page).inputValue()).toBe('See reports/cited.csv, please');
});
