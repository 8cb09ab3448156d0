/*
 * Drives the workbench in a real browser against a host that is started anew for each test, while
 * one scripted model server answers for the whole run. Tests prepare conversations through the
 * host's API or in the page, act in the page as a user would, and then compare what the page shows
 * with what the API reports. The page helpers build locators that are looked up again at each use,
 * so one locator can outlive a dialog or a renamed row. The helpers read the shared host variable
 * when they are called, so a test that restarts the host has to assign the new one to it.
 */
import { mkdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { ConversationIndexEntry, WorkspaceIndex } from '../../contracts/workspace-index.ts';
import { type ModelServer, startModelServer } from '../model-server/model-server.ts';
import { spokenScript } from '../model-server/spoken-script.ts';
import { newPage } from '../support/browser.ts';
import { call, createConversation, openConversation, succeed, useModel } from '../support/conversations.ts';
import { eventually, startHost, type TestHost } from '../support/host.ts';

/** The parts of the workbench around the conversation, in a browser with a real host. */

let model: ModelServer;
let host: TestHost;

beforeAll(async () => {
  model = await startModelServer(spokenScript);
});
// The exact lists that tests expect from indexed() and running() hold only because no workspace of
// an earlier test is in this host. The model's address is set and the host is ready before any
// test body runs.
beforeEach(async () => {
  host = await startHost();
  useModel(host, model.baseUrl);
  await host.isReady();
});
afterAll(async () => {
  // If the model server failed to start, the variable is still undefined here, and the optional
  // call keeps a second error from covering the first.
  await model?.close();
});

/**
 * Loads the root page of whichever host is current. Most tests call this after their setup through
 * the API, so the first load already finds those conversations.
 */
async function openPage(): Promise<Page> {
  const page = await newPage();
  await page.goto(host.url);
  return page;
}

const sidebar = (page: Page) => page.getByRole('complementary', { name: 'Session sidebar' });
/**
 * A string in hasText matches any part of the text and ignores case, so names used together in one
 * test must not contain each other: two matching rows would make a click fail.
 */
const row = (page: Page, name: string) => sidebar(page).locator('.sidebar-conversation', { hasText: name });
/**
 * Without exact, the name would also match longer labels that contain "Message".
 */
const messageField = (page: Page) => page.getByRole('textbox', { name: 'Message', exact: true });

/**
 * Asks the host, not the page, and keeps the names of entries that have a runtime. The workspaces
 * are flattened, so equal names in two of them couldn't be told apart.
 */
async function running(): Promise<string[]> {
  const { workspaces }: WorkspaceIndex = await succeed(host, 'GET', '/api/workspaces');
  const entries = workspaces.flatMap(({ conversations }) => conversations as ConversationIndexEntry[]);
  return entries.filter(({ runtime }) => runtime).map(({ record }) => record.name);
}

/** Returns "workspace: conversation, conversation" for each workspace of the host. */
async function indexed(): Promise<string[]> {
  const { workspaces }: WorkspaceIndex = await succeed(host, 'GET', '/api/workspaces');
  // Order follows the host's answer, and tests compare it as it is. A workspace without
  // conversations still gives an entry: "Roads" with none becomes "Roads: ", with the blank at the
  // end.
  return workspaces.map(
    ({ name, kind, conversations }) =>
      `${kind === 'standalone' ? kind : name}: ${conversations.map(({ record }) => record.name).join(', ')}`,
  );
}

test('viewing a conversation starts nothing, and no running one is stopped without asking', async () => {
  const { workspaceId, manifest } = await createConversation(host, { name: 'Counting' });
  const { revision: expectedRevision, defaultsRevision } = manifest;
  // Naming the existing workspace, with the revisions from the first creation, puts both
  // conversations in one workspace. That is what makes the second one ask before it runs.
  const workspace = { kind: 'existing', workspaceId, expectedRevision, defaultsRevision };
  await createConversation(host, { name: 'Signals', workspace });

  const page = await openPage();
  await row(page, 'Counting').click();
  await messageField(page).waitFor();
  // The conversation is open and its field is usable, yet no session is live. This has to be
  // checked before the first message, which starts one.
  expect((await call(host, 'GET', '/api/health')).body.liveSessionCount).toBe(0);
  await messageField(page).fill('!endless');
  await messageField(page).press('Enter');
  // Counting must be seen at work before Signals sends, or there might be nothing to ask about.
  await row(page, 'Counting').locator('.beacon').waitFor();

  await row(page, 'Signals').click();
  await messageField(page).fill('How long is the cycle?');
  await messageField(page).press('Enter');
  // Cancelling leads back to the conversation that is still running, so Signals has to be opened
  // again below to see that its draft was kept.
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  await page.getByText('Startup cancelled. Your draft is saved.').waitFor();
  await page.getByRole('heading', { level: 1, name: 'Counting' }).waitFor();
  await row(page, 'Signals').click();
  await page.getByRole('heading', { level: 1, name: 'Signals' }).waitFor();
  expect(await messageField(page).inputValue()).toBe('How long is the cycle?');
  expect(await running()).toEqual(['Counting']);

  await messageField(page).press('Enter');
  await page.getByRole('dialog').getByRole('button', { name: 'Stop and switch' }).click();
  // Joining makes the check strict while the switch is under way: with both running the text would
  // be "Counting,Signals", and with none it would be empty, so only Signals alone passes.
  await eventually('the other one runs instead', async () => (await running()).join() === 'Signals');

  // Also an agent that waits for a command is at work.
  await eventually('the message is sent', async () => (await messageField(page).inputValue()) === '');
  // The field had to be empty first, because clearing it after the earlier send could otherwise
  // wipe this new text.
  await messageField(page).fill('!tool bash {"command": "sleep 600"}');
  await messageField(page).press('Enter');
  await page.getByRole('button', { name: /Working/ }).waitFor();
  await row(page, 'Counting').click();
  await messageField(page).fill('Go on');
  await messageField(page).press('Enter');
  const question = page.getByRole('dialog').filter({ hasText: 'Another conversation in this workspace is running' });
  // The question names the command that would be cut off, not just the conversation.
  await question.getByText('sleep 600').waitFor();
  await question.getByRole('button', { name: 'Cancel' }).click();
  await page.getByRole('heading', { level: 1, name: 'Signals' }).waitFor();
});

test('a program that an agent left running is shown, and ends only after a question that names it', async () => {
  const talk = await openConversation(host, await createConversation(host, { name: 'Simulation' }));
  // The trailing ampersand puts the program in the background, so the agent's turn can settle
  // while the program goes on.
  await talk.say('!tool bash {"command": "sleep 600 &"}');
  await talk.settled();
  // Read after the talk has settled, so that the second creation states the workspace's current
  // revisions and not those from before the talk.
  const { revision: expectedRevision, defaultsRevision } = await succeed(
    host,
    'GET',
    `/api/workspaces/${talk.workspaceId}`,
  );
  const workspace = { kind: 'existing', workspaceId: talk.workspaceId, expectedRevision, defaultsRevision };
  await createConversation(host, { name: 'Signals', workspace });

  const page = await openPage();
  await row(page, 'Simulation').click();
  await page.getByRole('region', { name: 'Running in the background' }).getByText('sleep 600').waitFor();
  await row(page, 'Signals').click();
  await messageField(page).fill('How long is the cycle?');
  await messageField(page).press('Enter');
  // Matches whichever dialog mentions the program. It finds the question about switching here and,
  // further down, the one about deleting.
  const question = page.getByRole('dialog').filter({ hasText: 'sleep 600' });
  await question.getByRole('button', { name: 'Cancel' }).click();
  await page.getByText('Startup cancelled. Your draft is saved.').waitFor();
  expect(await messageField(page).inputValue()).toBe('How long is the cycle?');
  // The agent's turn is long over, but its conversation still counts as running and the cancelled
  // one hasn't started.
  expect(await running()).toEqual(['Simulation']);

  await row(page, 'Simulation').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Delete this conversation' }).click();
  const stop = page.getByRole('checkbox', { name: 'Stop execution and pending interactions before deletion' });
  await stop.check();
  await page.getByRole('button', { name: 'Confirm deletion' }).click();
  // Ticking the box agreed to stop the execution, but a program left in the background gets its
  // own question, which names it.
  await question.getByRole('button', { name: 'Stop and delete' }).click();
  // An open dialog hides the rows, too.
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await row(page, 'Simulation').waitFor({ state: 'detached' });
  expect(await running()).toEqual([]);

  // Who has agreed to stop an agent at work isn't asked again.
  await row(page, 'Signals').click();
  await messageField(page).fill('!endless');
  await messageField(page).press('Enter');
  // Makes sure that the agent is at work before the deletion begins; otherwise the case without a
  // second question wouldn't be tested.
  await page.getByRole('button', { name: 'Stop' }).waitFor();
  await row(page, 'Signals').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Delete this conversation' }).click();
  await stop.check();
  await page.getByRole('button', { name: 'Confirm deletion' }).click();
  await row(page, 'Signals').waitFor({ state: 'detached' });
});

test('a conversation is found by a word in its history, renamed, moved and deleted', async () => {
  const talk = await openConversation(host, await createConversation(host, { name: 'Crossings' }));
  await talk.say('Is there a zebra near the school?');
  await talk.settled();
  await createConversation(host, { name: 'Parking', workspace: { kind: 'new', name: 'Kerbs' } });

  const page = await openPage();
  await row(page, 'Parking').waitFor();
  // The word occurs only in the message, not in a conversation's name, and there in lower case, so
  // this covers the search in the history and its disregard for case.
  await page.getByRole('textbox', { name: 'Search sessions' }).fill('Zebra');
  // Waiting for Parking to go comes first, because the Crossings row is there before the filter
  // takes effect and would prove nothing by itself.
  await row(page, 'Parking').waitFor({ state: 'detached' });
  await row(page, 'Crossings').waitFor();

  // Opens the row's context menu, picks an item and returns a locator for any open dialog. It
  // isn't tied to one dialog, so the previous one should be gone before the next call.
  async function choose(name: string, item: string) {
    await row(page, name).click({ button: 'right' });
    await page.getByRole('menuitem', { name: item }).click();
    return page.getByRole('dialog');
  }
  const renaming = await choose('Crossings', 'Rename conversation');
  await renaming.getByRole('textbox').fill('School way');
  await renaming.getByRole('button', { name: 'Save' }).click();
  await row(page, 'School way').waitFor();
  // The search has hidden the row of Parking, but indexed() asks the host and therefore still
  // lists it.
  expect(await indexed()).toEqual(['Roads: School way', 'Kerbs: Parking']);

  const moving = await choose('School way', 'Move conversation');
  await moving.getByRole('button', { name: /Destination/ }).click();
  await page.getByRole('option', { name: /Kerbs/ }).click();
  await moving.getByRole('button', { name: 'Move', exact: true }).click();
  await moving.waitFor({ state: 'detached' });
  // The emptied workspace stays on the list, and the moved conversation comes last in its new one.
  expect(await indexed()).toEqual(['Roads: ', 'Kerbs: Parking, School way']);

  const deleting = await choose('School way', 'Delete this conversation');
  await deleting.getByRole('button', { name: 'Confirm deletion' }).click();
  await deleting.waitFor({ state: 'detached' });
  expect(await indexed()).toEqual(['Roads: ', 'Kerbs: Parking']);
});

test('a workspace whose folder is missing can be taken off the list, and comes back when its folder is chosen', async () => {
  const directory = join(host.home, 'roads');
  mkdirSync(directory);
  const workspace = { kind: 'folder', name: 'Roads', directory };
  const talk = await openConversation(host, await createConversation(host, { name: 'Counting', workspace }));
  await talk.say('How many?');
  await talk.settled();
  // Stands in for a folder that has gone from its place: the contents survive under another name.
  // It waits for the talk to settle so that the message is part of what moves.
  renameSync(directory, `${directory}-unplugged`);

  const page = await openPage();
  await sidebar(page).getByRole('button', { name: 'Workspace not found' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByText(`isn’t at ${directory} any more`).waitFor();
  await dialog.getByRole('button', { name: 'Take off the list' }).click();
  await dialog.waitFor({ state: 'detached' });
  // Only the entry on the list is gone. The steps below read the conversation back from the
  // renamed folder.
  expect(await indexed()).toEqual([]);

  await sidebar(page).getByRole('button', { name: 'Open workspace' }).click();
  await dialog.getByRole('button', { name: 'Open an existing folder' }).click();
  await dialog.getByRole('textbox', { name: 'Folder path' }).fill(`${directory}-unplugged`);
  await dialog.getByRole('button', { name: 'Use this directory' }).click();
  await dialog.getByRole('button', { name: 'Enter workspace' }).click();
  await row(page, 'Counting').click();
  // The message may show in more than one place, and waiting on a locator with several matches
  // would fail, hence the first.
  await page.getByText('How many?').first().waitFor();
});

test('a renamed folder opens after a yes to the end of what an agent has left running there', async () => {
  const directory = join(host.home, 'crossings');
  mkdirSync(directory);
  const workspace = { kind: 'folder', name: 'Crossings', directory };
  const talk = await openConversation(host, await createConversation(host, { name: 'Zebras', workspace }));
  // With both output streams sent to /dev/null, the program holds none of the tool's output open
  // while it runs on in the background.
  await talk.say('!tool bash {"command": "sleep 600 >/dev/null 2>&1 &"}');
  await talk.settled();
  // The program keeps running across the rename, so the host meets the same workspace at a new
  // path with something still at work in it.
  renameSync(directory, `${directory}-2026`);

  const page = await openPage();
  await sidebar(page).getByRole('button', { name: 'Open workspace' }).click();
  const form = page.getByRole('dialog', { name: 'Open workspace' }).first();
  await form.getByRole('button', { name: 'Open an existing folder' }).click();
  await form.getByRole('textbox', { name: 'Folder path' }).fill(`${directory}-2026`);
  await form.getByRole('button', { name: 'Enter workspace' }).click();
  await page.getByText('sleep 600').last().waitFor();
  await page.getByRole('button', { name: 'Stop and switch' }).click();
  await row(page, 'Initial analysis').waitFor();
  // One entry, still called Crossings although the folder is now crossings-2026: the renamed
  // folder was recognised, not added as a second workspace, and the new conversation joined the
  // old one.
  expect(await indexed()).toEqual(['Crossings: Zebras, Initial analysis']);
});

test('whoever looks at adding a model and leaves is back where they began', async () => {
  await openConversation(host);
  const page = await openPage();
  await row(page, 'Junction 12').click();
  // Within this test the name means the button in the page and hides the model server of the outer
  // scope.
  const model = page.getByRole('button', { name: 'Model and reasoning' });
  await model.click();
  await page.getByRole('button', { name: 'Add model' }).click();
  await page.getByRole('heading', { name: 'Model access' }).waitFor();
  // Each Escape goes back one step: from the model access to the model choice, then from there to
  // the page.
  await page.keyboard.press('Escape');
  await page.getByRole('heading', { name: 'Model and reasoning' }).waitFor();
  await page.keyboard.press('Escape');
  // The callback runs in the browser, so it compares with the page's own focused element. It is
  // polled because focus may return a moment after the key press.
  await eventually('the focus', () => model.evaluate((button) => button === document.activeElement));
});

test('the sidebar no longer says that the host is away once it is back', async () => {
  const page = await openPage();
  // Only this page's request for the list fails; the host itself keeps running.
  await page.route('**/api/workspaces', (route) => route.abort());
  await page.getByRole('button', { name: 'Refresh sessions' }).click();
  const error = sidebar(page).getByRole('alert');
  await error.waitFor();
  await page.unroute('**/api/workspaces');
  // Nothing is clicked after the route is lifted, so the page has to ask again by itself for the
  // alert to go.
  await error.waitFor({ state: 'detached' });
});

test("a creation whose answer was lost isn't repeated", async () => {
  const page = await openPage();
  const requestIds: string[] = [];
  await page.route('**/api/conversations', async (route) => {
    requestIds.push(route.request().postDataJSON().requestId);
    // The request really reaches the host, so the creation happens. Then the first answer is
    // dropped, with one id recorded, and the second, with two recorded, is passed on.
    const answer = await route.fetch();
    await (requestIds.length === 1 ? route.abort('connectionreset') : route.fulfill({ response: answer }));
  });
  await sidebar(page).getByRole('button', { name: 'Open workspace' }).click();
  const form = page.getByRole('dialog');
  await form.getByRole('button', { name: 'Create a new folder' }).click();
  await form.getByRole('textbox', { name: 'Workspace name' }).fill('Ring road');
  await form.getByRole('button', { name: 'Enter workspace' }).click();
  await form.getByRole('alert').waitFor();
  await form.getByRole('button', { name: 'Enter workspace' }).click();
  await form.waitFor({ state: 'detached' });
  await row(page, 'Initial analysis').and(page.locator('[aria-current]')).waitFor();
  // Compares both the count and the identity: exactly two requests, the second with the id of the
  // first. That lets the host recognise the repeat, and the list below has one workspace, not two.
  expect(requestIds).toEqual([requestIds[0], requestIds[0]]);
  expect(await indexed()).toEqual(['Ring road: Initial analysis']);
});

test('choosing another folder also changes the suggested name', async () => {
  const page = await openPage();
  await sidebar(page).getByRole('button', { name: 'Open workspace' }).click();
  const form = page.getByRole('dialog');
  const path = form.getByRole('textbox', { name: 'Folder path' });
  await form.getByRole('button', { name: 'Open an existing folder' }).click();
  await path.fill('/data/north');
  await form.getByRole('button', { name: 'Use this directory' }).click();
  await form.getByRole('button', { name: 'Change' }).click();
  // The path is given in quotation marks, as a pasted one may be. The suggested name must follow
  // the new path and leave the marks out: "south", not "north".
  await path.fill('"/data/south"');
  expect(await form.locator('.location-card b').innerText()).toBe('south');
  // The folder doesn't exist, and the message appears beside the field.
  await form.getByRole('button', { name: 'Enter workspace' }).click();
  await form.getByRole('region', { name: 'Workspace' }).getByRole('alert').waitFor();
});

test('a deletion based on an outdated workspace is carried out on the next click', async () => {
  const { workspaceId, id, manifest } = await createConversation(host, { name: 'Parking' });
  const page = await openPage();
  await row(page, 'Parking').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Delete this conversation' }).click();
  const change = { name: 'Kerbs', expectedRevision: manifest.revision };
  // Renaming the workspace behind the page's back, after the dialog has opened, makes the revision
  // that the dialog relies on outdated.
  await succeed(host, 'PATCH', `/api/workspaces/${workspaceId}`, change);
  const deleting = page.getByRole('dialog');
  await deleting.getByRole('button', { name: 'Confirm deletion' }).click();
  await deleting.getByRole('alert').waitFor();
  // The same open dialog is used again. The first click only gave an alert, and this one succeeds
  // without the user starting over.
  await deleting.getByRole('button', { name: 'Confirm deletion' }).click();
  await deleting.waitFor({ state: 'detached' });
  expect((await call(host, 'GET', `/api/conversations/${id}/snapshot`)).status).toBe(404);
});

test('what could not be read while the host was away appears once it is back', async () => {
  const talk = await openConversation(host, await createConversation(host, { name: 'Counting' }));
  await talk.say('Look', { attachmentIds: [await talk.attach('plan.csv')] });
  await talk.settled();
  await createConversation(host, { name: 'Parking', workspace: { kind: 'new', name: 'Kerbs' } });
  const page = await openPage();
  // Opening Parking first means that the content of Counting hasn't been opened in this page when
  // the host goes away.
  await row(page, 'Parking').click();
  await page.getByText('Start analyzing').waitFor();
  await host.stop();
  await row(page, 'Counting').click();
  await page.getByRole('button', { name: 'Toggle files' }).click();
  const unreachable = page.getByText('can’t be reached');
  // More than one, because the conversation and the file list each have to report the failure.
  await eventually('a notice and an empty list', async () => (await unreachable.count()) > 1);

  // The same home brings back the data, and the same port lets the open page reach the new host
  // without a reload.
  host = await startHost({ home: host.home, parameters: ['--port', String(host.port)] });
  await page.locator('.user-message').getByText('plan.csv').waitFor();
  await page.locator('.file-dock').getByRole('button', { name: 'attachments' }).waitFor();
  await unreachable.waitFor({ state: 'detached' });
});

test('what a killed host left running is stopped if the user agrees, and their message is sent', async () => {
  const talk = await openConversation(host, await createConversation(host, { name: 'Counting' }));
  const page = await openPage();
  await row(page, 'Counting').click();
  await page.locator('.header-centre', { hasText: 'Ready' }).waitFor();
  // An agent that is stuck outlives the host that should have ended it.
  process.kill(talk.pid, 'SIGSTOP');
  // SIGKILL can't be handled, so the host gets no chance to end its agent, which is itself
  // suspended.
  host.process.kill('SIGKILL');
  await page.getByText('Disconnected').waitFor();
  host = await startHost({ home: host.home, parameters: ['--port', String(host.port)] });
  await page.locator('.header-centre', { hasText: 'Saved' }).waitFor();

  await messageField(page).fill('How many?');
  await messageField(page).press('Enter');
  // Cancelling leaves the message in the field, which is why Enter alone is enough to send it the
  // second time.
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  await page.getByText('The last run is still at work.').waitFor();
  await messageField(page).press('Enter');
  await page.getByRole('dialog').getByRole('button', { name: 'Stop and continue' }).click();
  await page.getByText('You said: How many?').waitFor();
});

test('a page that was open during an update offers to reload, and keeps the draft', async () => {
  await createConversation(host, { name: 'Counting' });
  const page = await newPage();
  // `npm start` opens the page like this. It then has other addresses for its files, but the same version.
  await page.goto(`${host.url}/?opened=1`);
  await row(page, 'Counting').click();
  await messageField(page).fill('How many');
  // Imitates an update that has removed the script of the settings page, which is loaded only when
  // the settings are opened.
  await page.route('**/assets/settings-page-*', (route) => route.fulfill({ status: 404 }));
  await page.getByRole('button', { name: 'Open settings' }).click();
  const retry = page.getByRole('button', { name: 'Retry' });
  await retry.waitFor();
  // The start page now names another script than the one this page runs, which is how the page can
  // tell an update from a mere failure to load. It must be in place before the retry.
  await page.route(`${host.url}/`, (route) => route.fulfill({ body: '<script type="module" src="/assets/new.js">' }));
  await retry.click();
  await page.getByText('The workbench was updated').waitFor();
  // The false answers have to go before the reload, or the browser would get the made-up start
  // page.
  await page.unrouteAll();
  await page.getByRole('button', { name: 'Reload' }).click();
  await messageField(page).waitFor();
  expect(await messageField(page).inputValue()).toBe('How many');
  await page.getByRole('button', { name: 'Open settings' }).click();
  await page.getByRole('heading', { name: 'General' }).waitFor();
});
