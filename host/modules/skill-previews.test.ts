/*
 * Checks skill previews with real files and a symbolic link in a temporary folder, passing four
 * paths in one call and expecting the results in the same order.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { previewSkillFiles, SKILL_PREVIEW_BYTES } from './skill-previews.ts';

const root = temporaryFolder();

test('people see the beginning of a skill, and never a file from outside its package', () => {
  const packageRoot = join(root, 'package');
  mkdirSync(packageRoot);
  writeFileSync(join(root, 'secret.md'), '# Secret');
  symlinkSync(join(root, 'secret.md'), join(packageRoot, 'link.md'));
  // "# name" is a YAML comment and "##" is a deeper heading, so neither may become the name. The
  // lone "#" takes its text from the next line.
  writeFileSync(
    join(packageRoot, 'good.md'),
    '---\r\n# name\r\ndescription: " Good "\r\n---\r\n## Not this\n#\nThis one\n',
  );
  // The front matter comes on top of a full preview's worth of letters, so the file is certain to
  // exceed the limit.
  writeFileSync(join(packageRoot, 'long.md'), `---\ndescription: 5\n---\n${'a'.repeat(SKILL_PREVIEW_BYTES)}`);
  const previews = previewSkillFiles(packageRoot, ['good.md', 'long.md', 'link.md', '../secret.md']);
  expect(previews).toMatchObject([
    { name: 'This one', description: 'Good', truncated: false },
    { name: 'long.md', truncated: true },
    { name: 'link.md', error: '技能文件无法读取' },
    { name: 'secret.md', error: '技能文件路径无效' },
  ]);
  expect(previews[1]?.content).toHaveLength(SKILL_PREVIEW_BYTES);
});
