/**
 * What a service objects to, as far as a change of the request can cure it:
 *
 * - "length": the conversation has grown too long.
 * - "limit": the member that limits the answer.
 * - "thinking": thinking that the service wants back is missing.
 * - "instructions": the model knows no other words than the user's and its own.
 * - "turns": the user speaks where the model should.
 * - "calls": the model takes no more than one tool call at once.
 * - "words": the model takes no text beside its tool calls.
 * - "members": a message lacks a member that most services don't need.
 * - "pictures": the model can't see. Some servers report this as a fault of their own.
 * - "content": a filter doesn't accept a text.
 *
 * No change cures these:
 *
 * - "access": the key or its region isn't accepted.
 * - "credit": the account is used up.
 * - "gone": the service doesn't have the model.
 * - "tools": the model can't call tools.
 *
 * "loading" needs nothing but time: the model isn't in memory yet.
 */
export type RefusalCause =
  | 'length'
  | 'limit'
  | 'loading'
  | 'thinking'
  | 'instructions'
  | 'turns'
  | 'calls'
  | 'words'
  | 'members'
  | 'pictures'
  | 'content'
  | 'access'
  | 'credit'
  | 'gone'
  | 'tools';

interface Signs {
  cause: RefusalCause;
  /** Whether a refusal with this status can have this cause. Refusals inside a stream may have no status. */
  isPossible: (status: number, words: string) => boolean;
  words: RegExp[];
  except?: RegExp;
}

/** Tells a faulty request from a missing key, an unknown model and too many requests. */
const isFault = (status: number) => status < 500 && ![401, 402, 404, 408, 429].includes(status);
const isNoAccess = (status: number) => [401, 402, 403, 404, 408, 429].includes(status);
/** With this status, services also refuse people and regions. */
const isAboutText = (status: number, words: string) =>
  isFault(status) && (status !== 403 || /content|input|prompt|text|message|moderat|内容|输入|敏感|审核/i.test(words));
/** Servers use similar words when the limit of tokens a minute is reached, which only takes time. */
const isNoRush = (status: number, words: string) => status !== 429 || /too (large|long)/i.test(words);

/**
 * Every service has words of its own, English or Chinese, so causes are recognised by what these speak of. The first
 * match decides.
 */
const SIGNS: readonly Signs[] = [
  {
    cause: 'calls',
    isPossible: (status) => !isNoAccess(status),
    words: [
      /\b(single|one|1) tool.?calls?\b.{0,20}\b(at once|at a time|per|is|are|supported|allowed)\b/i,
      /\b(parallel|multiple|more than one) (tool|function).?calls?\b.{0,20}(\bnot|n't|\bun) ?(supported|allowed)/i,
      /(\bnot|n't) (support|allow)\b.{0,10}\b(parallel|multiple|more than one) (tool|function).?calls?\b/i,
    ],
  },
  {
    cause: 'words',
    isPossible: (status) => !isNoAccess(status),
    words: [/\bcontent\b.{0,20}\btool.?calls\b.{0,20}\bnot both\b/i],
  },
  {
    cause: 'tools',
    isPossible: () => true,
    words: [
      /(not|n't) support (the use of )?(tools\b|tool (use|call)|function.?call)|found that support tool use/i,
      /\b(tools?|tool (use|call\w*|choice|param)|tools param|function.?call\w*)\W{1,3}(is|are|requires?) (--|not supp)/i,
      /不支持.{0,10}(工具|函数)/,
    ],
  },
  {
    cause: 'pictures',
    isPossible: () => true,
    words: [
      /support (images\b|image input)|image input is not supported|required for image input/i,
      /不支持.{0,10}(图片|图像|视觉)/,
    ],
  },
  {
    cause: 'credit',
    isPossible: (status) => status < 500,
    words: [
      /insufficient[_ ](quota|balance|credit|fund)|exceeded_current_quota|billing_|(credit|account) balance/i,
      /good standing|arrear|余额|欠费/i,
    ],
  },
  {
    cause: 'access',
    isPossible: isFault,
    words: [
      /api.?key.{0,20}\b(invalid|not valid|expired)|(invalid|incorrect) api.?key|密钥.{0,10}(无效|错误|过期)/i,
      /location is not supported/i,
    ],
  },
  {
    cause: 'gone',
    isPossible: (status) => status === 404 || isFault(status),
    words: [
      /\bmodel\b.{0,80}\b(not (exist|found)|decommissioned|retired|no longer (available|supported))|model_not_found/i,
      /模型.{0,20}(不存在|下线|下架)/,
    ],
  },
  {
    cause: 'length',
    isPossible: isNoRush,
    words: [
      /context.{0,40}(length|limit|window|size|exceed|overflow)/i,
      /exceed.{0,40}context/i,
      /reduce the length|maximum prompt length|range of input length|max_seq_len|maximum model length/i,
      /max\w*_tokens must be at least 1, got -|maximum supported sequence length|input length \d+ exceeds/i,
      /\b(messages|input)\b.{1,5}array too long/i,
      // The server has dropped the oldest messages, and the question with them.
      /no user query found/i,
    ],
  },
  {
    cause: 'limit',
    isPossible: isFault,
    words: [/max_(completion_|output_|new_)?tokens/i],
    except: /\binputs?\b/i,
  },
  {
    cause: 'length',
    isPossible: isNoRush,
    words: [
      /too many (input |prompt )?tokens|\binputs?\W{0,2} tokens/i,
      /\b(prompt|inputs?|request)\b.{0,30}\btoo (long|large)/i,
      /(less|fewer) than \d+ tokens|\binput\b.{0,20} length exceed|max(imum)? input (length|char|token)/i,
      /prompt exceeds/i,
      /tokens?\b.{0,60}\b(exceed|too long|(greater|longer|more|less|fewer) than)/i,
      /exceed.{0,60}(tokens?\b|input length|maximum length)/i,
      /(输入|上下文|提示|prompt|token|文本|消息|对话|长度).{0,20}(超长|超出|超过|过长|太长|上限)/i,
      /(超出|超过).{0,20}(长度|上下文|token)/i,
    ],
    except: /string too long|entity too large/i,
  },
  {
    cause: 'loading',
    isPossible: (status) => status === 0 || status >= 500,
    words: [/\bloading\b|warming up|starting up|加载/i],
    except:
      /(\bfail|\berror|\bunable|\bexception|无法|失败).{0,30}(load|加载)|(load|加载).{0,30}(\bfail|\berror|失败|错误|出错|异常)|out of memory|[内显]存不足/i,
  },
  {
    cause: 'thinking',
    isPossible: (status) => !isNoAccess(status),
    words: [
      /(reasoning|thinking|thought).*(missing|required|passed back|must (include|contain|start)|缺少|必须)/is,
      /(missing|requires?|缺少).{0,20}reasoning_content/i,
    ],
    except: /not (allowed|supported|permitted)|signature|cannot be modified|effort|budget/i,
  },
  {
    cause: 'instructions',
    isPossible: (status) => !isNoAccess(status),
    words: [
      /\b(system|developer)(\b|_).{0,30}(\bnot|n't|\bun) ?(supported|enabled|allowed|accepted|permitted|valid)/i,
      /(\bnot|n't) (support|allow|accept|have)\b.{0,30}\b(system|developer)\b\W{1,3}(role|message|prompt|instruct|with)/i,
      /\b(invalid|unknown|unsupported|unexpected)\b.{0,20}\brole\W{1,3}(system|developer)\b/i,
      /\bonly\b.{0,20}\buser\b.{0,20}\bassistant\b.{0,20}\brole/i,
      /\b(unknown|unrecogni[sz]ed|unsupported)\b.{0,30}\b(system_?instruction|instructions)\b|\bsystem: extra inputs/i,
      /不支持.{0,10}(system|系统).{0,3}(角色|消息|提示|指令|role)/i,
      /(system|系统).{0,3}(角色|消息|提示|指令|role).{0,5}不(支持|允许)/i,
    ],
  },
  {
    cause: 'turns',
    isPossible: (status) => !isNoAccess(status),
    words: [
      /\balternat(e|ing|ion)\b/i,
      /\broles?\b.{0,60}\b(unexpected|expected|after|order|must)\b/i,
      /\b(unexpected|expected|last)\b.{0,20}\brole\b/i,
      /\b(user|assistant|tool)\b.{0,30}\b(follow|after|before|between)\w*\b.{0,30}\b(user|assistant|tool)\b/i,
      /角色|(user|assistant|tool|消息).{0,20}(依次|交替|之后|后面|紧跟)/i,
    ],
  },
  {
    cause: 'members',
    isPossible: (status) => !isNoAccess(status),
    words: [
      /NoneType|NullValue|\bcontent\b.{0,60}\b(null|none|(a|valid) string)\b/i,
      /\bname\b.{0,20}(cannot be empty|required)/i,
    ],
  },
  {
    cause: 'content',
    isPossible: isAboutText,
    words: [
      /(content|usage|safety|responsible).?(filter|polic|exists|risk|moderat|safety|management|guideline|inspect|ai\b)/i,
      /data_?inspection|invalid_prompt|inappropriate|flagged|prohibited|moderation|guardrail|objectionable/i,
      /\b(at|high|exists?) risk|risk_?control|(\b|_)sensitive|unsafe|harmful|safety (system|check|filter|reason)/i,
      /violat.{0,60}(polic|guideline|terms|laws?\b|regulation)|polic(y|ies)\b.{0,60}violat/i,
      /(content|prompt|input|output|text|message|answer|response)\b.{0,30}\b(blocked|filtered|refused|rejected)/i,
      /(blocked|rejected|refused)\b.{0,40}\b(content|policy|safety|filter)/i,
      /illegal content|(input|content) (is )?illegal|(banned|forbidden) (key)?words?\b|comply with.{0,40}(regulation|law|polic)/i,
      /法律法规|内容安全|非法内容|敏感|不安全|违规|违禁|违法|违反|不合规|不当|风险|审核|拦截|屏蔽|过滤/,
    ],
    except:
      /case.sensitive|\b(account|organi[sz]ation)\b.{0,40}(flagged|blocked|suspended|disabled)|账[号户]|\bschema\b|your api.?key|\b(unknown|unrecognized|unsupported)\b/i,
  },
];

/** Some gateways report their filter as an error of their own. These codes can mean nothing else. */
const FILTER_CODES = /sensitive_?words?_?detected|data_?inspection_?failed|content exists risk/i;
const PAYMENT_REQUIRED = 402;
const UNAVAILABLE_FOR_LEGAL_REASONS = 451;

/** `words` are the service's own, with its codes. They are empty if it wasn't reached at all. */
export function refusalCause(words: string, status = 0): RefusalCause | undefined {
  if (status === PAYMENT_REQUIRED) return 'credit';
  if (status === UNAVAILABLE_FOR_LEGAL_REASONS || FILTER_CODES.test(words)) return 'content';
  const signs = SIGNS.find(
    (sign) =>
      sign.words.some((pattern) => pattern.test(words)) && !sign.except?.test(words) && sign.isPossible(status, words),
  );
  return signs?.cause;
}
