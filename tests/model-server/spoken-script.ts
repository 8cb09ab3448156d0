import type { ChatRequest, ScriptedAnswer } from './model-server.ts';

/**
 * A script that the user speaks: a message tells the model what to do, line by line.
 *
 *     !tool bash {"command": "ls"}     calls a tool; several lines call several
 *     !think Let me see.               reasons first
 *     !slow                            answers word by word
 *     !endless                         never stops
 *     !cut                             breaks the connection in the middle
 *     !fail 429                        refuses with a status
 *
 * Everything else is repeated in an answer that shows what Markdown can do.
 */
export function spokenScript({ messages }: ChatRequest): ScriptedAnswer {
  const last = messages.at(-1);
  if (last?.role === 'tool')
    return { text: `The tool says:\n\n\`\`\`\n${String(last.content).slice(0, 2_000)}\n\`\`\`` };

  const message = textOf(last?.content);
  const orders = [...message.matchAll(/^!(\w+) ?(.*)$/gm)].map(([, order, argument = '']) => ({ order, argument }));
  const argumentOf = (order: string) => orders.find((candidate) => candidate.order === order)?.argument;
  const toolCalls = orders
    .filter(({ order }) => order === 'tool')
    .map(({ argument }) => {
      const [name = '', ...rest] = argument.split(' ');
      return { name, arguments: rest.join(' ') || '{}' };
    });
  const status = Number(argumentOf('fail'));
  const reasoning = argumentOf('think');
  const isPaced = ['slow', 'endless', 'cut'].some((order) => argumentOf(order) !== undefined);
  return {
    ...(status ? { status, error: 'As you wish' } : {}),
    ...(reasoning === undefined ? {} : { reasoning }),
    ...(toolCalls.length > 0 ? { text: 'I use a tool.', toolCalls } : { text: sample(message) }),
    ...(isPaced ? { pieceLength: 4, piecesPerSecond: 20 } : {}),
    isEndless: argumentOf('endless') !== undefined,
    isCut: argumentOf('cut') !== undefined,
    usage: [Math.round(JSON.stringify(messages).length / 4), 100],
  };
}

function textOf(content: unknown): string {
  if (!Array.isArray(content)) return String(content ?? '');
  return content.map((part: { text?: string }) => part.text ?? '[a picture]').join('\n');
}

function sample(message: string): string {
  return `You said: **${message.split('\n')[0]}**

| Line | Passengers |
|---|---:|
| 1 | 1,204 |
| 2 | 873 |

1. A formula: $q = k \\cdot v$
2. A piece of code: \`flow = density * speed\`
`;
}
