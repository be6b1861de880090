import type { MessageTable } from './message-table.ts';

/** What keeps a window from closing. */
export const WINDOW_SAVING_MESSAGES: MessageTable = {
  window_saving: ['正在保存退出，请稍后重试。', 'The window is saving to close. Try again in a moment.'],
  window_saving_already: [
    '已有退出保存正在进行，请稍后重试。',
    'The window is saving already. Try again in a moment.',
  ],
  window_save_unsettled: [
    '界面保存状态仍在变化，请稍后重试退出。',
    'There is still something changing. Try again in a moment.',
  ],
  window_calls_timeout: ['等待工作区操作写入超时。', 'What was begun took too long to be stored.'],
  window_save_cancelled: ['退出保存已取消，窗口已保留。', 'Saving was cancelled. The window stays open.'],
  window_save_unwatched: [
    '退出保存观察已结束，窗口已保留。',
    'Nobody waits for the saving any more. The window stays open.',
  ],
  window_save_request_invalid: [
    '退出保存请求无效，请重试。',
    'The window was not asked to save as it should be. Try again.',
  ],
  window_calls_pending: [
    '仍有保存或导入操作尚未完成，请稍后重试退出。',
    'Something is still being saved or imported. Try again in a moment.',
  ],
  window_work_under_way: [
    '操作仍在进行，请完成后重试退出。',
    'Something is still under way. Quit when it is done.',
  ],
  window_order_under_way: [
    '云端服务仍在生成，结果尚未送达。现在退出可能失去这次已付费的结果。',
    'A cloud service is still at work for you. Its result is paid for, and may be lost when you quit now.',
  ],
  window_project_busy: [
    '工程操作仍在进行，请完成后重试退出。',
    'A project is still being changed. Try again when that is done.',
  ],
  window_canvas_changing: [
    '画布正在切换，请稍后重试退出。',
    'The canvas is being changed. Try again in a moment.',
  ],
  window_canvas_in_gesture: [
    '画布仍在编辑，请结束拖拽后重试退出。',
    'Something is being dragged. Let go of it and try again.',
  ],
  window_canvas_busy: [
    '工程尚未完成加载或保存，请稍后重试退出。',
    'The project is still loading or saving. Try again in a moment.',
  ],
};
