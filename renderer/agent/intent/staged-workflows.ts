// Films that are made in stages, since one answer can't hold them: which request asks for one, and what its stages are.
import { affirmedClauseMatch } from './clauses.ts';
import { maskRequestQuotedContent } from './quoted-content.ts';
import { isInspectionOnlyRequest } from './tool-refusals.ts';
import { ITSELF, near, OF_IT, rule } from './words.ts';

export interface WorkflowStage {
  readonly id: string;
  readonly goal: string;
}

export interface StagedWorkflow {
  readonly id: string;
  readonly version: string;
  readonly stages: readonly WorkflowStage[];
}

const stagesOf = (goals: Readonly<Record<string, string>>): WorkflowStage[] =>
  Object.entries(goals).map(([id, goal]) => ({ id, goal }));

/** Here people and their agent only agree on something: all others leave their work on the canvas. */
const TALK: readonly string[] = ['brief', 'music-prep'];
export const leavesWork = (stageId: string): boolean => !TALK.includes(stageId);

const POST = '按顺序放到时间线，调整节奏、字幕与声音，导出成片';

export const STAGED_WORKFLOWS: readonly StagedWorkflow[] = [
  {
    id: 'drama-series',
    version: '1',
    stages: stagesOf({
      script: '写出剧本：人物、场景、对白和每一场的作用',
      storyboard: '把剧本拆成镜头，写明景别、动作和时长',
      'character-anchor': '做出人物与场景的定妆图，供后面的镜头沿用',
      shots: '按分镜生成每个镜头',
      audio: '配音、音效与音乐',
      post: POST,
    }),
  },
  {
    id: 'ad-tvc',
    version: '1',
    stages: stagesOf({
      brief: '确定卖点、受众、时长和一句话创意',
      storyboard: '把创意拆成镜头，写明画面、文字和时长',
      'product-asset': '准备产品与场景的素材图，外观与实物一致',
      shots: '按分镜生成每个镜头',
      audio: '旁白、音效与音乐',
      post: POST,
    }),
  },
  {
    id: 'mv',
    version: '1',
    stages: stagesOf({
      'music-prep': '确认歌曲、段落和节拍',
      concept: '写出画面概念，并按段落分配镜头',
      'performer-anchor': '做出表演者与场景的定妆图，供后面的镜头沿用',
      shots: '按段落生成每个镜头',
      post: POST,
    }),
  },
];

const MAKES = '(?:做|制作|拍摄?|创作|生成|产出|来)';
/** Belongs to such a film, and isn't one. */
const BESIDE =
  '的|卡片|节点|剧本|脚本|文案|方案|标题|海报|封面|图|牌|横幅|语|词|预算|清单|人物|角色|时间|日程|计划|策划|表';
const making = (what: string, english: string) =>
  rule(
    `${MAKES}(?:一|几|两|三|这|\\d)?[部支个条集段]?${near(12)}${what}(?!${BESIDE})`,
    String.raw`\b(?:make|create|produce|shoot)\s+${OF_IT(5)}${english}\b${ITSELF}`,
  );
const ASKED_FOR: readonly (readonly [id: string, words: RegExp])[] = [
  ['drama-series', making('(?:短剧|漫剧|连续剧)', '(?:drama series|short drama|web series)')],
  ['mv', making('(?:MV|音乐视频|音乐短片)', '(?:music video|mv)')],
  ['ad-tvc', making('(?:广告片?|宣传片|TVC)', '(?:commercial|advert(?:isement)?|tvc)')],
];
/** One shot is one shot, whatever film it is for. */
const ONE_SHOT = /单镜头|一个镜头|第.{1,3}镜|\b(?:single|one) shot\b/iu;

export const workflowById = (id: unknown): StagedWorkflow | undefined =>
  STAGED_WORKFLOWS.find((workflow) => workflow.id === id);

export const isWorkflowExemptRequest = (text: string): boolean =>
  ONE_SHOT.test(text) || isInspectionOnlyRequest(text);

/** A skill that was chosen brings its own way. */
export function resolveStagedWorkflow(request: string, hasSkill = false): StagedWorkflow | undefined {
  const text = maskRequestQuotedContent(request);
  if (hasSkill || isWorkflowExemptRequest(text)) return undefined;
  return workflowById(ASKED_FOR.find(([, words]) => affirmedClauseMatch(text, words))?.[0]);
}

export type WorkflowKind =
  { readonly kind: 'workflow'; readonly workflowText: string } | { readonly kind: 'direct' };

const NAMED: readonly (readonly [words: RegExp, workflowText: string, id: string])[] = [
  [/短剧|漫剧|drama/iu, '短剧', 'drama-series'],
  [/广告|brand|product ad/iu, '广告工作流', 'ad-tvc'],
  [/音乐视频|\bmv\b|music video/iu, 'MV 工作流', 'mv'],
];

/** Which kind of film a few words name; nothing when they name none. */
export function requestedWorkflowKind(text: string): WorkflowKind | null {
  const workflowText = NAMED.find(([words]) => words.test(text))?.[1];
  if (workflowText) return { kind: 'workflow', workflowText };
  return /单镜头|single[\s-]shot/iu.test(text) ? { kind: 'direct' } : null;
}

export function workflowIdNamedIn(text: string): string | undefined {
  const found = requestedWorkflowKind(text);
  return found?.kind === 'workflow'
    ? NAMED.find(([, workflowText]) => workflowText === found.workflowText)?.[2]
    : undefined;
}
