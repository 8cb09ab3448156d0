/*
 * Imitates the strictness of model services, each as a pair of functions over one wire protocol.
 * `answer` wraps what is to be said in ids and signatures of the service's own making, and
 * `refusal` later checks that a request brings them back in the form and order the service
 * demands. Variants spread another service and replace the parts that differ, often ending in the
 * refusal of the one they build on. The ids and signatures that are numbered draw on one counter
 * shared by the whole module.
 */
import type { ChatRequest, ScriptedAnswer } from './model-server.ts';

/**
 * What well-known services insist on, whatever the conversation is about. Their answers have call ids and signatures of
 * their own, and they refuse those of others in the words of the real ones.
 */
export interface Service {
  /**
   * The protocol decides where `refusal` looks for the conversation: in `messages` for chat
   * completions and Anthropic, in `contents` for Google, in `input` for responses.
   */
  api: string;
  /** Members of the model's definition. */
  model: { id?: string; [member: string]: unknown };
  answer(said: Said): ScriptedAnswer;
  /** Returns the refusal, or nothing if the service accepts the request. */
  refusal(request: ChatRequest): ScriptedAnswer | undefined;
  /** How its filter refuses a text. */
  filtered: ScriptedAnswer;
}

/**
 * Says nothing about ids, signatures or reasoning, as each service adds its own. Arguments are
 * objects here and become JSON text where a protocol wants that.
 */
export interface Said {
  text?: string;
  calls?: { name: string; arguments: object }[];
}

type Item = Record<string, unknown>;
/**
 * Whatever isn't an array counts as empty, so the rules can walk absent members without checking
 * first. The items themselves are not checked.
 */
const list = (value: unknown) => (Array.isArray(value) ? value : []) as Item[];
/**
 * The status makes the model server refuse before it streams anything, and the body is sent as it
 * stands. `members` land beside the message, inside `error`.
 */
const refuse = (status: number, message: string, members: object = {}): ScriptedAnswer => ({
  status,
  body: { error: { message, ...members } },
});

/**
 * Not reset between answers or services, so a number depends on everything answered before. Tests
 * can rely on the form of an id, but not on its number.
 */
let count = 0;

/** A call must be followed by its result, and every result belongs to a call. No text may contain a zero. */
function chatFault({ messages }: ChatRequest): ScriptedAnswer | undefined {
  // Searching the JSON covers nested content too. Call arguments are JSON within JSON, where the
  // escape has a second backslash, but the searched text is still part of it.
  if (JSON.stringify(messages).includes('\\u0000')) return refuse(400, 'Unsupported Unicode escape sequence');
  // The ids of the latest calls that still wait for a result. After calls "a" and "b" and a result
  // for "b", it holds "a", and anything but a tool message is refused.
  let open: unknown[] = [];
  for (const [index, message] of messages.entries()) {
    if (message.role === 'tool') {
      if (!open.includes(message.tool_call_id)) return refuse(400, `messages[${index}]: no such tool_call_id`);
      // Removing the id makes a second result for the same call fail the check above.
      open = open.filter((id) => id !== message.tool_call_id);
      continue;
    }
    if (open.length > 0) return refuse(400, "An assistant message with 'tool_calls' must be followed by tool messages");
    open = list(message.tool_calls).map(({ id }) => id);
    // Null and the empty text count as no content, which is fine beside calls. An array passes
    // even if it is empty.
    const hasContent = typeof message.content === 'string' ? message.content !== '' : message.content !== null;
    if (!hasContent && open.length === 0) return refuse(400, `messages[${index}]: content must not be empty`);
  }
  // Ids may still be open here: calls at the end of the conversation are accepted without results,
  // as no later message contradicts them.
  return undefined;
}

/**
 * For services whose answer the model server cuts into deltas itself. `idOf` gets name and
 * position, so an id can come from the counter or from the place of the call. `thinking` is
 * streamed as `reasoning_content`, which some refusals expect back.
 */
function chatAnswer({ text, calls }: Said, idOf: (name: string, index: number) => string, thinking?: string) {
  return {
    ...(thinking === undefined ? {} : { reasoning: thinking }),
    ...(text === undefined ? {} : { text }),
    ...(calls ? { toolCalls: calls.map((call, index) => ({ ...call, id: idOf(call.name, index) })) } : {}),
  };
}

/**
 * Positions in the result count messages with calls, not all messages: in a user message followed
 * by an assistant message with a call, the latter has index 0.
 */
const withCalls = ({ messages }: ChatRequest) => messages.filter(({ tool_calls }) => list(tool_calls).length > 0);

const qwen: Service = {
  api: 'openai-completions',
  model: {},
  answer: (said) => chatAnswer(said, () => `call_${++count}`),
  refusal: chatFault,
  filtered: refuse(400, 'Input data may contain inappropriate content.', { code: 'data_inspection_failed' }),
};

const kimi: Service = {
  api: 'openai-completions',
  model: { reasoning: true },
  // These ids start again with each answer, so "functions.bash:0" can occur repeatedly in a
  // conversation. `chatFault` accepts that once the earlier call has its result.
  answer: (said) => chatAnswer(said, (name, index) => `functions.${name}:${index}`, 'I think.'),
  refusal(request) {
    // An empty reasoning text counts as missing, like an absent one.
    const silent = withCalls(request).findIndex(({ reasoning_content }) => !reasoning_content);
    if (silent < 0) return chatFault(request);
    return refuse(400, `reasoning_content is missing in assistant tool call message at index ${silent}`);
  },
  filtered: refuse(400, 'The request was rejected because it was considered high risk', { type: 'content_filter' }),
};

const mistral: Service = {
  api: 'openai-completions',
  model: {},
  // One letter and eight digits make the nine characters that `refusal` demands: a count of 12
  // gives "m00000012".
  answer: (said) => chatAnswer(said, () => `m${String(++count).padStart(8, '0')}`),
  refusal(request) {
    const { messages } = request;
    // Collects the path of each surplus member for `loc`. A message offends by having
    // `reasoning_content` at all, even if it is empty.
    const foreignMembers = [
      ...(request.stream_options ? ['stream_options'] : []),
      ...messages.flatMap((message) => ('reasoning_content' in message ? ['messages', 'reasoning_content'] : [])),
    ];
    if (foreignMembers.length > 0) {
      return { status: 422, body: { detail: [{ loc: foreignMembers, msg: 'Extra inputs are not permitted' }] } };
    }
    // Several tool messages may follow each other, as parallel calls need that, but any other role
    // may not be repeated. After a tool result, the assistant has to speak before the user does.
    for (const [index, { role }] of messages.entries()) {
      const before = messages[index - 1]?.role;
      if (role === 'user' && before === 'tool') return refuse(400, "Unexpected role 'user' after role 'tool'");
      if (role === before && role !== 'tool')
        return refuse(500, 'conversation roles must alternate user/assistant/...');
    }
    // Checking the calls is enough: `chatFault` then ties the ids of the results to them.
    const ids = withCalls(request).flatMap(({ tool_calls }) => list(tool_calls).map(({ id }) => String(id)));
    const foreign = ids.find((id) => !/^[a-zA-Z0-9]{9}$/.test(id));
    if (foreign) return refuse(400, `Tool call id was ${foreign} but must be a-z, A-Z, 0-9, with a length of 9.`);
    return chatFault(request);
  },
  filtered: refuse(403, 'Your input was flagged by moderation'),
};

const claude: Service = {
  api: 'anthropic-messages',
  model: { reasoning: true, thinkingKinds: ['adaptive'] },
  answer({ text, calls = [] }) {
    // Thinking comes first, and numbers follow the order of the blocks: from a count of 4, an
    // answer with one call gets "claude-5" and "toolu_6".
    const blocks: Item[] = [
      { type: 'thinking', thinking: 'I think.', signature: `claude-${++count}` },
      ...(text === undefined ? [] : [{ type: 'text', text }]),
      ...calls.map(({ name, arguments: input }) => ({ type: 'tool_use', id: `toolu_${++count}`, name, input })),
    ];
    // Each block opens with empty text, thinking and input, and its contents follow as deltas. A
    // client has to put the deltas together; the start alone gives it just the id and name of a
    // call.
    return {
      events: [
        { type: 'message_start', message: { usage: { input_tokens: 9 } } },
        ...blocks.flatMap((block, index) => [
          { type: 'content_block_start', index, content_block: { ...block, text: '', thinking: '', input: {} } },
          ...deltasOf(block).map((delta) => ({ type: 'content_block_delta', index, delta })),
        ]),
        { type: 'message_delta', delta: { stop_reason: calls.length > 0 ? 'tool_use' : 'end_turn' } },
        { type: 'message_stop' },
      ],
    };
  },
  refusal({ messages }) {
    for (const [index, { role, content }] of messages.entries()) {
      // Content must be a list of blocks: a plain string becomes an empty list here and is refused
      // as empty.
      const blocks = list(content);
      if (role !== (index % 2 === 0 ? 'user' : 'assistant')) return refuse(400, 'messages: roles must alternate');
      if (blocks.length === 0) return refuse(400, `messages.${index}: content must not be empty`);
      if (blocks.at(-1)?.type === 'thinking') return refuse(400, 'The final block cannot be `thinking`');
      const uses = blocks.filter(({ type }) => type === 'tool_use').map(({ id }) => id);
      // Blocks without a `tool_use_id`, such as texts beside the results, drop out of the
      // comparison.
      const results = list(messages[index + 1]?.content).flatMap(({ tool_use_id }) => tool_use_id ?? []);
      // Both the ids and their order must agree: calls "a,b" answered by "b,a" are refused. Unlike
      // in `chatFault`, calls in the last message are refused as well, since no results follow
      // them.
      if (role === 'assistant' && uses.join() !== results.join()) {
        return refuse(
          400,
          `messages.${index}: \`tool_use\` ids were found without \`tool_result\` blocks immediately after`,
        );
      }
      for (const { type, id, text, signature } of blocks) {
        if (type === 'tool_use' && !/^[\w-]+$/.test(String(id))) {
          return refuse(400, `messages.${index}.tool_use.id: String should match pattern '^[a-zA-Z0-9_-]+$'`);
        }
        if (type === 'text' && !String(text).trim()) return refuse(400, 'text content blocks must be non-empty');
        // The prefix stands for a valid signature, so thinking taken over from another service is
        // refused.
        if (type === 'thinking' && !/^claude-/.test(String(signature))) {
          return refuse(400, `messages.${index}: Invalid \`signature\` in \`thinking\` block`);
        }
      }
    }
    return undefined;
  },
  filtered: {
    events: [
      { type: 'message_start', message: {} },
      { type: 'message_delta', delta: { stop_reason: 'refusal' } },
      { type: 'message_stop' },
    ],
  },
};

/**
 * Whatever is neither text nor a call is treated as thinking, which needs two deltas because its
 * signature follows separately. The input of a call comes as a single piece of JSON.
 */
function deltasOf({ type, text, thinking, signature, input }: Item): Item[] {
  if (type === 'text') return [{ type: 'text_delta', text }];
  if (type === 'tool_use') return [{ type: 'input_json_delta', partial_json: JSON.stringify(input) }];
  return [
    { type: 'thinking_delta', thinking },
    { type: 'signature_delta', signature },
  ];
}

const gemini: Service = {
  api: 'google-generative-ai',
  model: { id: 'gemini-4' },
  answer({ text, calls = [] }) {
    // Of parallel calls, the first alone carries a signature, and `refusal` looks for it just
    // there. An answer without calls has none.
    const parts = [
      ...(text === undefined ? [] : [{ text }]),
      ...calls.map(({ name, arguments: args }, index) => ({
        functionCall: { name, args },
        ...(index === 0 ? { thoughtSignature: `gemini-${++count}` } : {}),
      })),
    ];
    return { events: [{ candidates: [{ content: { role: 'model', parts }, finishReason: 'STOP' }] }] };
  },
  refusal({ contents }) {
    const turns = list(contents);
    // Function results also have the role "user", so turns that contain them are passed over to
    // find the last real question.
    const question = turns.findLastIndex(
      ({ role, parts }) => role === 'user' && !list(parts).some(({ functionResponse }) => functionResponse),
    );
    for (const [index, { role, parts }] of turns.entries()) {
      if (role !== (index % 2 === 0 ? 'user' : 'model')) return refuse(400, 'Please ensure that roles alternate');
      const calls = list(parts).filter(({ functionCall }) => functionCall);
      const responses = list(turns[index + 1]?.parts).filter(({ functionResponse }) => functionResponse);
      // The numbers must match, while names and order are not compared. Calls in the last turn
      // have no responses and are refused.
      if (calls.length > 0 && calls.length !== responses.length) {
        return refuse(400, 'The number of function response parts must be equal to that of function call parts');
      }
      // Older calls need no signature. With questions in turns 0 and 4, a call in turn 1 passes
      // without one, but a call in turn 5 does not.
      if (index > question && calls.length > 0 && !/^gemini-/.test(String(calls[0]?.thoughtSignature))) {
        return refuse(400, 'Function call is missing a thought_signature in functionCall parts');
      }
    }
    return undefined;
  },
  filtered: { events: [{ promptFeedback: { blockReason: 'PROHIBITED_CONTENT' } }] },
};

const deepseek: Service = {
  ...kimi,
  answer: (said) => chatAnswer(said, () => `call_00_${++count}`, 'I think.'),
  refusal(request) {
    // Without any calls, `every` is true, so plain conversations go straight to the general rules.
    if (withCalls(request).every(({ reasoning_content }) => reasoning_content)) return chatFault(request);
    return refuse(400, 'The `reasoning_content` in the thinking mode must be passed back to the API.');
  },
  filtered: refuse(400, 'Content Exists Risk', { type: 'invalid_request_error' }),
};

const glm: Service = {
  ...qwen,
  refusal(request) {
    const { messages } = request;
    // `chatFault` accepts null beside calls, but here even such a message needs a text, which may
    // be empty.
    const silent = messages.findIndex(({ content }) => content === null);
    if (silent >= 0) return refuse(422, `messages.${silent}.content: Input should be a valid string`);
    const isNameless = messages.some(({ role, name }) => role === 'tool' && !name);
    return isNameless ? refuse(400, 'function_response.name: Name cannot be empty.') : chatFault(request);
  },
  filtered: {
    text: 'I will',
    finishReason: 'sensitive',
  },
};

const openai: Service = {
  api: 'openai-responses',
  model: { reasoning: true },
  answer({ text, calls = [] }) {
    // The first item raises the counter once and reads it again, so its id and its encrypted
    // content share a number, such as "rs_5" and "openai-5".
    const items: Item[] = [
      { type: 'reasoning', id: `rs_${++count}`, encrypted_content: `openai-${count}`, summary: [] },
      ...(text === undefined ? [] : [{ type: 'message', content: [{ type: 'output_text', text }] }]),
      ...calls.map(({ name, arguments: input }) => ({
        type: 'function_call',
        call_id: `call_${++count}`,
        name,
        arguments: JSON.stringify(input),
      })),
    ];
    // The whole response is a single event, without deltas before it.
    return { events: [{ object: 'response', status: 'completed', output: items }] };
  },
  refusal({ input }) {
    const items = list(input);
    for (const [index, item] of items.entries()) {
      if (item.type === 'reasoning' && !/^openai-/.test(String(item.encrypted_content))) {
        return refuse(400, 'The encrypted content could not be verified');
      }
      // Reasoning has to lead to something of the model's own: it may neither end the input nor
      // stand directly before a user's message.
      if (item.type === 'reasoning' && (!items[index + 1] || items[index + 1]?.role === 'user')) {
        return refuse(400, `Item '${item.id}' of type 'reasoning' was provided without its required following item.`);
      }
    }
    const ids = (type: string) => items.flatMap((item) => (item.type === type ? String(item.call_id) : []));
    // Looks for calls without an output anywhere in the input. The order doesn't matter, and an
    // output without a call passes.
    const missing = ids('function_call').find((id) => !ids('function_call_output').includes(id));
    return missing === undefined ? undefined : refuse(400, `No tool output found for function call ${missing}.`);
  },
  filtered: refuse(400, 'Invalid prompt: your prompt was flagged as potentially violating our usage policy.', {
    code: 'invalid_prompt',
  }),
};

/** Its template knows no instructions. */
const gemma: Service = {
  ...mistral,
  refusal(request) {
    const roles = request.messages.map(({ role }) => role);
    if (roles.includes('system')) return refuse(500, 'System role not supported');
    // Finds types given as lists, such as ["string","null"], at any depth of a tool's schema. A
    // request without tools passes.
    if (/"type":\[/.test(JSON.stringify(request.tools))) return refuse(400, 'type: expected a string, found a list');
    return mistral.refusal(request);
  },
};

const llama: Service = {
  ...qwen,
  refusal(request) {
    // The whole history counts: one earlier message with two calls is enough for a refusal, even
    // if this service didn't write it.
    const isParallel = withCalls(request).some(({ tool_calls }) => list(tool_calls).length > 1);
    return isParallel ? refuse(500, 'This model only supports single tool-calls at once!') : chatFault(request);
  },
};

/**
 * Builds the complete message at once, for services that write their events themselves, whereas
 * `chatAnswer` leaves the pieces to the model server. Without a text, the content is empty rather
 * than absent.
 */
const answerOf = ({ text = '', calls = [] }: Said, idOf: (name: string, index: number) => string): Item => ({
  role: 'assistant',
  content: text,
  ...(calls.length === 0
    ? {}
    : {
        tool_calls: calls.map(({ name, arguments: input }, index) => ({
          id: idOf(name, index),
          type: 'function',
          function: { name, arguments: JSON.stringify(input) },
        })),
      }),
});
/**
 * The whole message is one delta. The finish reason is "stop" even if there are calls, so a client
 * can't tell from it that tools are wanted.
 */
const streamed = (delta: Item) => [{ choices: [{ delta }] }, { choices: [{ delta: {}, finish_reason: 'stop' }] }];

/** Says everything again at the end. */
const minimax: Service = {
  ...qwen,
  answer(said) {
    // Built once and sent twice, as a delta and as the whole, so both have the same ids. A client
    // that appends the second would double text and calls.
    const message = answerOf(said, () => `call_function_${++count}`);
    const whole = { object: 'chat.completion', choices: [{ message, finish_reason: 'stop' }] };
    return { events: [...streamed(message), whole, 'DONE'] };
  },
};

const olderMistral: Service = {
  ...mistral,
  refusal(request) {
    // Null and the empty text are no content here, so calls accompanied by either go on to the
    // ordinary rules.
    const hasBoth = withCalls(request).some(({ content }) => content);
    if (!hasBoth) return mistral.refusal(request);
    return refuse(400, 'Assistant message must have either content or tool_calls, but not both.');
  },
};

/** The same models as with their own protocol, behind gateways that translate this one. */
const geminiGateway: Service = {
  ...qwen,
  answer(said) {
    const message = answerOf(said, () => `function-call-${++count}`);
    const [first] = list(message.tool_calls);
    // Changes the call inside `message`, which is streamed afterwards. The number is that of the
    // last call: after "function-call-1" and "function-call-2", the first call is signed
    // "gemini-2".
    if (first) first.extra_content = { google: { thought_signature: `gemini-${count}` } };
    return { events: streamed(message) };
  },
  refusal(request) {
    const { messages } = request;
    // A user message directly after a tool result continues the same turn, so it doesn't count as
    // a new question and the calls before it still need signatures.
    const question = messages.findLastIndex(
      ({ role }, index) => role === 'user' && messages[index - 1]?.role !== 'tool',
    );
    const unsigned = messages.slice(question).find(({ tool_calls }) => {
      const [first] = list(tool_calls);
      return first && !/"thought_signature":"gemini-/.test(JSON.stringify(first));
    });
    return unsigned
      ? refuse(400, 'Function call is missing a thought_signature in functionCall parts')
      : chatFault(request);
  },
};

const claudeGateway: Service = {
  ...qwen,
  model: { reasoning: true },
  // Calls without a text arrive with two line breaks as their text. The refusal below rejects
  // exactly such blank texts, so a client can't send the answer back unchanged.
  answer: (said) => chatAnswer({ text: '\n\n', ...said }, () => `toolu_${++count}`, 'I think.'),
  refusal(request) {
    const { messages, reasoning_effort } = request;
    if (messages.some(({ content }) => typeof content === 'string' && content !== '' && content.trim() === '')) {
      return refuse(400, 'messages: text content blocks must contain non-whitespace text');
    }
    const last = messages.findLast(({ role }) => role === 'assistant');
    // While a tool result is the last message, the request must not ask for reasoning. Once the
    // user speaks again, it may.
    if (reasoning_effort && messages.at(-1)?.role === 'tool' && last) {
      return refuse(
        400,
        'messages.1.content.0.type: Expected `thinking` or `redacted_thinking`, but found `tool_use`. When `thinking` is enabled, a final `assistant` message must start with a thinking block',
      );
    }
    return chatFault(request);
  },
};

/** Gateways of earlier days know only what the services knew then. */
const unknownMember = (request: ChatRequest, ...names: string[]) => {
  // The schemas of tools have members of their own.
  const sent = JSON.stringify(request, (name, value) => (name === 'parameters' ? undefined : value));
  // Quotes within texts are escaped in the JSON, so a message that merely mentions such a member
  // doesn't match. The order of `names` decides which one is reported.
  return names.find((name) => sent.includes(`"${name}":`));
};

const olderClaude: Service = {
  ...claude,
  refusal(request) {
    const name = unknownMember(request, 'cache_control');
    return name ? refuse(400, `system.0.${name}: Extra inputs are not permitted`) : claude.refusal(request);
  },
};

const olderOpenai: Service = {
  ...openai,
  refusal(request) {
    const name = unknownMember(request, 'store', 'strict', 'detail', 'phase');
    return name ? refuse(400, `Unrecognized request argument supplied: ${name}`) : openai.refusal(request);
  },
};

function olderSchemaFault({ type, properties, items, anyOf, ...others }: Item): string | undefined {
  // The members taken apart above and these three are all that is known. Anything else, such as
  // "additionalProperties", is a fault.
  const unknown = Object.keys(others).find((name) => !['description', 'required', 'enum'].includes(name));
  if (unknown) return `Unknown name "${unknown}": Cannot find field.`;
  if (Array.isArray(type)) return 'Unknown name "type": Proto field is not repeating, cannot start list.';
  if (others.enum && type !== 'string') return 'enum: only allowed for STRING type';
  // Takes the values alone, so a property may have any name, even that of an unknown keyword.
  const members = Object.values((properties ?? {}) as Record<string, Item>);
  if (type === 'object' && members.length === 0) return 'properties: should be non-empty for OBJECT type';
  if (type === 'array' && !items) return 'items: missing field.';
  const inner = [...members, ...(items ? [items as Item] : []), ...list(anyOf)];
  // Applies the same rules at each level, down through properties, items and alternatives, and
  // reports the first fault in that order.
  return inner.map(olderSchemaFault).find(Boolean);
}

const olderGemini: Service = {
  ...gemini,
  model: { id: 'gemma-3' },
  refusal(request) {
    if (request.systemInstruction) return refuse(400, 'Developer instruction is not enabled for models/gemma-3');
    // A tool may still have a parameter called "id", as `unknownMember` leaves out everything
    // under `parameters`. The schemas are checked separately below.
    const name = unknownMember(request, 'parametersJsonSchema', 'id');
    if (name) return refuse(400, `Invalid JSON payload received. Unknown name "${name}" at 'x': Cannot find field.`);
    const declared = list(request.tools).flatMap(({ functionDeclarations }) => list(functionDeclarations));
    const fault = declared.map(({ parameters }) => parameters && olderSchemaFault(parameters as Item)).find(Boolean);
    return fault ? refuse(400, `Invalid JSON payload received. ${fault}`) : gemini.refusal(request);
  },
};

/**
 * The services themselves aren't exported, so a new one can be used elsewhere once it is listed
 * here.
 */
export const SERVICES = {
  qwen,
  kimi,
  mistral,
  claude,
  gemini,
  deepseek,
  glm,
  openai,
  gemma,
  llama,
  minimax,
  olderMistral,
  geminiGateway,
  claudeGateway,
  olderClaude,
  olderOpenai,
  olderGemini,
};
