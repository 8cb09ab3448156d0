/*
 * Browser tests change the settings of the workbench and check what follows from them: a local
 * model is connected, a late answer is ignored, theme and language switch, and a module archive
 * goes through its whole life. Each test starts its own host, and those that need a model service
 * start scripted ones. Two tests intercept `/api/rpc` in the browser, one to change a request and
 * the other to delay a response. `leftovers` inspects the rendered page and returns an empty list
 * when nothing was missed.
 */
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import { startModelServer } from '../model-server/model-server.ts';
import { newPage } from '../support/browser.ts';
import { createConversation, useModel } from '../support/conversations.ts';
import { answerTrustQuestions, startHost, type TestHost } from '../support/host.ts';
import { writeModuleArchive } from '../support/module-archive.ts';

/** The settings of the workbench, in a browser with a real host. */

async function openPage(host: TestHost, locale = 'en-US'): Promise<Page> {
  // The locale is that of the browser. The theme test relies on it to begin in Chinese.
  const page = await newPage({ locale });
  await page.goto(host.url);
  return page;
}

test('a new user connects the model service on the machine, and gets an answer in a new folder', async () => {
  const server = await startModelServer([{ text: 'Good morning.' }]);
  const host = await startHost();
  const page = await openPage(host);
  // Such services have fixed ports, which a test can't use. The scripted server answers in place of the first one.
  await page.route('**/api/rpc', (route) => {
    const command = route.request().postDataJSON() as JsonRecord;
    // Both conditions are needed: only a discovery at the address with this port is redirected,
    // and other commands pass through unchanged.
    const isKnownService = command.type === 'discover_local_models' && String(command.baseUrl).includes(':11434/');
    // The rest of the command is kept, so the host still does the discovery itself and merely
    // finds the scripted server at the other end.
    return route.continue(isKnownService ? { postData: { ...command, baseUrl: server.baseUrl } } : {});
  });

  await page.getByRole('button', { name: 'New traffic task' }).first().click();
  await page.getByRole('button', { name: 'Create a new folder' }).click();
  await page.getByLabel('Workspace name').fill('Ring road');
  await page.getByRole('button', { name: /^Model/ }).click();
  await page.getByRole('option', { name: 'Add model' }).click();
  await page.getByRole('tab', { name: 'Local model' }).click();
  await page.getByRole('button', { name: 'Check connection' }).click();
  await page.getByText('Connected. Found 1 model.').waitFor();
  await page.getByRole('button', { name: 'Save model' }).click();
  await page.getByRole('button', { name: 'Enter workspace' }).click();
  await page.getByRole('textbox', { name: 'Message', exact: true }).fill('Hello');
  await page.keyboard.press('Enter');
  await page.getByText('Good morning.').waitFor();
  // The conversation stores an id that means nothing to people.
  await page.locator('.model-button', { hasText: new URL(server.baseUrl).host }).waitFor();
  await server.close();
});

test('the answer of one service is never used for another one that was entered meanwhile', async () => {
  // Each server offers one model with a name of its own, so the name on the page tells whose
  // answer was used.
  const [former, latter] = await Promise.all([
    startModelServer([], { models: ['former'] }),
    startModelServer([], { models: ['latter'] }),
  ]);
  const host = await startHost();
  await host.isReady();
  const page = await openPage(host);
  // The empty function only satisfies the compiler. The executor of a promise runs at once, so
  // `release` is already the real `resolve` when the route is installed.
  let release = () => {};
  const isReleased = new Promise<void>((resolve) => {
    release = resolve;
  });
  await page.route('**/api/rpc', async (route) => {
    // The host is asked first and only the delivery to the page waits, so the answer for the
    // former address is ready but late. Requests that don't mention that address are answered
    // without delay.
    const response = await route.fetch();
    if (route.request().postData()?.includes(former.baseUrl)) await isReleased;
    await route.fulfill({ response });
  });
  await page.getByRole('button', { name: 'Open settings' }).click();
  await page.getByRole('button', { name: 'Agent', exact: true }).click();
  await page.getByRole('button', { name: 'Add model' }).click();
  await page.getByRole('tab', { name: 'Local model' }).click();

  const address = page.getByLabel('Service address');
  await address.fill(former.baseUrl);
  await address.press('Enter');
  // The check must be under way before the address changes; otherwise there would be no late
  // answer to ignore.
  await page.getByRole('button', { name: 'Checking…' }).waitFor();
  await address.fill(latter.baseUrl);
  // Listening starts before `release`, since the response may arrive right after it.
  const late = page.waitForResponse((response) => !!response.request().postData()?.includes(former.baseUrl));
  release();
  await (await late).finished();
  // Two frames give the page time to render whatever it makes of the late answer. Without them,
  // finding no "Connected." could merely mean that it hadn't been drawn yet.
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))));
  expect(await address.inputValue()).toBe(latter.baseUrl);
  expect(await page.getByText('Connected.').count()).toBe(0);

  // The first Enter checks the new address. Once its model is listed, the second Enter saves it,
  // which leads back to "Model access".
  await address.press('Enter');
  await page.getByRole('button', { name: 'Select model latter' }).waitFor();
  await address.press('Enter');
  await page.getByRole('heading', { name: 'Model access' }).waitFor();
  await page.getByText('latter', { exact: true }).waitFor();
  await Promise.all([former.close(), latter.close()]);
});

test('another theme changes every colour and another language every text, without a reload', async () => {
  const server = await startModelServer([]);
  const host = await startHost();
  useModel(host, server.baseUrl);
  await host.isReady();
  await createConversation(host, { name: 'Delays' });
  const page = await openPage(host, 'zh-CN');
  // The conversation was created without messages, and its Chinese label says so. Finding it shows
  // that the page did begin in Chinese.
  await page.getByRole('button', { name: /^Delays 尚无对话/ }).click();
  await page.getByRole('button', { name: '打开设置' }).click();
  // The language has to change first, because the next line looks for the theme by its English
  // name.
  await page.getByRole('radio', { name: 'English' }).check();
  await page.getByRole('radio', { name: 'Dark' }).check();
  expect(await page.evaluate(() => getComputedStyle(document.body).colorScheme)).toBe('dark');

  for (const section of ['General', 'Agent', 'Modules']) {
    await page.getByRole('button', { name: section, exact: true }).click();
    // Waits until no loading status is left, which holds at once if there is none. An unfinished
    // section would have too few elements to inspect.
    await page.getByRole('status').waitFor({ state: 'detached' });
    // The section is part of both values, so a failure names the section along with its leftovers.
    expect([section, await leftovers(page)]).toEqual([section, []]);
  }
  await page.getByRole('button', { name: 'Back to workbench' }).click();
  await page.getByRole('textbox', { name: 'Message', exact: true }).waitFor();
  expect(await leftovers(page)).toEqual([]);

  // After a reload the English button and the dark scheme must still be there, so both choices
  // have been stored.
  await page.reload();
  await page.getByRole('button', { name: 'New traffic task' }).first().waitFor();
  expect(await page.evaluate(() => getComputedStyle(document.body).colorScheme)).toBe('dark');
  await server.close();
});

/** Returns Chinese texts, and elements that have the same colour in a light and a dark theme. */
function leftovers(page: Page): Promise<string[]> {
  // This function runs inside the page, so it can't use variables of the test file; whatever it
  // needs is defined within it.
  return page.evaluate(() => {
    // The name of a language is always written in that language, and a colour sample has the colours of its own theme.
    const elements = [...document.querySelectorAll('#root *')].filter(
      (element) => element.textContent !== '简体中文' && !element.closest('#root [data-theme]'),
    );
    // Only an element's own text nodes are read. With `textContent`, a text would be found again
    // in every ancestor.
    const texts = elements.flatMap((element) => [
      ...['aria-label', 'title', 'placeholder'].map((name) => element.getAttribute(name) ?? ''),
      ...[...element.childNodes]
        .filter(({ nodeType }) => nodeType === Node.TEXT_NODE)
        .map((node) => node.textContent ?? ''),
    ]);

    // With transitions on, a colour read right after the theme changes could still be the old one,
    // and would wrongly count as fixed.
    const still = document.createElement('style');
    still.textContent = '* { transition: none !important; animation: none !important }';
    document.head.append(still);
    const root = document.documentElement;
    const theme = root.dataset.theme;
    // Both themes are read from the same elements in the same order, so an index means the same
    // element in `light` and `dark`.
    const [light = [], dark = []] = ['light', 'dark'].map((name) => {
      root.dataset.theme = name;
      return elements.map((element) => {
        // The computed style is live and would show the next theme after the switch, so its values
        // are copied out here.
        const { color, backgroundColor, borderTopColor, borderTopWidth } = getComputedStyle(element);
        // A border without width can't be seen, so its colour is left blank and not compared.
        return { color, backgroundColor, borderTopColor: borderTopWidth === '0px' ? '' : borderTopColor };
      });
    });
    // The inspection must leave the page as it was, since the test goes on using it.
    root.dataset.theme = theme;
    still.remove();

    const isSeen = (colour: string) => colour !== '' && !/, 0\)|\/ 0\)|transparent/.test(colour);
    // A colour is reported if it's equal in both themes. A button of class `x` with the text
    // colour `rgb(17, 17, 17)` in both would give "BUTTON.x color rgb(17, 17, 17)".
    const fixed = elements.flatMap((element, index) =>
      Object.entries(light[index] ?? {})
        .filter(
          ([name, colour]) => isSeen(colour) && (dark[index] as Record<string, string> | undefined)?.[name] === colour,
        )
        .map(([name, colour]) => `${element.tagName}.${element.getAttribute('class')} ${name} ${colour}`),
    );
    // Repeated elements with the same tag, class and colour give the same line, and the set keeps
    // one of them.
    return [...texts.filter((text) => /\p{Script=Han}/u.test(text)), ...new Set(fixed)];
  });
}

test('a module archive is installed, offered to new conversations, disabled and removed', async () => {
  const host = await startHost({ isDesktop: true });
  answerTrustQuestions(host);
  await host.isReady();
  const archive = join(host.home, 'audit.zip');
  writeModuleArchive(archive);
  const page = await openPage(host);
  // Without a listener Playwright dismisses dialogs, which would answer a confirmation with no.
  page.on('dialog', (dialog) => dialog.accept());

  const drop = async () => {
    // The click opens the chooser, so the wait for it must already be running.
    const [chooser] = await Promise.all([
      page.waitForEvent('filechooser'),
      page.getByRole('button', { name: 'Drop a module ZIP archive' }).click(),
    ]);
    await chooser.setFiles(archive);
  };
  const openModules = async () => {
    await page.getByRole('button', { name: 'Open settings' }).click();
    await page.getByRole('button', { name: 'Modules', exact: true }).click();
  };
  // Returns how many "Audit" boxes a new conversation offers. `count` doesn't wait, so the
  // built-in "Traffic report" must appear first; otherwise 0 could mean that the list was still
  // loading. The first Escape leaves the settings and the last one the dialog, so callers must
  // open the modules again.
  const offered = async () => {
    await page.keyboard.press('Escape');
    await page.keyboard.press('Control+n');
    await page.getByText('Advanced settings').click();
    await page.getByRole('checkbox', { name: 'Traffic report' }).waitFor();
    const count = await page.getByRole('checkbox', { name: 'Audit' }).count();
    await page.keyboard.press('Escape');
    return count;
  };

  // A browser page has no desktop bridge yet, so the same archive is refused at first.
  await openModules();
  await drop();
  await page.getByText('Module archive installation is available only in the desktop app').waitFor();

  // Stands in for the bridge of the desktop app and gives the archive's path for whatever file is
  // asked about. It lives on `window`, so a reload would remove it.
  await page.evaluate((path) => Object.assign(window, { orbanquelDesktop: { filePath: () => path } }), archive);
  await drop();
  await page.getByRole('button', { name: 'Install 1 module' }).click();
  // The locator is evaluated anew at each use, so it follows the row through its states until the
  // row is gone.
  const row = page.getByRole('listitem').filter({ hasText: 'User installed' });
  await row.getByText('Enabled').waitFor();
  expect(await offered()).toBe(1);

  await openModules();
  await row.getByRole('button', { name: 'Disable' }).click();
  // The new state must show before `offered` looks, or the list could still include the module.
  await row.getByText('Unavailable').waitFor();
  expect(await offered()).toBe(0);

  await openModules();
  await row.getByRole('button', { name: 'Uninstall' }).click();
  await row.waitFor({ state: 'detached' });
});
