// What an agent may write of a dialogue into a node: a whole script into a sound, and never what only a finished one has.
import type { JsonObject } from '../json-values.ts';
import { validAudioDialogueDraft } from '../media/dialogue-draft.ts';

/** Nothing when the data may be written. */
export function audioDialogueDataIssue(nodeType: string, data: JsonObject): string | undefined {
  if (Object.hasOwn(data, 'audioDialogueMix')) {
    return 'audioDialogueMix 是生成回执，请使用配音工具登记成品';
  }
  const { audioDialogueDraft: draft } = data;
  const isFitting = draft === undefined || (nodeType === 'audio' && validAudioDialogueDraft(draft));
  return isFitting
    ? undefined
    : 'audioDialogueDraft 需用于音频节点，并提供有效模型标识、角色与台词，角色或轨道引用必须存在';
}
