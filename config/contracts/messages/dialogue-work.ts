import type { MessageTable } from './message-table.ts';

/** Dialogues of several voices: their script, speech, mix and storage. */
export const DIALOGUE_WORK_MESSAGES: MessageTable = {
  dialogue_script_too_large: ['角色或台词数量超出范围。', 'A dialogue holds 16 roles and 80 lines at most.'],
  dialogue_mix_too_long: [
    '配音成品过长，请分场写入。',
    'The dialogue is longer than 4 minutes. Split it into scenes.',
  ],
  dialogue_line_silent: [
    '有一条台词的音频为空，请单独重做。',
    'The recording of one line is empty. Speak that line again.',
  ],
  dialogue_mix_empty: ['没有可合成的配音。', 'There is nothing to hear yet.'],
  dialogue_mix_missing: ['找不到可回读的配音素材。', 'The finished dialogue isn’t there any more.'],
  dialogue_mix_too_large: ['配音成品超出可回读范围。', 'The finished dialogue is too large to be opened.'],
  dialogue_script_damaged: ['剧本、角色或轨道数据无效。', 'The script, its roles or its tracks are damaged.'],
  dialogue_lines_required: [
    '请选择至少一条台词，每条台词只能选择一次。',
    'Choose at least one line, and each line only once.',
  ],
  dialogue_identity_repeated: ['角色或台词标识重复。', 'Two roles or two lines have the same identity.'],
  dialogue_line_deleted: ['选中的台词已删除。', 'A chosen line was deleted.'],
  dialogue_repair_channels_limit: [
    '原音频的声道数超出补生成范围。',
    'A recording with more than 8 channels can’t be repaired.',
  ],
  dialogue_speech_unavailable: ['当前环境无法生成配音。', 'Dialogues can’t be spoken here.'],
  dialogue_storage_unavailable: ['当前项目无法保存多人配音。', 'This project can’t keep the dialogue.'],
  dialogue_project_required: ['请先打开可编辑的项目。', 'Open a project first.'],
  dialogue_node_changed: [
    '音频节点或当前画布已变化，请重新打开多人配音。',
    'The card or its canvas has changed. Open the dialogue again.',
  ],
  dialogue_node_awaits_result: [
    '原节点还有生成结果待确认，请先处理原任务。',
    'The card still awaits the result of another task. See to that one first.',
  ],
  dialogue_sounds_unreadable: ['无法读取项目中的音频。', 'Sounds of the project can’t be read here.'],
  dialogue_draft_changed: [
    '此音频节点的配音草稿已在别处修改，请核对后重新打开。',
    'The dialogue was changed elsewhere, or the canvas is locked. Open it again to see what is there.',
  ],
  dialogue_draft_storage_unavailable: [
    '当前项目无法保存多人配音草稿。',
    'This project can’t keep the dialogue.',
  ],
  dialogue_canvas_changing: [
    '画布在保存时发生变化，请重试。',
    'The canvas changed all the while. Try again.',
  ],
  dialogue_line_not_saved: [
    '项目资产尚未确认保存，请先检查素材目录。',
    'The line was not saved. Look into the assets first.',
  ],
  dialogue_portrait_unsuitable: [
    '请选择 2 MB 以内的 PNG、JPG 或 WebP 头像。',
    'Choose a PNG, JPEG or WebP picture of at most 2 MB.',
  ],
  dialogue_portrait_not_saved: ['头像尚未写入项目。', 'The picture was not added.'],
  dialogue_canvas_locked: [
    '请先解锁画布，再保存多人配音。',
    'Unlock the canvas first, so that the dialogue can be saved.',
  ],
  dialogue_group_changed: [
    '画布分组已变化，请重新打开多人配音。',
    'The group was changed elsewhere. Open the dialogue again.',
  ],
  dialogue_line_missing: ['配音台词不存在。', 'The line was deleted while it was being spoken.'],
  dialogue_model_required: [
    '请先选择可用的本地语音模型。',
    'Choose a speech model of this computer that is ready.',
  ],
  DIALOGUE_BASIS_CHANGED: [
    '台词已在别处修改。请重新打开后再试。',
    'The dialogue was changed elsewhere. Open it again and retry.',
  ],
  DIALOGUE_SCRIPT_MISSING: [
    '还没有台词。请先写好并保存。',
    'There is no script yet. Write one and save it first.',
  ],
  asset_unavailable: [
    '音频文件已不在原处。请重新生成或导入。',
    'The file of this sound is gone. Make it again or import it.',
  ],
};
