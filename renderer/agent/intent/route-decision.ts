// Who owns a request, and which families of tools it needs: decided here, before a turn with a provider is spent on it.
import type { RouteCapability } from '../../../config/contracts/agents/agent-tools.ts';
import { requestsCanvasTextOutput, requestsCustomNode, requestsDrawingNodeEdit } from './canvas-requests.ts';
import { requestedOperationIntent, requestsMediaInspectionOnly } from './media-operation.ts';
import { maskRequestQuotedContent } from './quoted-content.ts';
import { explicitMediaMethod, requestKind, requestsVideoOutright } from './request-kind.ts';
import { forbidsToolUse, isInspectionOnlyRequest } from './tool-refusals.ts';

/**
 * Only 'selected' together with a skillId lets the skill own the route. 'conflict' and 'disabled'
 * matter at the very end, once nothing in the text has decided.
 */
export interface CreativeSkillChoice {
  readonly status: 'none' | 'selected' | 'conflict' | 'disabled';
  readonly skillId?: string;
}

export interface AgentRoute {
  readonly routeKind: 'direct' | 'ask';
  readonly routeOwner: 'direct' | 'skill-owned' | 'comfy-specialist';
  /**
   * A kind of request, a media method, a skill's id or a maintenance artifact, hence a plain
   * string.
   */
  readonly artifact: string;
  readonly requiredCapabilities: readonly RouteCapability[];
  readonly creativeSkill?: CreativeSkillChoice;
}

export type AgentRouteDecision =
  | { readonly kind: 'owned-route'; readonly route: AgentRoute }
  | {
      readonly kind: 'delegate-router';
      readonly expectedOwner: 'direct' | 'staged-workflow';
      readonly workflow: unknown;
    };

export interface RouteInput {
  readonly userText: string;
  readonly creativeSkill?: CreativeSkillChoice;
  readonly workflow?: unknown;
  readonly environmentCheck?: boolean;
  readonly maintenanceArtifact?: string;
  /** What the chosen skill needs. */
  skillCapabilities?(skillId: string, text: string): readonly RouteCapability[];
}

/**
 * 但是 stands before 但, or its second character would be left at the head of the next clause. A
 * decimal point splits too: "3.5秒" becomes "3" and "5秒".
 */
const clauses = (text: string): string[] => text.split(/[\n，,。！？.!?；;]|但是|但|而是/u);
const COMFY =
  /comfy(?:ui)?.{0,24}(?:工作流|workflow|draft|节点图)|(?:工作流|workflow|draft|节点图).{0,24}comfy/iu;
const INTO_CLIPS =
  /(?:加入|添加|放入|导入|送入|放到|加到).{0,24}(?:剪辑节点|剪辑台|时间线)|(?:剪辑节点|剪辑台|时间线).{0,24}(?:加入|添加|放入|导入|送入)|\badd\b.{0,20}\b(?:to|into)\b.{0,12}\b(?:clip|timeline)/iu;

/**
 * The first check that matches decides. Checks set by the caller come first, then a ban on tools,
 * then the text; a skill comes after drawing, text cards and planning, which it can't take over.
 */
export function decideAgentRoute(input: RouteInput): AgentRouteDecision {
  const { userText, creativeSkill, workflow } = input;
  const text = maskRequestQuotedContent(userText);
  const owned = (
    artifact: string,
    requiredCapabilities: readonly RouteCapability[],
    members: Partial<AgentRoute> = {},
  ): AgentRouteDecision => ({
    kind: 'owned-route',
    route: { routeKind: 'direct', routeOwner: 'direct', artifact, requiredCapabilities, ...members },
  });
  if (input.environmentCheck) return owned('model.environment-check', ['canvas']);
  if (input.maintenanceArtifact) return owned(input.maintenanceArtifact, ['canvas']);
  if (forbidsToolUse(text)) return owned('general', []);
  const kind = requestKind(text);
  if (kind === 'canvas.drawing' || kind === 'canvas.text-generation') return owned(kind, ['canvas']);
  if (kind === 'text.planning') return owned(kind, requestsCanvasTextOutput(text) ? ['canvas'] : []);
  const { skillId } = creativeSkill ?? {};
  if (creativeSkill?.status === 'selected' && skillId) {
    const work = requestedMediaMethod(text) ?? (requestsMediaInspectionOnly(text) && 'media.inspection');
    // The media work found names the artifact, and the skill's id stands in where there is none.
    // `work` may be false, so `||` is needed here.
    const artifact = skillId === 'refactoring-ui' ? skillId : work || skillId;
    const needed = input.skillCapabilities?.(skillId, text) ?? ['canvas'];
    return owned(artifact, needed, { routeOwner: 'skill-owned', creativeSkill });
  }
  if (kind === 'capability.build') return owned(kind, ['canvas']);
  if (requestsCustomNode(text)) return owned('canvas.custom-node', ['canvas', 'capability']);
  const method = requestedMediaMethod(text);
  // A medium may be named only to be looked at: then the route is inspection, whatever method was
  // recognised.
  if (method && isInspectionOnlyRequest(text)) return owned('media.inspection', ['canvas', 'media']);
  if (method) {
    const withClip = mediaRouteNeedsClip(method, text) ? (['clip'] as const) : [];
    return owned(method, ['canvas', 'media', ...withClip]);
  }
  if (COMFY.test(text))
    return owned('comfyui-workflow', ['canvas', 'comfyui'], { routeOwner: 'comfy-specialist' });
  if (kind === 'application.configuration' || kind === 'model.configuration') return owned(kind, ['canvas']);
  if (INTO_CLIPS.test(text)) return owned('clip.attach', ['canvas', 'clip']);
  // With a workflow at hand, file and inspection requests are left to it.
  if (!workflow && (kind === 'workspace.read' || kind === 'workspace.write')) {
    return owned(kind, ['canvas', 'capability']);
  }
  if (!workflow && requestsMediaInspectionOnly(text)) return owned('media.inspection', ['canvas', 'media']);
  const isUnclear = creativeSkill?.status === 'conflict' || creativeSkill?.status === 'disabled';
  // Comes before the workflow, so an unsettled skill choice goes to the direct owner even when
  // there is one.
  if (isUnclear) return { kind: 'delegate-router', expectedOwner: 'direct', workflow };
  if (workflow) return { kind: 'delegate-router', expectedOwner: 'staged-workflow', workflow };
  return owned('general', []);
}

const NO = '(?:不要|不|无需|禁止|别|停止)';
/**
 * The medium may be missing in the second form, so a bare 不要生成 is enough. Without the g flag,
 * test() keeps no position between clauses.
 */
const FORBIDS_MAKING = new RegExp(
  [
    `${NO}(?:再|需|要|进行|执行|调用|使用|任何|外部|本地|付费|的){0,6}(?:媒体|图片|视频|短片|动画)(?:生成|创作|制作|渲染)`,
    `${NO}(?:再|需|要)?(?:生成|创作|制作|渲染)(?:任何)?(?:媒体|图片|视频|短片|动画)?`,
    String.raw`\b(?:do not|don['’]t|never)\s+(?:generate|render|create)\b`,
  ].join('|'),
  'iu',
);
const MAKES = /生成|制作|创作|渲染|\b(?:generate|render|create)\b/iu;

/**
 * True only if a clause forbids making and no other clause asks for it. 不要生成图片，说说你的想法 gives true;
 * 不要生成视频，生成一张封面 gives false, as the second clause still makes something.
 */
export function forbidsMediaGeneration(text: string): boolean {
  const all = clauses(text);
  const others = all.filter((clause) => !FORBIDS_MAKING.test(clause));
  return others.length < all.length && !others.some((clause) => MAKES.test(clause));
}

const CUTS = '(?:剪辑|合成|拼接|裁剪|导出|输出)';
/**
 * Cut out of a clause before CUTTING is tried, so only verbs that aren't denied or put off remain:
 * 不要剪辑或导出 leaves nothing. replaceAll throws without the g flag.
 */
const NOT_CUT = new RegExp(
  [
    `(?:不要|不需要|无需|无须|别|禁止|停止|暂不|不)(?:再|进行|执行)?(?:对(?:其|它|视频|片段))?${CUTS}(?:[或和及与、]${CUTS}|以及${CUTS}){0,5}`,
    `(?:供|用于|以便|方便|留待)(?:未来|以后|后续)?再?${CUTS}`,
    String.raw`\b(?:do not|don['’]t|no need to)\s+(?:edit|assemble|concat|trim|export)(?:(?:\s+or|\s+and|,)\s+(?:edit|assemble|concat|trim|export)){0,4}`,
  ].join('|'),
  'giu',
);
const CUTTING =
  /剪辑|合成|拼接|裁剪|导出|输出(?:成片|视频|文件)|(?:编辑|编排|制作).{0,12}时间线|\b(?:edit|assemble|concat|trim|export)\b/iu;

export const requestsEditingOrExport = (text: string): boolean =>
  clauses(text).some((clause) => CUTTING.test(clause.replaceAll(NOT_CUT, '')));

/**
 * For 生成一段视频，导出成片 the artifact 'video.generate' needs the clip tools, because the second clause
 * exports. 'image.generate' with the same text doesn't, and 'video.edit' fails the pattern at
 * once.
 */
export function mediaRouteNeedsClip(artifact: string, text: string): boolean {
  if (!/^(?:image|video|audio|3d)(?:\.generate)?$/u.test(artifact)) return false;
  return INTO_CLIPS.test(text) || (artifact.startsWith('video') && requestsEditingOrExport(text));
}

const SHOTS = /(?:生成|制作|创作|渲染)[^。！？.!?\n]{0,32}(?:片段|镜头|shot)/iu;
const ABOUT_FILM = /视频|成片|画面|时长|\d\s*(?:秒|分钟|帧|s\b|sec|k\b)|竖屏|横屏/iu;

/**
 * Goes from the plainest sign to the weakest: an outright video, a method named explicitly, an
 * operation read from the wording, and last a guess from shots.
 */
export function requestedMediaMethod(text: string): string | undefined {
  if (requestsDrawingNodeEdit(text) || requestsCustomNode(text)) return undefined;
  if (requestsVideoOutright(text)) return 'video.generate';
  const named = explicitMediaMethod(text) ?? requestedOperationIntent(text);
  // A recognised method stands even beside a ban on making; the ban only keeps the guess below
  // from being tried.
  if (named || forbidsMediaGeneration(text)) return named;
  const rest = clauses(text)
    .filter((clause) => !FORBIDS_MAKING.test(clause))
    .join('，');
  // All three signs are needed. 制作三个镜头，每个5秒，导出成片 has the shots, a length and an export, so it is a
  // video; without the export it stays undecided.
  return SHOTS.test(rest) && ABOUT_FILM.test(rest) && requestsEditingOrExport(rest)
    ? 'video.generate'
    : undefined;
}
