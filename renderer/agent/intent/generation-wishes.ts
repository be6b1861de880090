// What a request itself says of the media that it wants: their settings, their words, and that the settings of a card are right as
// they are.
import { agentAuthoredUserText } from '../../../config/contracts/agents/steering.ts';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { extractSpeechText } from './agent-requests.ts';
import { affirmedClauseMatch } from './clauses.ts';
import { maskRequestQuotedContent } from './quoted-content.ts';
import { rule } from './words.ts';

export interface StatedVideoParameters {
  readonly width?: number;
  readonly height?: number;
  readonly duration?: number;
  readonly steps?: number;
}

const SIZE = /(?<!\d)(\d{3,4})\s*[x×*]\s*(\d{3,4})(?!\d)/iu;
const DURATION =
  /(?:每段|每个镜头|单个镜头|单次(?:固定)?生成)[^。；;\n]{0,24}?(\d+(?:\.\d+)?)\s*(?:秒|s(?:ec(?:onds?)?)?(?![a-z]))/iu;
const STEPS = /(?<!\d)(\d+)\s*(?:步|steps?(?![a-z]))/iu;

export function statedVideoParameters(text: string): StatedVideoParameters {
  const [, width, height] = SIZE.exec(text) ?? [];
  const duration = DURATION.exec(text)?.[1];
  const steps = STEPS.exec(text)?.[1];
  return {
    ...(width && { width: Number(width), height: Number(height) }),
    ...(duration && { duration: Number(duration) }),
    ...(steps && { steps: Number(steps) }),
  };
}

/** For a call that has left it out. */
export const requestedPrompt = (kind: CloudMediaKind, request: string): string | undefined =>
  kind === 'audio' ? extractSpeechText(request) : agentAuthoredUserText(request) || undefined;

const ID = '([A-Za-z0-9][\\w:-]{0,239})';
const REST = '(?:[，,、；;\\n](?<rest>[\\s\\S]*))?$';
const SAVED = [
  `^请?(?:用|使用|按)(?:现有|已有)?视频节点\\s+${ID}\\s*的?(?:已保存|现有)的?(?:模型|配置|参数)生成(?:一次|一个|一条)?视频${REST}`,
  `^请?(?:直接)?(?:调用|执行)(?:一次)?\\s*video\\.generate[，,；;\\s]+sourceNodeId\\s*[:=]\\s*${ID}[，,；;\\s]+(?:沿用|使用|按)(?:节点)?的?(?:已保存|现有)的?(?:模型|配置|参数)${REST}`,
].map((form) => new RegExp(form, 'iu'));
/** Nothing but figures. */
const FIGURES = /^[\s，,、；;]*(?:\d{3,4}\s*[x×*]\s*\d{3,4})?[\s，,、；;]*(?:\d+\s*步)?[\s，,、；;]*$/iu;

export interface SavedVideoRequest extends StatedVideoParameters {
  readonly sourceNodeId: string;
}

/** "Make one film from this card as it is", and nothing else. */
export function explicitSavedVideoRequest(text: string): SavedVideoRequest | undefined {
  const said = text.trim().replace(/[。.!！]$/u, '');
  for (const form of SAVED) {
    const found = form.exec(said);
    const rest = found?.groups?.rest ?? '';
    if (found && FIGURES.test(rest)) return { sourceNodeId: found[1]!, ...statedVideoParameters(rest) };
  }
  return undefined;
}

const AS_IT_IS = rule(
  '(?:按照?|用|以|使用|沿用|就用)(?:当前|现在|现有|已有|已保存|保存好?|这个|卡片|节点|的|上){1,4}(?:模型|生成)?的?(?:配置|参数|设置)[^\\n，,。；;]{0,6}(?:生成|制作|出片|渲染)',
  '(?:配置|参数|设置)(?:不变|不用改|保持原样)[，,]?(?:直接|马上|立即)(?:生成|制作)',
  String.raw`\b(?:generate|make|render)\b[^.;\n]{0,40}\bwith (?:the|its) (?:current|present|saved|existing) (?:configuration|settings|parameters)\b`,
);

/** The user has seen what there is, and wants it made so. */
export const wantsSavedConfiguration = (text: string): boolean =>
  explicitSavedVideoRequest(text) !== undefined ||
  affirmedClauseMatch(maskRequestQuotedContent(text), AS_IT_IS);
