// What a request itself says of the media that it wants: their settings, their words, and that the settings of a card are right as
// they are.
import { agentAuthoredUserText } from '../../../config/contracts/agents/steering.ts';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { isNonBlank, type JsonObject } from '../../../config/contracts/json-values.ts';
import { isWishOfCard } from '../../chat/text-generation.ts';
import { extractSpeechText, requestsModelConfiguration } from './agent-requests.ts';
import { affirmedClauseMatch } from './clauses.ts';
import { maskRequestQuotedContent, speaksOfText } from './quoted-content.ts';
import { ITSELF, OF_IT, rule } from './words.ts';

export interface StatedVideoParameters {
  readonly width?: number;
  readonly height?: number;
  readonly durationSeconds?: number;
  readonly steps?: number;
}

const SIZE = /(?<!\d)(\d{3,4})\s*[x×*]\s*(\d{3,4})(?!\d)/iu;
const DURATION =
  /(?:每段|每个镜头|单个镜头|单次(?:固定)?生成)[^。；;\n]{0,24}?(\d+(?:\.\d+)?)\s*(?:秒|s(?:ec(?:onds?)?)?(?![a-z]))/iu;
/** Of the model, where they stand by themselves: people take steps, and a guide has some. */
const STEPS = new RegExp(
  [
    '(?:^|[，,、；;。.\\n]|\\bat)\\s*(?:共|用)?\\s*(?<alone>\\d+)\\s*(?:步|steps?)\\s*(?=$|[，,、；;。.\\n])',
    '(?:采样|推理|\\b(?:sampling|inference))\\s*(?:步数|steps?)?\\s*[:：=为]?\\s*(?<after>\\d+)(?![\\d.]|\\s*[秒sx×*])',
    '(?<!\\d)(?<before>\\d+)\\s*(?:步|steps?)?\\s*(?:采样|推理|(?:sampling|inference)\\s+steps?\\b)',
  ].join('|'),
  'iu',
);

/** A film gets the figures of its request, where its call names none. */
export function videoParametersFromText<Params extends object>(
  method: string,
  params: Params,
  text: string,
): Params & StatedVideoParameters {
  if (method !== 'video.generate') return params;
  const given = params as JsonObject;
  const [, width, height] = SIZE.exec(text) ?? [];
  const lasts = DURATION.exec(text)?.[1];
  const { alone, after, before } = STEPS.exec(text)?.groups ?? {};
  const steps = alone ?? after ?? before;
  const isSized = given.width !== undefined && given.height !== undefined;
  const isTimed = given.durationSeconds !== undefined || given.duration !== undefined;
  return {
    ...params,
    ...(width && !isSized && { width: Number(width), height: Number(height) }),
    ...(lasts && !isTimed && { durationSeconds: Number(lasts) }),
    ...(steps && given.steps === undefined && { steps: Number(steps) }),
  };
}

const LOOKS = '(?:读取|核对|核查|检查|确认|核验)';
const OF_CARD = '(?:节点|画布|保存|参数|设置|配置)';
const SAVED_PARAMETERS = new RegExp(
  [
    `${LOOKS}[^。；;\\n]{0,80}${OF_CARD}`,
    '(?:已保存|已存|保存的|saved)[^。；;\\n]{0,48}(?:提示词|prompt|参数|设置|配置)',
    '原(?:有|来的)?的?(?:提示词|参数|设置|配置)',
    '(?:read|check|inspect|verify)[^.;\\n]{0,80}(?:node|canvas|saved|parameter|setting|configuration)',
    '(?<!\\d)\\d{2,4}\\s*[x×*]\\s*\\d{2,4}(?!\\d)',
    '(?<!\\d)\\d+\\s*(?:步|steps?)(?!\\d)',
    '(?:种子|seed)\\s*[:：=]?\\s*\\d+',
    '\\b(?:width|height|steps)\\s*[:：=]',
  ].join('|'),
  'iu',
);

/** It speaks of what a card has saved, or gives figures of its own: somebody has to read both first. */
export const savedParametersRequested = (text: string): boolean =>
  requestsModelConfiguration(text) || SAVED_PARAMETERS.test(text);

/** For a call that has left it out. */
export const requestedPrompt = (kind: CloudMediaKind, request: string): string | undefined =>
  kind === 'audio' ? extractSpeechText(request) : agentAuthoredUserText(request) || undefined;

const MAKES = /^(image|video|audio|3d)\.generate$/;

/** Where the model has left it out, the user's own words say it. A card has words of its own. */
export function fillGenerationPrompt(method: string, params: JsonObject, request: string): JsonObject {
  const kind = MAKES.exec(method)?.[1] as CloudMediaKind | undefined;
  if (!kind || isNonBlank(params.sourceNodeId) || isNonBlank(params.prompt)) return params;
  const prompt = requestedPrompt(kind, request);
  return prompt ? { ...params, prompt } : params;
}

const ID = '([A-Za-z0-9][\\w:-]{0,239})';
const REST = '(?:[，,、；;\\n](?<rest>[\\s\\S]*))?$';
const SAVED = [
  `^请?(?:用|使用|按)(?:现有|已有)?视频节点\\s+${ID}\\s*的?(?:已保存|现有)的?(?:模型|配置|参数)生成(?:一次|一个|一条)?视频${REST}`,
  `^请?(?:直接)?(?:调用|执行)(?:一次)?\\s*video\\.generate[，,；;\\s]+sourceNodeId\\s*[:=]\\s*${ID}[，,；;\\s]+(?:沿用|使用|按)(?:节点)?的?(?:已保存|现有)的?(?:模型|配置|参数)${REST}`,
].map((form) => new RegExp(form, 'iu'));
/** Nothing but figures. */
const FIGURES = /^(?:\d{3,4} ?[x×*] ?\d{3,4})? ?(?:\d+ ?步)?$/iu;

export interface SavedVideoRequest extends StatedVideoParameters {
  readonly sourceNodeId: string;
}

/** "Make one film from this card as it is", and nothing else. */
export function explicitSavedVideoRequest(text: string): SavedVideoRequest | undefined {
  const said = text.trim().replace(/[。.!！]$/u, '');
  for (const form of SAVED) {
    const found = form.exec(said);
    const rest = found?.groups?.rest ?? '';
    if (found && FIGURES.test(rest.replaceAll(/[\s，,、；;]+/g, ' ').trim()))
      return videoParametersFromText('video.generate', { sourceNodeId: found[1]! }, rest);
  }
  return undefined;
}

/** And neither a poster nor a list. */
const A_FILM =
  '(?:一[次个条段]|这[个条段]|它|吧|就[行好]|即可|出来|[一-龥]{0,6}(?:视频|影片|短片|片子|动画|镜头))?(?![一-龥])';
const AS_IT_IS = rule(
  '(?:按照?|用|以|使用|沿用|就用)(?:当前|现在|现有|已有|已保存|保存好?|这个|卡片|节点|的|上){1,4}(?:模型|生成)?的?(?:配置|参数|设置)[^\\n，,。；;]{0,6}(?:生成|制作|出片|渲染)' +
    A_FILM,
  `(?:配置|参数|设置)(?:不变|不用改|保持原样)[，,]?(?:直接|马上|立即)(?:生成|制作)${A_FILM}`,
  String.raw`\b(?:generate|make|render)\s+(?:it|this|that|one|${OF_IT(4)}(?:film|video|clip|movie|shot|animation)s?(?!\s+(?:posters?|covers?|stills?))${ITSELF})\b[^.;\n]{0,40}\bwith (?:the|its) (?:current|present|saved|existing) (?:configuration|settings|parameters)\b`,
);

/** The user has seen what there is, and wants it made so. */
export const wantsSavedConfiguration = (text: string): boolean =>
  !isWishOfCard(text) &&
  (explicitSavedVideoRequest(text) !== undefined ||
    (!speaksOfText(text) && affirmedClauseMatch(maskRequestQuotedContent(text), AS_IT_IS)));

const NO = new RegExp(
  [
    '^(?:(?:还是|先|那就|那|请)?(?:不(?:用|要|必|行|同意|确认)?|别|取消|算了|停[止下]?|放弃)(?:再|先)?(?:生成|做|制作|继续|开始)?(?:它|这个|这段)?(?:视频|影片|片子)?[了吧]*){1,3}(?:谢谢[你您]?)?$',
    "^(?:no|nope|don['’]t|do not|cancel|stop|never ?mind|forget it)(?:\\s+(?:thanks|thank you|make|generate|start|begin|it|that|this|the film))*$",
  ].join('|'),
  'iu',
);
/** What is said with a refusal, and asks for nothing else. */
const REASON =
  /^(?:太.{1,6}了?|有点.{1,6}|谢谢[你您]?|[以之]?后再说|下次(?:再说|吧)?|再想想|没必要|不值|thanks|thank you|(?:it['’]?s |that['’]?s |it is )?(?:far |way )?too \w+|(?:it )?costs too much|(?:maybe )?(?:later|another time)|not (?:now|today|yet))$/iu;
const YES =
  /^(?:(?:好|可以|行|没问题|同意|确认|开始|就这样|没错|对|嗯|来|继续|做|生成|yes|yep|yeah|ok(?:ay)?|sure|go(?: ahead| on)?|continue|start|begin|fine|good|great|perfect|(?:looks|sounds) good|do it|let['’]?s go|please)[\s的啊呀吧了哦]*){1,4}$/iu;

const clausesOf = (text: string): string[] =>
  text
    .split(/[，,。.；;！!~\n]/u)
    .map((clause) => clause.trim())
    .filter(Boolean);

/** All that is said is that none is wanted: "no subtitles" is something else. */
export function declinesGeneration(text: string): boolean {
  const clauses = clausesOf(text);
  return (
    clauses.some((clause) => NO.test(clause)) &&
    clauses.every((clause) => NO.test(clause) || REASON.test(clause))
  );
}

/** All that is said is that it may begin. */
export function agrees(text: string): boolean {
  const clauses = clausesOf(text);
  return clauses.length > 0 && clauses.every((clause) => YES.test(clause));
}

const DELETE_IT =
  /^(?:(?:好的?|可以|行|对|嗯|yes|ok(?:ay)?|sure|please)\s*)?(?:删(?:除|掉|了)?|(?:delete|remove)(?: it| them| that| this)?)[吧了\s]*$/iu;

/** All that is said is that what was asked about may be done. */
export function agreesTo({ isDeletion }: { isDeletion: boolean }, text: string): boolean {
  const clauses = clausesOf(text);
  return (
    clauses.length > 0 &&
    clauses.every((clause) => YES.test(clause) || (isDeletion && DELETE_IT.test(clause)))
  );
}
