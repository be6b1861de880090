// A router that answers with calls of tools tells by them which families the request needs.

import { ROUTE_CAPABILITIES, type RouteCapability } from '../../../config/contracts/agents/agent-tools.ts';
import { affirmedClauseMatch } from './clauses.ts';
import { requestedOperationIntent } from './media-operation.ts';
import { toolVisibleForRoute } from './route-scope.ts';
import { isInspectionOnlyRequest } from './tool-refusals.ts';
import type { CatalogTool } from './tool-selection.ts';
import { parseProviderToolEnvelopes } from './written-calls.ts';

const REFUSES = /不能|无法|拒绝|不存在|错误|失败|\b(?:cannot|unable|error)\b/iu;
const READS = /读取|核对|检查|\b(?:read|inspect)\b/iu;
const CALLS_CANVAS = /(?:实际调用|调用|使用|\b(?:call|invoke))\s*canvas\.get\b/iu;

export interface RouterToolIntent {
  readonly methods: readonly string[];
  readonly requiredCapabilities: readonly RouteCapability[];
}

export function deferredRouterToolIntent(
  reply: string,
  tools: readonly CatalogTool[],
  request?: string,
): RouterToolIntent | undefined {
  const isRead = (method: string) => tools.some((tool) => tool.method === method && tool.nature === 'read');
  const read = parseProviderToolEnvelopes(reply, isRead);
  if (!read?.ok) {
    const [named, ...others] = tools.filter(({ method }) => request?.includes(method));
    const isMeant =
      request !== undefined &&
      isInspectionOnlyRequest(request) &&
      !/^\s*[[{]/u.test(reply) &&
      !reply.includes('```') &&
      !REFUSES.test(reply) &&
      READS.test(reply) &&
      CALLS_CANVAS.test(request) &&
      named?.method === 'canvas.get' &&
      named.nature === 'read' &&
      others.length === 0;
    return isMeant ? { methods: ['canvas.get'], requiredCapabilities: ['canvas'] } : undefined;
  }
  const methods = [...new Set(read.envelopes.map(({ method }) => method))];
  const needed = methods.map((method) => {
    const tool = tools.find((each) => each.method === method);
    return tool && ROUTE_CAPABILITIES.find((capability) => toolVisibleForRoute(method, [capability], ''));
  });
  return needed.every((capability) => capability !== undefined)
    ? { methods, requiredCapabilities: [...new Set(needed)] }
    : undefined;
}

const LOOKS = '(?:检查|审计|查看|分析|核验|验证|核对)';
const AT_MEDIA = new RegExp(
  `^${LOOKS}\\s*(?:已有|现有|当前|这个|该)?(?:换声)?(?:音频|录音|图片|图像|视频|三维模型|3d模型)`,
  'iu',
);
const AT_TARGET = new RegExp(
  `^${LOOKS}\\s*(?:[其该此](?:节点|文件|资产|选择)|(?:节点|文件|资产)\\s*[A-Za-z0-9][\\w:-]*|(?:video|image|audio)_[\\w:-]+)`,
  'iu',
);
const CONDITION = /如果|假如|倘若|若(?!干)|必要时|需要时|有必要|视情况|的话|\b(?:if|unless|when)\b/iu;
const LATER = /[时才](?=[，,])/u;
const PAST = /历史|先前|此前|之前|刚[才刚]?|上次|原先|原来|曾经|已经|已由|例如|示例|原文/u;
const TARGET = /(?:节点|文件|资产)\s*([A-Za-z0-9][\w:-]*)|\b((?:video|image|audio)_[\w:-]+)/iu;
const OTHER = /目标|另一个?|其[他它]|独立/u;
const NAME = /\b[a-z0-9]+(?:\.[a-z_]+)+\b/giu;

/** Looked at first, and then changed after all. */
export function inspectionFollowedByMutation(
  text: string,
  offset: number,
  tools: readonly CatalogTool[],
): boolean {
  const rest = text.slice(offset);
  if (AT_MEDIA.test(rest)) {
    const [, ...later] = rest.split(/[，,。；;\n]/u);
    return later.some((clause) => !CONDITION.test(clause) && requestedOperationIntent(clause) !== undefined);
  }
  if (!AT_TARGET.test(rest)) return false;
  const [own, ...later] = rest.split(/[。；;\n]/u);
  const inspected = targetIn(own ?? '');
  return later.some((sentence) => {
    if (CONDITION.test(sentence) || LATER.test(sentence)) return false;
    return [...sentence.matchAll(NAME)].some(({ index, 0: name }) => {
      const changes = tools.some(({ method, nature }) => method === name && nature !== 'read');
      if (!changes || PAST.test(sentence.slice(0, index))) return false;
      const after = sentence.slice(index + name.length).split(/[，,]/u)[0]!;
      const target = targetIn(after);
      const isOther = inspected && target ? inspected !== target : OTHER.test(after);
      const call = `${name.replaceAll('.', '\\.')}[^，,。；;\\n]{0,48}(?:保存|写入|更新|修改|编辑)`;
      return isOther && affirmedClauseMatch(sentence, new RegExp(call, 'giu'));
    });
  });
}

function targetIn(text: string): string | undefined {
  const found = TARGET.exec(text);
  return found?.[1] ?? found?.[2];
}
