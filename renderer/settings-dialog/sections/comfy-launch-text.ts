// The arguments with which the ComfyUI of Fabrio starts, while they are edited.
import { createStore } from 'zustand/vanilla';
import { failureOf } from '../../../config/contracts/failure.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { hasMessage } from '../../../config/contracts/messages/message-for.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import type { SettingsController } from '../settings-controller.ts';

export interface LaunchText {
  text: string;
  saved: string;
  /** Before, nobody writes: it would take the place of arguments that were not seen. */
  isRead: boolean;
  activity: 'loading' | 'saving' | 'idle';
  message: { text: Said; role: 'status' | 'alert' } | null;
}

const CHANGED = 'COMFY_LAUNCH_ARGS_CHANGED_RECHECK';

export function createComfyLaunchText(settings: SettingsController) {
  const store = createStore<LaunchText>(() => ({
    text: '',
    saved: '',
    isRead: false,
    activity: 'loading',
    message: null,
  }));
  const { getState, setState } = store;
  const isUnsaved = () => getState().text !== getState().saved;

  const readStored = async () => textOf(objectOf(await settings.backend().comfyLaunchArgsRead()).text);

  /** What was typed stays until it is saved. */
  async function load(): Promise<void> {
    if (isUnsaved()) return;
    setState({ activity: 'loading', message: null });
    try {
      const saved = await readStored();
      setState({ text: saved, saved, isRead: true });
    } catch {
      setState({ isRead: false, message: { text: '读取 ComfyUI 启动参数失败。', role: 'alert' } });
    }
    setState({ activity: 'idle' });
  }

  async function save(): Promise<boolean> {
    const { text, saved: expectedText } = getState();
    setState({ activity: 'saving', message: null });
    try {
      const answer = objectOf(await settings.backend().comfyLaunchArgsWrite({ text, expectedText }));
      const saved = typeof answer.text === 'string' ? answer.text : text;
      // What was typed meanwhile stays, and is still to be saved.
      setState((now) => ({
        saved,
        text: now.text === text ? saved : now.text,
        message: { text: '已保存 ComfyUI 启动参数。', role: 'status' },
      }));
      return true;
    } catch (error) {
      const reason = failureOf(error);
      // Who has been told of it may save again, over what another window has saved.
      if (reason.code === CHANGED) setState({ saved: await readStored().catch(() => expectedText) });
      const text = hasMessage(reason) ? reason : '保存 ComfyUI 启动参数失败，请重试。';
      setState({ message: { text, role: 'alert' } });
      return false;
    } finally {
      setState({ activity: 'idle' });
    }
  }

  /** Whether ComfyUI starts with what is chosen here. */
  const saveUnsaved = async () => !isUnsaved() || save();

  settings.lookAfter({
    isUnsaved,
    async save() {
      const isStored = await saveUnsaved();
      if (!isStored) settings.show('comfyui');
      return isStored;
    },
  });

  return Object.freeze({ store, load, save, saveUnsaved, setText: (text: string) => setState({ text }) });
}
