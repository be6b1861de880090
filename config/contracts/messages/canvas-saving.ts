import type { MessageTable } from './message-table.ts';

/** Why the open canvas is not stored, or can't be edited. */
export const CANVAS_SAVING_MESSAGES: MessageTable = {
  canvas_disk_full: [
    '当前磁盘空间不足，画布修改仍保留。释放空间后可保存当前工程。',
    'The disk is full. Your changes stay on the screen; free some space and save again.',
  ],
  canvas_folder_denied: [
    '项目目录无法写入，画布修改仍保留。恢复写入权限后可再次保存。',
    'The project folder can’t be written. Your changes stay on the screen; allow writing and save again.',
  ],
  canvas_write_refused: [
    '项目服务未能写入当前画布，画布修改仍保留。',
    'This canvas could not be written. Your changes stay on the screen.',
  ],
  canvas_write_failed: [
    '当前画布写入失败，修改仍保留。',
    'The canvas could not be saved. Your changes are kept.',
  ],
  canvas_write_failed_because: [
    '当前画布写入失败，修改仍保留。原因：{reason}',
    'The canvas could not be saved. Your changes are kept. The reason: {reason}',
  ],
  canvas_still_unsaved: ['画布更改尚未保存。{reason}', 'The canvas is not saved yet. {reason}'],
  canvas_writes_unsettled: [
    '画布更改尚未保存成功，请稍后重试。',
    'Your changes are not saved yet. Try again in a moment.',
  ],
  canvas_in_gesture: ['画布仍在编辑，请结束拖拽后重试保存。', 'Finish moving first, then save again.'],
  canvas_not_ready: [
    '工程仍在加载或编辑，请稍后重试保存。',
    'The project is still loading. Try again in a moment.',
  ],
  canvas_state_unconfirmed: [
    '工程状态未确认，请稍后重试保存。',
    'The project is not ready yet. Save again in a moment.',
  ],
  canvas_state_changed: [
    '工程状态已变化，请重新确认保存。',
    'The project has changed meanwhile. Save again.',
  ],
  canvas_was_left: ['当前工程已切换，请重新保存。', 'Another project was opened meanwhile. Save again.'],
  canvas_edits_lost: [
    '刚才离开的画布有更改未能保存，这些更改已丢失。',
    'Some changes to the canvas you left could not be saved. They are lost.',
  ],
  canvas_opening: [
    '画布正在恢复，原草稿未改动；请稍后重试。',
    'The canvas is still opening. Your draft is unchanged; try again.',
  ],

  canvas_locked: ['画布编辑已锁定；未{action}。', 'The canvas is locked. Unlock it to {action}.'],
  'action.save-text': ['保存文本', 'save the text'],
  'action.write-text': ['生成文本', 'have a text written'],
  'action.generate': ['提交生成', 'generate'],
};
