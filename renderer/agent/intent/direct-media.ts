// Requests that need nothing but one medium. Only what describes the medium, or is to be spoken, goes to its model: a sentence that
// says anything else is for somebody who can read it.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { explicitSavedVideoRequest, savedParametersRequested } from './generation-wishes.ts';
import { word } from './words.ts';

export interface DirectMediaCall {
  readonly method: 'image.generate' | 'audio.generate' | 'video.generate';
  readonly params: JsonObject;
  /** The request asks for more than the medium: somebody goes on with it. */
  readonly isBegun?: true;
}

const POLITE = String.raw`^(?:(?:请你?|帮我|给我|麻烦你?|please\b|now\b)\s*){0,3}`;
const PICTURE = new RegExp(
  String.raw`${POLITE}(?:画出?|绘制|生成|制作|创作|(?:draw|paint|generate|create)\s+(?:me\s+)?)(?<what>[^。.；;：:！!？?\n“”"「」()（）[\]{}<>]{3,400})[。.!！]?$`,
  'iu',
);
/** What is wanted of it once it is there. */
const TO_TIMELINE =
  /(?<!\s)(?:[，,]?\s*(?:(?:然后|接着|随后|最后|再|并且?)\s*)*(?:(?:把|将)(?:它|图片?|画)\s*)?(?:放[到进入在]|[加添导]入|[加添]加?到)\s*(?:剪辑台|剪辑节点|时间线)(?:[上里中])?$|,?\s*(?:and\s+)?(?:then\s+)?(?:put|add|place)\s+it\s+(?:on|to|onto|into)\s+the\s+timeline)$/iu;
/** A clause that begins so asks for something of its own. */
const ORDERS =
  /^\s*(?:请|帮|给|把|将|替|让|写|发|做|生成|制作|创作|告诉|翻译|介绍|解释|说明|朗读|配|顺便|另外|if\b|and\b|then\b|also\b|please\b|write\b|tell\b|make\b|send\b|translate\b)/iu;
const SPEECH = new RegExp(
  String.raw`${POLITE}(?:朗读|念出|读出|read\s*aloud|(?:口播|配音|朗读|语音)(?:正文|文本|内容)[为是]?)\s*(?:[：:]?\s*(?:“(?<curved>[^“”]+)”|「(?<angled>[^「」]+)」|"(?<plain>[^"]+)")[。.!！]?|[：:]\s*(?<bare>[^“”「」"]{2,2000}))$`,
  'iu',
);
/** It speaks of something else than the picture, of its settings, or of more work. */
const OPEN = new RegExp(
  [
    '[这那它他她我你]|上面|刚才|之前|同样|[再另并]|其[他余]|然后|接着|最后|参考|选中|节点|卡片|画布|模型|工作流|工具',
    '比例|尺寸|分辨率|像素|风格和|保存|导出|放[到在进]|加[到入]|[使采]用|根据|按照|标题|命名|名为|不[要用能]|[两二三四五六七八九十百几多][张幅个只套组]',
    String.raw`\d`,
    // Drawn on what is there, or drawn in words.
    '重点|标记|记号|[圈勾叉]$',
    word('on(?:to)? the', 'what', 'how', 'why', 'parallels?', 'distinctions?', 'analog(?:y|ies)', 'winners?'),
    word(
      'th(?:is|at|ese|ose|em|en)',
      'it(?:s)?',
      'same',
      'previous',
      'above',
      'again',
      '(?:an)?other',
      'my',
      'your',
      'our',
      'canvas',
      'cards?',
      'nodes?',
      'models?',
      'tools?',
      'us(?:e|ing)',
      'save',
      'export',
      'put',
      'add',
      'selected',
      'reference',
      'size',
      'ratio',
      'resolution',
      'title',
      'named?',
      'called',
      'without',
      'not?',
      'two|three|four|five|several|some|many',
      'variations?|versions?',
      'images|pictures|photos|illustrations|drawings|paintings',
    ),
  ].join('|'),
  'iu',
);
/** Something new, and one of it. */
const ONE = /^(?:an?\s|one\s|一(?![下些点遍样起]))/iu;
/** Not seen by anybody yet: somebody has to think of what is on them, or read what they are about. */
const DESIGNED = new RegExp(
  [
    '海报|封面|头像|贺卡|标志|分镜|故事板|漫画|[图表地]表|[导示流结关地线草]{1,2}[意程构系维]?图|表格|清单|列表|大纲|计划|方案|提示词|标题|说明|字幕|文案|剧本|脚本|故事|情节|镜头|关系|时间[线轴]|[张幅个]图$',
    word(
      'posters?|covers?|logos?|icons?|storyboards?|comics?|diagrams?|info-?graphics?|\\w*charts?|\\w*maps?|\\w*graphs?|tables?\\s+(?:of|with|for|from|showing|listing)|grids?|layouts?',
      'lists?|outlines?|plans?|schedules?|timelines?|drafts?|sketches|wireframes?|mock-?ups?|conclusions?|comparisons?|lines?|arrows?|boxes',
      'prompts?|captions?|titles?|headlines?|texts?|descriptions?|summar(?:y|ies)|ideas?|names?|stor(?:y|ies)|plots?|scripts?|scenes?|chapters?|shots?|characters?',
    ),
  ].join('|'),
  'iu',
);
/** Words are generated and tables created as well: only who draws or paints needs not say that it is a picture. */
const SAYS_PICTURE =
  /[图画照]|插画|水墨|水彩|油画|\b(?:pictures?|images?|photos?|photographs?|paintings?|illustrations?|drawings?|portraits?)\s+(?:of|showing|with)\b/iu;
const DRAWS = new RegExp(`${POLITE}(?:画|绘制|draw|paint)`, 'iu');
const PICTURES =
  /[图画]|风格|角色|人物|系列|\b(?:pictures?|images?|photos?|draw(?:n|ings?)?|paint(?:ed|ings?)?|styles?|characters?|series)\b/iu;
const MAX_TITLE = 40;

/** What was said of pictures before may hold for the next one. */
export const speaksOfPictures = (text: string): boolean => PICTURES.test(text);

/** By the artifact of its route; nothing for a request that somebody has to think about first. */
export function directMediaCall(artifact: string, request: string): DirectMediaCall | undefined {
  const text = request.trim();
  if (artifact === 'video.generate') {
    const saved = explicitSavedVideoRequest(text);
    return saved && { method: artifact, params: { sourceNodeId: saved.sourceNodeId } };
  }
  if (artifact === 'audio.generate') {
    const { curved, angled, plain, bare } = SPEECH.exec(text)?.groups ?? {};
    return callFor(artifact, curved ?? angled ?? plain ?? bare);
  }
  const what = artifact === 'image.generate' ? PICTURE.exec(text)?.groups?.what : undefined;
  if (!what) return undefined;
  const shown = what.replace(TO_TIMELINE, '').trim();
  const isPicture =
    ONE.test(shown) &&
    !OPEN.test(shown) &&
    !DESIGNED.test(shown) &&
    (DRAWS.test(text) || SAYS_PICTURE.test(shown)) &&
    !savedParametersRequested(shown) &&
    !shown
      .split(/[，,]/u)
      .slice(1)
      .some((clause) => ORDERS.test(clause));
  const call = isPicture ? callFor('image.generate', shown) : undefined;
  return call && shown !== what.trim() ? { ...call, isBegun: true } : call;
}

function callFor(method: DirectMediaCall['method'], words = ''): DirectMediaCall | undefined {
  const prompt = words.trim();
  if (prompt === '') return undefined;
  return { method, params: { prompt, title: prompt.slice(0, MAX_TITLE) } };
}
