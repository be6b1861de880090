// What a model is told to do for an action. Actions that need no model are named, so that a node says what was done to it.
import { type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import { requireMediaAction } from '../../../config/contracts/media/media-actions.ts';
import { multiAngleViewInstruction } from '../storyboard/multi-angle-view.ts';
import { storyboardPlanText } from '../storyboard/storyboard-shots.ts';

export function mediaActionInstruction(actionId: string, settings: JsonObject = {}): string {
  const { label, task = label, asWritten } = requireMediaAction(actionId);
  const prompt = textOf(settings.prompt).trim();
  if (actionId === 'image.multi-angle') return multiAngleViewInstruction(settings);
  if (actionId === 'image.storyboard-grid') return storyboardInstruction(settings, prompt);
  if (asWritten && prompt) return prompt;
  return [task, prompt].filter(Boolean).join('。');
}

function storyboardInstruction(settings: JsonObject, prompt: string): string {
  const { columns, rows, ratio, plan } = storyboardPlanText(settings);
  const sheet = `将参考图绘制为 ${columns} 列 ${rows} 行的分镜宫格，整图画幅 ${ratio}，各格等大、无文字`;
  return [`${sheet}；主体身份、场景与风格在各格中保持一致`, plan, prompt].filter(Boolean).join('。');
}
