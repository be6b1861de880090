// The questions before a window closes or reloads, and what is said when it could not save.
import type { AppWindow, Dialogs } from '../../runtime/desktop-runtime.ts';
import type { SaveDialogs, SavePurpose, SavingWindow } from './save-handshake-types.ts';

type Options = Parameters<Dialogs['message']>[1];

export function createSaveDialogs(dialogs: Pick<Dialogs, 'message'>): SaveDialogs {
  const ask = (window: SavingWindow | undefined, options: Omit<Options, 'defaultId' | 'cancelId'>) =>
    dialogs.message(window && !window.destroyed ? (window as AppWindow) : null, {
      ...options,
      defaultId: 0,
      cancelId: options.buttons.length > 1 ? 1 : 0,
    });

  return Object.freeze({
    async confirm(window, dirty, unverified, purpose) {
      const needsSave = dirty || unverified;
      const answer = await ask(window, { type: 'question', ...question(dirty, needsSave, purpose) });
      if (answer === 0) return needsSave ? 'save' : 'exit';
      return answer === 2 ? 'discard' : 'cancel';
    },
    async notify(window, message, purpose) {
      const answer = await ask(window, { type: 'warning', message, ...FAILURES[purpose ?? 'exit'] });
      return answer === 0 && purpose !== 'update' ? 'exit' : 'cancel';
    },
  } satisfies SaveDialogs);
}

function question(dirty: boolean, needsSave: boolean, purpose?: SavePurpose) {
  if (purpose === 'update') {
    return {
      title: '安装更新',
      message: needsSave ? '保存当前编辑并安装更新？' : '退出 Fabrio并安装更新？',
      buttons: [needsSave ? '保存并安装' : '退出并安装', '取消'],
    };
  }
  const [title, action] = purpose === 'reload' ? ['重新加载窗口', '重新加载'] : ['退出 Fabrio', '退出'];
  const reason = dirty ? '有尚未保存的更改，是否保存后' : '暂时无法核实保存状态，是否尝试保存后';
  return {
    title,
    message: needsSave ? `${reason}${action}？` : `确定${title}吗？`,
    buttons: needsSave ? [`保存并${action}`, '取消', `不保存${action}`] : [action, '取消'],
    ...(purpose !== 'reload' && { detail: '退出应用时会停止由本应用管理的后台任务。' }),
  };
}

const FAILURES = {
  update: { title: '已取消安装更新', buttons: ['返回工作区'] },
  reload: {
    title: '重新加载前保存未完成',
    detail: '已写入的内容会保留，重新加载可能丢失尚未写入的更改。',
    buttons: ['仍然重新加载', '取消'],
  },
  exit: {
    title: '退出前保存未完成',
    detail:
      '已写入的内容会保留。仍然退出可能丢失尚未写入的更改，并会停止本应用管理的任务。若要检查或继续编辑，请取消退出。',
    buttons: ['仍然退出', '取消退出'],
  },
};
