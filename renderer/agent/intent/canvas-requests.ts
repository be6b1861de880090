// What a request wants of the canvas itself: the answer written there, a drawing, a new card, a kind of card of one's own.
import { affirmedClauseMatch, narrowClauses, wideClauses } from './clauses.ts';
import { withoutQuotes } from './quoted-content.ts';
import { near, rule, word } from './words.ts';

const CHAT_ONLY =
  /[只仅](?:[给要写]|输出|回复|回答|答复)?(?:文案|文字|文本|回复|回答)|[只仅]在(?:聊天|对话)|\b(?:answer only|just answer|chat only)\b/iu;
/**
 * The first form must fill the whole clause, so a ban on changing one particular thing does not
 * count as a ban on all changes.
 */
const CHANGE_NOTHING =
  /^\s*请?\s*(?:不要|不得|禁止|请勿|别)\s*(?:再|重新)?(?:修改|变更|写入|编辑)(?:任何|所有|一切)?(?:东西|内容|画布|项目|文件)\s*$|\bdo not\s+(?:modify|change|edit|write)\s+anything\b/iu;
const ONTO_CANVAS = rule(
  '(?:展示|显示|呈现|放|写|添加|保存|输出)[^。；;\\n]{0,24}(?:画布|文本节点)',
  // As a text card says it of itself.
  '写回[^。；;\\n]{0,12}节点',
  String.raw`\b(?:show|display|place|put|write|save)\b[^.;\n]{0,32}\bcanvas\b`,
);
const REFUSES =
  /不需要|不必|无需|不用|不要|禁止|不得|请勿|取消|停止|别|\b(?:do not|don't|never|no need|cancel)\b/iu;

/** The last word on it counts. */
export function requestsCanvasTextOutput(text: string): boolean {
  // Each clause may overturn what the ones before it have set: after `写到画布`, a clause `只回复文字`
  // turns it off again.
  let wanted = false;
  for (const clause of narrowClauses(withoutQuotes(text))) {
    if (CHAT_ONLY.test(clause) || CHANGE_NOTHING.test(clause)) wanted = false;
    // `search` starts at the beginning each time, whereas `test` on an expression with the `g`
    // flag would go on from its last match.
    if (clause.search(ONTO_CANVAS) === -1) continue;
    // Checked after the chat-only test, so a clause that has both and affirms the canvas still
    // counts as wanting it. One that is neither affirmed nor refused leaves the earlier result
    // standing.
    if (affirmedClauseMatch(clause, ONTO_CANVAS)) wanted = true;
    else if (REFUSES.test(clause)) wanted = false;
  }
  return wanted;
}

const DRAWING_NODE =
  /(?:绘图(?:动画)?|手绘)节点|\bdrawingScene\b|(?:可编辑|editable).{0,16}(?:笔画|\bpaths?\b|strokes?)|\bdrawing node\b/iu;
const MENDS_DRAWING = rule(
  '(?:修复|修正|调整|返修)(?:当前|现有|这个|该|已有|已保存的?|原有|指定的?|选中的?)?\\s*(?:绘图(?:动画)?|手绘)节点',
);
const DRAWS = rule(
  '(?:请|直接|帮我|给我|中|里|节点[^。；;\\n]{0,40})\\s*(?:画|绘制)',
  '更新|修改|编辑|创建|新增',
  word('draw', 'update', 'edit', 'create'),
);
/**
 * Between the node and the verb, these words mean that the node is a source or a neighbour and not
 * the place where the drawing is made.
 */
const OUTSIDE = '参考|参照|输入|素材|的图|模型|旁边|外部|附近|外面|之外';
/**
 * `在绘图节点中制作4格分镜` matches: `中` fills the gap, `4格` is a size, and `分镜` ends it. With `分镜脚本` it
 * would not, as that is text and not a drawing.
 */
const MAKES_IN_DRAWING = rule(
  `[在用](?:[^。；;\\n]{0,16})(?:绘图(?:动画)?|手绘)节点(?:(?!${OUTSIDE})[^。；;\\n]){0,32}(?:制作|生成|做)(?:\\s|一[张个份套]|[\\d一二三四五六七八九十两]{1,3}格|\\d+\\s*[×x]\\s*\\d+|可编辑的?|原生的?|手绘|的){0,12}(?:分镜(?!脚本|表|文案|提示词)|故事板|草图|笔画)`,
);

/**
 * The whole text is tested first, which spares the splitting for requests that name no drawing
 * node.
 */
export const requestsDrawingNodeEdit = (text: string): boolean =>
  DRAWING_NODE.test(text) &&
  wideClauses(withoutQuotes(text)).some((clause) => {
    // The node must be named in the same clause as the verb; a verb elsewhere in the request is
    // not enough.
    if (!DRAWING_NODE.test(clause)) return false;
    if (affirmedClauseMatch(clause, MENDS_DRAWING) || affirmedClauseMatch(clause, DRAWS)) return true;
    const [made] = clause.matchAll(MAKES_IN_DRAWING);
    // Words for "about" before the match make the drawing a topic, so such a clause is no order to
    // draw.
    return (
      made !== undefined &&
      !/关于|有关/u.test(clause.slice(0, made.index)) &&
      affirmedClauseMatch(clause, MAKES_IN_DRAWING)
    );
  });

/**
 * Stops at line ends and sentence marks, so the two words it joins must stand in one sentence and
 * at most that many characters apart.
 */
const WITHIN = (most: number) => String.raw`[^\n。！？.!?]{0,${most}}`;
const NODE = String.raw`(?:节点|\bnode\b)`;
const OWN = String.raw`(?:自定义|\bcustom\b)`;
const FACE = String.raw`(?:预览|界面|端口|代码|preview|interface|\bports?\b|\bcode\b)`;
/**
 * Looks for words in either order: "custom" before or after the node, or a change to the node's
 * preview, ports or code.
 */
const CUSTOM_NODE = new RegExp(
  [
    String.raw`${OWN}${WITHIN(48)}(?:节点|界面|interface|\bnode\b|\bui\b)`,
    `${NODE}${WITHIN(48)}${OWN}`,
    `${NODE}${WITHIN(32)}(?:增加|添加|修改|编辑|改成|支持|启用)${WITHIN(24)}${FACE}`,
    `(?:编辑|修改|调整|\\bedit\\b|\\bchange\\b)${WITHIN(24)}${NODE}${WITHIN(24)}${FACE}`,
    String.raw`(?:创建|新增|添加|制作|\b(?:create|add|build)\b)${WITHIN(32)}(?:预览节点|preview\s+node\b)`,
    String.raw`(?:卡片|节点)类型|\b(?:card|node) type\b`,
  ].join('|'),
  'iu',
);

export const requestsCustomNode = (text: string): boolean => CUSTOM_NODE.test(text);

const KIND_OF_NODE = '(?:图片|图像|视频|音频|文本|剧本|标题)';
const CREATES_NODE = rule(
  `(?:添加|新增|新建|创建)\\s*(?:一\\s*[个张条段]\\s*)?(?:新的?|空的?)?\\s*${KIND_OF_NODE}?\\s*(?:节点|卡片)`,
  String.raw`\b(?:add|create)\s+(?:an?\s+)?(?:\w+\s+)?(?:node|card)\b`,
  '(?:添加|新增|加入|加|放|拖|导入|插入)[^，。；;？?\\n]{0,8}?[到进入至上]?\\s*(?:当前|我的)?(?:画布|canvas)',
  String.raw`\b(?:add|put|place|insert|import|drop)\b[^.;!?\n]{0,24}?\b(?:to|into|onto|in|on)\b[^.;!?\n]{0,12}?\b(?:canvas|board)\b`,
);
/**
 * The split in `requestsNodeCreation` does not cut at question marks, so they are still in the
 * clause when this is tested.
 */
const ASKS = /[?？]|怎么|为什么|哪里|如何|是不是|[吗么不]\s*[！!]?\s*$/u;
const OF_FILE = /文件|\b(?:file|html?|gl(?:b|tf)|pdf)\b/iu;
const MEDIA_NODE = /(?:图片|图像|视频|音频|文本|剧本)\s*节点|\b(?:image|video|audio|text)\s+node\b/iu;
/**
 * Tied to the end, thus to what stands right before the creating word: `刚才我` before `添加` tells of
 * something already done.
 */
const HISTORY = new RegExp(
  `(?:刚[才刚]?|此前|先前|之前|上次|已经|曾经|原先|原来)\\s*(?:我|用户|系统|前端|界面|你|它)?\\s*(?:[由通在用]${near(24)})?\\s*$|(?:历史(?:记录|操作|说明)?|原操作)\\s*[：:]\\s*$`,
  'u',
);
/**
 * A verb of looking or reporting, with no comma up to the match, makes the new node the thing
 * looked at. `检查新增节点` orders a check, not a node.
 */
const REPORTS = /(?:查看|核对|读取|检查|确认|返回|统计|列出|报告|汇报)[^，,。；;\n]*$/u;
/**
 * Lifts that again where the creation is a second step: in `查看项目后添加文本节点` the part before ends in
 * `后`, so a node is wanted.
 */
const AND_THEN = /(?:之后|以后|完成后|后|然后|再)\s*(?:请|立即|现在)?\s*$/u;

/**
 * Gives the first creation that is really ordered, with its clause and the matched words, or
 * undefined if there is none.
 */
export function requestsNodeCreation(text: string): { clause: string; action: string } | undefined {
  for (const clause of withoutQuotes(text).split(
    /[，,。；;\n]|但是|不过|而是|改为|但|\b(?:but|instead)\b/iu,
  )) {
    if (ASKS.test(clause) || !affirmedClauseMatch(clause, CREATES_NODE)) continue;
    // A clause may hold several matches, so one that is set aside does not rule out a later one.
    for (const { index, 0: action } of clause.matchAll(CREATES_NODE)) {
      const before = clause.slice(Math.max(0, index - 80), index);
      // Where a file is named, the match itself must name a media node; otherwise the clause is
      // about bringing in the file.
      const isOther =
        (OF_FILE.test(clause) && !MEDIA_NODE.test(action)) ||
        HISTORY.test(before) ||
        (REPORTS.test(before) && !AND_THEN.test(before));
      if (!isOther) return { clause, action };
    }
  }
  return undefined;
}
