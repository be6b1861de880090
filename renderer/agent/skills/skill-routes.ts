// Which skill a request is a job for: its words decide, before a turn with a provider is spent on it. Who names a skill gets it.
import { type CleanupSkill, mediaCleanupSkillRoutes } from '../intent/media-cleanup.ts';
import { explicitSkillCommand } from './skill-commands.ts';
import { SKILL_CATALOG } from './skill-presentation.ts';

export interface CreativeSkillRoute {
  /** The skill's name. */
  readonly id: string;
  readonly version: string;
  /** The highest of several wins, and among equals the first. */
  readonly priority: number;
  readonly triggers: readonly RegExp[];
  /**
   * Looked at only after the checks for disabled and rival skills.
   */
  readonly excludes: readonly RegExp[];
  readonly requiredCapabilities?: readonly string[];
}

/**
 * `skillId` is set only when the status is 'selected'; the others name what they concern in
 * `candidates`, which is empty for 'none'. `version` can be missing even for a selected skill: the
 * host also selects installed ones that have no route.
 */
export interface CreativeSkillDecision {
  readonly status: 'selected' | 'disabled' | 'conflict' | 'none';
  readonly skillId?: string;
  readonly version?: string;
  readonly candidates: readonly string[];
  readonly reason:
    | 'explicit-command'
    | 'explicit-skill-disabled'
    | 'explicit-workflow-intent'
    | 'semantic-skill-disabled'
    | 'creator-vs-official-brand-intent'
    | 'no-semantic-match'
    | 'priority'
    | 'semantic-match';
}

const VERSION = '1.0.0';
const WORKFLOW = /工作流|分阶段流程|staged workflow/iu;
/** A film of a creator and one of the brand itself are made quite differently: nobody guesses which is meant. */
const RIVALS = ['koc-video', 'brand-ad'];

/**
 * An empty text has to give no pattern, as an empty expression matches everything and would
 * exclude the skill from each request. The flags leave out `g`: with it, `test` would carry its
 * position over from one request to the next.
 */
function route(id: string, priority: number, triggers: string, excludes = ''): CreativeSkillRoute {
  const patterns = (text: string) => (text ? [new RegExp(text, 'iu')] : []);
  return { id, version: VERSION, priority, triggers: patterns(triggers), excludes: patterns(excludes) };
}

/**
 * Up to eight characters, but no line break, may stand between two words of a trigger.
 */
const after = '.{0,8}';

/** Their order decides between equals. */
export const CREATIVE_SKILL_ROUTES: readonly CreativeSkillRoute[] = [
  ...mediaCleanupSkillRoutes(SKILL_CATALOG.skills as readonly CleanupSkill[]),
  route('video-deconstruct', 100, `拆解|逐镜|复刻${after}(?:视频|短片)|deconstruct|shot.by.shot`),
  route(
    'refactoring-ui',
    95,
    String.raw`网页原型|界面原型|交互式?原型|(?:interactive|web|website|ui)\s+prototype|prototype\s+(?:of|for)\s+(?:an?\s+)?(?:website|web app|interface)`,
  ),
  route('ui-motion', 90, `ui${after}(?:动效|动画|motion)|界面${after}(?:动效|动画)|交互演示`),
  route('cinematic-title-sequence', 80, '片头|片名|标题序列|演职员|title sequence|opening credits'),
  route('cool-music-video', 70, String.raw`\bmv\b|音乐视频|卡点|节拍驱动|music video`),
  route(
    'anime-game-pv',
    60,
    `动漫${after}(?:pv|宣传)|游戏${after}(?:pv|角色宣传)|二次元${after}(?:pv|短片)|anime|game pv`,
  ),
  route('education-studio', 50, '教学|课程|科普|知识讲解|education|tutorial'),
  route(
    'nimbra-visual-design',
    40,
    `hud|动态字体|文字追踪|logo${after}(?:动效|动画)|视觉特效|moving typography`,
  ),
  route('koc-video', 30, 'koc|种草|测评|开箱|口播|达人|第一人称|testimonial', '官方品牌|品牌官方|tvc'),
  route(
    'brand-ad',
    20,
    String.raw`品牌广告|产品广告|官方品牌|品牌官方|\btvc\b|brand ad|product hero`,
    'koc|种草|达人|开箱|测评',
  ),
];

/** Without a set of names, every skill counts as one that may be used. */
export function routeCreativeSkill(
  text: string,
  enabledSkillIds?: ReadonlySet<string>,
  routes = CREATIVE_SKILL_ROUTES,
): CreativeSkillDecision {
  // Without a set everything is enabled; an empty set enables nothing.
  const isEnabled = (id: string) => enabledSkillIds?.has(id) ?? true;
  const named = explicitSkillCommand(text);
  // The comparison minds upper and lower case. A name without a route falls through to the words.
  const own = routes.find(({ id }) => id === named);
  if (own) {
    return isEnabled(own.id)
      ? selected(own, [own], 'explicit-command')
      : { status: 'disabled', candidates: [own.id], reason: 'explicit-skill-disabled' };
  }
  // Stands after the named skill, so that "$video-deconstruct 工作流" still gets its skill.
  if (WORKFLOW.test(text)) return { status: 'none', candidates: [], reason: 'explicit-workflow-intent' };
  const speaksOf = (patterns: readonly RegExp[]) => patterns.some((pattern) => pattern.test(text));
  const matching = routes.filter(({ triggers }) => speaksOf(triggers));
  const usable = matching.filter(({ id }) => isEnabled(id));
  // Disabled matches are reported only if no usable one is left; otherwise the usable ones go on
  // without them.
  if (matching.length > 0 && usable.length === 0) {
    return { status: 'disabled', candidates: idsOf(matching), reason: 'semantic-skill-disabled' };
  }
  // Has to come before the exclusions. For "开箱，官方品牌" each rival excludes the other, and both would
  // drop out as if nothing had matched; for "品牌广告加测评" only "koc-video" would be left and win
  // unasked. A conflict also goes before any higher priority.
  if (RIVALS.every((rival) => usable.some(({ id }) => id === rival))) {
    return { status: 'conflict', candidates: RIVALS, reason: 'creator-vs-official-brand-intent' };
  }
  const fitting = usable.filter(({ excludes }) => !speaksOf(excludes));
  const [first, ...others] = fitting;
  // Also reached when triggers matched but the exclusions removed every match.
  if (!first) return { status: 'none', candidates: [], reason: 'no-semantic-match' };
  // The strict `>` keeps the earlier route between equals. "拆解这支 MV" compares 100 with 70 and
  // takes "video-deconstruct".
  const best = others.reduce((found, each) => (each.priority > found.priority ? each : found), first);
  return selected(best, fitting, others.length > 0 ? 'priority' : 'semantic-match');
}

const idsOf = (routes: readonly CreativeSkillRoute[]) => routes.map(({ id }) => id);

const selected = (
  { id, version }: CreativeSkillRoute,
  considered: readonly CreativeSkillRoute[],
  reason: CreativeSkillDecision['reason'],
): CreativeSkillDecision => ({
  status: 'selected',
  skillId: id,
  version,
  candidates: idsOf(considered),
  reason,
});
