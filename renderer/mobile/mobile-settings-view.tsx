/*
 * Holds the phone's settings: the way to the desktop layout, unpairing, the language, and the
 * connection to ComfyUI. The language takes effect as soon as it is chosen, whereas the connection
 * is edited as a draft and sent when the user saves. The connection panel looks after its own
 * loading and saving and shares no state with the rest of the page.
 */
import { MonitorSmartphone, Unlink } from 'lucide-react';
import { useEffect, useState, useSyncExternalStore } from 'react';
import type { ReadConnection } from '../../config/contracts/comfy/inference-connection.ts';
import { objectOf } from '../../config/contracts/json-values.ts';
import { forgetBridgeSession } from '../backend/bridge-session.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { useTranslate } from '../i18n/language.tsx';
import type { CanvasStore } from '../model/canvas-store.ts';
import type { AppearanceStore } from '../settings/appearance-store.ts';
import { INFERENCE_SERVICE_MODE_OPTIONS } from '../settings-dialog/sections/inference-service-settings.tsx';
import { Button } from '../ui/controls/button.tsx';
import { TextField } from '../ui/controls/field.tsx';
import { SegmentedChoice } from '../ui/controls/segmented-choice.tsx';
import { SettingsSelect } from '../ui/controls/select.tsx';
import { SettingsCheckbox } from '../ui/controls/switch.tsx';
import { useAttempt } from '../ui/controls/use-attempt.ts';
import { confirmAction } from '../ui/notices/alerts.ts';
import { desktopLayoutAddress } from './swipe-back.ts';

export interface MobileSettingsViewProps {
  appearance: AppearanceStore;
  canvas: CanvasStore;
  onUnpaired: () => void;
}

type Language = 'zh' | 'en';

export function MobileSettingsView({ appearance, canvas, onUnpaired }: MobileSettingsViewProps) {
  const t = useTranslate();
  // Subscribes to the store, so a change of language from elsewhere shows here too. Any value
  // other than "en" is displayed as Chinese in the choice below.
  const { language } = useSyncExternalStore(appearance.subscribe, appearance.current);
  // Writes the language in two places, the appearance store and the settings of the open canvas
  // document. The spread keeps the document's other settings as they are.
  const choose = (next: Language) => {
    appearance.change({ language: next });
    canvas.updateCanvas(
      (document) => ({ ...document, settings: { ...objectOf(document.settings), language: next } }),
      { action: 'canvas.settings', summary: '更改界面语言' },
    );
  };
  // The session is forgotten before onUnpaired is called, so the page has already lost its pairing
  // when the unpaired screen comes up. If the user doesn't confirm, neither happens.
  const unpair = async () => {
    const isSure = await confirmAction({
      title: '断开配对',
      text: '要再次使用，需要重新扫描电脑上的二维码。',
      confirmLabel: '断开配对',
    });
    if (!isSure) return;
    forgetBridgeSession();
    onUnpaired();
  };
  return (
    <div className="mobile-page">
      <section className="mobile-panel">
        <Button
          size="l"
          icon={MonitorSmartphone}
          onClick={() => location.assign(desktopLayoutAddress(location))}
        >
          {t('使用桌面布局')}
        </Button>
        <Button size="l" icon={Unlink} onClick={() => void unpair()}>
          {t('断开配对')}
        </Button>
      </section>
      <section className="mobile-panel">
        <h2>{t('界面语言')}</h2>
        <SegmentedChoice<Language>
          label="界面语言"
          value={language === 'en' ? 'en' : 'zh'}
          items={[
            { value: 'zh', label: '简体中文' },
            { value: 'en', label: 'English' },
          ]}
          onChange={choose}
        />
      </section>
      <ComfyConnection />
    </div>
  );
}

/**
 * Keeps two copies of the connection: stored is what the computer last gave, draft is what the
 * fields show and change.
 */
function ComfyConnection() {
  const t = useTranslate();
  const [stored, setStored] = useState<ReadConnection | null>(null);
  const [draft, setDraft] = useState<ReadConnection | null>(null);
  const { isBusy, problem, attempt } = useAttempt();
  // Read once, when the panel mounts. A failed read is swallowed, draft stays null, and the page
  // simply has no such panel.
  useEffect(() => {
    void getLocalBackend()
      .comfyConnectionRead()
      .then(setStored, () => {});
  }, []);
  // Runs after the first read and again after each save, so the fields then show what was stored
  // and not just what was typed.
  useEffect(() => setDraft(stored), [stored]);
  if (!draft) return null;
  // Lays the changed fields over the draft and leaves the others. A cleared port becomes
  // Number('') = 0, and the field shows 0 as empty again, so the user doesn't find a zero there.
  const change = (part: Partial<ReadConnection>) => setDraft({ ...draft, ...part });
  const save = () =>
    attempt(async () => {
      // Only these five fields are sent. The name of the credential variable is left out, in
      // keeping with its field below, which is disabled and ignores input.
      const { inferenceServiceMode, localComfyUrl, remoteComfyIp, remoteComfyPort, remoteComfyHttps } = draft;
      const answer = await getLocalBackend().comfyConnectionWrite({
        inferenceServiceMode,
        localComfyUrl,
        remoteComfyIp,
        remoteComfyPort,
        remoteComfyHttps,
      });
      // The answer wins over the draft wherever both have a field, and a field missing from the
      // answer keeps its draft value. If the write throws, this line isn't reached and the typed
      // values stay in the form for another try.
      setStored({ ...draft, ...answer });
    });
  return (
    <section className="mobile-panel">
      <h2>{t('ComfyUI 连接配置')}</h2>
      <div className="mobile-field">
        <span>{t('推理服务模式')}</span>
        <SettingsSelect
          label="推理服务模式"
          value={draft.inferenceServiceMode}
          options={INFERENCE_SERVICE_MODE_OPTIONS}
          onChange={(mode) =>
            change({ inferenceServiceMode: mode as ReadConnection['inferenceServiceMode'] })
          }
        />
      </div>
      {draft.inferenceServiceMode === 'remote-comfyui' && (
        <>
          <TextField
            label="远程 IP"
            hint="公网连接必须使用 HTTPS"
            value={draft.remoteComfyIp}
            placeholder="192.168.1.20"
            onValueChange={(remoteComfyIp) => change({ remoteComfyIp })}
          />
          <TextField
            label="远程端口"
            type="number"
            inputMode="numeric"
            value={String(draft.remoteComfyPort || '')}
            placeholder="8188"
            onValueChange={(port) => change({ remoteComfyPort: Number(port) })}
          />
          <div className="mobile-field">
            <SettingsCheckbox
              label="使用 HTTPS"
              checked={draft.remoteComfyHttps}
              onChange={(remoteComfyHttps) => change({ remoteComfyHttps })}
            />
          </div>
          {/* No phone chooses which key of the computer goes where. */}
          <TextField
            label="反向代理凭据环境变量"
            hint="凭据只能在电脑的 Fabrio 设置中选择。在手机上更改地址后，需要在电脑上重新填写。"
            value={draft.remoteComfyTokenEnv ?? ''}
            disabled
            onValueChange={() => {}}
          />
        </>
      )}
      {problem && <p role="alert">{t(problem)}</p>}
      <Button look="primary" size="l" disabled={isBusy} onClick={() => void save()}>
        {t(isBusy ? '保存中...' : '保存 ComfyUI 配置')}
      </Button>
    </section>
  );
}
