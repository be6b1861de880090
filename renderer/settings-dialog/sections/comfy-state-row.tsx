/*
 * Shows the state of the chosen ComfyUI, refreshed by a foreground poll, with buttons to start it,
 * check again or switch to the one in the chosen folder. The poll feeds the local state from which
 * the label, help and buttons follow. A start, a click on check and a change of the settings
 * fields wake that same poll. When the state disagrees with the model catalog on whether ComfyUI
 * is missing, the catalog is told of a change.
 */
import { useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import type { ComfyState, ComfyStateName } from '../../../config/contracts/comfy/comfy-state.ts';
import { type ForegroundPoll, pollInForeground } from '../../backend/foreground-poll.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { useGenerationModelCatalog } from '../../model-routes/catalog/use-model-catalog.ts';
import { tellModelCatalogChanged } from '../../settings/model-catalog-event.ts';
import { Button } from '../../ui/controls/button.tsx';
import { useSettings, useSettingsService } from '../settings-context.tsx';
import { SettingsRow } from '../widgets.tsx';
import { createComfyLaunchText } from './comfy-launch-text.ts';

/**
 * Typed by ComfyStateName, so a new state does not compile without an entry here. {origin} is
 * filled in when the row is drawn.
 */
const STATES: Readonly<Record<ComfyStateName, { label: string; help?: string }>> = {
  'not-found': {
    label: '未找到',
    help: '还没有安装时，请先安装 ComfyUI，再在下面选择它的文件夹。',
  },
  stopped: { label: '未启动', help: '需要时由 Fabrio 启动。' },
  away: { label: '没有应答', help: '{origin} 上没有 ComfyUI 应答。' },
  starting: { label: '正在启动…', help: '第一次可能需要几分钟。' },
  ready: { label: '就绪', help: '{origin}' },
  busy: { label: '工作中', help: '{origin}' },
  'too-old': { label: '版本过旧', help: '请更新 ComfyUI，再回到这里检查。' },
};

/** What the chosen ComfyUI is doing, as it changes; the one of the folder can be started. */
export function ComfyStateRow() {
  const t = useTranslate();
  const { backend, say, sayFailure, set, state: settings } = useSettings();
  // Read only to wake the poll when they change, as the address or folder may be another one then.
  const fields = useStore(settings, (now) => now.fields);
  const { saveUnsaved } = useSettingsService(createComfyLaunchText);
  const [comfy, setComfy] = useState<ComfyState | null>(null);
  const [isStarting, setStarting] = useState(false);
  // A ref, so that start and the check button reach the running poll without causing a render.
  const poll = useRef<ForegroundPoll>(null);
  useEffect(() => {
    const own = pollInForeground(async () => {
      setComfy(await backend().comfyState());
      return true;
    });
    poll.current = own;
    // Ends the poll on unmounting, or before a new one begins for another backend.
    return own.dispose;
  }, [backend]);
  // Somebody has started or installed one meanwhile: the menus of models offer by that.
  const { lacksComfy } = useGenerationModelCatalog(false);
  // Null before the first answer, then true or false. The effect below compares only once both
  // sides are known.
  const isMissing = comfy && comfy.state === 'not-found';
  useEffect(() => {
    // If the catalog lacks ComfyUI and the poll now finds it ready, false meets true and the
    // change is told. Where both agree, nothing is sent.
    if (isMissing !== null && lacksComfy !== undefined && isMissing !== lacksComfy) tellModelCatalogChanged();
  }, [isMissing, lacksComfy]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another address or folder was saved
  useEffect(() => poll.current?.wake(), [fields]);

  // Saves pending launch arguments first, then starts ComfyUI and gives up its hold on it. A
  // failed save ends it early, yet the finally block still runs.
  async function start(): Promise<void> {
    const { runtimeEnsure, runtimeRelease } = backend();
    setStarting(true);
    // Clears the message of an earlier attempt.
    say('connection', '');
    try {
      // Who has just ticked what the last start lacked starts it with that.
      if (!(await saveUnsaved())) return say('connection', '保存 ComfyUI 启动参数失败，请重试。');
      await runtimeEnsure({ kind: 'comfyui' });
      // It stays for as long as an idle one does.
      await runtimeRelease({ kind: 'comfyui' }).catch(() => {});
    } catch (error) {
      sayFailure('connection', 'ComfyUI 没有启动：{reason}', error);
    } finally {
      setStarting(false);
      // Asks for the state right away, so the row shows how the start ended without waiting for
      // the next round.
      poll.current?.wake();
    }
  }

  // Stands after the hooks, which React needs to run in the same order on each render.
  if (!comfy) return <SettingsRow label="状态">{t('正在检查…')}</SettingsRow>;
  // Covers the time until the poll notices the start, and takes the start button away meanwhile.
  // Any state other than 'stopped' is shown as reported.
  const name = isStarting && comfy.state === 'stopped' ? 'starting' : comfy.state;
  const { label, help = '' } = STATES[name];
  // True when a folder is chosen but its own ComfyUI has another origin than the one in use.
  const isFolderUnused = comfy.folder !== '' && comfy.origin !== comfy.ownOrigin;
  return (
    <>
      <SettingsRow label="状态" description={t(help, { origin: comfy.origin })}>
        <span className="comfy-state" role="status" data-state={name}>
          {t(label)}
          {comfy.version && <small>{comfy.version}</small>}
        </span>
        {name === 'not-found' && (
          <a className="ui-text-link" href="https://www.comfy.org" target="_blank" rel="noreferrer">
            {t('获取 ComfyUI')}
          </a>
        )}
        {name === 'stopped' && (
          <Button size="s" actionId="settings-comfyui-start" onClick={() => void start()}>
            {t('启动')}
          </Button>
        )}
        {name !== 'stopped' && name !== 'starting' && (
          <Button size="s" actionId="settings-comfyui-check" onClick={() => poll.current?.wake()}>
            {t('重新检查')}
          </Button>
        )}
      </SettingsRow>
      {isFolderUnused && (
        <SettingsRow label="所选文件夹中的 ComfyUI 没有使用" description="生成任务发往上面的地址。">
          <Button
            size="s"
            actionId="settings-comfyui-use-folder"
            onClick={() => {
              // Both are set together: the mode selects the local ComfyUI, and the address must be
              // that of the folder's own one.
              set('inferenceServiceMode', 'local-comfyui');
              set('localComfyUrl', comfy.ownOrigin);
            }}
          >
            {t('改用此文件夹')}
          </Button>
        </SettingsRow>
      )}
    </>
  );
}
