import type { MessageTable } from './message-table.ts';

/** What keeps the application from ending, or from doing something while it ends. */
export const EXIT_SAVING_MESSAGES: MessageTable = {
  window_save_unconfirmed: ['未能确认窗口中的更改已保存。', 'It is not certain that your changes are saved.'],
  window_receipt_missing: [
    '未收到窗口 {window} 的保存回执。',
    'Window {window} did not say whether it has saved.',
  ],
  window_work_unconfirmed: [
    '窗口 {window} 中的操作未能在退出前确认完成。',
    'Window {window} did not finish what it was doing.',
  ],
  window_awaits_saving: [
    '窗口正在等待保存，请稍后重试。',
    'The window is being saved. Try again in a moment.',
  ],
  application_recovering: ['应用正在恢复，请稍后重试。', 'Fabrio is recovering. Try again in a moment.'],
  project_queue_unconfirmed: [
    '未能确认项目保存队列已写入。',
    'It is not certain that everything was written to the disk.',
  ],
  project_store_close_unconfirmed: [
    '未能确认项目数据库已保存并关闭。',
    'It is not certain that the projects were saved and closed.',
  ],
  background_stop_unconfirmed: [
    '未能确认本应用管理的后台进程已停止。',
    'It is not certain that the background tasks of Fabrio have stopped.',
  ],
};
