import { readFileSync } from 'node:fs';
import type { ToolDefinition } from '../../contracts/extension.ts';
import { encodingOf } from '../../contracts/text-encoding.ts';
import { textOutput } from '../toolbox.ts';
import { resolvePath, saveFile } from './files.ts';
import type { SeenFiles } from './seen-files.ts';

export function editTool(cwd: string, seen: SeenFiles): ToolDefinition {
  return {
    name: 'edit',
    description:
      'Replaces one piece of a text file. "oldText" must stand in the file exactly once, with its blanks and line ends: take in enough of its surroundings to make it unique.',
    parameters: {
      type: 'object',
      properties: {
        path: { type: 'string', description: 'Absolute, or relative to the workspace directory' },
        oldText: { type: 'string', minLength: 1, description: 'The text to replace' },
        newText: { type: 'string', description: 'The text to put in its place' },
      },
      required: ['path', 'oldText', 'newText'],
    },
    run: ({ input }) => {
      const path = resolvePath(cwd, input.path);
      const bytes = readFileSync(path);
      if (encodingOf(bytes) !== 'utf-8') throw new Error(`${path} is not a UTF-8 text. Change it with a script.`);
      const text = bytes.toString('utf8');
      const { start, end } = findOnce(text, String(input.oldText));
      const newText = String(input.newText);
      const fitting = hasWindowsLineEnds(text, start) ? plain(newText).replaceAll('\n', '\r\n') : newText;
      const isOutdated = seen.isOutdated(path);
      saveFile(path, text.slice(0, start) + fitting + text.slice(end));
      // The agent has seen no more than this piece of what others have changed.
      const details = seen.mark(path, isOutdated ? 'a piece' : undefined);
      return textOutput(`Changed ${path} at line ${lineAt(text, start)}`, details);
    },
  };
}

/** Models write plain line ends whatever the file has, so the comparison ignores the difference. */
function findOnce(text: string, oldText: string): { start: number; end: number } {
  const searched = plain(text);
  const wanted = plain(oldText);
  const start = searched.indexOf(wanted);
  if (start < 0) throw new Error(`oldText does not stand in the file.${similarPlace(searched, wanted)}`);
  const lines: number[] = [];
  for (let place = start; place >= 0 && lines.length < 10; place = searched.indexOf(wanted, place + 1)) {
    lines.push(lineAt(searched, place));
  }
  if (lines.length > 1) {
    throw new Error(
      `oldText stands in the file more than once, at lines ${lines.join(', ')}. Take in more of its surroundings.`,
    );
  }
  return { start: positionIn(text, start), end: positionIn(text, start + wanted.length) };
}

/** Converts a position in the text with plain line ends to the position in the original text. */
function positionIn(text: string, plainPosition: number): number {
  let position = plainPosition;
  for (
    let lineEnd = text.indexOf('\r\n');
    lineEnd >= 0 && lineEnd < position;
    lineEnd = text.indexOf('\r\n', lineEnd + 2)
  ) {
    position += 1;
  }
  return position;
}

/** Looks for the same lines with different white space, which is the usual reason why a piece isn't found. */
function similarPlace(text: string, wanted: string): string {
  const lines = text.split('\n');
  const bare = lines.map(withoutBlanks);
  const wantedLines = wanted.split('\n').map(withoutBlanks);
  while (wantedLines.at(-1) === '') wantedLines.pop();
  while (wantedLines[0] === '') wantedLines.shift();
  if (wantedLines.length === 0) return '';
  const first = bare.findIndex((_, index) => wantedLines.every((line, offset) => bare[index + offset] === line));
  if (first < 0) return ' Read the file again: it may have changed.';
  const place = lines.slice(first, first + wantedLines.length).join('\n');
  return ` From line ${first + 1} on it stands with other blanks:\n${place}`;
}

function withoutBlanks(line: string): string {
  return line.replace(/\s+/g, '');
}

/** Whether the line at the position ends in the Windows way. For the last line, the one before decides. */
function hasWindowsLineEnds(text: string, position: number): boolean {
  const next = text.indexOf('\n', position);
  return text[(next < 0 ? text.lastIndexOf('\n') : next) - 1] === '\r';
}

function plain(text: string): string {
  return text.replaceAll('\r\n', '\n');
}

function lineAt(text: string, position: number): number {
  return text.slice(0, position).split('\n').length;
}
