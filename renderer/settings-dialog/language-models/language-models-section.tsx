/*
 * Lists the providers that can answer the agent in three groups by `kind`, or shows the form of
 * one in their place while the store has an `editor`. The data lie in the store from
 * `createLanguageModels`: rows and buttons call its methods and are drawn again from its state.
 * Which provider is current comes from the settings draft, with the store's default behind it. The
 * one piece of state kept here is the provider whose removal is being asked about.
 */
import {
  Check,
  KeyRound,
  type LucideIcon,
  Pencil,
  Plus,
  RefreshCw,
  Server,
  Settings2,
  SquareTerminal,
  Trash2,
} from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import type { AgentProviderPublic } from '../../../config/contracts/agents/agent-providers.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SettingsCheckbox } from '../../ui/controls/switch.tsx';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import {
  SettingsFeedback,
  useSettingsDraft,
  useSettingsForm,
  useSettingsService,
} from '../settings-context.tsx';
import { createLanguageModels, type LanguageModels } from './language-models.ts';
import './language-models.css';
import { ProviderForm } from './provider-form.tsx';
import { TaskLimit } from './task-limit.tsx';

/** Who answers the agent: the list of them, or the form of one. */
export function LanguageModelsSection() {
  const models = useSettingsService(createLanguageModels);
  // A store that already holds providers when the section is mounted is not loaded again.
  useEffect(() => {
    if (models.state.getState().agentProviders.length === 0) void models.load();
  }, [models]);
  const { editor, agentProviders, providerActionState } = useStore(models.state);
  // The provider that the removal question is about; null keeps the question closed.
  const [leaving, setLeaving] = useState<AgentProviderPublic | null>(null);
  // Null while no form is open, and then handed on as `undefined`, so that the list claims no form
  // title.
  const title = editor && (editor.editingProviderId ? '编辑服务商与模型' : '添加服务商');
  useSettingsForm(title ?? undefined, '返回模型列表', models.closeAgentProviderEditor);
  // This return must stay below the hooks, since React needs the same hooks in the same order
  // whether the list or the form is drawn.
  if (editor) return <ProviderForm models={models} editor={editor} />;
  const of = (kind: AgentProviderPublic['kind']) =>
    agentProviders.filter((provider) => provider.kind === kind);
  const cards = (kind: AgentProviderPublic['kind']) =>
    of(kind).map((provider) => (
      <ProviderCard
        key={provider.id}
        models={models}
        provider={provider}
        onRemove={() => setLeaving(provider)}
      />
    ));
  return (
    <div className="settings-groups" data-action-ui-id="settings.agent-model.catalog">
      <SettingsFeedback line="agentModels" />
      <ModelGroup
        icon={SquareTerminal}
        title="CLI模型"
        description="自动读取本机 CLI 登录与模型；勾选后出现在 Agent 模型菜单"
        empty="本机没有可用的 CLI 工具"
        action={{
          label: '刷新模型',
          icon: RefreshCw,
          id: 'refresh',
          busy: providerActionState !== 'idle',
          // `busy` holds the button disabled until the store's provider action is 'idle' again, so
          // a refresh is not started on top of another action.
          run: () => void models.refreshCliModels(),
        }}
      >
        {of('cli').map((provider) => (
          <ToolRow key={provider.id} models={models} provider={provider} />
        ))}
      </ModelGroup>
      <ModelGroup
        icon={KeyRound}
        title="第三方 API"
        description="按服务商管理地址和密钥，在服务商下配置多个模型"
        empty="尚未添加第三方 API"
        action={{ label: '添加服务商', icon: Plus, id: 'add', run: models.addCloudProvider }}
      >
        {cards('cloud-api')}
      </ModelGroup>
      <ModelGroup
        icon={Server}
        title="本地部署"
        description="连接本机运行的兼容模型服务；离线时仍可编辑与重试"
        empty="尚未添加本地模型服务"
        action={{ label: '添加本地服务', icon: Plus, id: 'add-local', run: models.addLocalProvider }}
      >
        {cards('local-http')}
      </ModelGroup>
      <TaskLimit />
      <RemoveQuestion models={models} provider={leaving} onClose={() => setLeaving(null)} />
    </div>
  );
}

interface ModelGroupProps {
  icon: LucideIcon;
  title: string;
  description: string;
  empty: string;
  /**
   * `id` becomes the end of the button's `actionId` and so has to differ between the groups.
   * Without `busy` the button stays enabled.
   */
  action: { label: string; icon: LucideIcon; id: string; busy?: boolean; run(): void };
  /**
   * An array rather than any node, because its length decides whether the `empty` text is shown.
   */
  children: ReactNode[];
}

function ModelGroup({ icon, title, description, empty, action, children }: ModelGroupProps) {
  const t = useTranslate();
  return (
    <section className="language-models" aria-label={t(title)}>
      <header>
        <Icon icon={icon} />
        <div>
          <h3>{t(title)}</h3>
          <p className="settings-hint">{t(description)}</p>
        </div>
        <Button
          size="s"
          icon={action.icon}
          disabled={action.busy}
          actionId={`settings.agent-model.${action.id}`}
          onClick={action.run}
        >
          {t(action.label)}
        </Button>
      </header>
      {children.length > 0 ? children : <p className="settings-hint">{t(empty)}</p>}
    </section>
  );
}

/** Whom the agent asks now: the provider, and its model. */
function useCurrentModel(models: LanguageModels) {
  // `||` lets an empty string in the draft fall back to the default as well. The model may be
  // missing; `ProviderCard` then puts the provider's usual one in its place.
  const { agentProvider, cloudLlmModel } = useSettingsDraft();
  const { defaultProvider } = useStore(models.state);
  return { provider: agentProvider || defaultProvider, model: cloudLlmModel };
}

/**
 * The spread splits by code point, so a first character made of two UTF-16 units is not cut in
 * half. An empty label gives an empty mark. It is hidden from screen readers because the label
 * stands beside it.
 */
const Initial = ({ label }: { label: string }) => (
  <span className="language-model-initial" aria-hidden="true">
    {[...label][0]?.toUpperCase()}
  </span>
);

interface ProviderProps {
  models: LanguageModels;
  provider: AgentProviderPublic;
}

function ToolRow({ models, provider }: ProviderProps) {
  const t = useTranslate();
  const isCurrent = useCurrentModel(models).provider === provider.id;
  // The checkboxes below are disabled while any provider action runs, so that a model is not
  // toggled in the middle of another change.
  const isIdle = useStore(models.state, ({ providerActionState }) => providerActionState === 'idle');
  const { id, label, available } = provider;
  // Only an explicit false in `available` blocks the tool; a missing value counts as available. A
  // tool without models cannot be selected either.
  const isUsable = provider.enabled && available !== false && provider.models.length > 0;
  const { status, error } = objectOf(provider.discovery);
  const isMissing = status === 'runtime-unavailable';
  // The provider's own reason comes first, then the code for a missing runtime, and last the error
  // of the discovery. With the status 'runtime-unavailable' and no reason of its own, the tool
  // gets 'CLI_RUNTIME_UNAVAILABLE'.
  const reason = textOf(provider.reason) || (isMissing ? 'CLI_RUNTIME_UNAVAILABLE' : textOf(error));
  // For an unusable tool this may be a raw failure code. The row therefore shows '未启用' in its
  // place, and the code appears as a readable message under the label, by way of `failureOf`.
  const state = isUsable ? (isCurrent ? '使用中' : '可用') : reason || '未启用';
  return (
    <div className="language-model-card">
      <button
        type="button"
        className="language-model-row"
        disabled={!isUsable}
        data-action-ui-id={`settings.agent-model.select.${id}`}
        onClick={() => models.selectAgentProvider(id)}
      >
        <Initial label={label} />
        <span className="language-model-name">
          <strong>{label}</strong>
          <small>{isUsable ? provider.model : reason && t(failureOf(reason))}</small>
        </span>
        <span>{t(isUsable || !reason ? state : '未启用')}</span>
        {isCurrent && isUsable && <Icon icon={Check} />}
      </button>
      {provider.models.length > 0 && (
        <div className="settings-flags">
          {provider.models.map((model) => (
            <SettingsCheckbox
              key={model}
              label={provider.modelLabels?.[model] ?? model}
              checked={provider.enabledModels.includes(model)}
              disabled={!isIdle || available === false}
              actionId={`settings.agent-model.enable.${id}.${model}`}
              onChange={() => void models.toggleCliModel(id, model)}
            />
          ))}
        </div>
      )}
    </div>
  );
}

function ProviderCard({ models, provider, onRemove }: ProviderProps & { onRemove(): void }) {
  const t = useTranslate();
  const current = useCurrentModel(models);
  const isCurrent = current.provider === provider.id;
  // `usual` counts as the pressed model of the current provider as long as the draft names none.
  const { id, label, kind, model: usual } = provider;
  // A local service is ready without a key; a cloud one needs a stored credential.
  const isReady = kind === 'local-http' || provider.credentialConfigured;
  const state = isReady ? (isCurrent ? '使用中' : '已保存') : '缺少密钥';
  // The first list with a non-empty name in it wins: enabled models, then known ones, then the
  // usual one. With nothing enabled and 'big' and 'small' known, both are listed; a list holding
  // just an empty string is passed over.
  const listed = [provider.enabledModels, provider.models, [usual]].find((list) => list?.some(Boolean)) ?? [];
  return (
    <div className="language-model-card" data-provider-id={id}>
      <div className="language-model-head" data-action-ui-id={`settings.agent-model.row.${id}`}>
        <button type="button" className="language-model-row" onClick={() => models.selectAgentProvider(id)}>
          <Initial label={label} />
          <span className="language-model-name">
            <strong>{label}</strong>
            <small>{provider.baseUrl}</small>
          </span>
          <span>{t(state)}</span>
          {isCurrent && isReady && <Icon icon={Check} />}
        </button>
        <IconButton
          icon={Pencil}
          label={`${t('编辑')} ${label}`}
          onClick={() => models.editCloudProvider(id)}
        />
        <IconButton icon={Trash2} label={`${t('删除服务商')} ${label}`} onClick={onRemove} />
      </div>
      <ul aria-label={`${label} ${t('模型')}`}>
        {listed.filter(Boolean).map((model) => {
          // What is set for the model itself goes before what is set for its provider. With 9000
          // here and 8000 at the provider the row shows 9000; if neither is set it shows 0.
          const own = provider.modelSettings?.[model];
          const context = own?.contextLength ?? provider.contextLength ?? 0;
          // Only an explicit false turns image input off in the display; where nothing is set it
          // reads as on.
          const isBlind = (own?.imageInputEnabled ?? provider.imageInputEnabled) === false;
          return (
            <li key={model} className="language-model-head">
              <button
                type="button"
                className="language-model-row"
                aria-pressed={isCurrent && model === (current.model || usual)}
                onClick={() => models.selectAgentProvider(id, model)}
              >
                <span className="language-model-name">
                  <strong>{provider.modelLabels?.[model] ?? model}</strong>
                  <small>
                    {t('上下文')} {context.toLocaleString()} ·{' '}
                    {t(isBlind ? '图片输入 关闭' : '图片输入 开启')}
                  </small>
                </span>
              </button>
              <IconButton
                icon={Settings2}
                label={`${t('配置模型')} ${model}`}
                onClick={() => models.editCloudProvider(id, model)}
              />
            </li>
          );
        })}
      </ul>
      <Button size="s" look="quiet" icon={Plus} onClick={() => models.editCloudProvider(id)}>
        {t('添加或配置模型')}
      </Button>
    </div>
  );
}

/** A key that is gone must be asked for at its service again. */
function RemoveQuestion({
  models,
  provider,
  onClose,
}: {
  models: LanguageModels;
  /**
   * Null closes the dialog, which is why the title has to cope without a label.
   */
  provider: AgentProviderPublic | null;
  onClose(): void;
}) {
  const t = useTranslate();
  // Closing first is harmless to the removal: `provider` is the one from the render in which the
  // button was pressed, so its id is still there after `onClose` has cleared the parent's state.
  const remove = () => {
    onClose();
    void models.removeCloudProvider(provider?.id);
  };
  // The mark for the initial focus is on the cancel button, so a hasty press of Enter is not aimed
  // at deleting.
  return (
    <Dialog
      alert
      size="s"
      open={provider !== null}
      title={`${t('删除服务商')} ${provider?.label ?? ''}`}
      onClose={onClose}
      footer={
        <>
          <Button data-initial-focus="" onClick={onClose}>
            {t('取消')}
          </Button>
          <Button look="danger" actionId="settings.agent-model.remove" onClick={remove}>
            {t('删除')}
          </Button>
        </>
      }
    >
      {t('保存的密钥会一并删除。')}
    </Dialog>
  );
}
