import type { Server, ServerResponse } from 'node:http';
import type { Socket } from 'node:net';
import { failureCode } from '../../node/failure.ts';

const LINGER_MS = 1_000;
const TOO_MANY_COOKIES = `此地址的 Cookie 过多，现已清除。请重新加载此页面。
There were too many cookies for this address. They have been removed: load the page again.`;

/** The status, further headers and text for each error. */
const ANSWERS: Record<string, [status: string, headers: string, text: string]> = {
  // Pages on other ports of this machine can set cookies for this one too. If they set too many, the browser would get
  // this answer until somebody thought of deleting them.
  HPE_HEADER_OVERFLOW: ['431 Request Header Fields Too Large', 'Clear-Site-Data: "cookies"\r\n', TOO_MANY_COOKIES],
  ERR_HTTP_REQUEST_TIMEOUT: ['408 Request Timeout', '', ''],
};
const MALFORMED = ['400 Bad Request', '', ''];

/** Answers what never becomes a request, because it is malformed, its head is too large or it arrives too slowly. */
export function answerBrokenRequests(server: Server): void {
  const answers = new WeakMap<Socket, ServerResponse>();
  server.on('request', ({ socket }, res) => answers.set(socket, res));
  server.on('clientError', (error: Error, socket: Socket) => {
    const answer = answers.get(socket);
    // Another answer is on its way, and must not be continued with this one.
    if (answer?.headersSent && !answer.writableFinished) return socket.destroy();
    if (!socket.writable) return;
    const [status, headers, text = ''] = ANSWERS[failureCode(error) ?? ''] ?? MALFORMED;
    const type = 'Content-Type: text/plain; charset=utf-8';
    const length = `Content-Length: ${Buffer.byteLength(text)}`;
    socket.end(`HTTP/1.1 ${status}\r\n${headers}${type}\r\n${length}\r\nConnection: close\r\n\r\n${text}`);
    // Closed at once, the connection would be reset while the browser is still sending, and the answer lost.
    setTimeout(() => socket.destroy(), LINGER_MS).unref();
  });
}
