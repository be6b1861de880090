/*
 * Draws the form for one model service and keeps hardly any of its data. Values are read from the
 * editor passed in, and each change goes back through the models object, which hands its current
 * editor to an updater and gets a changed copy. The editor's json decides between two views of the
 * same service: separate fields, or one text area with the raw configuration. What is kept here is
 * short-lived: the address at the time of opening, whether the further settings are unfolded, a
 * model name still being typed, and the places a media key is known for.
 */
import { ChevronDown, ChevronRight } from 'lucide-react';
import { type ReactNode, useEffect, useId, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { mediaProviderIn } from '../../../config/contracts/cloud-media/provider-catalog.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { MotionDisclosure } from '../../ui/controls/disclosure.tsx';
import { EditableSelect } from '../../ui/controls/editable-select.tsx';
import { TextArea, TextField } from '../../ui/controls/field.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { SettingsCheckbox, SettingsSwitch } from '../../ui/controls/switch.tsx';
import { SettingsFeedback } from '../settings-context.tsx';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';
import type { LanguageModels } from './language-models.ts';
import {
  addressOf,
  hasUsualAddress,
  KNOWN_SERVICES,
  type ModelForm,
  type ProviderEditor,
  withServiceName,
} from './provider-editor.ts';

/** As services call them; others have names of their own. */
const EFFORTS: Readonly<Record<string, string>> = {
  minimal: '想得很少',
  low: '想得少',
  medium: '适中',
  high: '想得多',
};

/** Adds or changes one service. */
export function ProviderForm({ models, editor }: { models: LanguageModels; editor: ProviderEditor }) {
  const t = useTranslate();
  // One action runs at a time: while probing, the save button is disabled and the probe button
  // shows as busy, and the other way round while saving.
  const action = useStore(models.state, ({ providerActionState }) => providerActionState);
  // Undefined means the fields are shown. An emptied text is still a text, so deleting everything
  // in the area does not switch back to the fields; the button for returning does that through
  // showJson(false).
  const { json } = editor;
  return (
    <form
      className="settings-groups"
      data-action-ui-id="settings.agent-provider.editor"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew, and the
        // dialog would be gone.
        event.preventDefault();
        void models.submit();
      }}
    >
      {json === undefined ? (
        <ProviderFields models={models} editor={editor} />
      ) : (
        <TextArea
          label="服务商配置"
          value={json}
          rows={20}
          spellCheck={false}
          actionId="settings.agent-provider.json"
          onValueChange={(text) => models.edit((current) => ({ ...current, json: text }))}
        />
      )}
      {json !== undefined && (
        <div className="settings-actions">
          <Button look="quiet" size="s" onClick={() => models.showJson(false)}>
            {t('返回表单')}
          </Button>
        </div>
      )}
      <SettingsFeedback line="agentModels" />
      <div className="settings-actions">
        {json === undefined && (
          <Button
            busy={action === 'probing'}
            disabled={action === 'saving'}
            actionId="settings.agent-provider.probe"
            onClick={() => void models.probeCloudProvider()}
          >
            {t('测试连接')}
          </Button>
        )}
        <Button
          type="submit"
          look="primary"
          busy={action === 'saving'}
          disabled={action === 'probing'}
          actionId="settings.agent-provider.save"
        >
          {t('保存服务商')}
        </Button>
      </div>
    </form>
  );
}

/** Whether a key was entered for this place already, to have pictures or voices made: a new provider there is saved with it. */
function useHasMediaKey(editor: ProviderEditor): boolean {
  // Origins, that is scheme, host and port, of the configured media providers that count. It is
  // empty until the backend has answered, so the hint about a saved key may appear a moment after
  // the form.
  const [places, setPlaces] = useState<readonly string[]>([]);
  useEffect(() => {
    const { offers, mediaProviderSettings } = getLocalBackend();
    // A backend that doesn't offer these settings is not asked, and the list stays empty.
    if (!offers('mediaProviderSettings')) return;
    // A failed read is passed over without a message, since only the wording around the key field
    // depends on it.
    mediaProviderSettings().then(
      ({ configuredProviderIds, providerBaseUrls }) =>
        setPlaces(
          configuredProviderIds.flatMap((id) => {
            // An id that the catalog doesn't know gives undefined here, fails the comparison with
            // 0 and adds nothing. The same goes for a provider that has credential fields of its
            // own.
            const provider = mediaProviderIn(id);
            // An address set by the user goes before the catalog's default. URL.parse gives null
            // for text that is no address, instead of throwing, and flatMap then drops the empty
            // list, so one bad entry doesn't spoil the others.
            const address = providerBaseUrls[id] ?? provider?.defaultBaseUrl ?? '';
            return provider?.credentialFields.length === 0 ? (URL.parse(address)?.origin ?? []) : [];
          }),
        ),
      () => {},
    );
  }, []);
  // Only a new cloud service is looked up this way. For one that is being changed,
  // credentialConfigured tells whether it has a key.
  const isNew = !editor.editingProviderId && editor.editingProviderKind === 'cloud-api';
  // Comparing origins leaves the path out, so two services on one host match even if one address
  // ends in /v1 and the other in /v2.
  return isNew && places.includes(URL.parse(addressOf(editor))?.origin ?? '');
}

/**
 * The view with separate fields. The small helpers at its top each build one row and tie a key of
 * the editor to its label, its action id and its change handler, so a row's key must be the name
 * of the value it edits. Switching to JSON unmounts this component, and its local state starts
 * afresh on the way back.
 */
function ProviderFields({ models, editor }: { models: LanguageModels; editor: ProviderEditor }) {
  const t = useTranslate();
  const { settings, cloudLlmModel, providerModels, providerEnabledModels } = editor;
  // For values directly on the editor; change does the same for those nested in settings. Both
  // start from the current editor handed to the updater, not from the one drawn last, so two quick
  // edits don't undo each other.
  const patch = (change: Partial<ProviderEditor>) => models.edit((current) => ({ ...current, ...change }));
  const change = (own: Partial<ModelForm>) =>
    models.edit((current) => ({ ...current, settings: { ...current.settings, ...own } }));
  // Only the API key is masked; the other two are plain text.
  const text = (
    key: 'cloudModelDisplayName' | 'cloudBaseUrl' | 'cloudApiKey',
    label: string,
    placeholder: string,
    description?: string,
  ) => (
    <SettingsRow label={label} description={description}>
      <TextField
        label={label}
        hideLabel
        type={key === 'cloudApiKey' ? 'password' : 'text'}
        value={editor[key]}
        placeholder={placeholder}
        actionId={`settings.agent-provider.${key}`}
        onValueChange={(value) => patch({ [key]: value })}
      />
    </SettingsRow>
  );
  // An empty field stands for undefined, not for 0, which Number('') would give. Typing 32000
  // stores the number 32000 and shows it again as text; clearing the field stores undefined, which
  // is shown as empty.
  const limit = (key: 'contextLength' | 'maxOutputTokens', label: string, description: string) => (
    <SettingsRow label={label} description={description}>
      <TextField
        label={label}
        hideLabel
        type="number"
        min={1}
        value={String(settings[key] ?? '')}
        actionId={`settings.agent-provider.${key}`}
        onValueChange={(value) => change({ [key]: value === '' ? undefined : Number(value) })}
      />
    </SettingsRow>
  );
  const flag = (key: 'thinkingEnabled' | 'imageInputEnabled', label: string, description: string) => (
    <SettingsRow label={label} description={description}>
      <SettingsSwitch
        label={label}
        checked={settings[key]}
        actionId={`settings.agent-provider.${key}`}
        onChange={(value) => change({ [key]: value })}
      />
    </SettingsRow>
  );
  const isLocal = editor.editingProviderKind === 'local-http';
  // The hook has to stand first: after a true credentialConfigured the || would skip it, and React
  // needs the same hooks in the same order on each render.
  const hasKey = useHasMediaKey(editor) || editor.credentialConfigured;
  // The address as it was when the fields were mounted. There is no setter, so typing doesn't
  // change it, and hasUsualAddress can weigh the edited address against the one at the start.
  const [firstAddress] = useState(editor.cloudBaseUrl);
  const isKnown = hasUsualAddress(editor, firstAddress);
  // Built once and placed once: among the main fields if the address is not a usual one, otherwise
  // under the further settings.
  const address = text('cloudBaseUrl', '接口地址', isLocal ? 'http://127.0.0.1:11434/v1' : 'https://');
  // A local service or one that exists already gets a plain name field. A new cloud service gets
  // the list of known ones, and a choice there goes through withServiceName instead of patch. An
  // effort that EFFORTS doesn't list is shown by its raw value.
  return (
    <>
      <SettingsGroup title="服务商">
        {isLocal || editor.editingProviderId ? (
          text('cloudModelDisplayName', '名称', '显示在模型列表中')
        ) : (
          <SettingsRow label="名称" description="选择服务商，或填写其他名称和接口地址">
            <EditableSelect
              label="名称"
              value={editor.cloudModelDisplayName}
              options={KNOWN_SERVICES.map(({ label }) => ({ value: label, label }))}
              placeholder="选择服务商…"
              actionId="settings.agent-provider.cloudModelDisplayName"
              onChange={(name) => models.edit((current) => withServiceName(current, name))}
            />
          </SettingsRow>
        )}
        {!isKnown && address}
        {text(
          'cloudApiKey',
          'API 密钥',
          hasKey ? '已保存，可粘贴新密钥替换' : isLocal ? '可不填' : '请填写 API 密钥',
          hasKey || isLocal ? undefined : '在服务商网站的账户页面创建',
        )}
        <SettingsRow label="当前模型" description="留空则自动选择；测试连接后也可从列表中选择">
          <ModelField key={cloudLlmModel} models={models} editor={editor} />
        </SettingsRow>
      </SettingsGroup>
      <MoreSettings>
        <SettingsGroup>
          {isKnown && address}
          {limit('contextLength', '上下文长度', '模型一次能读多少内容，会自动填写。1,000 约为 700 个汉字')}
          {limit('maxOutputTokens', '最大输出长度', '一次回答最多写多长，单位同上')}
          <SettingsRow label="推理强度" description="越高想得越仔细，也越慢、越贵">
            <SettingsSelect
              label="推理强度"
              value={settings.reasoningEffort}
              options={settings.reasoningEfforts.map((value) => ({ value, label: EFFORTS[value] ?? value }))}
              actionUiId="settings.agent-provider.reasoningEffort"
              onChange={(reasoningEffort) => change({ reasoningEffort })}
            />
          </SettingsRow>
          {flag('thinkingEnabled', '思考', '回答前先想一遍')}
          {flag('imageInputEnabled', '图片输入', '模型看不了图片时请关闭')}
        </SettingsGroup>
        {providerModels.length > 0 && (
          <SettingsGroup title="出现在 Agent 菜单中的模型">
            <div className="settings-block settings-flags">
              {providerModels.map((model) => (
                <SettingsCheckbox
                  key={model}
                  label={model}
                  checked={providerEnabledModels.includes(model)}
                  onChange={() => models.toggleProviderModel(model)}
                />
              ))}
            </div>
          </SettingsGroup>
        )}
        <div className="settings-actions">
          <Button
            look="quiet"
            size="s"
            actionId="settings.agent-provider.as-text"
            onClick={() => models.showJson(true)}
          >
            {t('以文本编辑（JSON）')}
          </Button>
        </div>
      </MoreSettings>
    </>
  );
}

/** What nobody has to know who has a key. */
function MoreSettings({ children }: { children: ReactNode }) {
  const t = useTranslate();
  // Ties the button's aria-controls to the panel it unfolds, so screen readers can relate the two.
  const id = useId();
  // Handed to the disclosure as the element that focus returns to.
  const trigger = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  return (
    <div className="settings-more">
      <Button
        ref={trigger}
        look="quiet"
        size="s"
        icon={isOpen ? ChevronDown : ChevronRight}
        aria-expanded={isOpen}
        aria-controls={id}
        actionId="settings.agent-provider.more"
        onClick={() => setOpen(!isOpen)}
      >
        {t('更多设置')}
      </Button>
      <MotionDisclosure open={isOpen} id={id} returnFocusRef={trigger}>
        <div className="settings-groups">{children}</div>
      </MotionDisclosure>
    </div>
  );
}

/** A model is taken once its name is whole, not while it is typed. */
function ModelField({ models, editor }: { models: LanguageModels; editor: ProviderEditor }) {
  // Only the starting value comes from the editor. ProviderFields uses the stored model as this
  // component's key, so another stored model mounts it anew with that name; without the key the
  // old text would stay. Typing changes this state alone until onCommit passes the name on.
  const [model, setModel] = useState(editor.cloudLlmModel);
  return (
    <EditableSelect
      label="当前模型"
      value={model}
      options={editor.providerModels.map((value) => ({ value, label: value }))}
      actionId="settings.agent-provider.model"
      placeholder="自动选择"
      onChange={setModel}
      onCommit={models.selectProviderModel}
    />
  );
}
