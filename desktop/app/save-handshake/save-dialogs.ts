// The questions before a window closes or reloads, and what is said when it could not save.
import type { Failure } from '../../../config/contracts/failure.ts';
import { hasMessage, messageFor } from '../../../config/contracts/messages/message-for.ts';
import type { AppWindow, Dialogs } from '../../runtime/desktop-runtime.ts';
import { languageOf, type Speaking } from '../dialog-texts.ts';
import type { SaveDialogs, SavePurpose, SavingWindow } from './save-handshake-types.ts';

/**
 * English wording comes from the failure, not from the message handed to notify. A missing
 * failure, or one without a message, gets the general sentence.
 */
const inEnglish = (reason: Failure | undefined): string =>
  reason && hasMessage(reason) ? messageFor(reason, 'en') : 'It is not certain that your changes are saved.';

type Options = Parameters<Dialogs['message']>[1];

/**
 * Both dialogs learn only the index of the pressed button, so the order of the buttons in the
 * texts decides what an answer means.
 */
export function createSaveDialogs(dialogs: Pick<Dialogs, 'message'>, reader?: Speaking): SaveDialogs {
  // The window's language counts, or the reader's when there is no window. Any language but
  // English gets the Chinese texts.
  const textsFor = (window: SavingWindow | undefined): SaveTexts =>
    languageOf(window ?? reader) === 'en' ? ENGLISH : CHINESE;
  // A destroyed window can't own a dialog, so null is passed instead. The first button is the
  // default. Dismissing counts as the second, or as the first where it is the only one, as after a
  // failed update.
  const ask = (window: SavingWindow | undefined, options: Omit<Options, 'defaultId' | 'cancelId'>) =>
    dialogs.message(window && !window.destroyed ? (window as AppWindow) : null, {
      ...options,
      defaultId: 0,
      cancelId: options.buttons.length > 1 ? 1 : 0,
    });

  return Object.freeze({
    async confirm(window, dirty, unverified, purpose) {
      // A page that did not answer may still hold changes, so it is treated like one that has
      // some.
      const needsSave = dirty || unverified;
      const texts = question(textsFor(window), dirty, needsSave, purpose);
      const answer = await ask(window, { type: 'question', ...texts });
      // With nothing to save the same button yields 'exit'. The close attempt still prepares the
      // pages after that answer.
      if (answer === 0) return needsSave ? 'save' : 'exit';
      // Index 2 exists only where a discard button was added; whatever else comes back counts as
      // cancel.
      return answer === 2 ? 'discard' : 'cancel';
    },
    async notify(window, given, purpose, reason) {
      const words = textsFor(window);
      const texts = words.failures[purpose ?? 'exit'];
      // Compares the object itself, so textsFor has to return this very constant and not a copy.
      const message = words === CHINESE ? given : inEnglish(reason);
      const answer = await ask(window, { type: 'warning', message, ...texts });
      // The only button after a failed update leads back to work and has index 0, which elsewhere
      // means going on without saving. Without the check on the purpose, it would be taken for
      // consent.
      return answer === 0 && purpose !== 'update' ? 'exit' : 'cancel';
    },
  } satisfies SaveDialogs);
}

/**
 * For 'close' with dirty false and needsSave true, this gives the unsure text and the buttons
 * save, cancel, discard. With needsSave false it gives the sure text with act and cancel.
 */
function question(texts: SaveTexts, dirty: boolean, needsSave: boolean, purpose?: SavePurpose) {
  const { title, sure, save, unsure, buttons } = texts[purpose ?? 'exit'];
  // Known changes win over doubt: if one window is dirty and another is silent, the text speaks of
  // unsaved changes.
  const [message, act] = needsSave ? [dirty ? save : unsure, buttons.save] : [sure, buttons.act];
  // Goes last, so that cancel keeps index 1 with or without it.
  const discard = needsSave && buttons.discard ? [buttons.discard] : [];
  return {
    title,
    message,
    buttons: [act, texts.cancel, ...discard],
    ...(!purpose && { detail: texts.detail }),
  };
}

interface Question {
  title: string;
  /** Nothing can get lost. */
  sure: string;
  save: string;
  /** The page did not say whether anything can. */
  unsure: string;
  /**
   * A purpose without discard, such as the update, can't be continued unsaved from the question.
   */
  buttons: { act: string; save: string; discard?: string };
}

/**
 * Keyed by purpose, so a purpose picks its texts directly; 'exit' stands for an absent one.
 */
interface SaveTexts extends Record<SavePurpose | 'exit', Question> {
  cancel: string;
  /**
   * Added only to the question without a purpose; the one before an update goes without it.
   */
  detail: string;
  /**
   * Where there are two buttons, the first goes on despite the failed save and the second stays.
   */
  failures: Record<SavePurpose | 'exit', { title: string; detail?: string; buttons: string[] }>;
}

const CHINESE: SaveTexts = {
  cancel: '取消',
  detail: '退出应用时会停止由本应用管理的后台任务。',
  exit: {
    title: '退出 Fabrio',
    sure: '确定退出 Fabrio吗？',
    save: '有尚未保存的更改，是否保存后退出？',
    unsure: '暂时无法核实保存状态，是否尝试保存后退出？',
    buttons: { act: '退出', save: '保存并退出', discard: '不保存退出' },
  },
  reload: {
    title: '重新加载窗口',
    sure: '确定重新加载窗口吗？',
    save: '有尚未保存的更改，是否保存后重新加载？',
    unsure: '暂时无法核实保存状态，是否尝试保存后重新加载？',
    buttons: { act: '重新加载', save: '保存并重新加载', discard: '不保存重新加载' },
  },
  close: {
    title: '关闭窗口',
    sure: '确定关闭这个窗口吗？',
    save: '这个窗口有尚未保存的更改，是否保存后关闭？',
    unsure: '暂时无法核实保存状态，是否尝试保存后关闭？',
    buttons: { act: '关闭', save: '保存并关闭', discard: '不保存关闭' },
  },
  update: {
    title: '安装更新',
    sure: '退出 Fabrio并安装更新？',
    save: '保存当前编辑并安装更新？',
    unsure: '保存当前编辑并安装更新？',
    buttons: { act: '退出并安装', save: '保存并安装' },
  },
  failures: {
    update: { title: '已取消安装更新', buttons: ['返回工作区'] },
    reload: {
      title: '重新加载前保存未完成',
      detail: '已写入的内容会保留，重新加载可能丢失尚未写入的更改。',
      buttons: ['仍然重新加载', '取消'],
    },
    close: {
      title: '关闭前保存未完成',
      detail: '已写入的内容会保留，关闭窗口可能丢失尚未写入的更改。',
      buttons: ['仍然关闭', '取消'],
    },
    exit: {
      title: '退出前保存未完成',
      detail:
        '已写入的内容会保留。仍然退出可能丢失尚未写入的更改，并会停止本应用管理的任务。若要检查或继续编辑，请取消退出。',
      buttons: ['仍然退出', '取消退出'],
    },
  },
};

/**
 * Buttons need the same order as in the Chinese texts, because answers are read by index in both
 * languages.
 */
const ENGLISH: SaveTexts = {
  cancel: 'Cancel',
  detail: 'Background tasks that Fabrio runs will stop.',
  exit: {
    title: 'Quit Fabrio',
    sure: 'Quit Fabrio?',
    save: 'Some changes are not saved yet. Save them and quit?',
    unsure: 'It is not certain that everything is saved. Try to save and quit?',
    buttons: { act: 'Quit', save: 'Save and quit', discard: 'Quit without saving' },
  },
  reload: {
    title: 'Reload window',
    sure: 'Reload this window?',
    save: 'Some changes are not saved yet. Save them and reload?',
    unsure: 'It is not certain that everything is saved. Try to save and reload?',
    buttons: { act: 'Reload', save: 'Save and reload', discard: 'Reload without saving' },
  },
  close: {
    title: 'Close window',
    sure: 'Close this window?',
    save: 'Some changes in this window are not saved yet. Save them and close it?',
    unsure: 'It is not certain that everything is saved. Try to save and close?',
    buttons: { act: 'Close', save: 'Save and close', discard: 'Close without saving' },
  },
  update: {
    title: 'Install update',
    sure: 'Quit Fabrio and install the update?',
    save: 'Save your work and install the update?',
    unsure: 'Save your work and install the update?',
    buttons: { act: 'Quit and install', save: 'Save and install' },
  },
  failures: {
    update: { title: 'The update was not installed', buttons: ['Back to work'] },
    reload: {
      title: 'Not everything was saved',
      detail: 'What is stored stays. Reloading may lose changes that are not stored yet.',
      buttons: ['Reload all the same', 'Cancel'],
    },
    close: {
      title: 'Not everything was saved',
      detail: 'What is stored stays. Closing the window may lose changes that are not stored yet.',
      buttons: ['Close all the same', 'Cancel'],
    },
    exit: {
      title: 'Not everything was saved',
      detail:
        'What is stored stays. Quitting may lose changes that are not stored yet, and stops the tasks that Fabrio runs. To check or go on working, stay.',
      buttons: ['Quit all the same', 'Stay'],
    },
  },
};
