import type { MessageTable } from './message-table.ts';

/** `line` counts from 1. */
export const DIALOGUE_MESSAGES = {
  dialogue_line_text: [
    '第 {line} 句的台词为空、格式无效或超过 {limit} 字。',
    'Line {line} has no words, holds unreadable signs, or is longer than {limit} characters.',
  ],
  dialogue_line_pause: [
    '第 {line} 句的句后停顿需为 0–10000 毫秒。',
    'The pause after line {line} must be 0 to 10000 ms long.',
  ],
  dialogue_line_role: ['第 {line} 句缺少角色。', 'Nobody is named to speak line {line}.'],
  dialogue_line_references: [
    '第 {line} 句选用的参考音色缺失，或超过当前模型支持的数量。请检查配音设置。',
    'Reference voices of line {line} are missing, or are more than the model takes. Check its settings.',
  ],
  dialogue_line_role_voice: [
    '第 {line} 句的「{role}」还未选择可用音色。',
    '“{role}”, who speaks line {line}, has no voice yet.',
  ],
  dialogue_line_default_voice: [
    '第 {line} 句需要选择有默认音色的模型，或先设置角色和参考音色。',
    'Line {line} needs a model with a voice of its own, or a role with a voice.',
  ],
  dialogue_line_recorded: [
    '第 {line} 句已使用项目录音。',
    'Line {line} plays a recording of the project already.',
  ],
  dialogue_line_tone: [
    '第 {line} 句的语气超出当前模型或音色支持的范围。',
    'The model or the voice can’t give line {line} this tone.',
  ],
} satisfies MessageTable;
