/*
 * Draws the choice of inference service and the rows that belong to the chosen mode. The mode
 * comes from the shared draft, and a change of it swaps the address field, the adapter hint or the
 * remote fields in and out. Addresses are sorted when they settle: one that is recognised as
 * remote fills the separate remote fields, even if it was typed as the local address. Messages for
 * all modes share the connection line at the bottom.
 */
import type { ReactNode } from 'react';
import { withScheme } from '../../../config/contracts/values/with-scheme.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { SettingsCheckbox } from '../../ui/controls/switch.tsx';
import { SettingsFeedback, useSettings, useSettingsDraft } from '../settings-context.tsx';
import type { SettingsDraft } from '../settings-controller.ts';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';
import { remoteComfyOf } from './comfy-address.ts';
import { SettledTextField } from './settled-text-field.tsx';

/**
 * These values are compared as plain strings below and in the ComfyUI section, so a renamed one
 * has to change there too.
 */
export const INFERENCE_SERVICE_MODE_OPTIONS = [
  { value: 'local-comfyui', label: '本地ComfyUI服务' },
  { value: 'local-adapter', label: 'Fabrio推理适配器' },
  { value: 'remote-comfyui', label: '远程ComfyUI服务' },
];

export interface InferenceServiceSettingsProps {
  /** Models with a runtime of their own, language models aside. */
  readyModels: number;
  /**
   * Hides the selector alone; the rows still follow the mode in the draft.
   */
  showModeSelector?: boolean;
  /** Rows for a ComfyUI, wherever it is. */
  children?: ReactNode;
}

/** Where generations of this machine run: a ComfyUI here, models of its own, or a ComfyUI elsewhere. */
export function InferenceServiceSettings({
  readyModels,
  showModeSelector = true,
  children,
}: InferenceServiceSettingsProps) {
  const t = useTranslate();
  const { set, patchDraft, show } = useSettings();
  // Without a stored mode the page behaves as 'local-comfyui'.
  const { inferenceServiceMode = 'local-comfyui', localComfyUrl = '' } = useSettingsDraft();
  // Takes an address typed into the local field. If it is not a remote one, it is stored as the
  // local address with withScheme applied.
  const settleAddress = (text: string) => {
    const remote = remoteComfyOf(text);
    if (!remote) return set('localComfyUrl', withScheme(text));
    // The remote parts go into the draft before the mode changes, so the remote fields have their
    // values when they appear. The stored local address is left alone.
    patchDraft(remote);
    set('inferenceServiceMode', 'remote-comfyui');
  };
  // The children show in both ComfyUI modes and are left out for 'local-adapter'.
  return (
    <SettingsGroup>
      {showModeSelector && (
        <SettingsRow label="推理服务" of="inferenceServiceMode">
          <SettingsSelect
            label="推理服务"
            value={inferenceServiceMode}
            options={INFERENCE_SERVICE_MODE_OPTIONS}
            actionUiId="settings-comfyui-mode"
            onChange={(value) => set('inferenceServiceMode', value as SettingsDraft['inferenceServiceMode'])}
          />
        </SettingsRow>
      )}
      {inferenceServiceMode !== 'local-adapter' && children}
      {inferenceServiceMode === 'local-comfyui' && (
        <SettingsRow label="ComfyUI 地址" of="localComfyUrl">
          <SettledTextField
            label="ComfyUI 地址"
            hideLabel
            value={localComfyUrl}
            placeholder="http://127.0.0.1:8188"
            actionId="settings-comfyui-address"
            onSettle={settleAddress}
          />
        </SettingsRow>
      )}
      {inferenceServiceMode === 'local-adapter' && (
        <>
          <p className="settings-hint" role="status">
            {readyModels > 0
              ? t('已配置 {count} 个模型运行时，请在生成模型中选择。执行前会实时检查。', {
                  count: readyModels,
                })
              : t('未配置模型运行时。请提供已有运行时，并在生成模型中配置 Fabrio模型适配器。')}
          </p>
          <SettingsRow label="生成模型">
            <Button size="s" onClick={() => show('generationModels')}>
              {t('选择生成模型')}
            </Button>
          </SettingsRow>
        </>
      )}
      {inferenceServiceMode === 'remote-comfyui' && (
        <>
          <RemoteComfyServiceFields />
          <p className="settings-hint">
            {t('请先在服务器启动 ComfyUI。Fabrio不能在远端执行命令或启动服务。')}
          </p>
        </>
      )}
      <SettingsFeedback line="connection" />
    </SettingsGroup>
  );
}

/**
 * The parts of a remote address, each a setting of its own. The host field also accepts a whole
 * address and spreads it over the others.
 */
export function RemoteComfyServiceFields() {
  const { set, patchDraft } = useSettings();
  const draft = useSettingsDraft();
  const settleAddress = (text: string) => {
    const { remoteComfyIp = text, ...rest } = /\/|:\d+$/.test(text) ? { ...remoteComfyOf(text) } : {};
    // Whatever was found besides the host goes into the draft first; for a plain host this is an
    // empty patch.
    patchDraft(rest);
    set('remoteComfyIp', remoteComfyIp);
  };
  // The port shows 8188 while unset. Emptying the field stores Number('') = 0, and the || '' shows
  // that 0 as an empty field again, not as a port. The bounds 1 and 65535 are passed to the input;
  // the settle handler itself does not check them.
  return (
    <>
      <SettingsRow label="远程 IP" description="公网连接必须使用 HTTPS" of="remoteComfyIp">
        <SettledTextField
          label="远程 ComfyUI IP"
          hideLabel
          value={draft.remoteComfyIp ?? ''}
          placeholder="192.168.1.20"
          actionId="settings-comfyui-remote-ip"
          onSettle={settleAddress}
        />
      </SettingsRow>
      <SettingsRow label="远程端口" of="remoteComfyPort">
        <SettledTextField
          label="远程 ComfyUI 端口"
          hideLabel
          type="number"
          min={1}
          max={65535}
          value={String((draft.remoteComfyPort ?? 8188) || '')}
          placeholder="8188"
          actionId="settings-comfyui-remote-port"
          onSettle={(value) => set('remoteComfyPort', Number(value))}
        />
      </SettingsRow>
      <SettingsRow label="HTTPS" of="remoteComfyHttps">
        <SettingsCheckbox
          label="使用 HTTPS"
          checked={draft.remoteComfyHttps === true}
          actionId="settings-comfyui-remote-https"
          onChange={(value) => set('remoteComfyHttps', value)}
        />
      </SettingsRow>
      <SettingsRow
        label="反向代理凭据"
        description="可选后端环境变量，前缀为 COMFY_PROXY_ 或 FABRIO_COMFY_"
        of="remoteComfyTokenEnv"
      >
        <SettledTextField
          label="反向代理凭据环境变量"
          hideLabel
          value={draft.remoteComfyTokenEnv ?? ''}
          placeholder="COMFY_PROXY_TOKEN"
          actionId="settings-comfyui-remote-token"
          onSettle={(value) => set('remoteComfyTokenEnv', value)}
        />
      </SettingsRow>
    </>
  );
}
