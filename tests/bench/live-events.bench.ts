/*
 * Measures two things in turn: how fast a flood of agent updates reaches WebSocket clients, and
 * how long summaries and snapshots of large session histories take. The streaming part runs a
 * scripted agent through the real session manager and handler, then sends recorded frames from a
 * bare server as the baseline. The histories part writes big files, reads them through one shared
 * reader, and repeats each step to show what the reader saves the second time. Pauses of the event
 * loop are recorded along the way, because they hold up everything else in the process.
 */
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { WebSocketServer } from 'ws';
import { GeoInteractionService } from '../../host/geo/geo-interaction-service.ts';
import { jsonBlocks } from '../../host/http/long-answer.ts';
import { attachWebSocketHandler } from '../../host/http/websocket.ts';
import { SessionHistories } from '../../host/sessions/session-histories.ts';
import { createSessions, record } from '../support/sessions.ts';
import { startSourceProgram } from '../support/source-program.ts';

/** How much a run can report before the host falls behind, and what long histories cost. */

const UPDATES = 10_000;
/**
 * Both the host and the bare server send to this many processes, so their rates can be compared.
 */
const CLIENTS = 4;
const HISTORIES = 200;

/** This script answers like the agent runtime, and answers a prompt with everything at once. */
const AGENT = `
  const said = (line) => JSON.stringify(line) + '\\n';
  const answer = (length) => ({
    role: 'assistant', timestamp: 1, responseId: 'a', provider: 'test', model: 'scripted',
    content: [{ type: 'text', text: 'Vehicles an hour. '.repeat(100).slice(0, length) }],
  });
  const assistantMessageEvent = { type: 'text_delta', delta: 'Vehicles' };
  const run = [
    { type: 'agent_start' },
    { type: 'message_start', message: answer(0) },
    ...Array.from({ length: ${UPDATES} }, (_, update) => (
      { type: 'message_update', message: answer((update * 18) % 1_800), assistantMessageEvent }
    )),
    { type: 'message_end', message: answer(1_800) },
    { type: 'agent_settled' },
  ].map(said).join('');
  require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, type: command } = JSON.parse(line);
    const data = { isStreaming: false, isCompacting: false, pendingMessageCount: 0 };
    process.stdout.write(said({ type: 'response', id, command, success: true, data }));
    if (command === 'prompt') process.stdout.write(run);
  });`;

export default async function bench() {
  // The parts run one after the other, so the large files don't burden the streaming.
  return [...(await streaming()), ...(await histories())];
}

async function streaming() {
  const live = await createSessions({ agentScript: AGENT });
  const server = createServer();
  const sessions = live.manager;
  const handler = attachWebSocketHandler({ server, sessions, isAllowedOrigin: () => true, isLoggedIn: () => true });
  const session = await live.open();
  // Clients that are registered by now are dropped, so that the frames go to the processes that
  // connect next.
  sessions.clients.clear();
  // This returns only after every client has reported, so none of them misses the beginning of the
  // run.
  const clients = await startClients(await listen(server));
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const startedAt = performance.now();
  // The clock covers the whole way, from the prompt to the moment when the last client has seen
  // the end of the run.
  await session.send({ type: 'prompt', message: 'Count' });
  await clients.finished();
  const duration = performance.now() - startedAt;
  delay.disable();
  handler.close();
  server.close();

  // The frames for the baseline come from a second run, because the heartbeat would disconnect a client that only
  // listens.
  const frames: Buffer[] = [];
  const settled = new Promise<void>((resolve) => {
    // The recorder is added before the second prompt, so it gets the run from its first frame. The
    // frame that says the agent has settled completes the recording.
    record(sessions, (frame) => {
      frames.push(frame);
      if (frame.includes('agent_settled')) resolve();
    });
  });
  await session.send({ type: 'prompt', message: 'Count' });
  await settled;
  await live.close();

  const bareDuration = await bareBroadcast(frames);
  return [
    {
      name: `agent line to client frame, ${CLIENTS} clients`,
      value: (UPDATES / duration) * 1_000,
      baseline: (UPDATES / bareDuration) * 1_000,
      unit: 'updates/s',
    },
    { name: 'longest pause meanwhile', value: delay.max / 1e6, unit: 'ms' },
  ];
}

/** Sends the same bytes to the same number of clients, from a server that does nothing else. */
async function bareBroadcast(frames: Buffer[]): Promise<number> {
  const server = createServer();
  const wss = new WebSocketServer({ server });
  const clients = await startClients(await listen(server));
  const startedAt = performance.now();
  for (const [index, frame] of frames.entries()) {
    // A buffer would go out as a binary message by default. With this option the clients get text.
    for (const client of wss.clients) client.send(frame, { binary: false });
    // A pause after every 25 frames lets the event loop handle the sockets. Without it the loop
    // would queue all frames before it turned to anything else.
    if (index % 25 === 0) await nextTurn();
  }
  await clients.finished();
  const duration = performance.now() - startedAt;
  server.close();
  return duration;
}

/** The clients are separate processes, as windows are. */
async function startClients(port: number) {
  const programs = Array.from({ length: CLIENTS }, () =>
    startSourceProgram(
      `const { WebSocket } = await import('ws');
       const socket = new WebSocket('ws://127.0.0.1:${port}/ws');
       socket.on('open', () => { socket.send('{"type":"hello","protocolVersion":2}'); say('open'); });
       socket.on('message', (data) => { if (data.includes('agent_settled')) { say('settled'); socket.close(); } });
       socket.on('close', () => say('closed'));`,
    ),
  );
  // Each call takes one word from every program, so the order of the calls matters: the first gets
  // the word for the connection, the second the outcome.
  const heard = () => Promise.all(programs.map((program) => program.heard()));
  await heard();
  return {
    async finished() {
      const words = await heard();
      // A client that loses its connection early says "closed" where "settled" is expected. The
      // "closed" that follows a proper end is never read.
      if (words.some((word) => word !== 'settled')) throw new Error('A client was cut off');
      for (const program of programs) program.child.kill();
    },
  };
}

async function listen(server: Server): Promise<number> {
  // Port 0 lets the system pick a free one, which can be read once the server listens.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

async function histories() {
  const folder = mkdtempSync(join(tmpdir(), 'orbanquel-histories-'));
  const scope = { cwd: folder, conversationId: 'conv_00000000-0000-4000-8000-000000000000' };
  const short = historyOf(5);
  const files = Array.from({ length: HISTORIES }, (_, index) => join(folder, `${index}.jsonl`));
  // All the files have the same content, so the text is built once. Together they need about 1,000
  // MiB of disk space.
  for (const file of files) writeFileSync(file, short);
  const long = join(folder, 'long.jsonl');
  writeFileSync(long, historyOf(100));

  // The same reader must serve every step, as the repeated measurements are about what it still
  // knows from the first.
  const reader = new SessionHistories(new GeoInteractionService());
  const summarize = () => measure(async () => void (await Promise.all(files.map((file) => reader.summary(file)))));
  const first = await summarize();
  const again = await summarize();
  const open = async () => {
    // The loop takes every block and drops it, so the whole snapshot is produced without being
    // collected here.
    for await (const _ of jsonBlocks({ snapshot: reader.project(scope, await reader.read(long)) }));
  };
  const shown = await measure(open);
  const shownAgain = await measure(open);
  // The baseline parses each line and turns everything into one text. The filter removes the empty
  // piece after the last line feed, which JSON.parse would reject.
  const bare = await measure(async () =>
    JSON.stringify(
      readFileSync(long, 'utf8')
        .split('\n')
        .filter(Boolean)
        .map((line) => JSON.parse(line)),
    ),
  );
  const readAll = await measure(async () => files.map((file) => readFileSync(file)));
  // The folder can go only now, because the baseline above still reads the files.
  rmSync(folder, { recursive: true });
  return [
    { name: `the newest message of ${HISTORIES} histories of 5 MB`, value: first.ms, baseline: readAll.ms, unit: 'ms' },
    { name: 'the same when nothing has changed', value: again.ms, unit: 'ms' },
    { name: 'a snapshot of a history of 100 MB', value: shown.ms, baseline: bare.ms, unit: 'ms' },
    { name: 'longest pause meanwhile', value: shown.pause, baseline: bare.pause, unit: 'ms' },
    { name: 'the same snapshot again', value: shownAgain.ms, unit: 'ms' },
  ];
}

/** Returns a conversation with tool calls, whose results make up most of it. */
function historyOf(megabytes: number): string {
  const rows = [{ type: 'session', version: 3, id: 'header', timestamp: '2026-01-01T00:00:00.000Z', cwd: '/' }];
  const output = 'line,passengers,delay\n'.repeat(200);
  let length = 0;
  // Rows are added until their length reaches the target, so the result exceeds it by less than
  // one row, plus the header. The text is plain ASCII, which makes characters and bytes the same.
  for (let index = 1; length < megabytes * 1024 * 1024; index += 1) {
    const answer = [
      { type: 'text', text: 'I look at the counts.' },
      { type: 'toolCall', id: `c${index}`, name: 'bash' },
    ];
    // Odd rows call a tool and even rows bring its result: row 2 answers the call c1 of row 1. A
    // result holds 4,400 characters of output, far more than a call.
    const message =
      index % 2 === 1
        ? { role: 'assistant', content: answer, responseId: `r${index}`, timestamp: index }
        : {
            role: 'toolResult',
            toolCallId: `c${index - 1}`,
            content: [{ type: 'text', text: output }],
            timestamp: index,
          };
    const row = { type: 'message', id: `e${index}`, parentId: index === 1 ? null : `e${index - 1}`, message };
    rows.push(row as never);
    length += JSON.stringify(row).length + 1;
  }
  return rows.map((row) => `${JSON.stringify(row)}\n`).join('');
}

async function measure(work: () => Promise<unknown>): Promise<{ ms: number; pause: number }> {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const startedAt = performance.now();
  await work();
  const ms = performance.now() - startedAt;
  // The monitor needs a turn of the event loop to notice a pause. Work that blocks until its end,
  // such as the parsing baseline, could otherwise go unrecorded. The time is taken before, so this
  // turn doesn't count.
  await nextTurn();
  delay.disable();
  return { ms, pause: delay.max / 1e6 };
}
