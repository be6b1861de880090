// What a request forbids: any tool at all, or any that changes something.
import { requestsExplicitMethodCall } from './agent-requests.ts';
import { requestsNodeCreation } from './canvas-requests.ts';
import { affirmedClauseMatch, narrowClauses } from './clauses.ts';
import { requestedOperationIntent } from './media-operation.ts';
import { maskRequestQuotedContent } from './quoted-content.ts';
import { rule, word } from './words.ts';

const DOUBLE = /(?:不能不|不得不|不是不|并非不)(?=调用|使用|执行)/gu;
const FORBIDS_TOOLS =
  /(?:不要|不得|禁止|请勿|别|不)再?(?:调用|使用|执行|用)(?:任何|所有|一切)?(?:的)?工具|\b(?:do not|don['’]t|never)\s+(?:call|use|invoke)\s+(?:any\s+)?tools?\b|^\s*(?:with\s+)?no tools\s*[.!]?\s*$|\bwithout\s+(?:using\s+)?(?:any\s+)?tools?\b/iu;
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

const LOOKS =
  /检查|查看|看看|看一下|看一眼|分析|核对|核验|审阅|审查|读取|只读|评价|\b(?:inspect|check|look|review|read|analy[sz]e|verify)\b/iu;
const ONLY_LOOKS =
  /[只仅](?:是)?(?:做)?(?:读|检查|查看|看|分析|核对|核验|审阅|审查|评价)|(?:不要|不得|禁止|请勿|别|不用|无需|不)(?:做|进行)?(?:任何|再)?(?:修改|改动|改|编辑|写入|变更|动它)|\b(?:only|just)\s+(?:inspect|check|look|review|read|analy[sz]e|verify)\b|\b(?:do not|don['’]t|without|never)\s+(?:chang|modify|edit|touch|alter)|\bread[- ]only\b/iu;
const CHANGES = rule(
  '修改|改成|改为|删除|删掉|移动|添加|新增|新建|创建|整理|写入|更新|替换|保存|拆分|生成|制作|调整|编辑|修复',
  word(
    'edit',
    'change',
    'modify',
    'delete',
    'remove',
    'move',
    'add',
    'create',
    'write',
    'update',
    'replace',
    'save',
    'generate',
    'make',
    'fix',
    'arrange',
  ),
);

/** A request that only wants to know. With a method, whether it may not be used for it. */
export function isInspectionOnlyRequest(text: string, method?: string, mutates = true): boolean {
  if (method !== undefined && !mutates) return false;
  const own = maskRequestQuotedContent(text);
  const isOnly =
    LOOKS.test(own) &&
    ONLY_LOOKS.test(own) &&
    !affirmedClauseMatch(own, CHANGES) &&
    !requestedOperationIntent(own) &&
    !requestsNodeCreation(own);
  return isOnly && (method === undefined || !requestsExplicitMethodCall(own, method));
}
