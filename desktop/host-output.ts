import type { Readable } from 'node:stream';
import type { DiagnosticLogger, LogLevel } from '../node/diagnostic-log.ts';

const MAXIMUM_LINE_BYTES = 32 * 1024;

/**
 * Records the host's output line by line until the host ends. A line that grows too long for memory loses its
 * beginning, and the log says so.
 */
export function recordOutput(
  stream: Readable,
  { log, level, event }: { log: DiagnosticLogger; level: LogLevel; event: string },
  onLine: (line: string) => void = () => {},
): void {
  let rest = '';
  const record = (line: string) => {
    if (line.trim() === '') return;
    log(level, event, { message: line });
    onLine(line.trim());
  };
  stream.setEncoding('utf8').on('data', (text: string) => {
    const lines = (rest + text).split(/\r?\n/);
    rest = lines.pop() ?? '';
    for (const line of lines) record(line);
    const bytes = Buffer.byteLength(rest);
    if (bytes <= MAXIMUM_LINE_BYTES) return;
    log('warn', `${event}_truncated`, { bytes });
    rest = '';
  });
  stream.on('end', () => record(rest));
}
