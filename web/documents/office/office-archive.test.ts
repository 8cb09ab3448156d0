import { deflateRawSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { OFFICE_RESOURCE_LIMITS, openArchive } from './office-archive.ts';

/** Creates a package whose directory says that every part is empty, or as large as `claimed`. */
function packageOf(
  parts: Readonly<Record<string, Buffer>> | readonly [string, Buffer][],
  { checksum = 0, claimed = 0 } = {},
): Uint8Array<ArrayBuffer> {
  const files: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const [name, content] of Array.isArray(parts) ? parts : Object.entries(parts)) {
    const packed = deflateRawSync(content);
    const local = Buffer.alloc(30);
    local.writeUInt16LE(name.length, 26);
    const entry = Buffer.alloc(46);
    entry.writeUInt32LE(0x02014b50, 0);
    entry.writeUInt16LE(8, 10);
    entry.writeUInt32LE(checksum, 16);
    entry.writeUInt32LE(packed.length, 20);
    entry.writeUInt32LE(claimed, 24);
    entry.writeUInt16LE(name.length, 28);
    entry.writeUInt32LE(offset, 42);
    files.push(local, Buffer.from(name), packed);
    directory.push(entry, Buffer.from(name));
    offset += local.length + name.length + packed.length;
  }
  const end = Buffer.alloc(22);
  end.writeUInt32LE(0x06054b50, 0);
  end.writeUInt32LE(offset, 16);
  return new Uint8Array(Buffer.concat([...files, ...directory, end]));
}

const types = { '[Content_Types].xml': Buffer.from('<Types/>') };
const compound = (text: string) =>
  new Uint8Array(Buffer.concat([Buffer.from('d0cf11e0a1b11ae1', 'hex'), Buffer.from(text, 'utf16le')]));

test('a part is read exactly as it was written', async () => {
  const archive = await openArchive(packageOf({ ...types, 'xl/workbook.xml': Buffer.from('路口') }));
  expect([await archive.text('xl/workbook.xml'), await archive.text('xl/styles.xml')]).toEqual(['路口', undefined]);
});

test.each([
  [
    'unpacks to more than it says',
    packageOf({ ...types, x: Buffer.alloc(OFFICE_RESOURCE_LIMITS.entryBytes + 1) }),
    'too-large-unpacked',
  ],
  ['claims more room than it needs', packageOf(types, { claimed: 0xffff_fff0 }), 'too-large-unpacked'],
  [
    'hides a part behind another of its name',
    packageOf([
      ...Object.entries(types),
      ['x', Buffer.alloc(OFFICE_RESOURCE_LIMITS.entryBytes + 1)],
      ['X', types['[Content_Types].xml']],
    ]),
    'too-large-unpacked',
  ],
  ['does not match its checksum', packageOf(types, { checksum: 1 }), 'damaged'],
  ['is encrypted', compound('..EncryptedPackage..'), 'encrypted'],
  ['is of the older kind', compound('WordDocument'), 'legacy-binary-format'],
  ['is another archive', packageOf({ 'a.txt': Buffer.from('a') }), 'not-ooxml'],
  ['is not an archive', new Uint8Array(Buffer.from('%PDF-1.7 and so on, for more than a few bytes')), 'not-ooxml'],
  ['is empty', new Uint8Array(0), 'not-ooxml'],
])('a file that %s is refused', async (_, bytes, code) => {
  await expect(openArchive(bytes)).rejects.toMatchObject({ code });
});
