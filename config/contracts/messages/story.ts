import type { MessageTable } from './message-table.ts';

/** Reviews of a story that couldn't be made or changed. */
export const STORY_MESSAGES: MessageTable = {
  story_without_shots: ['没有可保存的 Shot', 'There are no shots in that place yet'],
  story_review_without_shots: ['没有可审阅的 Shot', 'There is nothing to review yet'],
  story_input_empty: ['{name} 暂不包含可审阅的故事文本', '{name} holds no text to review yet'],
  story_input_without_words: ['{name} 没有可审阅的文本', 'There is nothing to review in {name}'],
  STORY_TIMELINE_SHOT_UNKNOWN: [
    '此镜头已不在时间线中，没有更改。',
    'This shot is no longer part of the timeline. Nothing was changed.',
  ],
  STORY_TIMELINE_REORDER_INVALID: [
    '镜头已有增减，请按当前顺序重新调整。',
    'Shots came or went meanwhile. Move them again in their present order.',
  ],
  STORY_TIMELINE_UPDATE_INVALID: [
    '此处不能填写该值，没有更改。',
    'This value doesn’t fit here. Nothing was changed.',
  ],
  STORY_TIMELINE_TRANSITION_INVALID: [
    '不支持该转场，没有更改。',
    'There is no such transition. Nothing was changed.',
  ],
  TENSION_SHOT_IDS_INVALID: [
    '镜头过多或名称重复，无法保存审阅。',
    'There are too many shots, or two of one name. The review can’t be saved.',
  ],
  TENSION_POINT_INVALID: [
    '伏笔与回收的名称只能使用字母、数字和 : . _ -，且不能重复。',
    'Names of setups and payoffs are made of letters, digits and : . _ - and each stands once.',
  ],
};
