// What a person's words are good for. They add: the tools of all that he speaks of, has chosen on the canvas or worked with
// before. They take away only what he forbids in so many words (`tool-refusals.ts`), and order a medium without a model only
// where they describe one picture, or quote what is to be spoken (`direct-media.ts`). All else the model decides.
import type { ToolWish } from '../../../config/contracts/agents/agent-tools.ts';
import { mistypedWords } from './mistyped-words.ts';
import { rule, word } from './words.ts';

/** In the order in which they matter. A word too many costs a place in the list, one too few costs the tool. */
const WORDS: readonly (readonly [ToolWish, RegExp])[] = [
  [
    'proposals',
    rule(
      '建议|提议|推荐|让我[来先]?(?:选|挑|确认|决定)|由我(?:选|决定)',
      word('suggest\\w*', 'propos\\w*', 'recommend\\w*', 'let me (?:choose|pick|decide|confirm)'),
    ),
  ],
  [
    'card kinds',
    rule('自定义节点|(?:卡片|节点)类型', word('custom[ _-]?(?:node|card)s?', '(?:card|node) types?')),
  ],
  ['skills', rule('技能', word('skills?'))],
  ['plugins', rule('插件|扩展', word('plug-?ins?', 'extensions?', 'add-?ons?'))],
  [
    'connectors',
    rule('连接器|MCP', word('mcp', 'connectors?', 'integrations?', 'connect\\b.*\\b(?:server|https?)')),
  ],
  [
    'goals',
    rule('目标|待办', word('goals?', 'to-?dos?', '(?:left|still) to do', 'milestones?', 'deadlines?')),
  ],
  ['conversations', rule('对话|聊天|会话', word('chats?', 'conversations?', 'threads?'))],
  [
    'memory',
    rule(
      '记得|记忆|提醒|记住|(?:说|提|讲)过',
      word(
        'remember\\w*',
        'remind\\w*',
        'memor(?:y|ies)',
        'forg[eo]t\\w*',
        'told you',
        'I (?:tell|told|said|say|mention\\w*)',
      ),
    ),
  ],
  [
    'settings',
    rule(
      '设置|主题|[深浅暗]色|刺眼|界面|语言|快捷键|通知|自动保存|备份|字号|配置',
      word(
        'settings?',
        'preferences?',
        'themes?',
        '(?:dark|light|night) mode',
        'interface',
        'language',
        'notifications?',
        'shortcuts?',
        'auto-?save',
        'back-?ups?',
        'configur\\w*',
      ),
    ),
  ],
  [
    'models',
    rule(
      '模型|权重|安装|装[一个上好]|下载',
      word('models?', 'weights', 'checkpoints?', 'loras?', 'install\\w*', 'download\\w*'),
    ),
  ],
  [
    'connection',
    rule(
      '地址|端口|服务|后端|接口|密钥|连[接不]上|ComfyUI',
      word(
        'connection',
        'endpoints?',
        'backend',
        'ports?',
        'api keys?',
        'comfyui',
        'providers?',
        'offline',
        'running',
      ),
    ),
  ],
  ['workflows', rule('工作流', word('workflows?'))],
  [
    'progress',
    rule(
      '[好完]了[没吗]|进度|失败|报错|出错|卡住|多久',
      word(
        'finished',
        'ready',
        'done yet',
        'progress',
        'status',
        'fail\\w*',
        'errors?',
        'stuck',
        'still (?:running|working)',
      ),
    ),
  ],
  [
    'web',
    rule(
      '上网|网上|网页|网站|网址|联网|搜|查一?[下查]|新闻|最新|今[年天]|明[年天]',
      'https?:',
      word(
        'web\\w*',
        'online',
        'internet',
        'search\\w*',
        'look(?:ing)? up',
        'find out',
        'news',
        'latest',
        'today',
        'links?',
        'urls?',
      ),
    ),
  ],
  [
    'changing files',
    rule(
      '文件|目录|下载|打包|存成|存为|存[到进]|保存|另存',
      word(
        'files?',
        'folders?',
        'sav(?:e|ing)',
        'download\\w*',
        'zip',
        'csv',
        'txt',
        'markdown',
        'director(?:y|ies)',
      ),
      String.raw`[\w-]\.(?:txt|md|json|csv|srt|html|js|ts|py|sh)\b`,
    ),
  ],
  [
    'reading files',
    rule(
      '文件|目录|文档',
      word('files?', 'folders?', 'documents?', 'director(?:y|ies)', 'pdfs?'),
      String.raw`[\w-]\.(?:txt|md|json|csv|srt|html|js|ts|py|sh|pdf)\b`,
    ),
  ],
  [
    'commands',
    rule(
      '命令|终端|运行.{0,8}(?:脚本|测试)',
      word('commands?', 'terminal', 'shell', 'npm', 'git', 'python', 'run (?:the )?(?:tests?|script)'),
    ),
  ],
  [
    'dialogue',
    rule(
      '对白|对话|多角色|角色配音|广播剧',
      word(
        'dialogues?',
        'audio (?:play|drama)',
        'speakers?',
        'conversation',
        '(?:two|three|different|several) voices',
      ),
    ),
  ],
  [
    'voices',
    rule('音色|声音|[男女童]声|嗓|口音|人声', word('voices?', 'accents?', 'speakers?', 'say this', 'tone')),
  ],
  [
    'sounds',
    rule(
      '声|乐|音频|录音|音乐|音效|音量|配音|旁白|朗读|念|读出|语音|歌|噪|杂音|响|转[成写]?文字|听写',
      word(
        'sounds?',
        'audio',
        'music',
        'songs?',
        'tunes?',
        'record\\w*',
        'narrat\\w*',
        'voice\\w*',
        'aloud',
        'read (?:it|this|that) out',
        'sp(?:eak|oken|eech)',
        'hum',
        'nois\\w*',
        'loud\\w*',
        'quiet\\w*',
        'volume',
        'transcri\\w*',
        'podcasts?',
        'echo',
        'melod\\w*',
        'hear',
      ),
    ),
  ],
  [
    'motion',
    rule(
      '动画|动起来|动效|弹[出跳]|浮现|飞[入出]|闪|跳|打字机',
      word(
        'animat\\w*',
        'motion',
        'bounc\\w*',
        'letter by letter',
        '(?:fade|slide|fly|pop)s? (?:in|up|out)',
        'typewriter',
        'spin\\w*',
        'gif',
      ),
    ),
  ],
  [
    'cutting',
    rule(
      '剪|拼|合[并成]|连[成起]|接[起在]|时间[线轴]|转场|淡[入出]|停顿|静音|字幕|导出|成片|快进|加速|减速|慢放|倍速|片头|片尾|[做串凑]成.{0,6}(?:片|视频|影)|配上|\\d\\s*秒|[一二两三四几前后]段|撤[销回]',
      word(
        'cut\\w*',
        'trim\\w*',
        'join\\w*',
        'merg\\w*',
        'combin\\w*',
        'concat\\w*',
        'splic\\w*',
        'stitch\\w*',
        'cross-?fad\\w*',
        'fad\\w*',
        'transitions?',
        'dissolves?',
        'silen\\w+',
        'paus\\w*',
        'subtitles?',
        'captions?',
        'timeline',
        'export\\w*',
        'speed\\w*',
        'slow\\w*',
        'fast\\w*',
        'seconds?',
        'edit together',
        'slide-?shows?',
        '(?:out of|from) (?:them|these|those|all|the|my)',
        'one film',
        'undo',
        'redo',
        'shorten\\w*',
      ),
    ),
  ],
  [
    'films',
    rule(
      '视[频屏]|短片|影片|电影|片子|动画|镜头|画面|广告|预告|宣传片|动起来|短剧|截.{0,4}[帧图张]',
      word(
        'vid(?:eo)?s?',
        'films?',
        'movies?',
        'clips?',
        'animat\\w*',
        'shots?',
        'footage',
        'commercials?',
        'adverts?',
        'trailers?',
        'teasers?',
        'stills',
        '(?:an?|the|one|film|video) still',
        'frames?',
        'scenes?',
        'subtitles?',
        'come alive',
        'mov(?:e|es|ing)',
      ),
    ),
  ],
  [
    'pictures',
    rule(
      '图|画(?!布)|照片|相片|海报|封面|头像|logo|水印|背景|裁|抠|滤镜|调[亮暗色]|颜色|色调|亮|暗|清[晰楚]|像素|[pP][掉图]',
      word(
        'pictures?',
        'pics?',
        'images?',
        'photos?\\w*',
        'posters?',
        'logos?',
        'illustrat\\w*',
        'covers?',
        'dr[ae]w\\w*',
        'paint\\w*',
        'sketch\\w*',
        'backgrounds?',
        'crop\\w*',
        'bright\\w*',
        'dark\\w*',
        'contrast',
        'colou?rs?',
        'blur\\w*',
        'sharp\\w*',
        'watermarks?',
        'retouch\\w*',
        'upscal\\w*',
        'enlarg\\w*',
        'mirror\\w*',
        'rotat\\w*',
        'flip\\w*',
        'png',
        'jpe?g',
        'storyboards?',
      ),
    ),
  ],
  ['3D models', rule('3D|三维|立体', word('3d', 'three-dimensional', 'mesh'))],
  [
    'staging',
    rule(
      '3D|三维|导演台|机位|摄[像影]机|相机|舞台|场景|道具|灯光|走位',
      word('3d', 'cameras?', 'stages?', 'props?', 'furniture', 'set design'),
    ),
  ],
  ['assets', rule('素材|导入|放[到在进上].{0,4}画布', word('assets?', 'import\\w*', 'upload\\w*'))],
  [
    'cards',
    rule(
      '卡片|节点|画布|连线|整理|归类|乱|排[列成好]|布局|对齐|分组|分.{0,2}镜|镜头|剧本|拆',
      word(
        'cards?',
        'nodes?',
        'canvas',
        'board',
        'tid(?:y|ied)\\w*',
        'clean(?:ing)? (?:\\w+ )?up',
        'mess\\w*',
        'sort\\w*',
        'organi[sz]\\w*',
        'together',
        'arrang\\w*',
        'align\\w*',
        'lay ?out',
        'group\\w*',
        'grid',
        'in a row',
        'split\\w*',
        'storyboards?',
        'script',
        'shots?',
        'swap',
      ),
    ),
  ],
  [
    'time',
    rule(
      '几[点号]|时间(?![线轴])|等|暂停|日期|星期',
      word('what time', 'wait', 'what (?:day|date)', 'o.clock'),
    ),
  ],
  ['helpers', rule('子任务|助手|分头|并行', word('delegat\\w*', 'helpers?', 'sub-?agents?', 'in parallel'))],
];

/**
 * Tests the words of a request against every rule in the table above and returns the wishes that
 * matched, each once and in the order of that table. Text that matches no rule gives an empty
 * list. One word may raise several wishes: "download" stands under both 'models' and 'changing
 * files', and "3d" under both '3D models' and 'staging'. English words built with word() count
 * only when they stand alone, so the "port" in "import" doesn't raise 'connection', while most
 * Chinese ones match anywhere in the text, as Chinese has no blanks between words.
 */
export function wishesOf(text: string): ToolWish[] {
  // What mistypedWords finds is added after the text and never replaces it, so a misread word can
  // bring in a wish too many but can't take away one that the text itself has raised. The line
  // breaks matter: they keep the last word of the text from growing together with the first added
  // one, which would defeat the word boundaries, and a dot in a rule doesn't cross them. So a
  // pattern such as the one from "connect" to "server" can't begin in the request and end in an
  // added word.
  const meant = [text, ...mistypedWords(text)].join('\n');
  // Uses search and not test, because rule() gives each expression the g flag and the table is
  // shared by all calls. With that flag test would remember where it stopped and begin there the
  // next time, so the same request could match once and fail right after; search always starts at
  // the beginning and leaves lastIndex as it was. The comparison has to be with -1, since a match
  // on the very first character gives 0. In flatMap the empty array drops an entry, while a plain
  // string stays whole as one element.
  const named = new Set(WORDS.flatMap(([wish, words]) => (meant.search(words) === -1 ? [] : wish)));
  // A film of pictures, or with voices and music, is put together.
  if (named.has('films') && (named.has('pictures') || named.has('sounds'))) named.add('cutting');
  // Walks the table again and doesn't simply spread the set, since a set keeps the order of
  // insertion and 'cutting' may have been put in last. Take "a film with pictures and music", with
  // no mistyped words found: the rules raise 'sounds', 'films' and 'pictures', then 'cutting' is
  // added behind them, and the list returned is 'sounds', 'cutting', 'films', 'pictures'. Each
  // wish has a single entry in the table, so none comes out twice. A new wish needs its own entry
  // there, or it would be dropped here even when named.
  return WORDS.flatMap(([wish]) => (named.has(wish) ? wish : []));
}

/** What is mostly done with what stands on the canvas; a card of a plug-in has that one's name as its kind. */
const OF_CARDS: Readonly<Record<string, readonly ToolWish[]>> = {
  image: ['pictures'],
  video: ['cutting', 'films'],
  audio: ['sounds', 'cutting'],
  'clip-studio': ['cutting'],
  '3d-director-stage': ['staging'],
  clip_studio: ['cutting'],
  director_stage: ['staging'],
  '3d': ['3D models', 'staging'],
  drawing: ['motion'],
  file: ['reading files', 'changing files'],
  'web-page': ['reading files', 'web'],
  table: ['changing files'],
};

/**
 * Looks up each kind of card as it is written, capitals included, and joins what it finds; a kind
 * without an entry adds nothing, and no kinds at all give an empty list. The set removes what
 * several cards share and keeps the first place of each wish. Unlike in wishesOf, the order
 * therefore follows the cards and not the table of words: 'audio' then 'video' gives 'sounds',
 * 'cutting', 'films', while 'video' then 'audio' gives 'cutting', 'films', 'sounds'. Whoever needs
 * the order of importance can't take it from here.
 */
export const wishesOfCards = (kinds: readonly string[]): ToolWish[] => [
  ...new Set(kinds.flatMap((kind) => OF_CARDS[kind] ?? [])),
];
