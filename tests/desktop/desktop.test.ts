import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterEach, expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import { programFile } from '../../scripts/programs.mjs';
import { startModelServer } from '../model-server/model-server.ts';
import { creation, useModel } from '../support/conversations.ts';
import { createHome, eventually, homeEnvironment, processesLeft } from '../support/host.ts';
import { writeModuleArchive } from '../support/module-archive.ts';

/**
 * The real shell with its host and its browser. Only the person who answers its dialogs and the program that opens its
 * links are scripted.
 */

const ROOT = fileURLToPath(new URL('../..', import.meta.url));
const PROGRAM = `
  import { startDesktop } from '${ROOT}dist/desktop/main.js';
  import { resolveDesktopPaths } from '${ROOT}dist/desktop/paths.js';
  import { browserPlatform } from '${ROOT}dist/desktop/platform/browser-platform.js';
  const { releases, profileDirectory } = JSON.parse(process.env.TEST_OPTIONS);
  const switches = ['--headless=new', '--remote-debugging-port=0'];
  await startDesktop({ platform: browserPlatform({ profileDirectory, switches }), releases });
`;
/**
 * This script records each question and gives the answer prepared by the test, which may be a refusal. Like the real
 * programs, it fails in a locale that isn't installed.
 */
const PERSON = `#!/bin/sh
[ "$(basename "$0")$LC_ALL" = zenity ] && exit 255
printf '%s\\n' "$(basename "$0")" "$@" >> "$HOME/asked"
while [ -e "$HOME/thinks" ]; do sleep 0.1; done
cat "$HOME/answer" 2> /dev/null
[ ! -e "$HOME/refuses" ]
`;

const shells: ChildProcess[] = [];
// Everything that a shell has started ends with it, even if it is killed.
afterEach(async () => {
  for (const shell of shells.splice(0)) shell.kill('SIGKILL');
  await eventually('no process left', () => processesLeft().length === 0);
});

function startShell(home: string, options: { releases?: JsonRecord; env?: Record<string, string> } = {}) {
  const programs = join(home, 'bin');
  mkdirSync(programs, { recursive: true });
  for (const name of ['zenity', 'xdg-open']) writeFileSync(join(programs, name), PERSON, { mode: 0o755 });
  const profileDirectory = join(home, 'data', 'desktop-window');
  const portFile = join(profileDirectory, 'DevToolsActivePort');
  rmSync(portFile, { force: true });
  const child = spawn(process.execPath, ['--input-type=module', '-e', PROGRAM], {
    cwd: home,
    env: homeEnvironment(home, {
      PATH: `${programs}:${process.env.PATH}`,
      // No system has the second one, so dialogs would know ASCII alone. The workbench isn't translated into it either.
      LANG: 'C.UTF-8',
      LC_MESSAGES: 'de_ZZ.UTF-8',
      TEST_OPTIONS: JSON.stringify({ releases: options.releases, profileDirectory }),
      ...options.env,
    }),
    stdio: ['ignore', 'inherit', 'inherit'],
  });
  shells.push(child);
  const ended = new Promise((resolve) => child.once('exit', (code, signal) => resolve(code ?? signal)));
  return {
    ended,
    /** Each call waits for another window. */
    async page(): Promise<Page> {
      const port = await eventually(
        'a window',
        () => existsSync(portFile) && readFileSync(portFile, 'utf8').split('\n')[0],
        60_000,
      );
      rmSync(portFile, { force: true });
      const browser: Browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
      const page = await eventually('its page', () => browser.contexts()[0]?.pages()[0]);
      await page.getByText('Connected', { exact: true }).waitFor();
      return page;
    },
  };
}

function asked(home: string): string {
  return existsSync(join(home, 'asked')) ? readFileSync(join(home, 'asked'), 'utf8') : '';
}

test('the workbench gets what only the desktop application can provide', async () => {
  const home = createHome();
  const page = await startShell(home).page();
  // Nobody else can use this host, although every account on the machine can reach it.
  expect((await fetch(new URL('/api/workspaces', page.url()))).status).toBe(401);

  // If the browser handled this key, it would close the window.
  await page.keyboard.press('Control+Shift+W');
  await page.getByRole('complementary', { name: 'File panel' }).waitFor();

  writeFileSync(join(home, 'answer'), `${home}/data\n`);
  expect(await page.evaluate(() => window.orbanquelDesktop?.selectWorkspaceDirectory())).toBe(join(home, 'data'));

  mkdirSync(join(home, 'Downloads'));
  writeFileSync(join(home, 'Downloads', '路口 12.pdf'), 'An earlier report');
  const saved = await page.evaluate(async () => {
    const answer = await fetch('/api/reports/pdf/download', {
      method: 'POST',
      headers: { 'X-Orbanquel-Protocol': '2' },
      body: JSON.stringify({ title: '路口 12', html: '<h1>Flows</h1>' }),
    });
    return window.orbanquelDesktop?.download((await answer.json()).url);
  });
  expect(saved).toBe(join(home, 'Downloads', '路口 12 (1).pdf'));
  expect(readFileSync(String(saved), 'latin1')).toMatch(/^%PDF/);

  const archive = join(home, 'audit.zip');
  writeModuleArchive(archive);
  await page.getByRole('button', { name: 'Open settings' }).click();
  await page.getByRole('button', { name: 'Modules', exact: true }).click();
  await chooseFile(page, 'input[accept*=zip]', archive);
  await page.getByRole('button', { name: 'Install 1 module' }).click();
  await page.getByRole('listitem').filter({ hasText: 'User installed' }).getByText('Enabled').waitFor();
  expect(asked(home)).toContain('--title=Trust module code\n--text=Audit (audit@1.0.0)');

  // No other page replaces the workbench, and no second window opens.
  const address = page.url();
  await page.evaluate(() => {
    window.open('https://orbanquel.example/');
    location.href = 'http://127.0.0.1:9/foreign';
  });
  await eventually('both addresses elsewhere', () => asked(home).match(/^xdg-open\nhttp/gm)?.length === 2);
  expect(page.url()).toBe(address);
  await expect.poll(() => page.context().pages()).toHaveLength(1);
});

test('all starts share one window, which ends with everything behind it and comes back as it was', async () => {
  const home = createHome();
  const shell = startShell(home);
  const page = await shell.page();
  await page.evaluate(() => localStorage.setItem('brelk-composer-draft:c', 'half a question'));
  await page.evaluate(() => window.orbanquelDesktop?.window.minimize());
  const browser = await page.context().newCDPSession(page);
  const state = async () => (await browser.send('Browser.getWindowForTarget')).bounds.windowState;
  expect(await state()).toBe('minimized');
  expect(await startShell(home).ended).toBe(0);
  await eventually('the window in front again', async () => (await state()) === 'normal');
  await page.evaluate(() => window.orbanquelDesktop?.window.close()).catch(() => undefined);
  expect(await shell.ended).toBe(0);
  await eventually('no process left', () => processesLeft().length === 0);

  const again = await startShell(home).page();
  expect(again.url()).not.toBe(page.url());
  expect(await again.evaluate(() => localStorage.getItem('brelk-composer-draft:c'))).toBe('half a question');
});

test('closing the window by habit ends no work', async () => {
  const home = createHome();
  const server = await startModelServer([
    // This program must be killed, so the application takes a while to end.
    { toolCalls: [{ name: 'bash', arguments: { command: 'trap "" TERM; sleep 600 &' } }] },
    { text: 'It runs.' },
  ]);
  useModel({ home }, server.baseUrl);
  const shell = startShell(home);
  let page = await shell.page();
  const post = (path: string, body: object) =>
    page.evaluate(
      async ([to, json]) => {
        const headers = { 'X-Orbanquel-Protocol': '2', 'Content-Type': 'application/json' };
        return (await fetch(to, { method: 'POST', headers, body: json })).json();
      },
      [path, JSON.stringify(body)] as const,
    );
  const { conversation } = await eventually('ready data', async () => {
    const answer = await post('/api/conversations', creation());
    return answer.conversation && answer;
  });
  const { runtime } = await post(`/api/conversations/${conversation.id}/activate`, {});
  const prompt = { type: 'prompt', sessionId: runtime.id, clientCommandId: 'a', message: 'Simulate' };
  await post('/api/rpc', prompt);
  await eventually('the answer', () => server.requests.length > 1);

  const close = () => page.evaluate(() => window.orbanquelDesktop?.window.close()).catch(() => undefined);
  const dialogs = join(home, 'bin', 'zenity');
  writeFileSync(dialogs, '#!/bin/sh\nexit 255\n');
  await close();
  page = await shell.page();

  writeFileSync(dialogs, PERSON);
  writeFileSync(join(home, 'refuses'), '');
  await close();
  page = await shell.page();
  expect(asked(home).match(/sleep 600/g)).toHaveLength(1);

  // Instead of answering, somebody may simply start the application again.
  writeFileSync(join(home, 'thinks'), '');
  await close();
  await eventually('the question', () => asked(home).match(/sleep 600/g)?.length === 2);
  expect(await startShell(home).ended).toBe(0);
  page = await shell.page();
  expect(processesLeft('sleep\u0000600')).toHaveLength(1);

  for (const name of ['refuses', 'thinks']) rmSync(join(home, name));
  await close();
  // Until then, a start would bring the window back.
  const isAnswered = () => asked(home).match(/sleep 600/g)?.length === 3 && processesLeft('zenity').length === 0;
  await eventually('the answer', isAnswered);
  // A start while the application is still ending opens a window of its own.
  await startShell(home).page();
  expect(await shell.ended).toBe(0);
  expect(processesLeft('sleep\u0000600')).toHaveLength(0);
  await server.close();
  // It opens five windows.
}, 240_000);

test('the user is told when the host ends or never starts', async () => {
  const home = createHome();
  const settings = join(home, 'agent', 'settings.json');
  writeFileSync(settings, '{');
  expect(await startShell(home).ended).toBe(0);
  expect(asked(home)).toContain('--title=Orbanquel Agent failed to start\n--text=Agent Host exited (1)\n');
  expect(asked(home)).toContain(`\n${settings} is damaged. `);
  rmSync(settings);

  const shell = startShell(home);
  await shell.page();
  for (const pid of processesLeft('bin/brelk')) process.kill(pid, 'SIGKILL');
  expect(await shell.ended).toBe(0);
  expect(asked(home)).toContain('--text=Agent Host exited (SIGKILL)\nSee the logs in ');
});

test('only a complete new version is installed, and the workbench comes back if that fails', async () => {
  const installer = 'The new version';
  const fileName = 'Orbanquel-Agent-3.999.0.run';
  const served = new Map([
    ['/download', `<a href="/releases/v3.999.0/${fileName}">Linux</a>`],
    [`/releases/v3.999.0/${fileName}`, 'The old version'],
    [
      `/releases/latest-${process.platform}-${process.arch}.json`,
      JSON.stringify({
        version: '3.999.0',
        file: fileName,
        size: installer.length,
        sha256: createHash('sha256').update(installer).digest('hex'),
      }),
    ],
  ]);
  const website = createServer((req, res) => res.end(served.get(req.url ?? ''))).listen(0, '127.0.0.1');
  await once(website, 'listening');
  const downloadOrigin = `http://127.0.0.1:${(website.address() as AddressInfo).port}`;
  const installerPattern = '^Orbanquel-Agent-(\\d+\\.\\d+\\.\\d+)\\.run$';
  const releases = { pageUrl: `${downloadOrigin}/download`, downloadOrigin, installerPattern };

  const home = createHome();
  // If the user has configured a login, it also applies to the desktop application.
  const login = { BRELK_USER: 'user', BRELK_PASS: 'password' };
  const shell = startShell(home, { releases, env: { BRELK_RESOURCES_DIR: packagedRuntimes(home), ...login } });
  const page = await shell.page();
  const ask = (operation: 'getState' | 'check' | 'download' | 'install') =>
    page.evaluate((name) => window.orbanquelDesktop?.update[name](), operation).catch(() => undefined);
  expect(await ask('check')).toMatchObject({ phase: 'available', targetVersion: '3.999.0' });
  expect(await ask('download')).toMatchObject({ phase: 'error', errorCode: 'download_failed' });
  served.set(`/releases/v3.999.0/${fileName}`, installer);
  expect(await ask('download')).toMatchObject({ phase: 'downloaded', percent: 100 });

  // An upload in progress isn't interrupted.
  const address = page.url();
  const headers = { 'X-Orbanquel-Protocol': '2', Expect: '100-continue' };
  const upload = request(new URL('/api/rpc', address), { method: 'POST', headers, auth: 'user:password' });
  upload.on('error', () => {}).flushHeaders();
  await once(upload, 'continue');
  upload.write('{');
  expect(await ask('install')).toMatchObject({ phase: 'downloaded', errorCode: 'host_busy' });
  await page.getByText('Connected', { exact: true }).waitFor();
  upload.destroy();

  // A host that has just started is busy with its data and refuses.
  const install = () => eventually('an idle host', async () => (await ask('install'))?.errorCode !== 'host_busy');
  writeFileSync(join(home, 'refuses'), '');
  await install();
  await eventually('the workbench again', async () => (await ask('getState'))?.errorCode === 'install_failed');
  expect(page.url()).not.toBe(address);
  await page.getByText('Connected', { exact: true }).waitFor();

  rmSync(join(home, 'refuses'));
  await install();
  expect(await shell.ended).toBe(0);
  expect(asked(home)).toContain(`xdg-open\n${join(home, 'data', 'cache', 'updates', fileName)}\n`);
  await eventually('no process left', () => processesLeft().length === 0);
  website.close();
});

/** Creates the runtimes that a packaged build has beside the application. */
function packagedRuntimes(home: string): string {
  const resources = join(home, 'resources');
  mkdirSync(resources);
  symlinkSync(join(ROOT, 'bin', 'brelk'), join(resources, 'host'));
  symlinkSync(join(ROOT, 'dist', 'agent-runtime', 'main.js'), join(resources, 'pi'));
  symlinkSync(String(programFile('python')), join(resources, 'python'));
  const entries = ['agentHost=host', 'pi=pi', 'python=python'];
  execFileSync(process.execPath, [join(ROOT, 'scripts', 'runtime-manifest.mjs'), resources, ...entries]);
  return resources;
}

/** Chooses a file as in the system's dialog, where the page doesn't learn its path. */
async function chooseFile(page: Page, input: string, file: string): Promise<void> {
  await page.locator(input).waitFor({ state: 'attached' });
  const browser = await page.context().newCDPSession(page);
  const expression = `document.querySelector(${JSON.stringify(input)})`;
  const { result } = await browser.send('Runtime.evaluate', { expression });
  await browser.send('DOM.setFileInputFiles', { files: [file], objectId: result.objectId });
}
