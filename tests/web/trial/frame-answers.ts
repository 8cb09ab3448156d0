/*
 * Supplies trial pages with fixed data and with commands that answer like a host, only from
 * memory. Small builders fill in ordinary values, and their `change` argument turns an entry into
 * a special case. `frameCommands` wraps the data in functions that answer after a short delay or
 * fail on request, while `sessionStore` holds the matching state of the open conversations. No
 * command changes the data, so a page sees the same answers after a rename or a switch.
 */
import type { PlatformOverview, SessionOptions } from '../../../contracts/platform-overview.ts';
import {
  BEING_TAKEN_OVER,
  type ConversationIndexEntry,
  type WorkspaceIndexEntry,
} from '../../../contracts/workspace-index.ts';
import type { GeoInteractionState } from '../../../web/runtime/conversation-snapshot.ts';
import { createStore } from '../../../web/runtime/create-store.ts';

/** The host's answers about workspaces, modules, models and files on trial pages. */

const HOUR = 3_600_000;
/**
 * Times are counted back from the moment the page loads, so "two hours ago" stays true whenever a
 * test runs.
 */
const ago = (hours: number) => new Date(Date.now() - hours * HOUR).toISOString();

/**
 * `hours` is the age of the last exchange, and null means there was none: `c5` gets no
 * `lastConversationAt`, no messages, and a creation time 300 hours back. Zero is a real age and is
 * kept by `??`. `change` reaches only the record, for example to set its `state`.
 */
export function conversation(id: string, name: string, hours: number | null, change: object = {}) {
  return {
    record: { id, name, state: 'ready', createdAt: ago(hours ?? 300), ...change },
    runtime: null,
    lastConversationAt: hours === null ? null : ago(hours),
    hasMessages: hours !== null,
  } as unknown as ConversationIndexEntry;
}

/**
 * `change` is spread last and wins over the defaults, even with undefined: `createdAt: undefined`
 * takes the date away. The cast lets such incomplete entries pass the type check.
 */
export function workspace(id: string, name: string, conversations: ConversationIndexEntry[], change: object = {}) {
  return {
    id,
    name,
    path: `/home/someone/projects/${name}`,
    kind: 'workspace',
    availability: 'ready',
    createdAt: ago(800),
    revision: 1,
    defaultsRevision: 1,
    defaults: { domainId: null, modelSpec: 'local/model-32b', profile: null },
    conversations,
    migrationItemId: null,
    deletion: null,
    error: null,
    ...change,
  } as WorkspaceIndexEntry;
}

/**
 * Besides ordinary workspaces, the list has blocked, isolated, deleting and standalone ones,
 * conversations that failed to start or are being deleted, and a name too long for its place. `w8`
 * differs from the other blocked one by its error code and its revision of 0 instead of null.
 * `sessionStore` takes `c1` from here as the active conversation.
 */
export const WORKSPACES = [
  workspace('w1', '解放路改善', [
    conversation('c1', '解放路早高峰延误分析', 0),
    conversation('c2', '公交专用道方案比选', 2),
    conversation('c3', '信号配时现状核查', 30),
  ]),
  workspace('w2', '轨道站点活力', [
    conversation('c4', '12 号线站点客流初判', 90),
    conversation('c5', '换乘步行范围', null),
    conversation('c6', '启动不了的会话', 130, { state: 'start-failed' }),
    conversation('c7', '删除到一半的会话', 140, { state: 'deleting' }),
  ]),
  workspace('w3', 'Corridor study with a name that is a good deal longer than the sidebar is wide', [
    conversation('c8', 'Queue lengths at every approach of the northern ring road in the evening peak', 300),
  ]),
  workspace('w4', '停车普查 2026', [], { availability: 'blocked', createdAt: undefined, revision: null }),
  workspace('w8', '人民路交叉口', [], {
    availability: 'blocked',
    createdAt: undefined,
    revision: 0,
    error: { code: BEING_TAKEN_OVER, message: '' },
  }),
  workspace('w5', '旧项目', [], { availability: 'isolated', createdAt: undefined, revision: null }),
  workspace('w6', '正在删除的项目', [], { availability: 'deleting', createdAt: undefined, revision: null }),
  workspace('w7', 'standalone', [conversation('c9', '独立的问题', 50)], { kind: 'standalone' }),
];

/**
 * Makes groups of 50, so `conversations` should be a multiple of 50: 120 gives a length of 2.4,
 * which `Array.from` cuts to 2 groups with 100 conversations.
 */
export function manyWorkspaces(conversations: number): WorkspaceIndexEntry[] {
  // Names are numbered across groups and ages grow within them: group 1, index 3 is "Junction 53",
  // last used 6 hours ago.
  return Array.from({ length: conversations / 50 }, (_, group) =>
    workspace(
      `many-${group}`,
      `Project ${group}`,
      Array.from({ length: 50 }, (_, index) =>
        conversation(`many-${group}-${index}`, `Junction ${group * 50 + index} delay study`, group * 3 + index),
      ),
    ),
  );
}

/**
 * The kind is the part of the id before the colon, so `data:detector-flow` has the kind `data`; an
 * id must therefore contain one. The `error` key is absent, not undefined, when none is given.
 * `never` fits the asset type without naming it.
 */
const asset = (id: string, configured = true, error?: string) =>
  ({ id, kind: id.slice(0, id.indexOf(':')), configured, active: configured, ...(error && { error }) }) as never;

/**
 * The defaults describe an enabled built-in module without skills or assets. Arrays such as
 * `assets` are replaced by `change` as a whole and not merged.
 */
function module(id: string, name: string, change: object = {}) {
  return {
    id,
    name,
    version: '1.0.0',
    type: 'capability',
    origin: 'builtin',
    removable: false,
    enabled: true,
    dependencies: [],
    extensions: 1,
    skills: 0,
    nativeRuntimes: 0,
    skillFiles: [],
    assets: [],
    ...change,
  } as PlatformOverview['modules'][number];
}

/**
 * Without further arguments `features` is an empty list, as with spatial analysis.
 */
const words = (name: string, description: string, ...features: string[]) => ({ name, description, features });
/**
 * Meant to be spread into the `change` of `module`. Modules that leave it out, such as the CAD
 * one, have only their plain `name` to show.
 */
const texts = (zh: ReturnType<typeof words>, en: ReturnType<typeof words>) => ({
  presentation: { defaultLocale: 'zh-CN', locales: { 'zh-CN': zh, 'en-US': en } },
});

/**
 * The modules cover the states a settings page has to show: translated and plain names, a
 * shortened and an unreadable skill file, an available and a missing tool, a disabled module, and
 * assets that are not configured, with and without an error. One of the two general errors names
 * no module. The order matters, because `SESSION_OPTIONS` skips the first three.
 */
export const OVERVIEW: PlatformOverview = {
  storage: { root: '', scenario: '', models: '', settings: '', modules: '', logs: '' },
  errors: [
    { moduleId: 'com.orbanquel.signal', message: 'Duplicate module id: com.orbanquel.signal' },
    { message: 'Unexpected token } in manifest.json at position 812' },
  ],
  modules: [
    module('com.orbanquel.geo', 'Maps', {
      ...texts(
        words('地图', '把数据放到地图上，选取路段与区域，截取图面。', '点、线、面与热力图', '在图上选取后继续提问'),
        words('Maps', 'Puts data on a map, picks roads and areas, takes pictures of it.', 'Points, lines and areas'),
      ),
      skills: 1,
      skillFiles: [
        {
          entryPath: 'skills/maps/SKILL.md',
          name: 'Maps',
          description: 'How to draw maps',
          content: '---\nname: maps\n---\n# Maps\n\nDraw the fewest layers that answer the question.',
          truncated: true,
        },
      ],
    }),
    module('com.orbanquel.spatial-analysis', 'Spatial analysis', {
      ...texts(
        words('空间分析', '缓冲、叠加、最近邻与路网匹配，结果可引用。'),
        words('Spatial analysis', 'Buffers, overlays, nearest neighbours and map matching, with results to cite.'),
      ),
      toolDiagnostics: [
        {
          moduleId: 'x',
          toolId: 'spatial.analyze',
          piName: 'brelk_spatial_analyze',
          contractVersion: '1.0.0',
          observedRevision: 4,
          observedAt: ago(1),
          state: 'available',
          reason: 'observed_and_executed',
        },
        {
          moduleId: 'x',
          toolId: 'spatial.execution',
          piName: 'brelk_spatial_execution',
          contractVersion: '1.0.0',
          state: 'unavailable',
          reason: 'missing_tool',
        },
      ],
    }),
    module('com.orbanquel.cad', 'CAD drawings', { extensions: 1 }),
    module('com.orbanquel.signal', 'signal-helper', {
      type: 'module',
      origin: 'installed',
      removable: true,
      enabled: false,
      skills: 1,
      skillFiles: [{ entryPath: 'SKILL.md', name: 'SKILL.md', error: '技能文件无法读取' }],
    }),
    module('com.orbanquel.data.detector-flow', 'detector', {
      type: 'module',
      origin: 'installed',
      removable: true,
      extensions: 0,
      assets: [asset('data:detector-flow'), asset('data:holidays_2026.json', false)],
    }),
    module('com.orbanquel.traffic-report', 'Traffic report', {
      type: 'module',
      origin: 'external',
      assets: [asset('template:traffic-report', false, 'ENOENT: no such file or directory')],
    }),
  ],
};

/**
 * Leaves out maps, spatial analysis and CAD, and lists the other three modules in two versions,
 * which makes six entries. Only the detector module has more than one asset, so its version 2.0.0
 * is the one selected by default. Its unconfigured holiday file gets the integrity `missing`.
 */
export const SESSION_OPTIONS: SessionOptions = {
  schemaVersion: 1,
  modules: OVERVIEW.modules.slice(3).flatMap(({ id, name, type, origin, presentation, assets }) =>
    ['1.0.0', '2.0.0'].map((version) => ({
      id,
      name,
      version,
      type,
      origin,
      ...(presentation && { presentation }),
      compatible: true,
      enabledForNewSessions: true,
      selectedByDefault: version === '2.0.0' && assets.length > 1,
      dependencies: [],
      assets: assets.map(({ id: assetId, kind, configured }) => ({
        id: assetId,
        kind,
        configured,
        integrity: configured ? 'verified' : 'missing',
      })),
    })),
  ),
};

const HOME = '/home/someone/projects/解放路改善';
/**
 * A size of null marks a folder, so an empty file would need 0.
 */
const file = (name: string, size: number | null) => ({
  name,
  path: `${HOME}/${name}`,
  isDirectory: size === null,
  size,
  mtime: 0,
});
/**
 * This one listing answers `listFiles` for whatever folder is asked for, so opening a subfolder
 * shows the same items again.
 */
const FILES = {
  path: HOME,
  items: [
    file('analysis', null),
    file('data', null),
    file('delay.py', 3_412),
    file('detector_0815.csv', 2_201_400),
    file('detectors.tsv', 61_000),
    file('results-with-a-name-that-nobody-can-read-in-a-narrow-column.zip', 88_120_000),
    file('photo.png', 512_000),
    file('延误分析报告.md', 812),
    file('路口渠化.dxf', 912_000),
  ],
};

/**
 * Shown for paths that end in `.py`.
 */
const SOURCE = `def delay(flow: float, capacity: float) -> float:
    """Average delay of a vehicle in seconds."""
    ratio = min(flow / capacity, 0.98)  # never saturated
    return 0.5 * 90 * (1 - 0.45) ** 2 / (1 - 0.45 * ratio)
`;
/**
 * A header and 3,000 rows, separated by tabs, give a page a long table to show. Row 2 reads 检测器 2,
 * 14, 38.5.
 */
const TABLE = [
  '位置\t流量\t延误',
  ...Array.from({ length: 3_000 }, (_, row) => `检测器 ${row}\t${row * 7}\t38.5`),
].join('\n');

/**
 * `c1` is active and streaming from the start. The casts widen the types, so that a page may later
 * set the active id to null or add map interactions.
 */
export const sessionStore = createStore({
  activeSessionId: 'c1' as string | null,
  sessions: [{ id: 'c1', isStreaming: true }],
  workspaces: WORKSPACES,
  compactingBySession: {},
  attachmentsBySession: {},
  attachmentRevisionBySession: {},
  geoInteractionBySession: {} as Record<string, GeoInteractionState>,
});

/**
 * The delay makes an answer arrive after the first render, so pages pass through their loading
 * state as they would with a host.
 */
const later = <Answer>(answer: Answer, ms = 30) =>
  new Promise<Answer>((resolve) => setTimeout(() => resolve(answer), ms));

/** `?trouble=<command>` makes a command fail. */
const trouble = new URLSearchParams(location.search).get('trouble');
/**
 * Gives the command the same parameters as `answer`, with a promise as its result. `name` is what
 * `?trouble=` is compared with, so it must be the command's own name.
 */
export function answering<Arguments extends unknown[], Answer>(name: string, answer: (...args: Arguments) => Answer) {
  return async (...args: Arguments) => {
    // With `?trouble=rename`, only `rename` fails, at once and without calling `answer`. What is
    // thrown is a plain object with `code` and `message`, not an `Error`, so `instanceof Error` is
    // false for it.
    if (trouble === name) throw { code: 'http_error', message: `The host could not carry out ${name}.` };
    return later(answer(...args));
  };
}

/**
 * Commands that change something return a fixed result and leave the data alone:
 * `setModuleEnabled` gives back the same `OVERVIEW`. `readFileContent` looks only at the ending of
 * the path, so everything but `.py` files gets the table, and its `size` of 1 says nothing about
 * the length of the content.
 */
export const frameCommands = {
  session: {
    list: answering('list', () => ({ workspaces: WORKSPACES })),
    searchHistory: answering('searchHistory', () => [{ conversationId: 'c4' }]),
    rename: answering('rename', () => undefined),
    updateWorkspace: answering('updateWorkspace', () => undefined),
    moveConversation: answering('moveConversation', () => []),
    listFiles: answering('listFiles', () => FILES),
    readFileContent: answering('readFileContent', (_: string, path: string) => ({
      content: path.endsWith('.py') ? SOURCE : TABLE,
      encoding: 'utf8' as const,
      size: 1,
    })),
    openInSystem: answering('openInSystem', () => undefined),
    create: answering('create', () => ({ id: 'new' })),
  },
  platform: {
    getAvailableModels: answering('getAvailableModels', () => [
      { provider: 'local', id: 'model-32b', name: 'Model 32B', contextWindow: 128_000, thinking: true, images: false },
      { provider: 'cloud', id: 'opal', name: 'Opal', contextWindow: 200_000, thinking: true, images: true },
    ]),
    getOverview: answering('getOverview', () => OVERVIEW),
    getSessionOptions: answering('getSessionOptions', () => SESSION_OPTIONS),
    setModuleEnabled: answering('setModuleEnabled', () => OVERVIEW),
    openModuleDirectory: answering('openModuleDirectory', () => undefined),
  },
};
