/** What the rules of a drawing say of one that breaks them. */
const RANGES: Readonly<Record<string, string>> = {
  宽度: 'width',
  高度: 'height',
  帧率: 'frame rate',
  时长: 'length',
  图层宽度: 'width of a layer',
  图层高度: 'height of a layer',
  关键帧时间: 'time of a keyframe',
  横坐标: 'X of a keyframe',
  纵坐标: 'Y of a keyframe',
  旋转: 'rotation',
  缩放: 'scale',
  透明度: 'opacity',
  字号: 'font size',
  线宽: 'line width',
  音效时间: 'time of a sound',
  音效音量: 'volume of a sound',
};

/**
 * Each key is the middle of a message, without the prefix “绘图动画：” and the closing “。” that are
 * added below. The English follows “Drawing: ” and gets its full stop there too, so it starts
 * small and ends bare.
 */
const RULES: Readonly<Record<string, string>> = {
  画幅尺寸须为偶数: 'width and height must be even',
  帧数无效: 'the frame rate must be whole, with 3600 frames at most',
  不支持该纸面材质: 'this paper is not known',
  图层须为数组: 'its layers can’t be read',
  图层标识重复或无效: 'two layers have the same id, or one has none',
  不支持该图层类型: 'this kind of layer is not known',
  图层名称过长: 'the name of a layer is too long',
  '每个图层需要 1 至 120 个关键帧': 'a layer has between 1 and 120 keyframes',
  '关键帧须从零开始、时间唯一，并使用受支持的缓动':
    'keyframes begin at 0, each at a time of its own and with a known easing',
  '文字须为 500 字以内的单行文本': 'a text has one line of 500 characters at most',
  请选择项目图片: 'choose a picture of the project',
  填充路径至少需要三个点: 'a filled shape needs three points',
  '音效提示必须是最多 128 项的数组': 'there can be 128 sounds at most',
  不支持该音效类型: 'this sound is not known',
  颜色须为六位十六进制: 'a colour has six hexadecimal digits',
  '方案须为完整对象，不能仅提供版本号': 'it is not complete',
};

/**
 * Whole messages are built once, when the module loads, so they can be looked up like entries
 * written out by hand. 宽度 becomes “绘图动画：宽度超出范围。” with “Drawing: the width is out of range.” The
 * wording around each name must match the Chinese message exactly, or the lookup misses.
 */
export const DRAWING_RULES_ENGLISH: Readonly<Record<string, string>> = Object.fromEntries([
  ...Object.entries(RANGES).map(([name, english]) => [
    `绘图动画：${name}超出范围。`,
    `Drawing: the ${english} is out of range.`,
  ]),
  ...Object.entries(RULES).map(([rule, english]) => [`绘图动画：${rule}。`, `Drawing: ${english}.`]),
]);
