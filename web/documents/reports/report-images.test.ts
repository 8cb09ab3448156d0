import { expect, test, vi } from 'vitest';
import type { CitationEnvelope, SourceVersion } from '../../../contracts/citation.ts';
import { resolveReportImage } from './report-images.ts';

vi.stubGlobal('location', { origin: 'http://host' });

const file = (path: string, assetId?: string) =>
  ({
    sourceVersionId: `sv:${path}`,
    content: {
      kind: 'file',
      scope: assetId ? 'asset' : 'session',
      assetId,
      path,
      mimeType: 'image/png',
      sha256: 'abc',
    },
  }) as SourceVersion;
const citations = { sources: [file('out/a.png'), file('img/b.png', 'maps')] } as unknown as CitationEnvelope;

const preview = (path: string) => `http://host/api/conversations/c/files/preview?${new URLSearchParams({ path })}`;
const cited = (path: string) => `http://host/api/conversations/c/citation-resources/sv%3A${path}/content?sha256=abc`;

test.each([
  ['beside the report', 'a.png', { path: '/ws/out/r.md' }, preview('/ws/out/a.png')],
  ['in the folder above', '<../图 1.png>', { path: '/ws/out/r.md' }, preview('/ws/图 1.png')],
  ['with a Windows path', 'a.png', { path: 'C:\\ws\\r.md' }, preview('C:/ws/a.png')],
  ['with an encoded name', 'flow%20map.png?v=2', { path: '/ws/r.md' }, preview('/ws/flow map.png')],
  ['with a percent sign in its name', '50%.png', { path: '/ws/r.md' }, preview('/ws/50%.png')],
  ['with the address of a file', 'file:///ws/a.png', { path: '/ws/out/r.md' }, preview('/ws/a.png')],
  ['on another server', 'https://x/a.png', { path: '/ws/r.md' }, 'https://x/a.png'],
  ['cited together with its report', 'a.png', { path: 'out/r.md', source: file('out/r.md') }, cited('out%2Fa.png')],
  ['in the same asset', 'img/b.png', { path: 'r.md', source: file('r.md', 'maps') }, cited('img%2Fb.png')],
  ['in an asset, but not cited', 'a.png', { path: 'r.md', source: file('r.md', 'maps') }, undefined],
])('the address of an image %s', (_, target, view, address) => {
  expect(resolveReportImage(target, { sessionId: 'c', ...view }, citations)).toBe(address);
});
