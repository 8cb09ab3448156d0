import { type JsonRecord, parseJsonRecord } from '../contracts/common.ts';

/**
 * The runtime's channel to the host: one JSON object a line in each direction. `JsonOutput` takes standard output for
 * itself, and whatever else is printed there, for instance by an extension, goes to standard error.
 */
export class JsonOutput {
  private readonly write = process.stdout.write.bind(process.stdout);

  constructor() {
    process.stdout.write = process.stderr.write.bind(process.stderr);
    // The host has gone. The end of the input will tell us too.
    process.stdout.on('error', () => {});
    process.stderr.on('error', () => {});
  }

  send(record: object): void {
    this.write(`${JSON.stringify(record)}\n`);
  }

  /** Resolves when everything that was sent has left the process. */
  flushed(): Promise<void> {
    return new Promise((resolve) => this.write('', () => resolve()));
  }
}

/** Passes each line, however long, to `take` as a record, and calls `end` after the last one. */
export function readJsonLines(input: NodeJS.ReadStream, take: (record: JsonRecord) => void, end: () => void): void {
  let pieces: Buffer[] = [];
  const takeLine = () => {
    const line = Buffer.concat(pieces).toString('utf8').trim();
    pieces = [];
    if (line === '') return;
    const record = parseJsonRecord(line);
    if (record) take(record);
    else console.error(`Not a JSON object: ${line.slice(0, 200)}`);
  };
  input.on('data', (chunk: Buffer) => {
    let start = 0;
    for (let lineEnd = chunk.indexOf('\n'); lineEnd >= 0; lineEnd = chunk.indexOf('\n', start)) {
      pieces.push(chunk.subarray(start, lineEnd));
      takeLine();
      start = lineEnd + 1;
    }
    pieces.push(chunk.subarray(start));
  });
  input.on('end', () => {
    takeLine();
    end();
  });
  input.on('error', end);
}
