// What a request forbids: any tool at all, or any that changes something.
import { requestsExplicitMethodCall } from './agent-requests.ts';
import { requestsNodeCreation } from './canvas-requests.ts';
import { narrowClauses } from './clauses.ts';
import { requestedOperationIntent } from './media-operation.ts';
import { maskRequestQuotedContent } from './quoted-content.ts';

const DOUBLE = /(?:不能不|不得不|不是不|并非不)(?=调用|使用|执行)/gu;
const FORBIDS_TOOLS =
  /(?:不要|不得|禁止|请勿|别|不)再?(?:调用|使用|执行|用)(?:任何|所有|一切)?(?:的)?工具(?![栏条箱包])|\b(?:do not|don['’]t|never)\s+(?:call|use|invoke)\s+(?:any\s+)?tools?\b(?!\s+(?:from|in|of|called|named|that)\b)|^\s*(?:with\s+)?no tools\s*[.!]?\s*$|\bwithout\s+(?:using\s+)?(?:any\s+)?tools?\b/iu;
const ALLOWS_TOOLS =
  /^\s*(?:然后|随后|现在|改为)(?:可以|请)?(?:调用|使用|执行)(?:这些|所需|必要的)?工具|^\s*(?:then|now)\s+(?:you (?:may|can)\s+)?(?:call|use)\s+(?:the\s+)?tools?\b/iu;

/** The last word on it counts. */
export function forbidsToolUse(text: string): boolean {
  let isForbidden = false;
  for (const clause of narrowClauses(maskRequestQuotedContent(text))) {
    if (ALLOWS_TOOLS.test(clause)) isForbidden = false;
    else if (FORBIDS_TOOLS.test(clause.replaceAll(DOUBLE, ''))) isForbidden = true;
  }
  return isForbidden;
}

const CHANGING = '(?:修改|改动|更改|变更|改|动|编辑|写入|碰|删除?)';
const ANYTHING = '(?:任何|所有|一切|什么|画布|项目|原文|内容|东西|文件|地方|它们?|这里|上|里|的)*';
const ENGLISH_CHANGING = String.raw`(?:chang|modify|edit|touch|alter|delet|remov|mov|add)\w*`;
const ENGLISH_PLACE = '(?:the|my|this) (?:canvas|project|board|cards?)';
const ENGLISH_ANYTHING = `(?:anything|a thing|any of (?:it|them|this)|it|them|this|${ENGLISH_PLACE})`;
const LATER = String.raw`(?:\s+(?:yet|please|for now|at all))*$`;
/** Of everything at once: "don't change the title" leaves all else open. */
const FORBIDS_CHANGES = new RegExp(
  [
    `^(?:请|先|但是?|也|暂时|千万|你|什么都|都)*(?:不要|不得|不许|不能|禁止|请勿|勿|别|不用|无需|不)(?:再|先|做|进行|去|对|随便|乱)*${ANYTHING}${CHANGING}${ANYTHING}[了啊哦吧呢]*$`,
    String.raw`\b(?:do not|don['’]t|without|never)\s+(?:mak(?:e|ing) any changes|(?:${ENGLISH_CHANGING}(?:\s+or\s+|,\s*))*${ENGLISH_CHANGING}(?:\s+${ENGLISH_ANYTHING})?)(?:\s+(?:on|in|to)\s+(?:${ENGLISH_PLACE}|anything))?${LATER}`,
    String.raw`\bno (?:changes|edits)(?:\s+(?:on|in|to)\s+(?:${ENGLISH_PLACE}|anything))?${LATER}`,
    String.raw`\bleave (?:everything|it all|${ENGLISH_PLACE}) (?:as (?:it )?is|alone|untouched)${LATER}`,
    '^(?:请|先|你)*[只仅](?:是|做|先)?(?:读|检查|查看|看|分析|核对|核验|审阅|审查|评价)',
    String.raw`^(?:please\s+)?(?:only|just)\s+(?:inspect|check|look|review|analy[sz]e|verify)\b|\bread[- ]only\b`,
  ].join('|'),
  'iu',
);
/** An order to do it after all. Whoever asks what he should change has given none. */
const ORDERS_CHANGE = new RegExp(
  [
    '^(?:请|然后|随后|接着|最后|现在|再|可以|帮我|直接|你|去|并且?|就|\\s)*(?:[把将给].*(?:改|删|换|移|挪|加|放|翻译|调|修|去掉|存)|修改|改|删|移动|添加|新增|新建|创建|整理|写入|更新|替换|保存|拆分|调整|编辑|修复|撤)',
    String.raw`^(?:(?:please|now|ok(?:ay)?|so|also|just|you (?:can|may)|go ahead and)[\s,]+)*(?:edit|change|modify|delete|remove|move|add|update|replace|rename|save|fix|correct|arrange|tidy|undo|apply|(?:put|write|create|make)\b.*\b(?:canvas|cards?))\b`,
  ].join('|'),
  'iu',
);
const CLAUSES = /[，,。；;\n!！?？]|\.(?=\s|$)|\b(?:but|and|then)\b|然后|但是|但/iu;

/** A request that only wants to know. With a method, whether it may not be used for it. What was forbidden holds until it is taken back. */
export function isInspectionOnlyRequest(text: string, method?: string, mutates = true): boolean {
  if (method !== undefined && !mutates) return false;
  const own = maskRequestQuotedContent(text);
  const clauses = own.split(CLAUSES).map((clause) => clause.trim());
  const last = clauses.findLastIndex((clause) => FORBIDS_CHANGES.test(clause));
  if (last === -1) return false;
  const isTakenBack = clauses.slice(last + 1).some((clause) => ORDERS_CHANGE.test(clause));
  if (isTakenBack || requestedOperationIntent(own) || requestsNodeCreation(own)) return false;
  return method === undefined || !requestsExplicitMethodCall(own, method);
}
