// What a request forbids: any tool at all, or any that changes something.
import { messagesOfRequest } from '../../../config/contracts/agents/steering.ts';
import { requestsExplicitMethodCall } from './agent-requests.ts';
import { requestsNodeCreation } from './canvas-requests.ts';
import { narrowClauses } from './clauses.ts';
import { requestedOperationIntent } from './media-operation.ts';
import { maskRequestQuotedContent } from './quoted-content.ts';

const DOUBLE = /(?:不能不|不得不|不是不|并非不)(?=调用|使用|执行)/gu;
const FORBIDS_TOOLS =
  /(?:不要|不得|禁止|请勿|别|不)再?(?:调用|使用|执行|用)(?:任何|所有|一切)?(?:的)?工具(?![栏条箱包])|\b(?:do not|don['’]t|never)\s+(?:call|use|invoke)\s+(?:any\s+)?tools?\b(?!\s+(?:from|in|of|called|named|that|which|you|unless|when|if|where)\b)|^\s*(?:with\s+)?no tools\s*[.!]?\s*$|\bwithout\s+(?:using\s+)?(?:any\s+)?tools?\b/iu;
/** Before such a word a clause only tells of somebody, or of what is to be made: "draw a carpenter without tools". */
const OF_CONTENT =
  /[画写拍编]|生成|制作|创作|设计|\b(?:draw|paint|make|create|write|generate|design|film|pictures?|stor(?:y|ies)|who|that|which)\b/iu;
const ALLOWS_TOOLS =
  /^\s*(?:然后|随后|现在|改为)(?:可以|请)?(?:调用|使用|执行)(?:这些|所需|必要的)?工具|^\s*(?:then|now)\s+(?:you (?:may|can)\s+)?(?:call|use)\s+(?:the\s+)?tools?\b/iu;

/** The last word on it counts. */
export function forbidsToolUse(text: string): boolean {
  let isForbidden = false;
  for (const clause of narrowClauses(maskRequestQuotedContent(text))) {
    const own = clause.replaceAll(DOUBLE, '');
    const refusal = FORBIDS_TOOLS.exec(own);
    if (ALLOWS_TOOLS.test(clause)) isForbidden = false;
    else if (refusal && !OF_CONTENT.test(own.slice(0, refusal.index))) isForbidden = true;
  }
  return isForbidden;
}

const CHANGING = '(?:修改|改动|更改|变更|改|动|编辑|写入|碰|删除?)';
const ANYTHING = '(?:任何|所有|一切|什么|画布|项目|原文|内容|东西|文件|地方|它们?|这里|上|里|的)*';
const ENGLISH_CHANGING = String.raw`(?:chang|modify|edit|touch|alter|delet|remov|mov|add)\w*`;
const ENGLISH_PLACE = '(?:the|my|this) (?:canvas|project|board|cards?)';
const ENGLISH_ANYTHING = `(?:anything|a thing|any of (?:it|them|this)|it|them|this|${ENGLISH_PLACE})`;
const LATER = String.raw`(?:\s+(?:yet|please|for now|at all))*$`;
/** "Don't change the title" leaves all else open. */
const KEEPS = new RegExp(
  [
    `^(?:请|先|但是?|也|暂时|千万|你|什么都|都)*(?:不要|不得|不许|不能|禁止|请勿|勿|别|不用|无需|不)(?:再|先|做|进行|去|对|随便|乱)*${ANYTHING}${CHANGING}${ANYTHING}[了啊哦吧呢]*$`,
    String.raw`\b(?:do not|don['’]t|without|never)\s+(?:mak(?:e|ing) any changes|(?:${ENGLISH_CHANGING}(?:\s+or\s+|,\s*))*${ENGLISH_CHANGING}(?:\s+${ENGLISH_ANYTHING})?)(?:\s+(?:on|in|to)\s+(?:${ENGLISH_PLACE}|anything))?${LATER}`,
    String.raw`\bno (?:changes|edits)(?:\s+(?:on|in|to)\s+(?:${ENGLISH_PLACE}|anything))?${LATER}`,
    String.raw`\bleave (?:everything|it all|${ENGLISH_PLACE}) (?:as (?:it )?is|alone|untouched)${LATER}`,
  ].join('|'),
  'iu',
);
/** Besides what is asked for: "them" and "the original" are only what the request speaks of. */
const OF_ALL =
  /任何|所有|一切|什么|画布|项目|\b(?:any(?:thing)?|a thing|everything|it all|changes|edits|canvas|project|board)\b/iu;
/** "Don't delete anything" leaves all other changes open. */
const TOUCHES = /改|(?<!移)动|编辑|写入|碰|chang|modify|edit|touch|alter|leave/iu;
const ONLY_LOOKS =
  /^(?:请|先|你)*[只仅](?:是|做|先)?(?:读|检查|查看|看|分析|核对|核验|审阅|审查|评价)|^(?:please\s+)?(?:only|just)\s+(?:inspect|check|look|review|analy[sz]e|verify)\b|(?<!\b(?:is|are|was|were)\s)\bread-only\b|\bread only$/iu;
const LOOKS =
  /[看读说讲数]|检查|分析|核[对验]|审[阅查]|评[价估论]|告诉|解释|描述|介绍|列出|找出|[哪吗呢]|什么|怎么|多少|\b(?:look|check|read|tell|say|explain|review|analy[sz]e|inspect|verify|describe|list|find|count|compare|what|which|how|who|why|where)\b/iu;
/** An order to do something all the same. Whoever asks what he should change has given none. */
const ORDERS_CHANGE = new RegExp(
  [
    '^(?:请|然后|随后|接着|最后|现在|再|可以|帮我|直接|你|去|并且?|就|\\s)*(?:[把将给].*(?:改|删|换|移|挪|加|放|翻译|调|修|去掉|存|标|分|排|连|合并|对齐|写)|修改|改|删|移动|添加|新增|新建|创建|整理|写入|更新|替换|保存|拆分|分组|合并|连接|对齐|排列|调整|编辑|修复|重命名|撤)',
    '(?:放[到在进]|加[到上入进]|写[到在进入]|存[到为])(?![^，。]{0,4}[哪什])',
    String.raw`^(?:(?:please|now|ok(?:ay)?|so|also|just|you (?:can|may)|go ahead and)[\s,]+)*(?:edit|change|modify|delete|remove|move|add|update|replace|rename|save|fix|correct|arrange|tidy|undo|apply|(?:un)?group|align|sort|colou?r|crop|split|merge|combine|connect|link|duplicate|copy|resize|make (?:a copy|the|this|these|it|them|all)\b|(?:put|write|create|make|continue|extend|turn)\b.*\b(?:canvas|cards?|beside|below|above|next to|under)\b)`,
  ].join('|'),
  'iu',
);
const CLAUSES =
  /[，,。；;\n!！?？]|\.(?=\s|$)|\b(?:but|and|then)\b|然后|但是|但|并且?(?=[改修删移加换标写])/iu;
/** "Which ones should go" orders nothing, "delete those that nobody needs" does. */
const QUESTION = /哪(?!怕)|[吗么]$|是否|(?:什么|怎么)(?:比较好|更好|合适|好|办)$/u;

/** Nothing where a message says nothing of it. Whoever also asks for a change only says what it is to leave alone. */
function forbidsChanges(message: string): boolean | undefined {
  const own = maskRequestQuotedContent(message);
  const clauses = own
    .split(CLAUSES)
    .map((clause) => clause.trim())
    .filter(Boolean);
  const others = clauses.map((clause) => clause.replace(KEEPS, '').trim());
  const isOrdered =
    others.some((clause) => ORDERS_CHANGE.test(clause) && !QUESTION.test(clause)) ||
    requestedOperationIntent(own) !== undefined ||
    requestsNodeCreation(own) !== undefined;
  if (isOrdered) return false;
  if (clauses.some((clause) => ONLY_LOOKS.test(clause))) return true;
  const refusals = clauses.filter((clause, at) => clause !== others[at]);
  if (refusals.length === 0) return undefined;
  const rest = others.filter(Boolean);
  const isOfAll = refusals.some((clause) => OF_ALL.test(clause) && TOUCHES.test(clause));
  return isOfAll || rest.length === 0 || rest.some((clause) => LOOKS.test(clause));
}

/** A request that only wants to know. With a method, whether it may not be used for it. What was forbidden holds until it is taken back. */
export function isInspectionOnlyRequest(text: string, method?: string, mutates = true): boolean {
  if (method !== undefined && !mutates) return false;
  const words = messagesOfRequest(text).map(forbidsChanges);
  const isForbidden = words.findLast((word) => word !== undefined) === true;
  return isForbidden && (method === undefined || !requestsExplicitMethodCall(text, method));
}
