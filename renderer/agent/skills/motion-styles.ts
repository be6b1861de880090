// Skills that teach the agent a style of motion or drawing, and the styles that each of them has.
import { failure } from '../../../config/contracts/failure.ts';
import { isNonBlank, isObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import {
  type ComposerRequest,
  type ComposerTarget,
  sendComposerRequest,
} from '../../chat/composer-request.ts';
import { pause } from '../../persistence/pause.ts';
import remoteSources from './motion-remote-sources.json' with { type: 'json' };
import { presentSkill } from './skill-presentation.ts';
import { type SkillRequest, skillRequestText } from './skill-requests.ts';

export interface MotionSkill {
  name: string;
  label: string;
  /** Its styles are scripts. */
  codeAnimation?: true;
  /** Its one card is what the catalogue knows of it. */
  useCatalogPreview?: true;
  /** Also offered as a style of drawings. */
  drawingStyle?: true;
}

/**
 * Only id, title and category are checked when a file is read; the other fields are taken as they
 * stand. Several may name a recipe, and then localStyle goes before recipePath and that before
 * recipeUrl.
 */
export interface MotionStyleCard {
  id: string;
  title: string;
  category: string;
  recipePath?: string;
  editablePath?: string;
  scenePath?: string;
  recipeUrl?: string;
  previewUrl?: string;
  sourceUrl?: string;
  catalogImage?: string;
  catalogVideo?: string;
  /**
   * An entry becomes an address only with a revision of 40 hexadecimal digits; without one it
   * stays a plain name.
   */
  runtime?: { kind: string; entryCandidates?: string[]; revision?: string; localFiles?: string[] };
  localStyle?: { recipe: File; video?: File };
  /**
   * Set by the loader to the file that the card was read from, whatever the file itself says.
   */
  indexPath?: string;
  illustrations?: { src: string; label: string }[];
}

export interface MotionNode {
  nodeId: string;
  nodeType?: string;
  projectId?: string;
  canvasId?: string;
}

/**
 * Turns the marks into keys that are true: 'codeAnimation' and 'drawingStyle' give an object with
 * both set and useCatalogPreview absent. The type takes the marks from MotionSkill, so a misspelt
 * one doesn't compile.
 */
const skill = (
  name: string,
  label: string,
  ...marks: Exclude<keyof MotionSkill, 'name' | 'label'>[]
): MotionSkill => ({
  name,
  label,
  ...Object.fromEntries(marks.map((mark) => [mark, true])),
});

/**
 * The name is the key by which the other functions here find a skill, so it must be the name under
 * which its files are read.
 */
export const MOTION_SKILLS: readonly MotionSkill[] = [
  skill('video-shotcraft', '产品镜头', 'codeAnimation'),
  skill('mg-styles-15', 'MG 风格动画', 'codeAnimation'),
  skill('fabrio-narration-motion', '口播动效', 'codeAnimation'),
  skill('fabrio-topic-explainer', '主题解说', 'codeAnimation'),
  skill('fabrio-paper-cut-motion', '剪纸动画', 'codeAnimation', 'drawingStyle'),
  skill('fabrio-code-animation', '代码动画风格', 'codeAnimation', 'drawingStyle'),
  skill('digital-drawing-timelapse', '绘画延时', 'useCatalogPreview'),
  skill('handdrawn-product-poster-motion', '手绘海报', 'useCatalogPreview', 'drawingStyle'),
  skill('live-sketch-motion', '手绘显影', 'useCatalogPreview'),
  skill('handdrawn-live-video-generator', '手绘实拍', 'useCatalogPreview'),
  skill('silkscreen-decorative-illustration-short', '丝印插画', 'useCatalogPreview', 'drawingStyle'),
  skill('line-doodle-explainer-generator', '线条图解', 'useCatalogPreview', 'drawingStyle'),
  skill('paper-collage-explainer-generator', '纸拼贴', 'useCatalogPreview', 'drawingStyle'),
];
const INDEX = 'resources.json';
/**
 * One level below resources and no dots in the name, so a section can't point to another folder.
 */
const SECTION = /^resources\/[a-z0-9-]+\.json$/;
const MOST_SECTIONS = 20;
const REVISION = /^[0-9a-f]{40}$/;
/**
 * Asks for at least one folder: demos/a/b.tsx fits, demos/b.tsx doesn't. Folder names have no
 * dots, which rules out steps upwards.
 */
const ENTRY = /^demos\/(?:[\w-]+\/)+[\w.-]+\.tsx$/;
const NOT_READY = 'AGENT_CHAT_NOT_READY';
/**
 * With a pause of 200 ms this makes at most 75 further attempts. The time that the attempts
 * themselves take isn't counted.
 */
const PATIENCE_MS = 15_000;
const PAUSE_MS = 200;

export const isMotionSkill = (name: string): boolean => MOTION_SKILLS.some((known) => known.name === name);

export async function readSkillFile(name: string, path: string): Promise<string> {
  const backend = getLocalBackend();
  // Asked first, so that a backend without this method gives an error with a name of its own.
  if (!backend.offers('skillFileContent')) throw new Error('motion_skill_files_unreadable');
  return textOf(objectOf(await backend.skillFileContent({ name, path })).content);
}

/** Whether others have written what agents are told of it, as on a market. */
export async function isStyleOfOthers(
  name: string,
  { indexPath, recipePath, editablePath, scenePath }: MotionStyleCard,
): Promise<boolean> {
  // Includes the index, because the title and category of a card come from there and also reach
  // the agent.
  const paths = [indexPath, recipePath, editablePath, scenePath].filter(isNonBlank);
  // Calls the backend directly: readSkillFile returns the content alone and would lose the mark of
  // who wrote it.
  const read = await Promise.all(
    // One that isn't there keeps nobody from using the rest.
    paths.map((path) =>
      getLocalBackend()
        .skillFileContent({ name, path })
        .catch(() => undefined),
    ),
  );
  // One marked file is enough for the whole style to count as written by others.
  return read.some((file) => objectOf(file).ofOthers === true);
}

/**
 * Knows three forms: a card made from the catalogue, one file with all cards, or an index that
 * names sections with cards of their own.
 */
export async function loadMotionSkillResources(name: string): Promise<MotionStyleCard[]> {
  if (MOTION_SKILLS.find((known) => known.name === name)?.useCatalogPreview) {
    const { title, cover, video } = presentSkill(name);
    // The recipe is the skill's own SKILL.md, so the agent is sent to its instructions like to
    // those of another style.
    const card = { id: name, title, category: '手绘与插画', recipePath: 'SKILL.md', catalogImage: cover };
    return [{ ...card, ...(video && { catalogVideo: video }) }];
  }
  const read = async (path: string): Promise<unknown> => JSON.parse(await readSkillFile(name, path));
  const index = await read(INDEX);
  // An index without sections is itself the list of cards. A malformed one goes the same way and
  // is refused by the check in cardsIn.
  if (!isObject(index) || index.version !== 1 || !Array.isArray(index.sections)) return cardsIn(index, INDEX);
  const paths = index.sections.map((section) => textOf(objectOf(section).path));
  // All paths are checked before the first is read, so one bad path stops the load with nothing
  // fetched.
  if (paths.length > MOST_SECTIONS || !paths.every((path) => SECTION.test(path))) {
    throw new Error('motion_sections_invalid');
  }
  // Read side by side, yet the cards keep the order in which the index lists the sections.
  const sections = await Promise.all(paths.map(async (path) => cardsIn(await read(path), path)));
  return sections.flat();
}

/**
 * One card without an id, title or category makes the whole file invalid; it isn't skipped.
 */
function cardsIn(file: unknown, indexPath: string): MotionStyleCard[] {
  const isCard = (card: unknown) =>
    isObject(card) && [card.id, card.title, card.category].every((text) => isNonBlank(text));
  if (!isObject(file) || file.version !== 1 || !Array.isArray(file.cards) || !file.cards.every(isCard)) {
    throw new Error('motion_resources_invalid');
  }
  // The path comes last in the spread, so a file can't name another origin for its cards.
  // isStyleOfOthers relies on it.
  return listOf(file.cards).map((card) => ({ ...(card as MotionStyleCard), indexPath }));
}

type RemoteKind = 'media' | 'source' | 'recipe';
/**
 * For each kind, the beginnings that an address may have.
 */
const ALLOWED: Readonly<Record<RemoteKind, readonly string[]>> = remoteSources;

/** Nothing for an address that no shipped style may name. */
export function allowedMotionResourceUrl(url: string | undefined, kind: RemoteKind): string | undefined {
  // Tested first because the constructor throws on a malformed address, and callers expect
  // undefined.
  if (!url || !URL.canParse(url)) return undefined;
  // Parsing resolves steps such as "/../", so the comparison below sees where the address really
  // leads.
  const { href, username, password } = new URL(url);
  // Returns the parsed form and not the text that was given, so what gets fetched is exactly what
  // was compared.
  return !username && !password && ALLOWED[kind].some((start) => href.startsWith(start)) ? href : undefined;
}

export function motionRecipeSourceUrl(
  skillName: string,
  { runtime }: Pick<MotionStyleCard, 'runtime'>,
  entry: string,
): string | undefined {
  const revision = runtime?.revision ?? '';
  const [start] = ALLOWED.recipe;
  // The entry must be one that the card lists, and both parts must have the expected form before
  // they are put into an address.
  const isPinned = runtime?.entryCandidates?.includes(entry) && REVISION.test(revision) && ENTRY.test(entry);
  if (skillName !== 'video-shotcraft' || !isPinned || !start) return undefined;
  // For the entry demos/a/b.tsx this gives the first allowed beginning, the revision, a slash and
  // the entry. The result passes the general check once more.
  return allowedMotionResourceUrl(`${start}${revision}/${entry}`, 'recipe');
}

/** To the conversation of the node's canvas, or to that of where the user is. */
export async function sendSkillRequestToAgent(
  skillName: string,
  { told, ...asked }: SkillRequest,
  node?: MotionNode,
  submit?: boolean,
  attachments: readonly File[] = [],
): Promise<void> {
  const { nodeId = '', nodeType = 'skill', projectId, canvasId } = node ?? {};
  // Both ids are needed to name a canvas; with one of them missing the request goes to the current
  // conversation.
  const target: ComposerTarget =
    projectId && canvasId ? { surface: 'canvas', projectId, canvasId } : { surface: 'current' };
  // Stands before what the skill says, so the agent knows the node first. Left out when there is
  // no node.
  const about = nodeId ? [`以当前画布节点 ${nodeId} 和其真实输入为上下文。`] : [];
  // The keys for submit and files appear only if they were given: submit false is passed on,
  // undefined is not.
  const request: ComposerRequest = {
    target,
    nodeId: nodeId || 'capability-market',
    nodeType,
    prompt: skillRequestText(skillName, { ...asked, told: [...about, ...told] }),
    ...(submit !== undefined && { submit }),
    ...(attachments.length > 0 && { attachmentFiles: attachments }),
  };
  // The composer reports a failed delivery in its answer instead of throwing, so it is turned into
  // an error here for the callers.
  const { deliveryError } = await delivered(request);
  if (deliveryError) throw failure(deliveryError.code, deliveryError.values);
}

/** Nobody may have looked at the conversation yet: then it is opened first. */
async function delivered(request: ComposerRequest): Promise<ComposerRequest> {
  let answer = sendComposerRequest(request);
  // Success and every other error return at once; waiting helps only with a conversation that
  // isn't ready.
  if (answer.deliveryError?.code !== NOT_READY) return answer;
  // An empty prompt to the same target opens the conversation without giving it anything to do.
  sendComposerRequest({ target: request.target, prompt: '' });
  // Ends as soon as the answer is something other than not ready, be it success or another error.
  // When the time is up, the last answer goes back with its error.
  for (let waited = 0; waited < PATIENCE_MS && answer.deliveryError?.code === NOT_READY; waited += PAUSE_MS) {
    await pause(PAUSE_MS);
    answer = sendComposerRequest(request);
  }
  return answer;
}
