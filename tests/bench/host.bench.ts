/*
 * Measures the start of the host and the requests it answers per second, each beside a bare
 * Node.js server. For the load, both get the same health text and the same script file, so the
 * difference lies in what the host does around an answer. Every server runs as long as its
 * measurement needs it, and the temporary folder goes last.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { startHost } from '../support/host.ts';
import { median } from '../support/median.ts';

/** How fast the host starts, and how much its checks cost. The baseline is the minimum that Node.js itself needs. */

const STARTS = 5;
const CONNECTIONS = 16;
const LOAD_MS = 1_500;
/**
 * The built agent runtime must exist in dist before this runs.
 */
const AGENT_RUNTIME = fileURLToPath(new URL('../../dist/agent-runtime/main.js', import.meta.url));

export default async function bench() {
  const folder = mkdtempSync(join(tmpdir(), 'orbanquel-bench-'));
  mkdirSync(join(folder, 'assets'));
  const script = join(folder, 'assets', 'app.js');
  writeFileSync(script, 'x'.repeat(30_000));

  const starts: number[] = [];
  const bareStarts: number[] = [];
  for (let run = 0; run < STARTS; run += 1) {
    starts.push(
      await time(async () => {
        const host = await startHost();
        await (await host.request('/api/health')).text();
        return () => host.stop();
      }),
    );
    bareStarts.push(
      await time(async () => {
        // The runtime's start runs at the same time as the bare server's, so the baseline lasts as
        // long as the slower of the two. Listening for the end right away makes sure that it isn't
        // missed.
        const version = once(spawn(process.execPath, [AGENT_RUNTIME, '--version'], { stdio: 'ignore' }), 'close');
        const server = await startBareServer('', script);
        await (await fetch(`http://127.0.0.1:${server.port}/`)).text();
        await version;
        return () => server.process.kill();
      }),
    );
  }

  const host = await startHost({ env: { BRELK_WEB_DIR: folder } });
  // The bare server repeats this text, so both send the same body for the health route.
  const health = await (await host.request('/api/health')).text();
  const bare = await startBareServer(health, script);
  const load = async (path: string) => {
    // The rounds alternate, so that a busy moment of the machine affects both.
    const rounds = { host: [] as number[], bare: [] as number[] };
    for (let round = 0; round < 3; round += 1) {
      rounds.host.push(await requestsPerSecond(host.port, path));
      rounds.bare.push(await requestsPerSecond(bare.port, path));
    }
    return { value: median(rounds.host), baseline: median(rounds.bare) };
  };
  const rows = [
    { name: 'start to healthy', value: median(starts), baseline: median(bareStarts), unit: 'ms' },
    { name: '/api/health', ...(await load('/api/health')), unit: 'requests/s' },
    { name: 'a script of 30 KB', ...(await load('/assets/app.js')), unit: 'requests/s' },
  ];
  await host.stop();
  bare.process.kill();
  rmSync(folder, { recursive: true });
  return rows;
}

/** Returns how long `start` takes, and then calls the function that it returned to end what it started. */
async function time(start: () => Promise<() => unknown>): Promise<number> {
  const startedAt = performance.now();
  const end = await start();
  // The duration is taken before the end function runs, so stopping doesn't count.
  const duration = performance.now() - startedAt;
  await end();
  return duration;
}

/** Starts a server in a separate process that does nothing but answer. */
async function startBareServer(text: string, file: string): Promise<{ process: ChildProcess; port: number }> {
  // With -e there is no script path in the arguments, so the text and the file follow directly
  // after the program's own path.
  const source = `
    import { createReadStream } from 'node:fs';
    import { createServer } from 'node:http';
    const [text, file] = process.argv.slice(1);
    const server = createServer((req, res) => {
      res.setHeader('Content-Type', 'application/json');
      if (req.url.startsWith('/assets/')) createReadStream(file).pipe(res);
      else res.end(text);
    });
    server.listen(0, '127.0.0.1', () => console.log(server.address().port));`;
  const child = spawn(process.execPath, ['--input-type=module', '-e', source, text, file], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // The port is the first thing the child prints, once it listens. Number ignores the line feed
  // behind it.
  const [line] = await once(child.stdout, 'data');
  return { process: child, port: Number(line) };
}

/**
 * Keeps a few connections busy. It uses bare sockets, because Node's own client would be slower than what it measures.
 */
async function requestsPerSecond(port: number, path: string): Promise<number> {
  // HTTP/1.1 keeps the connection open by default, so one socket can carry many requests.
  const request = `GET ${path} HTTP/1.1\r\nHost: 127.0.0.1:${port}\r\n\r\n`;
  const startedAt = performance.now();
  const counts = await Promise.all(
    Array.from({ length: CONNECTIONS }, async () => {
      const socket = connect(port, '127.0.0.1').setNoDelay();
      let answered = 0;
      let received = '';
      socket.on('data', (chunk) => {
        // Latin-1 turns each byte into one character, so the length of the string can be compared
        // with Content-Length.
        received += chunk.toString('latin1');
        if (!isComplete(received)) return;
        received = '';
        answered += 1;
        // The next request goes out only after a whole answer, so a connection never has more than
        // one on the way. Once the time is up, the socket is destroyed, which ends the wait for
        // its close.
        if (performance.now() - startedAt < LOAD_MS) socket.write(request);
        else socket.destroy();
      });
      socket.write(request);
      await once(socket, 'close');
      return answered;
    }),
  );
  // This divides by the time that really passed, since the last answers may arrive after the
  // limit. For example, 30,000 answers in 1,500 ms are 20,000 a second.
  return (counts.reduce((sum, count) => sum + count) / (performance.now() - startedAt)) * 1000;
}

function isComplete(answer: string): boolean {
  const head = answer.indexOf('\r\n\r\n');
  if (head < 0) return false;
  const length = /content-length: (\d+)/i.exec(answer.slice(0, head))?.[1];
  // The 4 stands for the empty line after the head: with a head of 100 characters and a body of
  // 30,000, the answer is complete at 30,104. An answer without a length counts as chunked, and
  // its last chunk has the size 0.
  return length ? answer.length >= head + 4 + Number(length) : answer.endsWith('0\r\n\r\n');
}
