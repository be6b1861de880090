// The words by which a request tells what it wants, in both languages. Rules are built from them; a word changes only together
// with a request in the table of `requests.test.ts` that shows why.

export const anyOf = (...words: readonly string[]): string => `(?:${words.join('|')})`;
/** English words stand by themselves. */
export const word = (...words: readonly string[]): string => String.raw`\b(?:${words.join('|')})\b`;
/** Anything within the same sentence. */
export const gap = (most: number): string => String.raw`[^\n。！？.!?]{0,${most}}`;
/** Anything within the same clause. */
export const near = (most: number): string => String.raw`[^\n，,。；;]{0,${most}}`;
export const rule = (...branches: readonly string[]): RegExp => new RegExp(branches.join('|'), 'giu');

/** Articles and the like, each with its blanks. */
export const THE = String.raw`(?:(?:the|this|that|my|current|selected|existing|attached)\s+){0,4}`;
export const A = String.raw`(?:(?:a|an|the|me|us|some|one|new|short|current|selected|existing)\s+){0,5}`;

/** What is made stands before these: "a list of the pictures" is a list. */
export const OF_IT = (most: number) =>
  String.raw`(?:(?!(?:of|for|about|with|from|to|on|in|into|by|as|that|which|where)\b)[\w-]+\s+){0,${most}}`;
/** Its card, its name, a text that belongs to it, or how large and which colour it is to be: no medium is made for these. */
export const ITSELF = String.raw`(?!['’]s\b|\s+(?:cards?|nodes?|titles?|names?|captions?|headlines?|descriptions?|lists?|ideas?|prompts?|scripts?|plans?|folders?|groups?|notes?|labels?|tables?|schedules?|bigger|smaller|larger|wider|narrower|taller|white|black|grey|gray|red|orange|yellow|green|blue|purple|pink)\b)`;

export const IMAGE = anyOf(
  '图片',
  '图像',
  '照片',
  '相片',
  '插画',
  '插图',
  '海报',
  '封面',
  '头像',
  '配图',
  '截图',
  '分镜图',
  '故事板图',
  '(?:这|那|该|此)张图',
  word('images?', 'photos?', 'pictures?', 'posters?', 'illustrations?'),
);
export const VIDEO = anyOf('视频', '短片', '动画', '成片');
export const SOUND = anyOf('音频', '录音', '语音');

/** What is done to a picture that is there. */
export const IMAGE_EDIT = anyOf(
  '编辑',
  '修改',
  '调整',
  '裁剪',
  '旋转',
  '翻转',
  '调色',
  '擦除',
  '擦掉',
  '去除',
  '去掉',
  '抠出?',
  '放大',
  '修复',
  '重绘',
  '扩图',
  '换背景',
);

/** A voice is asked for. */
export const VOICE_REQUEST = anyOf(
  '(?:克隆|设计|定制|创建)[^\\n，,。；;]{0,16}(?:音色|声音|声线|人声)',
  '用[^\\n，,。；;]{0,16}(?:音色|声音|声线)(?:念|读|说|朗读)',
);

/** What stands after these is talked about, not asked for. */
export const REFERENCE_CONTEXT = anyOf(
  '关于',
  '有关',
  '例如',
  '比如',
  '示例',
  '说明',
  '解释',
  '介绍',
  '讲讲',
  '文档',
  '提到',
  '历史(?:记录)?',
  '原文',
  '怎么',
  '如何',
  '为什么',
  '为何',
  '什么是',
  word(
    'about',
    'explain',
    'explains?',
    'describe how',
    'how do',
    'how to',
    'how can',
    'why',
    'for example',
    'documentation',
  ),
);

export const QUESTION = /是什么|为什么|怎么|如何|为何|能否|是否|能不能|可不可以|\b(?:why|how)/u;

/** Done already, by whomever. */
export const COMPLETED_ACTION = rule(
  '(?:已经?|刚刚?|刚才|此前|先前|上次|之前)[^\\n，,。；;！？!?]{0,12}(?:生成|制作|编辑|修改|创建|处理|导出)(?:了|过|完成|好了?|的)',
  String.raw`\b(?:already|previously)\s+(?:generated|made|created|edited|rendered)\b`,
);

export const IMAGE_SUBJECT = rule(
  `(?:把|将|给|对|在|这张|那张|该|选中的?|当前的?)[^\\n，,。；;]{0,8}${IMAGE}`,
  String.raw`\b(?:this|the|my|selected|current)\s+(?:image|photo|picture|poster)\b`,
);
export const IMAGE_ACTION = rule(
  '(?:改成|改为|换成|变成|去掉|去除|擦掉|擦除|抠掉|裁剪|裁成|旋转|翻转|调亮|调暗|加上?水印|加上|放大|换(?:个|掉)?背景|重绘|修一下)',
  String.raw`\b(?:remove|erase|crop|rotate|flip|brighten|darken|replace|upscale|retouch)\b`,
);
export const IMAGE_CONTEXT_BREAK = rule(
  '另外|此外|接着新建|然后新建|重新生成一',
  String.raw`\b(?:separately|besides)\b`,
);

/** In which language somebody writes: he is asked and answered in it. */
export const languageOf = (text: string): 'zh' | 'en' => (/[\u3400-\u9fff]/.test(text) ? 'zh' : 'en');
