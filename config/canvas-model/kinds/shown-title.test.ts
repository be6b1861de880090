/*
 * Runs stored titles through shownNodeTitle with a translator that only wraps its input in angle
 * brackets, so each expected text shows which parts were handed over for translation and which
 * were left alone. The card's type matters: the same title is wrapped for one type and untouched
 * for another.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { shownNodeTitle } from './shown-title.ts';

test('names that Fabrio gives are translated, and those that people give are not', () => {
  // Its last group has twelve hex digits in a row, which the pattern for files of a run asks for.
  // The bare `${uuid}.png` still stays as it is, because it lacks one of the known prefixes.
  const uuid = '41bcae31-0fa2-4ff0-a6c7-0123456789ab';
  for (const [title, type, shown] of [
    ['图像', 'image', '<图像>'],
    ['图像', 'text', '图像'],
    [`generated-provider-${uuid}.png`, 'image', '<图像>'],
    [`generated-provider-${uuid}.png-flip.png`, 'image', '<图像>-flip.png'],
    [`clip-${uuid}.mp4`, 'video', '<视频片段>'],
    [`cosyvoice-${uuid}.wav-denoised.wav`, 'audio', '<音频>-denoised.wav'],
    ['generated-0123456789abcdef01234567-0-ComfyUI_00001_.mp4 尾帧', 'video', '<视频片段> <尾帧>'],
    [`${uuid}.png`, 'image', `${uuid}.png`],
    ['图片处理-foreground.png', 'image', '<主体>'],
    ['图片处理-outpaint-composite.png-flip.png', 'image', '<图片处理>-flip.png'],
    ['fox.mp4-无字幕轨.mp4-语音字幕.mp4', 'video', 'fox.mp4-<无字幕轨>.mp4-<语音字幕>.mp4'],
    ['可颂-加字.png', 'image', '可颂-<加字>.png'],
    ['fox.mp4 尾帧', 'image', 'fox.mp4 <尾帧>'],
    ['成片.mp4', 'video', '<成片>.mp4'],
    ['成片 (English).mp4', 'video', '<成片> (English).mp4'],
    ['成片 2.mp4', 'video', '<成片> 2.mp4'],
    ['导演台.jpg', 'image', '<导演台>.jpg'],
    ['音频 · 识别文本', 'text', '<音频> · <识别文本>'],
    ['旁白', 'audio', '<旁白>'],
    ['分组 12 个节点', 'group', '<分组 12 个节点>'],
    ['分组 12 个节点', 'text', '分组 12 个节点'],
    ['音效', 'audio', '<音效>'],
    ['剪辑台', 'file', '<剪辑台>'],
    ['版本 3', 'text', '<版本 3>'],
    ['镜头 1: Dawn', 'video', '<镜头 1>: Dawn'],
    ['镜头 2: 时序分段', 'video', '<镜头 2>: <时序分段>'],
    ['我的旁白', 'audio', '我的旁白'],
    ['海边 音频', 'audio', '海边 音频'],
    ['分镜尾帧', 'image', '分镜尾帧'],
    // A browser would take hours to draw all of it.
    [`e${'\u0301'.repeat(3000)}`, 'image', `e${'\u0301'.repeat(1999)}…`],
  ] as const) {
    // The translator runs once for each given part, so one title can show several pairs of
    // brackets.
    assert.equal(
      shownNodeTitle(title, type, (text) => `<${text}>`),
      shown,
    );
  }
});
