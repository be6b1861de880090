// Which work on media a request asks for. What only names a card, its data or its settings is taken out first, then the kinds
// of work are tried in order: writing down what is said before making sound, changing before making.

import { requestsDrawingNodeEdit } from './canvas-requests.ts';
import { affirmedClauseMatch, narrowClauses, wideClauses } from './clauses.ts';
import { maskTextDeliverables, withoutQuotes } from './quoted-content.ts';
import {
  A,
  anyOf,
  COMPLETED_ACTION,
  gap,
  IMAGE,
  IMAGE_ACTION,
  IMAGE_CONTEXT_BREAK,
  IMAGE_EDIT,
  IMAGE_SUBJECT,
  ITSELF,
  near,
  OF_IT,
  REFERENCE_CONTEXT,
  rule,
  SOUND,
  THE,
  VIDEO,
  VOICE_REQUEST,
  word,
} from './words.ts';

export type MediaOperation =
  | 'audio.edit'
  | 'audio.voice_change'
  | 'image.edit'
  | 'video.edit'
  | '3d.generate'
  | 'image.generate'
  | 'video.generate'
  | 'audio.generate';

const MAKE = anyOf('生成', '制作', '创作');
const DRAWN = anyOf('图片', '图像', '插画', '插图', '海报', '封面', '头像', '分镜图', '故事板图');
const MADE_SOUND = anyOf('音频', '配音', '旁白', '人声', '女声', '男声', '音乐', '背景音', '音效');
/** A word by itself: ids of cards hold these letters, too. */
const SOLID = anyOf('\\b3d\\b', '三维');
const MAKE_IN_ENGLISH = word('generate', 'create', 'make', 'design', 'produce');

/**
 * The order decides, because the first entry that matches wins. Turning a picture into a film
 * stands before the editing of pictures, so "把图片修改后变成视频" asks for a film although it also speaks
 * of changing a picture. 'audio.edit' stands here twice: transcription is tried before the change
 * of a voice, the ordinary editing of sound only after the editing of pictures. A new entry has to
 * be placed with those above and below it in mind.
 */
export const OPERATION_INTENT_PATTERNS: readonly (readonly [MediaOperation, RegExp])[] = [
  [
    'video.generate',
    rule(
      `[把将让]${gap(32)}(?:图|照片)${gap(16)}(?:[变做转制][作换]?[成为]${gap(8)}(?:${VIDEO})|动起来)`,
      String.raw`\b(?:turn|make|convert)\s+(?:[\w-]+\s+){0,4}(?:images?|pictures?|photos?|illustrations?)\s+(?:into\s+)?${A}(?:[\w-]+\s+){0,3}(?:videos?|clips?|films?|animations?)\b`,
      String.raw`\banimate\s+(?:[\w-]+\s+){0,3}(?:image|picture|photo|illustration)\b`,
    ),
  ],
  [
    'audio.edit',
    rule(
      `(?:识别|转写)${gap(40)}${SOUND}`,
      `${SOUND}${gap(40)}(?:转成文字|转为文字|转文字|转写|语音识别)`,
      '^\\s*请?\\s*(?:语音识别|音频转文字)\\s*(?:一下)?\\s*$',
      String.raw`\btranscribe\s+${THE}(?:audio|recording|speech)\b`,
    ),
  ],
  [
    'audio.voice_change',
    rule(
      `[换改]${gap(24)}(?:音色|声音)|调整${gap(24)}(?:音色|声音)`,
      `(?:音色|声音)${gap(24)}(?:更年轻|更温柔|变成)`,
      `(?:旁白|配音|人声)${gap(24)}(?:换成|改成|调整成)${gap(16)}(?:男声|女声|音色|声音)`,
      '声音转换',
      String.raw`\bvoice[- ]?change`,
    ),
  ],
  [
    'image.edit',
    rule(
      `${IMAGE_EDIT}${gap(48)}${IMAGE}`,
      `[把将给]${gap(32)}${IMAGE}${gap(32)}(?:改成|修改|调整|编辑|保留|擦除|擦掉|去除|去掉|清除|清理|变透明)`,
      `${IMAGE}${gap(32)}(?:裁剪|旋转|翻转|调色|擦除|擦掉|去除|去掉|清除|清理|局部修正|加水印|添加水印)`,
      `修图|${IMAGE}编辑`,
      String.raw`\b(?:edit|process|crop|rotate|flip|retouch|upscale|brighten)\s+${THE}(?:image|photo|picture)\b${ITSELF}`,
    ),
  ],
  [
    'audio.edit',
    rule(
      `(?:编辑|修改|调整|降噪)${gap(48)}(?:音频|录音)`,
      `[把将给]${gap(32)}(?:音频|声音|录音|配音)${gap(32)}(?:修改|编辑|裁剪|降噪|调整|(?:音量|响度)标准化)`,
      '音频编辑',
      String.raw`\b(?:edit|denoise|trim)\s+${THE}(?:audio|recording)\b${ITSELF}`,
    ),
  ],
  [
    'video.edit',
    rule(
      `(?:编辑|修改|调整)${gap(48)}(?:视频|短片)`,
      `(?:视频|短片)${gap(32)}(?:编辑|修改|调整|改成|改为|缩放|缩小|放大|调色|截帧|分离音频|(?:加|去掉|生成|移除)字幕)`,
      String.raw`\b(?:edit|trim|crop|stabili[sz]e)\s+${THE}video\b${ITSELF}`,
    ),
  ],
  [
    '3d.generate',
    rule(
      `(?:生成|制作|创建|重建|做|造)${gap(48)}${SOLID}`,
      `${SOLID}(?:模型|资产|物体)?${gap(32)}(?:生成|制作|创建|重建)`,
      String.raw`${MAKE_IN_ENGLISH}\s+${A}3d\s+(?:model|asset|object)\b`,
    ),
  ],
  [
    'image.generate',
    rule(
      `(?:${MAKE}|画(?![布面]))${gap(48)}${DRAWN}`,
      `${DRAWN}${gap(32)}${MAKE}`,
      '画[一几两三四五\\d]\\s*[张幅只个头匹朵棵座艘辆架栋位名群]',
      '(?<![派衍原])生图',
      String.raw`${MAKE_IN_ENGLISH}\s+${A}${OF_IT(4)}(?:images?|pictures?|posters?|illustrations?|photos?)\b${ITSELF}`,
      String.raw`\b(?:draw|paint|illustrate)\s+(?!${A}(?:lines?|arrows?|box(?:es)?|conclusions?|parallels?|distinctions?|winners?)\b)${A}(?!node|canvas)\w`,
    ),
  ],
  [
    'video.generate',
    rule(
      `(?:${MAKE}|渲染|做一[段个条支]|拍一[段个条])${gap(48)}${VIDEO}`,
      `${VIDEO}${gap(32)}(?:${MAKE}|渲染)`,
      String.raw`${MAKE_IN_ENGLISH}\s+${A}${OF_IT(4)}(?:videos?|clips?|film|animation)\b${ITSELF}`,
      String.raw`\brender\s+${A}(?:video|clip|film)\b`,
    ),
  ],
  [
    'audio.generate',
    rule(
      `(?:${MAKE}|配)${gap(48)}${MADE_SOUND}`,
      `(?:音频|配音|旁白|音乐|音效|\\[audio node control\\])${gap(32)}${MAKE}`,
      `[把将]${gap(64)}(?:转成|变成)(?:旁白|配音|语音|音频)`,
      VOICE_REQUEST,
      '(?:朗读|念出|读出来|念一遍|念给我听|读给我听)(?!的?(?:波形|进度条|播放按钮))',
      String.raw`\b(?:clone|design|create)\s+${A}(?:custom\s+)?voice\b`,
      String.raw`${MAKE_IN_ENGLISH}\s+${A}${OF_IT(3)}(?:audio|music|narration|voice-?over|sound effects?)\b${ITSELF}`,
      String.raw`\bread\s+${THE}(?:\w+\s+){0,4}aloud\b`,
    ),
  ],
];

const LOOK_AT = anyOf('编辑', '修改', '调整', '更新', '设置', '切换', '读取', '查看', '检查', '核对');
/**
 * May match nothing at all, so "修改图片" and "修改当前图片" are both covered where this is put between verb
 * and noun.
 */
const CHOSEN = '(?:当前|已有|现有|选中的?|这个|该)?\\s*';
const PICTURE = `${IMAGE}(?:文件|节点|资产)?`;
/**
 * What belongs to a file or card rather than to its picture or sound. A title counts, but "标题动画"
 * does not, since that is an animation somebody may want made.
 */
const ATTRIBUTE = anyOf(
  '文件名',
  '标题(?!动画)',
  '说明',
  '描述',
  '简介',
  '名称',
  '名字',
  '标签',
  '路径',
  '目录',
  '文件夹',
  '缓存(?:记录)?',
  '日志',
  '元数据',
  'ID',
  '标识',
  '链接',
  '连线',
  '位置',
  '坐标',
  '(?:生成|编辑|处理)?(?:能力|功能|接口|支持情况|状态)',
);

/**
 * Replaced by a placeholder, not simply deleted, because a later pattern looks for it.
 * "修改音频节点的语速并生成" becomes "[audio node control]并生成", and the patterns of 'audio.generate' name that
 * placeholder: the sound is to be made again. With the plain "[node control]" that pattern finds
 * nothing.
 */
const CONTROLS = rule(
  `(?:${LOOK_AT}${CHOSEN})?(?:音频|语音|视频|图片|图像|3d)?节点的?(?:语速|声线|音色|正文|提示词|模型)`,
  String.raw`(?:\b(?:edit|modify|adjust|update|set|switch|read|inspect)\s+)?(?:(?:the|current|existing|selected|audio|video|image)\s+){0,5}node(?:['’]s)?\s+(?:speed|voice|text|prompt|model)\b`,
);
/**
 * Decides between the two placeholders. It has no global flag, so `test` keeps no position from
 * one call to the next.
 */
const OF_VOICE = /语速|声线|音色|\b(?:speed|voice)\b/iu;

/** Wording that names media without asking for them, in the order in which it is taken out. */
const MASKS: readonly (readonly [RegExp, string | ((found: string, ...groups: string[]) => string)])[] = [
  [CONTROLS, (found) => (OF_VOICE.test(found) ? '[audio node control]' : '[node control]')],
  [
    /(^|[，,。；;\n])[^\S\n]*(?:(?:请|先|仅|麻烦)[^\S\n]*){0,4}只读(?:检查|核对|核验|查看|分析|交付)[^，,。；;\n]*/gu,
    (_, start) => `${start}[readonly review]`,
  ],
  [COMPLETED_ACTION, '[completed action]'],
  [
    rule(
      `(?:${anyOf(LOOK_AT, '修正', '细化', '修订', '修复', '补齐', '保存')}${CHOSEN})?(?:${IMAGE}|视频|短片|${SOUND}|3d模型|三维模型|3d)(?:文件|节点|资产)?的?(?:生成|编辑|处理)?(?:设置|参数|配方)`,
      String.raw`(?:\b(?:edit|modify|adjust|update|repair|configure)\s+)?(?:(?:the|current|existing|selected)\s+){0,4}\b(?:image|video|audio|3d)\s*(?:node|asset|file)?(?:['’]s)?\s*(?:generation|editing|processing)?\s*(?:settings|parameters|recipe)\b`,
    ),
    '[metadata]',
  ],
  [
    rule(
      `(?:${IMAGE}|${VIDEO}|${SOUND}|配音|音乐)(?:生成|编辑|处理|创作)?(?:模型|工具|服务|插件|后端|引擎|按钮|任务|队列|进度)`,
      String.raw`(?:image|video|audio|music|speech|picture)\s+(?:generation\s+|editing\s+)?(?:models?|tools?|services?|plug-?ins?|backends?|buttons?|tasks?|queue)`,
    ),
    '[metadata]',
  ],
  [rule(`(?:${IMAGE}|${VIDEO}|${SOUND}|音乐)卡片(?:的?${ATTRIBUTE})?`), '[card]'],
  [rule(`(?:${VIDEO}|${SOUND})的?${ATTRIBUTE}`), '[metadata]'],
  [
    rule(
      `${PICTURE}(?:的|扩图|重绘|局部修补|生成|编辑|使用|所[用需]|选用|实际|当前|首次|时|模型|\\s){0,12}(?:权重|编码器|LoRA|VAE)`,
      String.raw`${IMAGE}(?:['’]s)?\s+(?:(?:outpaint|inpaint|generation|editing|model|selected|current)\s+){0,4}(?:weights?|encoder|LoRA|VAE)\b`,
      `${PICTURE}所在的?[^，,。；;\\n!?！？]{0,16}(?:目录|文件夹|路径)`,
      `${PICTURE}的?(?:临时|本地|原始|保存|存储|对应)?的?${ATTRIBUTE}`,
    ),
    '[metadata]',
  ],
];
/**
 * A label with what is written behind it, up to the next full stop, semicolon or line end. Commas
 * do not end it, so a long prompt is taken out as one piece.
 */
const NODE_DATA =
  /(?:提示词|内容|正文|\b(?:prompt|content))\s*(?:(?:写为|写|为|是)\s*[：:]?|[：:])\s*[^。；;\n]*/giu;
/**
 * Not global, so `exec` starts at the beginning each time and gives the first place where a node
 * is added.
 */
const ADDS_NODE = /(?:添加|新增|新建|创建)[^。；;\n]{0,24}节点|\b(?:add|create)\b[^.;\n]{0,24}\bnode\b/iu;
/**
 * These have to run after the node data is taken out. The first of them turns "新建图片节点" into "[new
 * node]", and in that `ADDS_NODE` would no longer find that a node is added.
 */
const LAST_MASKS: readonly (readonly [RegExp, string])[] = [
  [
    /(?:添加|新增|新建|创建)\s*(?:一[个张条段]\s*)?(?:新的?|空的?|可生成的?)?\s*(?:图片|图像|视频|音频|3d模型|3d|三维模型|三维)\s*节点/giu,
    '[new node]',
  ],
  [
    /(?:已经?|先前|之前)(?:生成|制作|编辑|处理)(?:好|完成)?过?的|(?:生成|制作|编辑|处理)[好后]的/gu,
    '[existing]',
  ],
];

/**
 * A clause that speaks of one of these ends the talk about a picture in `editsImageInContext`.
 */
const OTHER_MEDIUM =
  /视频|短片|音频|录音|语音|\b3d\b|三维|绘图(?:动画)?节点|手绘节点|\b(?:video|audio|drawing)\b/iu;
const REFERENCE = rule(REFERENCE_CONTEXT);
/**
 * Wording that leaves the picture as it is: it serves as a reference, is only read, or must not be
 * changed. Up to 12 characters may stand between the refusal and the verb, but no comma or stop.
 */
const KEEPS_IMAGE =
  /(?:仅供|只供|仅作|只作|仅用于)参考|只读|(?:不要|不用|不得|禁止|无需|别|不)[^，,。；;\n]{0,12}(?:修改|编辑|处理|改动)/u;
/** Sound that is only heard, not made. */
const ABOUT_SOUND = /(?:参考|听|播放|已有的?|现有的?)(?:音频|录音|语音|人声|音乐)/u;

/**
 * Gives one operation at most. Text is masked first, then the patterns are tried in order, and
 * only if none of them matches is the context of a picture considered. An edit of a drawing node
 * is no work on media here, whatever else the text says.
 */
export function requestedOperationIntent(text: string): MediaOperation | undefined {
  if (requestsDrawingNodeEdit(text)) return undefined;
  const working = namesOnly(maskTextDeliverables(text));
  // The raw text tells whether sound is merely listened to; the sentences that say so are then
  // dropped from the masked text. "参考音频的节奏。生成一段音乐" leaves "生成一段音乐", which still asks for music.
  // The rest is joined with full stops so that no pattern runs from one sentence into the next.
  const ofSound = ABOUT_SOUND.test(text)
    ? working
        .split(/[。！？.!?；;\n]/u)
        .filter((sentence) => !ABOUT_SOUND.test(sentence))
        .join('。')
    : working;
  // Only the audio kinds read the shortened text. A film or picture may well be described in a
  // sentence that mentions music being played, so the other kinds get all of it.
  const found = OPERATION_INTENT_PATTERNS.find(([operation, pattern]) =>
    affirmedClauseMatch(operation.startsWith('audio.') ? ofSound : working, pattern),
  );
  return found?.[0] ?? (editsImageInContext(working) ? 'image.edit' : undefined);
}

function namesOnly(text: string): string {
  // Each mask reads what the ones before it have left, so moving an entry changes what later ones
  // see. The cast only satisfies the overloads of `replaceAll`, which takes strings and functions
  // alike.
  const masked = MASKS.reduce((now, [pattern, by]) => now.replaceAll(pattern, by as string), text);
  const nodeData = ADDS_NODE.exec(masked);
  // Only what follows the added node counts as its data. In "新建文本节点，内容：生成一段视频" the tail becomes
  // "，[node data]", so no film is asked for. Without such a node the start is the end of the text,
  // the second slice is empty, and labels such as "内容：" stay readable.
  const start = nodeData ? nodeData.index + nodeData[0].length : masked.length;
  const own = masked.slice(0, start) + masked.slice(start).replaceAll(NODE_DATA, '[node data]');
  return LAST_MASKS.reduce((now, [pattern, by]) => now.replaceAll(pattern, by), own);
}

/** "This picture: the sky is too dark. Remove the car." */
function editsImageInContext(text: string): boolean {
  // Every line begins anew: a picture named in one line does not make the next line an edit of it.
  return text.split('\n').some((line) => {
    let isAboutImage = false;
    for (const clause of wideClauses(line)) {
      // This comes before the look for a picture, so a clause that names both another medium and
      // the picture can still be about the picture.
      if (OTHER_MEDIUM.test(clause)) isAboutImage = false;
      // Naming a picture again decides afresh, in both directions: a later "仅供参考" takes back what
      // an earlier clause has set.
      if (matches(clause, IMAGE_SUBJECT)) {
        isAboutImage = !matches(clause, REFERENCE) && !KEEPS_IMAGE.test(clause);
      }
      // Tested in the same clause that names the picture, too, so subject and action need not
      // stand apart.
      if (isAboutImage && affirmedClauseMatch(clause, IMAGE_ACTION)) return true;
      // Comes after the action, so that a break takes effect from the next clause on. Put before
      // it, a clause holding both would no longer count as an edit.
      if (affirmedClauseMatch(clause, IMAGE_CONTEXT_BREAK)) isAboutImage = false;
    }
    return false;
  });
}

/** Of a pattern that finds all, only whether there is one. */
const matches = (text: string, pattern: RegExp): boolean => text.search(pattern) !== -1;

/**
 * Up to eight filler words may stand between the refusal and the verb, so "不要再次调用 media.inspect"
 * is not the only form, and "不要实际执行检查" is caught as well.
 */
const REFUSED_INSPECTION =
  /(?:不要|不得|禁止|无需|不用|别|请勿|不必|do not|don't|never)(?:再|实际|调用|使用|执行|一次|\s){0,8}(?:media\.inspect|检查|核验|检验|查看|inspect|check|verify)/iu;
const ASSET = '(?:资产|GLB|三维模型|3D模型|音频|视频|图片|图像|照片|PNG|JPE?G|WEBP)';
/**
 * Anchored at the start of a clause, after up to six polite or limiting words. "请先检查这张图片" fits:
 * two such words, the verb, then the picture close behind. A clause that mentions a check only
 * further on does not.
 */
const INSPECTION = new RegExp(
  [
    '^\\s*(?:(?:请|帮我|麻烦|现在|实际|仅|只读|先|只)\\s*){0,6}(?:调用|使用|执行)(?:一次)?\\s*media\\.inspect\\b',
    `^\\s*(?:(?:请|帮我|麻烦|现在|本轮|实际|仅|先|只)\\s*){0,6}只读交付${near(32)}${ASSET}`,
    `^\\s*(?:(?:请|帮我|麻烦|现在|本轮|实际|仅|先|只读|只)\\s*){0,6}(?:检查|核对|核验|检验|查看)${near(32)}${ASSET}`,
    `^\\s*(?:(?:please|just|only)\\s+){0,3}(?:inspect|check|verify|look at)\\s+${near(32)}\\b(?:images?|photos?|pictures?|videos?|audio|recordings?|assets?|models?)\\b`,
  ].join('|'),
  'iu',
);

/**
 * Quotations are taken out first, so a quoted order counts for nothing. Any request for work on
 * media wins over the inspection. After that one clause that asks for a look is enough; a refusal
 * cancels only the clause in which it stands.
 */
export function requestsMediaInspectionOnly(text: string): boolean {
  const own = withoutQuotes(text);
  if (requestedOperationIntent(own)) return false;
  return narrowClauses(own).some((clause) => !REFUSED_INSPECTION.test(clause) && INSPECTION.test(clause));
}

const WRITES_FILE = /workspace\.(?:write|apply_patch|run_command)|写入文件|保存文件|write\s*file/iu;
const MAKES_CARDS =
  /(?:拆分|拆成|拆解|创建|新建|添加)[^。；;\n]{0,24}(?:镜头|分镜|剧本)节点|canvas\.(?:edit|split)/iu;
/**
 * Verb and noun may be up to 96 characters apart, but within one sentence. Verbs of making are
 * listed as well, since a script can be "生成" just like a picture.
 */
const WRITTEN_TEXT = rule(
  '(?:撰写|续写|写|编写|修改|编辑|润色|优化|生成|创作|制作|整理|设计|给我|输出)[^。；;\\n]{0,96}(?:文案|脚本|剧本|分镜|故事板|策划|大纲|提示词|配音稿|旁白稿|解说稿|设计说明|文字描述)',
  String.raw`\b(?:write|draft|generate|create)\b[^.;\n]{0,96}\b(?:copy|script|screenplay|storyboard|outline|prompt|description|design (?:description|brief|notes))\b`,
);

/**
 * For "写一个视频脚本" the masking inside `requestedOperationIntent` hides the film, so no operation is
 * found. The wording is then looked for in the text as given, where "写" and "脚本" still stand.
 * Writing to a file or making cards rules it out beforehand, even if a script is asked for, too.
 */
export function requestsTextDeliverable(text: string): boolean {
  if (requestedOperationIntent(text) || WRITES_FILE.test(text) || MAKES_CARDS.test(text)) return false;
  return affirmedClauseMatch(text, WRITTEN_TEXT, true);
}
