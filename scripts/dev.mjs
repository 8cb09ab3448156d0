import { spawn } from 'node:child_process';
import { once } from 'node:events';
import fs, { watch } from 'node:fs';
import module from 'node:module';
import { createServer } from 'node:net';
import path, { basename, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import url from 'node:url';
import { compile, HOST_RECORDS } from './build.mjs';
import { ROOT, setup } from './setup.mjs';

/**
 * The development mode, `npm run dev`. An edit in `web/` shows at once in the open page. It keeps its state, but for an
 * edit of its texts, which loads it again. An edit in `host/`, `node/`, `contracts/` or `modules/` restarts the host.
 * Models and conversations have a data folder of their own.
 */

/** The compiler writes several records in a row; wait for the last. */
const SETTLING_MS = 200;
const MODULE_SOURCE = /\.(ts|json)$/;
const PARENT_CHECK_MS = 1_000;
const HOST_CHECK_MS = 100;

await setup(['python'], ['bash', 'browser', 'font']);
await compile();
// What comes from a library can only be imported now: in a fresh clone the set-up has just installed it.
const { buildModules } = await import('./build-modules.mjs');
const { default: getExePath } = await import('../node_modules/typescript/lib/getExePath.js');
const { resolveAppPaths } = await import('../dist/node/app-paths.js');
const { isFromOwnUser } = await import('../dist/host/http/peer-user.js');
const data = `${resolveAppPaths().userDataDir}-dev`;
const env = { ...process.env, BRELK_USER_DATA_DIR: data, PI_CODING_AGENT_DIR: data };
// The development server forwards requests to this port, so it must stay the same when the host restarts.
const port = String(await freePort());
const target = `http://127.0.0.1:${port}`;

// The compiler is started directly. Its launcher, when killed, would leave it running.
const compiler = spawn(getExePath({ fs, module, path, url }), ['-b', '--watch', '--preserveWatchOutput'], {
  cwd: ROOT,
  stdio: ['ignore', 'inherit', 'inherit'],
});
let isEnding = false;
let host = startHost();
const pages = servePages();
/** Until this is done, the page's requests wait. Otherwise it would report every restart as a failure. */
let whenReachable = announce();
let timer;
watch(join(ROOT, 'dist', '.types'), (_, name) => {
  if (HOST_RECORDS.some((record) => basename(record) === name)) restartSoon();
});
watch(join(ROOT, 'modules'), { recursive: true }, (_, name) => {
  if (MODULE_SOURCE.test(name)) restartSoon();
});
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, end);
// When npm is told to end, it only ends the shell between itself and this process.
const parent = process.ppid;
if (process.env.npm_lifecycle_event) setInterval(() => process.ppid === parent || end(), PARENT_CHECK_MS);

async function servePages() {
  const { createLogger, createServer: createPageServer } = await import('vite');
  const logger = createLogger();
  const { error } = logger;
  // Connections break whenever the host restarts. The page opens them again by itself.
  logger.error = (message, options) => / proxy (socket )?error/.test(message) || error(message, options);
  const server = await createPageServer({
    configFile: join(ROOT, 'web', 'vite.config.ts'),
    plugins: [
      {
        // To the host, all that comes through this server comes from its own user. Other accounts are turned away here.
        name: 'own-account',
        configureServer({ httpServer }) {
          const [serve] = httpServer.listeners('connection');
          httpServer.removeListener('connection', serve);
          httpServer.on('connection', async (socket) => {
            if (await isFromOwnUser(socket)) serve.call(httpServer, socket);
            else socket.destroy();
          });
        },
      },
      {
        name: 'host-restart',
        configureServer({ middlewares }) {
          middlewares.use('/api', (_request, _response, next) => whenReachable.then(() => next()));
        },
      },
    ],
    customLogger: logger,
    server: {
      // The host knows itself by this name only. It compares a request's origin with its `Host` header, so both are
      // passed on unchanged.
      host: '127.0.0.1',
      open: true,
      proxy: { '/api': { target, changeOrigin: false }, '/ws': { target, changeOrigin: false, ws: true } },
    },
  });
  return server.listen();
}

function startHost() {
  const parameters = [join(ROOT, 'bin', 'brelk'), '--port', port, '--parent-pid', String(process.pid)];
  const child = spawn(process.execPath, parameters, { stdio: ['ignore', 'inherit', 'inherit'], env });
  return { child, ended: once(child, 'exit') };
}

/** The host prints its own address when it starts, but has no workbench there. So this one must be the last. */
async function announce() {
  const { child } = host;
  while (!(await fetch(target, { method: 'HEAD' }).catch(() => undefined))) {
    await delay(HOST_CHECK_MS);
    if (child !== host.child) return whenReachable;
  }
  const { resolvedUrls } = await pages;
  console.log(`\nThe workbench from its sources: ${resolvedUrls.local[0]}\nIts data: ${data}\n`);
}

function restartSoon() {
  clearTimeout(timer);
  timer = setTimeout(restartHost, SETTLING_MS);
}

/**
 * This also starts a host again that a mistake in the code had ended. Whatever is compiled during the restart is part
 * of the new host.
 */
async function restartHost() {
  const former = host;
  // The agents' extensions include what they import from `contracts/`, so they are built again. If that fails, the last
  // working version stays.
  await buildModules().catch((error) => console.error(error.message));
  whenReachable = replaceHost(former);
}

async function replaceHost(former) {
  former.child.kill();
  await former.ended;
  if (isEnding) return;
  if (host === former) host = startHost();
  await announce();
}

async function end() {
  isEnding = true;
  compiler.kill();
  host.child.kill();
  await host.ended;
  process.exit();
}

async function freePort() {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address();
  server.close();
  return port;
}
