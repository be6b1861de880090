// What a card is called on the screen. A name that Fabrio gives is stored in Chinese, whatever the interface speaks, so that
// it reads alike for everyone who opens the project.
import { shownText } from '../../contracts/values/shown-text.ts';
import { BUILTIN_PLUGIN_MANIFESTS } from './builtin-plugins.ts';
import { nodeTypeLabel } from './node-catalog.ts';

/** What a result is called whose source has no name. */
const SOURCES = [
  '图片处理',
  '图片',
  '图像',
  '视频',
  '音频',
  '网页',
  '绘图动画',
  '四视角',
  '当前机位',
  '分镜',
];
/** What is added to the name of the source. */
const MADE = [
  '语音字幕',
  '可编辑字幕',
  '无字幕轨',
  '加字',
  '自动字幕修复',
  '模型局部修补',
  '区域插值修补',
  '识别文本',
  '时间码字幕',
  '音量标准化',
  '尾帧',
  '截帧',
  '元素图像',
  '录制',
  '画面录制（无音轨）',
  '3D 模型',
];
/** The films and pictures of a timeline and of a stage that nobody has named. */
const FILMS = ['成片', '导演台'];
const GIVEN_PARTS = new RegExp(
  [
    `^(?:${SOURCES.join('|')})(?=-| · )`,
    `^(?:${FILMS.join('|')})(?=(?: \\([^()]+\\))?(?: \\d+)?\\.\\w+$)`,
    `(?<=[- ])(?:${MADE.join('|')})(?=$|[-.]| · )`,
  ].join('|'),
  'g',
);
/** Names that nobody else gives, as a whole. */
const GIVEN = [
  '多人配音',
  '旁白',
  '解说',
  '背景音乐',
  '音效',
  '代码绘图',
  '绘图动画',
  '字幕动效',
  '脚本动效',
  '剧本',
  '网页文字',
  '恢复音频（原参数未知）',
  '只有画好的部分',
  '3D 模型',
  ...Object.values(BUILTIN_PLUGIN_MANIFESTS).map(({ name }) => name),
];
/** The file of a generated medium is called after its run, which says nothing to anybody. */
const FILE_OF_A_RUN =
  /^(?:generated|clip|codex-image|cosyvoice|rvc)-.*?[0-9a-f]{12}.*?\.[a-z0-9]{2,5}(?=$|[- ])/;

/** The file of a picture tool is called after its part in the job. */
const FILE_OF_A_TOOL = /^图片处理-([a-z-]+)(?:-\d+)?\.png/;
const PARTS_OF_PICTURES: Readonly<Record<string, string>> = {
  foreground: '主体',
  background: '背景',
  'remaining-background': '背景',
};

/** Of a script's shots, with their first words, and of the versions of a text. */
const NUMBERED = /^(镜头|版本) (\d+)(?=$|: )/;
const SHOT_WITHOUT_WORDS = /(?<=^镜头 \d+: )时序分段$/;

/** An agent's group without a name. */
const GROUP_OF = /^分组 (\d+) 个节点$/;

/** Titles that a person has typed stay as they are. */
export function shownNodeTitle(given: string, type: string, translate: (text: string) => string): string {
  const title = shownText(given);
  const ofKind = nodeTypeLabel(type);
  if (title === ofKind || GIVEN.includes(title)) return translate(title);
  const [, count] = (type === 'group' && GROUP_OF.exec(title)) || [];
  if (count) return translate('分组 {count} 个节点').replace('{count}', count);
  const [numbered, what, number] = NUMBERED.exec(title) ?? [];
  if (numbered) {
    const words = title.replace(SHOT_WITHOUT_WORDS, translate).slice(numbered.length);
    return translate(`${what} {number}`).replace('{number}', number!) + words;
  }
  const [ofTool, role = ''] = FILE_OF_A_TOOL.exec(title) ?? [];
  const file = ofTool ?? FILE_OF_A_RUN.exec(title)?.[0] ?? '';
  const rest = title.slice(file.length).replace(GIVEN_PARTS, (part) => translate(part));
  if (file === '') return rest;
  return translate(ofTool ? (PARTS_OF_PICTURES[role] ?? '图片处理') : ofKind) + rest;
}
