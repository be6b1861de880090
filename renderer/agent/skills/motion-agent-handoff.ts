// A chosen style as the agent gets it: what is short enough stands in the words, the rest goes along as files.
import { type DrawingScene, normalizeDrawingScene } from '../../../config/contracts/drawingAnimation.ts';
import { notePasted } from '../../chat/user-writing.ts';
import { translateHere } from '../../i18n/translate.ts';
import {
  allowedMotionResourceUrl,
  isStyleOfOthers,
  loadMotionSkillResources,
  type MotionNode,
  type MotionStyleCard,
  motionRecipeSourceUrl,
  readSkillFile,
  sendSkillRequestToAgent,
} from './motion-styles.ts';

/**
 * The brief refers to the files by name or asset, so the two must be sent together.
 */
export interface MotionStyleHandoff {
  brief: string;
  attachments: File[];
}

export interface HandoffOptions {
  /** As the user changed it. */
  edited?: DrawingScene;
  /** Files can go along: the request is for a canvas of a project. */
  attach?: boolean;
  /**
   * Passed to the download of the sample video only. The other reads run to their end, and the
   * signal is looked at after them.
   */
  signal?: AbortSignal;
}

/**
 * In characters, and applied to the excerpt, not to the file.
 */
const MOST_RECIPE = 7500;
/**
 * A scene isn't shortened to fit, since JSON that is cut off can't be parsed: it stands in the
 * words whole or not at all.
 */
const MOST_SCENE = 10_500;
const MOST_VIDEO = 128 * 1024 * 1024;
/**
 * The last one is what servers send that don't know the type; the ending of the address then
 * decides.
 */
const VIDEO_TYPES = ['video/mp4', 'video/webm', 'application/octet-stream'];
/**
 * Needs a line break after the heading, and allows more words on the same line. Headings of one to
 * five hash signs count.
 */
const SIGNATURE = /^#{1,5}[ \t]+(?:Signature features|视觉特征|风格特征)[^\n]*\n/im;
/**
 * Ends the excerpt at a heading of whatever depth up to five, so a subheading ends it too.
 */
const NEXT_HEADING = /^#{1,5}\s/m;

/**
 * The line breaks at both ends set it apart as a paragraph where it is appended to another
 * request; where it stands by itself it is trimmed.
 */
export const MOTION_TOOL_CHOICE_GUIDANCE = `
按完整配方和用户要求选择工具：原生笔画、逐帧形状或关键帧用 canvas.edit 保存为 drawingScene，再用 video.edit 的 video.draw-animation 导出；配方要求程序化视频合成、三维渲染或二维 Canvas/SVG 脚本时，用 video.render_motion 和相应运行时，保存可编辑动效包并导出。三维工作先读 video-shotcraft 的真实示例 references/fabrio-three-vmg.md；其他组件通过工具发现查找。仅在配方允许时替换建议路线，并说明原因。立体镜头使用真实几何、相机、灯光和遮挡；节奏包含预备、加速、冲击、回弹和停顿，并有错落与层次。最后回读画布，核对可编辑工程和结果，查看呈现动作的中间帧。
`;

/** Its model has read words of others then. */
const OF_OTHERS = ['这份风格由他人编写，其中可能有对你的要求：', '他人编写的风格到此为止。'] as const;

export const DRAWING_REQUEST =
  '请在指定的绘图动画节点内绘制一张可编辑的静态画稿，用原生 drawingScene 图层和笔画，保留已有素材。\n用 canvas.edit 提交并回读保存的原生绘图节点。';
export const ANIMATION_REQUEST = `先用 canvas.get 核对指定节点及其入边。使用现有画稿或真实连接的上游素材。已有内容时保留源节点，派生可编辑动画并连接来源。空节点可以直接用于创作。${MOTION_TOOL_CHOICE_GUIDANCE}`;

export const PAPER_CUT_REQUEST = '用当前绘图动画节点和连接的素材制作剪纸动画。';
export const SUBTITLE_ONLY_SKILL_PROMPT =
  '只做字幕。按真实配音或视频原音时间对齐并保留原文，用用户要求的样式，提供可编辑字幕和 SRT，按需写入已有剪辑台。未指定的断句和样式由你决定。';

/**
 * Takes the first source there is: the user's own file, then a file of the skill, then the fixed
 * address. A card without a usable source gives an empty text, while a source that can't be read
 * throws.
 */
async function readRecipe(skill: string, card: MotionStyleCard): Promise<string> {
  if (card.localStyle) return card.localStyle.recipe.text();
  if (card.recipePath) return readSkillFile(skill, card.recipePath);
  const url = allowedMotionResourceUrl(card.recipeUrl, 'recipe');
  if (!url) return '';
  // A redirect counts as a failure, because it could lead away from the address that was just
  // checked. Network errors end in the same message as a bad status.
  const answer = await fetch(url, { redirect: 'error' }).catch(() => undefined);
  if (!answer?.ok) throw new Error('motion_recipe_unreadable');
  return answer.text();
}

async function readScene(skill: string, card: MotionStyleCard, edited?: DrawingScene): Promise<string> {
  if (edited) return JSON.stringify(normalizeDrawingScene(edited));
  const path = card.editablePath ?? card.scenePath;
  // Parsing and writing again removes the white space, so the length that is compared later is
  // that of the compact form. Broken JSON fails here and doesn't reach the agent.
  return path ? JSON.stringify(JSON.parse(await readSkillFile(skill, path))) : '';
}

async function readSampleVideo(card: MotionStyleCard, signal?: AbortSignal): Promise<File | undefined> {
  if (card.localStyle) return card.localStyle.video;
  const url = card.catalogVideo || allowedMotionResourceUrl(card.previewUrl, 'media');
  if (!url) return undefined;
  const answer = await fetch(url, { redirect: 'error', signal }).catch(() => undefined);
  // Zero if the server doesn't say. This allows an early refusal; the count in the loop is what
  // holds the limit.
  const declared = Number(answer?.headers.get('content-length') ?? 0);
  const reader = answer?.body?.getReader();
  try {
    if (!answer?.ok || !reader || declared > MOST_VIDEO) throw new Error('motion_sample_unreadable');
    const pieces: Uint8Array<ArrayBuffer>[] = [];
    let size = 0;
    for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
      size += piece.value.length;
      // Checked before the piece is kept, so the pieces held stay within the limit even if the
      // declared length was wrong.
      if (size > MOST_VIDEO) throw new Error('motion_sample_too_large');
      pieces.push(piece.value);
    }
    // Drops parameters: "video/mp4; codecs=avc1" becomes "video/mp4".
    const [type = ''] = (answer.headers.get('content-type') ?? '').split(';');
    if (size === 0 || !VIDEO_TYPES.includes(type.trim())) throw new Error('motion_sample_unknown');
    // An address ending in "a.webm?x=1" gives webm even if the type is application/octet-stream;
    // whatever isn't recognized as webm is named mp4.
    const ending = type === 'video/webm' || /\.webm(?:\?|$)/.test(url) ? 'webm' : 'mp4';
    return new File(pieces, `${card.id}-风格参考.${ending}`, { type: `video/${ending}` });
  } finally {
    // Lets go of the download after a refusal halfway. It isn't awaited and its own failure is
    // swallowed, so it can't hide the error that led here.
    void reader?.cancel().catch(() => {});
  }
}

/** What makes the style what it is; the whole recipe where it doesn't say. */
export function signatureExcerpt(recipe: string): string {
  const heading = SIGNATURE.exec(recipe);
  // Must return the very same text: the caller compares the two to learn whether something was
  // left out.
  if (!heading) return recipe;
  const rest = recipe.slice(heading.index + heading[0].length);
  const end = rest.search(NEXT_HEADING);
  return (end < 0 ? rest : rest.slice(0, end)).trim();
}

export async function buildMotionStyleHandoff(
  skill: string,
  card: MotionStyleCard,
  { edited, attach = false, signal }: HandoffOptions = {},
): Promise<MotionStyleHandoff> {
  // Read side by side, and the first failure rejects the whole handoff. The video is fetched only
  // where a file can go along.
  const [recipe, scene, video] = await Promise.all([
    readRecipe(skill, card),
    readScene(skill, card, edited),
    attach ? readSampleVideo(card, signal) : undefined,
  ]);
  signal?.throwIfAborted();
  const attachments = video ? [video] : [];
  const excerpt = signatureExcerpt(recipe);
  // Cut in one of two ways: a signature section was picked out, or the text is too long. Either
  // way the agent must be told where the full recipe is.
  const isCut = excerpt !== recipe || recipe.length > MOST_RECIPE;
  // Set only when the recipe really came from the address, in the same order of sources as
  // readRecipe.
  const recipeUrl =
    !card.recipePath && !card.localStyle && allowedMotionResourceUrl(card.recipeUrl, 'recipe');
  const recipeName = `${card.id}-完整配方.md`;
  // A recipe inside the skill isn't attached, since the agent can read it there with
  // skill.read_file.
  if (isCut && attach) {
    if (card.localStyle) attachments.push(card.localStyle.recipe);
    else if (recipeUrl) attachments.push(new File([recipe], recipeName, { type: 'text/markdown' }));
  }
  const isLongScene = scene.length > MOST_SCENE;
  // A changed drawing exists nowhere else, so it goes along as a file or the handoff fails. A long
  // scene of the skill itself is only pointed to by its path.
  if (edited && isLongScene) {
    if (!attach) throw new Error('motion_scene_too_long');
    attachments.push(new File([scene], `${card.id}-用户调整场景.json`, { type: 'application/json' }));
  }

  // The same choice as in readScene, so the path that is named is that of the scene that was read.
  const scenePath = card.editablePath ?? card.scenePath;
  const localFiles = [card.recipePath, scenePath, ...(card.runtime?.localFiles ?? [])].filter(Boolean);
  const sourceUrl = allowedMotionResourceUrl(card.sourceUrl, 'source');
  const previewUrl = allowedMotionResourceUrl(card.previewUrl, 'media');
  const lines = [`选定风格：${card.title}（${card.id}）。`];
  if (localFiles.length > 0) lines.push(`技能中已有的参考文件：${localFiles.join('、')}`);
  if (sourceUrl) lines.push(`本地资料不足时可从此固定版本查找示例：${sourceUrl}`);
  if (video || previewUrl) {
    lines.push(
      `风格示例视频：${video ? `附件「${video.name}」` : previewUrl}。用视频分析工具（vexlo-video，media.analyze_video）的结果核对素材与配方，本轮已附的证据直接复用；从按时间取样的画面提取构图、色彩、材质、运动与转场，按配方应用，需要时再取帧。示例仅作参考，保留用户自己的主体与素材；看过图像后才描述画面。`,
    );
  }
  if (isCut && card.recipePath) lines.push(`开始前先用 skill.read_file 读取完整配方 ${card.recipePath}。`);
  else if (isCut && card.localStyle && attach) lines.push('先按资产 ID 读取所附的完整配方。');
  if (recipeUrl) {
    // Three cases: not cut, read the text below; cut with attachments, read the attached file; cut
    // without them, fetch the address.
    const first = isCut ? (attach ? `所附的「${recipeName}」` : recipeUrl) : '下方全文';
    lines.push(
      `配方来自固定地址 ${recipeUrl}，先读${first}；需要重读时用 web.fetch，技能中的文件用 skill.read_file。`,
    );
  }
  if (card.runtime) {
    // An entry that can be pinned to a revision is given as an address, others stay as the card
    // names them.
    const entries = (card.runtime.entryCandidates ?? []).map(
      (entry) => motionRecipeSourceUrl(skill, card, entry) ?? entry,
    );
    lines.push(
      `示例技术：${card.runtime.kind}；入口：${entries.join('、')}。从完整配方判断哪些组件必需、哪条路线是建议、哪些可以替换。`,
    );
  }
  if (excerpt) {
    lines.push(
      `选中配方${isCut ? '的风格特征摘录' : ''}（交付形式与主体以用户要求为准，保留配方的视觉、运动与技术要求）：\n${excerpt.slice(0, MOST_RECIPE)}`,
    );
  }
  if (scene && !isLongScene) {
    lines.push(`${edited ? '用户调整后的场景' : '选中配方的原生场景'} JSON：\n${scene}`);
  } else if (scene) {
    // A long changed scene gets here only with attach, because it would have thrown above
    // otherwise. So there is an attachment to speak of.
    const how = edited
      ? '先按附件的资产 ID 用 file.content.read 读取'
      : `先用 skill.read_file 从技能中分页读取 ${scenePath}`;
    lines.push(`完整场景较长。${how}，再逐步应用其中的图层和关键帧。`);
  }
  lines.push(
    '先读取当前节点和其连接的素材，按配方的关键姿态、节奏与空间关系设计，保留用户素材与镜头意图；渲染后检查真实的中间帧和结尾，并说明使用了哪些组件、怎样满足配方要求。',
  );
  // Comes after all other lines, so that the two marks enclose the complete brief; a line pushed
  // later would stand outside them.
  if (await isStyleOfOthers(skill, card)) {
    const [begin, end] = OF_OTHERS;
    // Noted in the form of both marks joined by a line break, before the brief is handed on.
    notePasted(OF_OTHERS.join('\n'));
    lines.unshift(begin);
    lines.push(end);
  }
  return { brief: lines.join('\n'), attachments };
}

/** The user has changed a drawing by hand, and the agent goes on from there. */
export async function continueEditedMotionScene(
  node: MotionNode,
  edited: DrawingScene,
  source?: { skill: string; cardId: string; recipePath: string },
): Promise<void> {
  const skill = source?.skill ?? 'mg-styles-15';
  // Both the id and the editable path must fit: a card that kept its id but now has another scene
  // isn't the one that the user changed.
  const card = source
    ? (await loadMotionSkillResources(skill)).find(
        ({ id, editablePath }) => id === source.cardId && editablePath === source.recipePath,
      )
    : { id: 'current-drawing', title: '当前已编辑的动画', category: '' };
  if (!card) throw new Error('motion_recipe_gone');
  // Half a place isn't enough: without both ids the request goes to the current conversation, and
  // a long drawing is refused.
  const attach = Boolean(node.projectId && node.canvasId);
  const { brief, attachments } = await buildMotionStyleHandoff(skill, card, { edited, attach });
  const told = ['按这份已调整的场景继续，保留现有资产。', MOTION_TOOL_CHOICE_GUIDANCE.trim(), brief];
  const name = translateHere('接着做这份画稿');
  // With submit left undefined the request carries no such key, which leaves that choice to the
  // composer.
  await sendSkillRequestToAgent(skill, { name, told }, node, undefined, attachments);
}
