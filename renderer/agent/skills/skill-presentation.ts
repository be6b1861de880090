// What a skill looks like wherever it is shown: what comes with the application knows of it, else what its own package says.
import catalog from '../../../config/skill-presentations.json' with { type: 'json' };
import { toRelativeAssetPath } from '../../settings/application-assets.ts';
import type { CleanupSkill } from '../intent/media-cleanup.ts';

interface CatalogEntry extends CleanupSkill {
  readonly category: string;
  /**
   * Only a literal `true` counts; `presentSkill` turns anything else into false.
   */
  readonly isNew?: unknown;
  /** Below "/skill-previews/"; empty without one. */
  readonly cover: string;
  readonly video?: string;
  readonly source?: string;
}

/**
 * `cover` is empty when there is no picture. `category` and `isNew` are left out altogether for a
 * skill that the catalogue doesn't list.
 */
export interface SkillPresentation {
  title: string;
  summary: string;
  cover: string;
  video?: string;
  category?: string;
  isNew?: boolean;
}

/**
 * The cast checks nothing at run time: a wrong shape in the JSON shows only where an entry is
 * used.
 */
export const SKILL_CATALOG = catalog as unknown as { readonly skills: readonly CatalogEntry[] };

const GENERIC_SUMMARY = '按照该 Skill 的完整流程完成创作并交付可核验结果。';

/**
 * Keys must equal the skill names exactly. A summary here goes before the package's own, whereas a
 * title gives way to the catalogue's. A key alone also promises a picture: without a catalogue
 * cover, `presentSkill` points to one named after it.
 */
export const SKILL_PRESENTATIONS: Readonly<Record<string, { title: string; summary: string }>> = {
  'anime-game-pv': { title: '二次元与游戏角色宣传', summary: '制作连贯的二次元或游戏角色宣传短片。' },
  'brand-ad': { title: '品牌广告', summary: '制作基于品牌与产品素材的官方宣传短片。' },
  'canvas-operations': { title: '画布操作', summary: '安全读取、编辑并核验当前 Fabrio工程。' },
  'cinematic-title-sequence': {
    title: '影视片头与概念预告',
    summary: '制作电影感片头、标题序列与概念预告。',
  },
  'clip-studio': { title: '剪辑台操作', summary: '读取、剪辑并核验当前工程的多轨时间线。' },
  'comfyui-nimbra': {
    title: 'ComfyUI Nimbra 工作流',
    summary: '核验并运行当前工程绑定的本地 ComfyUI Nimbra 工作流。',
  },
  'cool-music-video': { title: '潮流音乐视频', summary: '制作短时长、节奏驱动的音乐视频。' },
  'director-stage': { title: '导演台操作', summary: '编辑导演台场景、机位、角色动作与镜头路径。' },
  'education-studio': { title: '教学演示', summary: '围绕教学目标制作课程、科普与评量内容。' },
  'nimbra-visual-design': { title: 'Nimbra 视觉设计', summary: '完成字体包装、技术视觉与手绘融合设计。' },
  'fabrio-code-animation': {
    title: '代码动画风格',
    summary: '用代码绘制简短的动画标题与标签，文字、配色和语言都可以随时更换。',
  },
  'koc-video': { title: '达人种草视频', summary: '制作创作者口吻的种草、开箱与测评视频。' },
  'model-adapter-builder': {
    title: '接入本地模型',
    summary: '为这台电脑上还没有程序可用的模型编写并验证运行程序。',
  },
  'ui-motion': { title: '界面与品牌动效', summary: '制作真实界面演示、品牌动效与交互动效。' },
  'video-deconstruct': { title: '视频拆解', summary: '按镜头、节奏、声音与视觉证据拆解参考视频。' },
};

/** `scripts/make-skill-covers.ts` drew one for each. */
const COVERS = '/skill-previews/';

/**
 * A name can be any text, and a plain lookup of "constructor" would find the function that objects
 * inherit. It would then count as built in and get a cover path.
 */
const builtInOf = (name: string) =>
  Object.hasOwn(SKILL_PRESENTATIONS, name) ? SKILL_PRESENTATIONS[name] : undefined;

/** Of any skill, also of one that nobody here has heard of. */
export function presentSkill(name: string, fallbackSummary = ''): SkillPresentation {
  const entry = SKILL_CATALOG.skills.find((skill) => skill.name === name);
  const builtIn = builtInOf(name);
  // `||` rather than `??`, since an empty catalogue cover means none. Without one, "koc-video"
  // gets "/skill-previews/koc-video.webp", and a skill known nowhere gets an empty text.
  const cover = entry?.cover || (builtIn ? `${COVERS}${name}.webp` : '');
  return {
    title: entry?.title || builtIn?.title || name,
    summary: builtIn?.summary || fallbackSummary || GENERIC_SUMMARY,
    cover: cover && toRelativeAssetPath(cover),
    ...(entry?.video && { video: toRelativeAssetPath(entry.video) }),
    ...(entry && { category: entry.category, isNew: entry.isNew === true }),
  };
}
