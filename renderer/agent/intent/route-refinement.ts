// A route after a new word of the user: which families of tools it needs now, and which ones a chosen skill brings.

import type { RouteCapability } from '../../../config/contracts/agents/agent-tools.ts';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { isText } from '../../../config/contracts/json-values.ts';
import { requestsCanvasTextOutput } from './canvas-requests.ts';
import { type CleanupSkill, mediaCleanupCapabilities } from './media-cleanup.ts';
import { maskRequestQuotedContent } from './quoted-content.ts';
import { explicitMediaMethod, requestKind } from './request-kind.ts';
import {
  type AgentRoute,
  type CreativeSkillChoice,
  forbidsMediaGeneration,
  mediaRouteNeedsClip,
} from './route-decision.ts';
import { forbidsToolUse } from './tool-refusals.ts';

const MAKES = '(?:生成|创作|制作|配|\\b(?:create|generate|make)\\b)';
const MADE = '(?:图片|图像|视频|短片|动画|音频|配音|旁白|\\b(?:image|video|audio)\\b)';
const NOT_MADE =
  /(?:不|无需|不要|禁止|别|停止)(?:再|需|要)?(?:导入[、，,\s]{0,4})?(?:生成|创作|制作|create|generate|make)\s*(?:新的?|任何)?\s*(?:视频|短片|动画|video|clip)/giu;
const GENERATES = new RegExp(`${MAKES}[^\\n]{0,32}(?:${MADE}|\\bclip\\b)|${MADE}[^\\n]{0,32}${MAKES}`, 'iu');
const CUTS = /剪辑|字幕|拼接|裁剪|时间线|转场|\b(?:edit|subtitles?|timeline|concat|trim)\b/iu;
const GENERATION = /生成|制作|创作|渲染|\b(?:generate|render|create)\b/iu;
const STAGE =
  /Director|\b3D\b|三维导演|导演台|scene\.(?:get|edit|snapshot|diagnostics)|相机(?:路径|运动|机位)|camera path/iu;

export interface SkillKnowledge {
  readonly cleanupSkills?: readonly CleanupSkill[];
  isMotionSkill?(skillId: string): boolean;
}

const OF_SKILL: Readonly<Record<string, readonly RouteCapability[]>> = {
  'canvas-operations': ['canvas'],
  'refactoring-ui': ['canvas'],
  'clip-studio': ['canvas', 'clip'],
  'comfyui-nimbra': ['canvas', 'comfyui'],
  'video-deconstruct': ['canvas', 'clip'],
  'anime-pv-maker': ['canvas', 'comfyui', 'clip'],
  'anime-game-pv': ['canvas', 'comfyui', 'clip'],
  'cool-music-video': ['canvas', 'comfyui', 'clip'],
};

export function skillRequiredCapabilities(
  skillId: string,
  text: string,
  { cleanupSkills = [], isMotionSkill }: SkillKnowledge = {},
): readonly RouteCapability[] {
  const declared = mediaCleanupCapabilities(cleanupSkills, skillId);
  if (declared) return declared;
  if (Object.hasOwn(OF_SKILL, skillId)) return OF_SKILL[skillId]!;
  if (forbidsMediaGeneration(text)) return ['canvas'];
  if (isMotionSkill?.(skillId)) return ['canvas', 'media'];
  if (skillId === 'koc-video') return ['canvas', 'media', 'clip', 'capability'];
  return CUTS.test(text) && !GENERATION.test(text) ? ['canvas', 'clip'] : ['canvas', 'comfyui'];
}

/** Nothing for a request that began as a plain answer: its record may only say that its films are confirmed. */
export const routeOf = ({ route }: Pick<AgentControllerRun, 'route'>): AgentRoute | undefined =>
  Array.isArray(route?.requiredCapabilities) ? (route as unknown as AgentRoute) : undefined;

/** `isSemantic`: the text is what a router has made of the request, not the user's own words. */
export function refineRouteCapabilities(
  route: AgentRoute,
  request: string,
  creativeSkill?: CreativeSkillChoice,
  isSemantic = false,
  knowledge: SkillKnowledge = {},
): AgentRoute {
  const text = maskRequestQuotedContent(request);
  const kind = isSemantic && route.routeOwner !== 'direct' ? undefined : requestKind(text);
  const direct = (artifact: string, requiredCapabilities: readonly RouteCapability[]): AgentRoute => ({
    ...route,
    routeOwner: 'direct',
    artifact,
    requiredCapabilities,
  });
  const isConfiguring = kind === 'application.configuration' || kind === 'model.configuration';
  if (isSemantic && isConfiguring && !forbidsToolUse(text)) return direct(kind, ['canvas']);
  const method = explicitMediaMethod(text);
  if (kind === 'text.planning' && !method) {
    return direct(kind, requestsCanvasTextOutput(text) ? ['canvas'] : []);
  }
  if (route.artifact === 'canvas.text-generation') return { ...route, requiredCapabilities: ['canvas'] };

  const needed = new Set(route.requiredCapabilities.filter(isText));
  const add = (...capabilities: readonly RouteCapability[]) => {
    for (const each of capabilities) needed.add(each);
  };
  if (isSemantic) {
    if (method) add('canvas', 'media');
  } else if (GENERATES.test(text.replaceAll(NOT_MADE, ''))) {
    add('canvas', 'media');
    if (!CUTS.test(text)) needed.delete('clip');
  } else if (CUTS.test(text)) {
    add('clip');
    needed.delete('comfyui');
    if (!STAGE.test(text)) needed.delete('director');
  }
  if (mediaRouteNeedsClip(route.artifact, isSemantic ? '' : text)) add('clip');
  if (creativeSkill?.status === 'selected' && creativeSkill.skillId) {
    add(...skillRequiredCapabilities(creativeSkill.skillId, text, knowledge));
  }
  return { ...route, requiredCapabilities: [...needed] };
}
