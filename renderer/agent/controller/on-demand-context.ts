// What whoever works gets to read besides: only what its request speaks of.
import { isText, type JsonObject, listOf } from '../../../config/contracts/json-values.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import type { WorkflowStageReference } from './plans/stage-references.ts';
import type { ControllerRole, RoleTexts } from './roles.ts';

/**
 * One document picked for a request. The hash is taken of `content` exactly as it is handed over,
 * so trimming or changing the text afterwards would part the two.
 */
export interface KnowledgeProfile {
  readonly id: string;
  readonly path: string;
  readonly content: string;
  readonly sha256: string;
}

/** They do the work, whichever part of it. */
const WORKERS: readonly ControllerRole[] = ['executor', 'media-agent', 'comfyui-agent'];
/**
 * Matched anywhere in the request and without regard to case, so "Retrying" counts as a retry. One
 * request may hit several rows, and the order here is the order of the result. None carries the
 * `g` flag: with it, `test` would remember its place from one request to the next.
 */
const SUBJECTS: readonly (readonly [id: string, words: RegExp])[] = [
  ['provider-failures', /失败|错误|重试|中断|超时|恢复|fail|error|retry|timeout|recover/i],
  [
    'media-evidence',
    /图片|图像|视频|音频|剪辑|字幕|导出|生成|媒体|snapshot|image|video|audio|clip|caption|export|render/i,
  ],
  ['model-routing', /模型|生成|制作|影片|短片|工作流|comfy|provider|本地|云端|model|workflow|local|cloud/i],
];

/**
 * Routers and planners get nothing, whatever the request says. For the others a matching subject
 * must have its document: an absent or empty one throws with the subject's id, so that no role
 * works on without knowing that something is lacking.
 */
export function selectKnowledgeProfiles(
  role: ControllerRole,
  request: string,
  { knowledge, documents }: Pick<RoleTexts, 'knowledge' | 'documents'>,
): KnowledgeProfile[] {
  if (role === 'router' || role === 'planner') return [];
  return SUBJECTS.filter(([, words]) => words.test(request)).map(([id]) => {
    const path = knowledge[id] ?? '';
    const content = documents[path];
    if (!content) throw new Error(`AGENT_KNOWLEDGE_PROFILE_MISSING:${id}`);
    return { id, path, content, sha256: sha256Hex(content) };
  });
}

export interface LoadedSkill {
  readonly id: string;
  /** Absent for one that was only found to fit. */
  readonly content?: string;
}

export interface OnDemandParts {
  readonly knowledge?: readonly KnowledgeProfile[];
  readonly skills?: readonly LoadedSkill[];
  readonly references?: readonly Pick<WorkflowStageReference, 'path' | 'content'>[];
  /** The skill that the request is a job for. */
  readonly creativeSkill?: string | undefined;
}

const SKILLS = 'skills/';
/**
 * Cuts from the first `/references/` to the end, which leaves the name of the skill that the file
 * belongs to.
 */
const REFERENCE = /\/references\/.*$/;

/**
 * Content is written out for the chosen skill, for a reference file, and for an id outside
 * `skills/`; all else becomes a pointer to read it by. `skills/film/references/light.md` gives the
 * name `film` and is whole even if `comic` was chosen. Without content even the chosen skill is
 * only pointed to.
 */
function skillText({ id, content = '' }: LoadedSkill, creativeSkill: string | undefined): string {
  const name = id.replace(SKILLS, '').replace(REFERENCE, '');
  const isWhole = !id.startsWith(SKILLS) || name === creativeSkill || REFERENCE.test(id);
  if (isWhole && content) return `On-demand skill ${id}:\n${content}`;
  return `On-demand skill ${id}: the skill "${name}" may fit. Read its SKILL.md through skill.read_file when its detailed instructions are needed; skill.catalog discovers all enabled skills.`;
}

/**
 * Knowledge goes to whichever role is asked for, skills and references to workers alone. Parts are
 * parted by a blank line, and with none the result is empty.
 */
export const onDemandContext = (
  { knowledge = [], skills = [], references = [], creativeSkill }: OnDemandParts,
  role: ControllerRole = 'executor',
): string =>
  [
    ...knowledge.map(({ path, content }) => `On-demand knowledge ${path}:\n${content}`),
    ...(WORKERS.includes(role) ? skills.map((skill) => skillText(skill, creativeSkill)) : []),
    ...(WORKERS.includes(role)
      ? references.map(({ path, content }) => `Current-stage reference ${path}:\n${content}`)
      : []),
  ]
    .filter(Boolean)
    .join('\n\n');

/** Beside the skill that was chosen. */
export const fittingSkills = (decision: JsonObject | undefined): LoadedSkill[] =>
  listOf(decision?.candidates)
    .filter((id) => isText(id) && id !== decision?.skillId)
    .map((id) => ({ id: `${SKILLS}${String(id)}` }));
