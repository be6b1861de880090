// What a model is told to do for an action. Actions that need no model are named, so that a node says what was done to it.
import { type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import { multiAngleViewInstruction } from '../storyboard/multi-angle-view.ts';
import { storyboardPlanText } from '../storyboard/storyboard-shots.ts';
import { requireMediaAction } from './media-actions.ts';

const TASKS: Readonly<Record<string, string>> = {
  'image.outpaint': '向四周自然延展画面，补全新增区域的内容；原画面保持不变，光线、透视与风格连续',
  'image.enhance': '提升清晰度并还原细节，保持画面内容、构图与风格不变',
  'image.panorama': '以参考图为中心扩展为完整的 360° 全景，左右边缘无缝衔接，保持场景、光线与风格一致',
  'image.relight': '重新布置画面的光线，保持主体、构图与材质不变',
  'video.enhance': '提升视频清晰度并还原细节，保持内容与运动不变',
};

/** Here the user's words are the whole task. */
const AS_WRITTEN: readonly string[] = ['image.annotate', 'image.redraw', 'video.erase-subtitle'];

export function mediaActionInstruction(actionId: string, settings: JsonObject = {}): string {
  const { label } = requireMediaAction(actionId);
  const prompt = textOf(settings.prompt).trim();
  if (actionId === 'image.multi-angle') return multiAngleViewInstruction(settings);
  if (actionId === 'image.storyboard-grid') return storyboardInstruction(settings, prompt);
  if (AS_WRITTEN.includes(actionId) && prompt) return prompt;
  const task = Object.hasOwn(TASKS, actionId) ? TASKS[actionId] : undefined;
  return [task ?? label, prompt].filter(Boolean).join('。');
}

function storyboardInstruction(settings: JsonObject, prompt: string): string {
  const { columns, rows, ratio, plan } = storyboardPlanText(settings);
  const sheet = `将参考图绘制为 ${columns} 列 ${rows} 行的分镜宫格，整图画幅 ${ratio}，各格等大、无文字`;
  return [`${sheet}；主体身份、场景与风格在各格中保持一致`, plan, prompt].filter(Boolean).join('。');
}
