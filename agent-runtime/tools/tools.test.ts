import {
  chmodSync,
  existsSync,
  lstatSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { beforeAll, describe, expect, it } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import { CAN_ACT_AS_OTHERS, NOBODY } from '../../tests/support/other-account.ts';
import { pngOf } from '../../tests/support/png.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { Toolbox } from '../toolbox.ts';
import { bashTool } from './bash.ts';
import { editTool } from './edit.ts';
import { limitOutput } from './output-limit.ts';
import { readTool } from './read.ts';
import { SeenFiles } from './seen-files.ts';
import { writeTool } from './write.ts';

let folder: string;
let toolbox: Toolbox;
beforeAll(() => {
  folder = temporaryFolder();
  toolbox = new Toolbox(() => {});
  const seen = new SeenFiles(folder, []);
  const tools = [readTool(folder, seen, () => true), bashTool(folder), editTool(folder, seen), writeTool(folder, seen)];
  for (const tool of tools) toolbox.register(tool, '<builtin>');
});

async function call(name: string, input: JsonRecord) {
  const part = { type: 'toolCall' as const, id: 'call', name, arguments: input };
  const { content, isError = false } = await toolbox.run(part, new AbortController().signal, () => {});
  return {
    isError,
    text: limitOutput(content)
      .map((item) => (item.type === 'text' ? item.text : item.mimeType))
      .join('|'),
  };
}

describe('read', () => {
  it.each<[string, string | Buffer, JsonRecord, string | RegExp]>([
    ['a text as it stands', '\ufeffa\r\n  b\n', {}, 'a\r\n  b\n'],
    ['some lines', 'a\nb\nc\nd', { offset: 2, limit: 2 }, 'b\nc\n\n[The file goes on. Continue with offset 4.]'],
    ['the last lines', 'a\nb\nc', { offset: 2, limit: 2 }, 'b\nc'],
    ['an older Chinese encoding', Buffer.from('b5d8ccfa2c31', 'hex'), {}, /^地铁,1\n\n\[.*GB18030, which is a guess/],
    [
      'an older Chinese encoding that shows late',
      Buffer.concat([Buffer.alloc(300_000, 'line\n'), Buffer.from('b5d8ccfa2c31', 'hex')]),
      { offset: 60_001 },
      /^地铁,1\n\n\[.*GB18030, which is a guess/,
    ],
    ['big-endian characters', Buffer.from('feff57300031', 'hex'), {}, '地1'],
    [
      'whole lines of a long text',
      `${'x'.repeat(999)}\n`.repeat(60),
      {},
      /x\n\n\[The file goes on\. Continue with offset 50\.\]$/,
    ],
    [
      'the start of an endless line',
      'x'.repeat(60_000),
      {},
      /^x{49800}\n\n\[Line 1 is longer than this.*offset 2\.\]$/,
    ],
    ['a picture', Buffer.from('89504e470d0a1a0a0000000d49484452', 'hex'), {}, /picture\|image\/png$/],
    ['nothing', '', {}, '[Empty file]'],
  ])('returns %s', async (what, content, input, expected) => {
    const path = join(folder, what.replaceAll(' ', '-'));
    writeFileSync(path, content);
    const { isError, text } = await call('read', { path, ...input });
    expect(isError).toBe(false);
    if (typeof expected === 'string') expect(text).toBe(expected);
    else expect(text).toMatch(expected);
  });

  it.each([
    ['.', 'is a folder'],
    ['/dev/zero', 'not a regular file'],
    ['missing', 'ENOENT'],
    ['dos.txt', 'a text in an unknown encoding'],
    ['small.zip', 'a binary file'],
    ['wide.png', 'has 9000 × 1 pixels. Make a smaller copy'],
    ['heavy.png', 'has 4000000 bytes. Make a smaller copy'],
  ])("says why it can't read %s", async (path, reason) => {
    writeFileSync(join(folder, 'dos.txt'), 'men\x81\n', 'latin1');
    writeFileSync(join(folder, 'small.zip'), 'PK\x03\x04\xe9\n', 'latin1');
    writeFileSync(join(folder, 'wide.png'), pngOf(9_000, 1));
    writeFileSync(join(folder, 'heavy.png'), pngOf(1, 1, 4_000_000));
    expect(await call('read', { path })).toEqual({ isError: true, text: expect.stringContaining(reason) });
  });
});

describe('edit', () => {
  const edit = async (before: string, oldText: string, newText: string) => {
    writeFileSync(join(folder, 'edited'), before);
    const result = await call('edit', { path: 'edited', oldText, newText });
    return { ...result, after: readFileSync(join(folder, 'edited'), 'utf8') };
  };

  it.each([
    ['a\r\nb\r\nc\r\n', 'a\nb', '$&\nx', '$&\r\nx\r\nc\r\n'],
    ['mixed\nab\r\nc\r\nd', 'b\nc\n', 'x\ny\n', 'mixed\nax\r\ny\r\nd'],
  ])(
    'replaces a piece that occurs exactly once, using the file’s own line ends: %j',
    async (before, old, text, after) => {
      expect(await edit(before, old, text)).toMatchObject({ isError: false, after });
    },
  );

  it.each([
    ['a\na\n', 'a', 'at lines 1, 2'],
    ['  if (x) {\n\ty();\n', 'if (x) {\n  y();', 'From line 1 on it stands with other blanks:\n  if (x) {\n\ty();'],
    ['a', 'b', 'Read the file again'],
  ])('changes nothing if %j does not contain %j exactly once', async (before, oldText, reason) => {
    expect(await edit(before, oldText, 'new')).toMatchObject({
      isError: true,
      text: expect.stringContaining(reason),
      after: before,
    });
  });
});

it('write keeps links and permissions, and creates folders', async () => {
  writeFileSync(join(folder, 'script.sh'), 'old');
  chmodSync(join(folder, 'script.sh'), 0o750);
  symlinkSync('script.sh', join(folder, 'link'));
  expect(await call('write', { path: 'link', content: 'new' })).toMatchObject({ isError: false });
  expect(readFileSync(join(folder, 'script.sh'), 'utf8')).toBe('new');
  expect(statSync(join(folder, 'script.sh')).mode & 0o777).toBe(0o750);
  symlinkSync('/media/absent/counts.csv', join(folder, 'away.csv'));
  expect(await call('write', { path: 'away.csv', content: 'new' })).toMatchObject({ isError: true });
  expect(lstatSync(join(folder, 'away.csv')).isSymbolicLink()).toBe(true);
  await call('write', { path: 'new/folder/file', content: 'x' });
  expect(readFileSync(join(folder, 'new/folder/file'), 'utf8')).toBe('x');
});

it('write replaces nothing that people have changed since the agent saw it', async () => {
  const path = join(folder, 'report.md');
  const write = () => call('write', { path, content: 'The peak is 420.' });
  await write();
  writeFileSync(path, 'The peak is 402, as counted.');
  await call('edit', { path, oldText: 'The peak', newText: 'The highest flow' });
  expect(await write()).toMatchObject({ isError: true, text: expect.stringContaining('call "read" first') });
  expect(readFileSync(path, 'utf8')).toBe('The highest flow is 402, as counted.');
  await call('read', { path });
  expect(await write()).toMatchObject({ isError: false });

  // Of a file that only scripts have touched, no more is known than when the agent was there, and at work.
  const { mtimeMs } = statSync(path);
  const row = (role: string, delay: number) => {
    const timestamp = new Date(mtimeMs + delay).toISOString();
    return { type: 'message', id: 'a', parentId: null, timestamp, message: { role, content: [] } };
  };
  const isOutdated = [
    [row('user', -2)],
    [row('user', 60_000)],
    [row('assistant', -2), row('user', 60_000)],
    [row('user', -2), row('assistant', 60_000)],
  ].map((history) => new SeenFiles(folder, history).isOutdated(path));
  expect(isOutdated).toEqual([false, true, true, false]);
  // A copy that the agent made may be as old as its original.
  utimesSync(path, 0, 0);
  expect(new SeenFiles(folder, [row('user', -2), row('assistant', 60_000)]).isOutdated(path)).toBe(false);
  const tomorrow = new Date(mtimeMs + 86_400_000);
  utimesSync(path, tomorrow, tomorrow);
  expect(new SeenFiles(folder, [row('user', 60_000)]).isOutdated(path)).toBe(true);
});

it.runIf(CAN_ACT_AS_OTHERS)("write leaves a colleague's file to its owner", async () => {
  const file = join(folder, 'shared.csv');
  writeFileSync(file, 'old');
  chmodSync(file, 0o666);
  chmodSync(folder, 0o777);
  process.seteuid?.(NOBODY);
  try {
    expect(await call('write', { path: file, content: 'new' })).toMatchObject({ isError: false });
  } finally {
    process.seteuid?.(0);
  }
  expect([readFileSync(file, 'utf8'), statSync(file).uid]).toEqual(['new', 0]);
});

it('write keeps the mark by which Excel knows a table, and says when an encoding changes', async () => {
  const write = async (before: Buffer) => {
    writeFileSync(join(folder, 'counts.csv'), before);
    await call('read', { path: 'counts.csv' });
    const { text } = await call('write', { path: 'counts.csv', content: '路口,1' });
    return [readFileSync(join(folder, 'counts.csv'), 'utf8'), /It was in (\S+)/.exec(text)?.[1]];
  };
  expect(await write(Buffer.from('\ufeff路口,0'))).toEqual(['\ufeff路口,1', undefined]);
  expect(await write(Buffer.from('b5d8ccfa2c31', 'hex'))).toEqual(['路口,1', 'GB18030']);
});

describe('bash', () => {
  it.each<[string, JsonRecord, boolean, string | RegExp]>([
    ['both outputs in order', { command: 'echo a; echo b >&2; echo c' }, false, 'a\nb\nc'],
    ['a failure', { command: 'echo a; exit 3' }, true, 'a\n\n[Exit code 3]'],
    ['a mistake in the command', { command: 'echo (' }, true, /syntax error.*\[Exit code 2\]/s],
    ['silence', { command: 'true' }, false, '[No output]'],
    ['what an editor without a terminal does', { command: 'cat <&2; echo over' }, false, 'over'],
    ['begin and end of much output', { command: 'seq 100000' }, false, /^1\n2\n.*characters omitted …\].*\n100000$/s],
    [
      'what a script printed before its time was up',
      { command: `python3 -c 'import time; print("a"); time.sleep(60)'`, timeout: 2 },
      true,
      'a\n\n[Stopped after 2 s]',
    ],
    ['a progress line as it ended', { command: "printf '1 %%\\r50 %%\\r99 %%\\r\\ndone'" }, false, '99 %\r\ndone'],
    [
      'each line in its own encoding',
      { command: "printf '\\xb5\\xd8'; sleep 0.1; printf '\\xcc\\xfa\\n地铁\\xe7'; sleep 0.1; printf '\\xab\\x99'" },
      false,
      '地铁\n地铁站',
    ],
    [
      'a long line whose characters come in pieces',
      { command: "printf '地%.0s' {1..3000}; printf '\\xe5'; sleep 0.1; printf '\\x9c\\xb0'" },
      false,
      /^地{3001}$/,
    ],
    [
      'a table of an older European program',
      { command: "printf 'Caf\\xe9;12\\nA. \\xd6zt\\xfcrk;3\\n'" },
      false,
      'Café;12\nA. Öztürk;3',
    ],
    ['a text that was cut in a character', { command: "printf '中文' | head -c 4" }, false, '中\ufffd'],
    ['a command that leaves work behind', { command: 'sleep 2 & yes | head -n 100000 >&2' }, false, /y$/],
  ])('returns %s', async (_what, input, isError, expected) => {
    const result = await call('bash', input);
    expect(result.isError).toBe(isError);
    if (typeof expected === 'string') expect(result.text).toBe(expected);
    else expect(result.text).toMatch(expected);
  });
});

it('creates nothing in the place of a workspace that was moved away', async () => {
  renameSync(folder, `${folder}-moved`);
  const answers = [
    await call('write', { path: 'new.md', content: '' }),
    await call('bash', { command: 'mkdir -p "$PWD"' }),
  ];
  const isLeftFree = !existsSync(folder);
  renameSync(`${folder}-moved`, folder);
  expect([answers.map(({ isError }) => isError), isLeftFree]).toEqual([[true, true], true]);
});
