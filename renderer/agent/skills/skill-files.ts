// Which files of a skill are read along with its instructions, and the proof that they are those of the catalogue.
import { failure } from '../../../config/contracts/failure.ts';
import { isDigest, isNonBlank } from '../../../config/contracts/json-values.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import { utf8Length } from '../../../config/contracts/values/utf8-length.ts';
import { requestsDrawingNodeEdit } from '../intent/canvas-requests.ts';

export interface SkillFileRead {
  /** Of the skill. */
  readonly name: string;
  readonly path: string;
  readonly size: number;
  readonly sha256: string;
  readonly content: string;
}

type ReferenceRule = readonly [path: string, words: RegExp];

export const DIRECTOR_STAGE_REFERENCE_RULES: readonly ReferenceRule[] = [
  ['references/blocking.md', /调度|走位|站位|场面|blocking/i],
  ['references/camera-language.md', /相机|机位|镜头|运镜|camera|shot/i],
  ['references/motion-craft.md', /动作|运动|动画|motion|animation/i],
  ['references/object-construction.md', /道具|物体|模型|构建|prop|object|model/i],
  ['references/visual-verification.md', /快照|视觉|核验|验证|对比|snapshot|visual|verif/i],
];

/** Of the other skills that bring files for some requests only. */
export const SKILL_REFERENCE_RULES: Readonly<Record<string, readonly ReferenceRule[]>> = {};

const chosen = (rules: readonly ReferenceRule[], text: string): string[] =>
  rules.filter(([, words]) => words.test(text)).map(([path]) => path);

/** Of the skills that go with an editor. */
export function pluginSkillReferenceFiles(skillId: string, text: string): string[] {
  if (skillId === 'director-stage') return chosen(DIRECTOR_STAGE_REFERENCE_RULES, text);
  const isDrawing = skillId === 'canvas-operations' && requestsDrawingNodeEdit(text);
  return isDrawing ? ['references/editable-drawing.md'] : [];
}

export const skillReferenceFiles = (skillId: string, text: string): string[] =>
  chosen((Object.hasOwn(SKILL_REFERENCE_RULES, skillId) && SKILL_REFERENCE_RULES[skillId]) || [], text);

/** What an agent is told to follow has to be what the user has switched on. */
export function verifySkillFileRead(
  read: SkillFileRead,
  expected: Pick<SkillFileRead, 'name' | 'path'>,
  catalogueSkillDigest: string | undefined,
): SkillFileRead {
  if (read.name !== expected.name || read.path !== expected.path) throw failure('AGENT_SKILL_PATH_INVALID');
  if (!isNonBlank(read.content)) throw failure('AGENT_SKILL_CONTENT_INVALID');
  const told = digestOf(read.sha256);
  if (!told) throw failure('AGENT_SKILL_HASH_INVALID');
  if (read.size !== utf8Length(read.content)) throw failure('AGENT_SKILL_SIZE_INVALID');
  const sha256 = sha256Hex(read.content);
  if (told !== sha256) throw failure('AGENT_SKILL_HASH_INVALID');
  if (read.path === 'SKILL.md' && digestOf(catalogueSkillDigest) !== sha256) {
    throw failure('AGENT_SKILL_CATALOG_INTEGRITY_INVALID');
  }
  return { ...read, sha256 };
}

function digestOf(value: unknown): string | undefined {
  const lower = typeof value === 'string' ? value.toLowerCase() : undefined;
  return isDigest(lower) ? lower : undefined;
}
