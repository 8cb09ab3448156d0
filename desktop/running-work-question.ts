import type { RunningWork } from '../contracts/running-work.ts';
import { shortened } from '../contracts/shortened.ts';
import type { NativeText } from './native-text.ts';
import type { Question } from './platform/platform.ts';

/** Agents write long commands, and a dialog can't scroll. */
const LONGEST_LINE = 100;
const MOST_LINES = 8;

/** The question that a user answers before the application ends while agents, or programs that they started, run. */
export function runningWorkQuestion(work: readonly RunningWork[], text: NativeText): Question {
  const lines = work.flatMap(({ conversationName, commands }) =>
    commands.length > 0
      ? commands.map((command) => `• ${inOneLine(command)}  (${inOneLine(conversationName)})`)
      : [`• ${inOneLine(conversationName)}`],
  );
  const more = lines.length - MOST_LINES;
  if (more > 0) lines.splice(MOST_LINES, more, text(`另有 ${more} 项`, `and ${more} more`));
  return {
    title: 'Orbanquel Agent',
    message: text('工作尚未完成，退出会将其结束：', 'Work is still in progress, and quitting ends it:'),
    detail: lines.join('\n'),
    accept: text('结束并退出', 'End it and quit'),
    cancel: text('继续运行', 'Keep running'),
  };
}

function inOneLine(text: string): string {
  return shortened(text.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]+/gu, ' ').trim(), LONGEST_LINE);
}
