import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { SourceVersion } from '../../contracts/citation.ts';
import { sha256File } from '../../node/asset-integrity.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { CitationRegistryStore, citationEnvelope } from './citation-registry-store.ts';
import { transferCitations } from './transfer-citations.ts';

test("a manipulated registry can't plant anything among the other workspace's private files", async () => {
  const root = temporaryFolder();
  const workspace = (name: string) => {
    mkdirSync(join(root, name, '.brelk/citation-snapshots'), { recursive: true });
    return { directory: join(root, name), manifest: { citationRegistryId: name } };
  };
  const [source, target] = [workspace('source'), workspace('target')];
  const cited = (path: string): SourceVersion => {
    const file = join(source.directory, path);
    writeFileSync(file, '{}');
    const content = {
      kind: 'file',
      scope: 'session',
      path,
      mimeType: 'text/html',
      sha256: sha256File(file),
      size: 2,
    } as const;
    return { sourceVersionId: path.replace(/\W/g, '_'), sourceKey: path, title: path, acquiredAt: 'now', content };
  };
  const paths = ['.brelk/citation-snapshots/a.html', '.brelk/attachments.json', '.brelk/Canvas-Contexts.json'];
  await new CitationRegistryStore(source.directory, 'source').register(citationEnvelope(paths.map(cited), []));
  await transferCitations(source, target);
  expect(readdirSync(join(target.directory, '.brelk'), { recursive: true }).sort()).toEqual([
    'citation-snapshots',
    'citation-snapshots/a.html',
    'citations.json',
  ]);
});
