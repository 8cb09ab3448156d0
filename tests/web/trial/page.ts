/*
 * Serves the web client's stores and commands from fixed data. The citation commands combine a
 * single source, evidence built from the requested id, and a preview looked up by that id.
 * Settings and map commands come from their own modules, and dispatched actions are only logged.
 */
import type { CitationDetail, CitationEnvelope, Evidence, SourceVersion } from '../../../contracts/citation.ts';
import { createStore } from '../../../web/runtime/create-store.ts';
import { sessionStore } from './frame-answers.ts';
import { geoCommands } from './map-answers.ts';
import { settingsCommands } from './settings-answers.ts';

/** Replaces the page's kernel on trial pages, with answers from this file instead of a host. */

const source: SourceVersion = {
  sourceVersionId: 'sv_1',
  sourceKey: 'detector',
  title: 'detector_0815.csv',
  acquiredAt: '2026-08-15T08:20:00.000Z',
  content: {
    kind: 'file',
    scope: 'session',
    path: 'data/detector_0815.csv',
    mimeType: 'text/csv',
    sha256: '9f2c'.repeat(16),
    size: 2_201_400,
  },
  metadata: {
    author: ['市交通研究院', '数据组'],
    issuedAt: '2026-08-15',
    url: 'https://example.com/a-long-address/of-a-source',
  },
};

/**
 * Follows the four columns of `e_1`. Every fifth row has no delay. Counted from `rowStart` 212,
 * index 30 is row 242, where the range cited by `evidence` begins.
 */
const rows = Array.from({ length: 60 }, (_, index) => [
  `检测器 ${index}`,
  1200 + index * 7,
  index % 5 ? 38.5 : null,
  'E',
]);
const evidence = (id: string): Evidence => ({
  evidenceId: id,
  sourceVersionId: 'sv_1',
  locator: { kind: 'table', rowStart: 242, rowEnd: 244, columns: ['流量', '延误'] },
  contentKind: id === 'e_2' ? 'summary' : 'excerpt',
  text: '解放路（建设街—人民路）东向西 7:40 至 8:20 车均延误 71 秒。',
});

const details: Record<string, CitationDetail['preview']> = {
  e_1: {
    kind: 'table',
    table: { columns: ['位置', '流量', '延误', '服务水平'], rows },
    rowStart: 212,
    truncated: true,
  },
  e_2: { kind: 'none', code: 'content-changed', reason: 'sha256 differs: expected 9f2c, found 77ab' },
};

const pages: CitationEnvelope = {
  protocol: 're-zuriziza',
  version: '3.0',
  sources: [source],
  evidence: ['e_1', 'e_2', 'e_3', 'e_4'].map(evidence),
  nextOffset: 200,
};

export const browserKernel = {
  stores: {
    session: { ...sessionStore, liveSessionId: () => 'live' },
    runtime: createStore({ health: { dataState: 'ready' } }),
  },
  dispatch: (action: object) => console.log(JSON.stringify(action)),
  commands: {
    ...settingsCommands,
    citation: {
      // Takes no notice of its arguments, so asking again from `nextOffset` gives the same four
      // pieces of evidence.
      list: async () => pages,
      detail: async (_: string, id: string): Promise<CitationDetail> => {
        const preview = details[id];
        // `e_3` and `e_4` are listed but have no preview, so asking for one rejects. The thrown
        // value is a plain object, not an `Error`.
        if (!preview) throw { message: '' };
        return { source, evidence: evidence(id), preview };
      },
    },
    geo: geoCommands,
    extensionUi: { respond: async () => undefined },
  },
};

export const probeHostHealth = async () => undefined;
