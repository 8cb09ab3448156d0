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
});

test('a question takes the focus where nobody writes, but no click or key that was meant for the page', async () => {
  const options = ['Delete the old counts', 'Keep them'].map((label) => ({ label }));
  const { server, page, id, host } = await openAsking({ question: 'And the old counts?', options });
  server.hurry();
  const dialog = page.getByRole('dialog');
  await dialog.waitFor();
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  expect(await dialog.evaluate((element) => element.contains(document.activeElement))).toBe(true);
  // Whoever was about to write a message goes on there.
  await page.reload();
  await dialog.waitFor();
  const { x = 0, y = 0 } = (await page.locator('.composer textarea').boundingBox()) ?? {};
  await page.mouse.click(x + 5, y + 5);
  await write(page, 'Wait');
  expect(await messageField(page).inputValue()).toBe('Wait');
  await answerButton(page).click();
  await page.mouse.click(5, 5);
  const { snapshot } = await succeed(host, 'GET', `/api/conversations/${id}/snapshot`);
  expect(snapshot.pendingExtensionUiRequests).toHaveLength(1);
  await dialog.getByRole('button', { name: 'Keep them' }).click();
  expect(await answered(server)).toContain('The user answered: Keep them');
});

test('an answer outlives a reload, and goes to the message field when somebody else has answered', async () => {
  const { server, page, host } = await openAsking({ question: 'Which junction?' });
  server.hurry();
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('textbox').click();
  await write(page, 'The one');
  await page.reload();
  await dialog.getByRole('textbox').click();
  await page.keyboard.press('End');
  await write(page, ' by the');

  const other = await newPage();
  await other.goto(host.url);
  await other.getByRole('dialog').getByRole('textbox').fill('North');
  await other.keyboard.press('Enter');
  await page.getByText('The question has ended').waitFor();
  await write(page, ' station');
  expect(await messageField(page).inputValue()).toBe('The one by the station');
  expect(await answered(server)).toContain('The user answered: North');
});
