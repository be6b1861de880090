/*
 * Shows which model makes each kind of media and lets the user choose another. The section reads
 * the kind and the pending route from the models store, and the chosen routes from the settings
 * draft. While a route is pending, the form takes the place of the overview; its fields write to
 * the pending route, and submitting asks the store to confirm it. The catalogue's options are
 * handed to the store with each call that has to pick a model from them.
 */
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { mediaProviderIn, producing } from '../../../config/contracts/cloud-media/provider-catalog.ts';
import { mediaProviderName } from '../../../config/contracts/cloud-media/provider-names.ts';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { useListName, useTranslate } from '../../i18n/language.tsx';
import type { GenerationModelOption } from '../../media-actions/generation-model-option.ts';
import {
  useGenerationModelCatalog,
  useNativeImageCatalog,
} from '../../model-routes/catalog/use-model-catalog.ts';
import { catalogModelOptions } from '../../model-routes/generation-model-options.ts';
import { cloudProvidersFor, localOffers } from '../../model-routes/media-route-rules.ts';
import { mediaRouteFromOption } from '../../model-routes/media-routes.ts';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { SegmentedChoice } from '../../ui/controls/segmented-choice.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { INFERENCE_SERVICE_MODE_OPTIONS } from '../sections/inference-service-settings.tsx';
import {
  SettingsFeedback,
  useSettingsDraft,
  useSettingsForm,
  useSettingsService,
} from '../settings-context.tsx';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';
import { CloudWorkflowApiField } from './cloud-workflow-api-field.tsx';
import { createGenerationModels, type GenerationModels, type LocalService } from './generation-models.ts';
import { LackingComfyRow } from './lacking-comfy-row.tsx';
import { MissingModelsSection } from './missing-models-section.tsx';
import { ModelFoldersSection } from './model-folders-section.tsx';
import { ModelProductJsonSettings } from './model-product-json-settings.tsx';
import { ProviderCredential } from './provider-credential.tsx';
import { VoiceRuntimesSection } from './voice-runtimes-section.tsx';

/**
 * The values are also the keys under which the draft keeps a route for each kind.
 */
const KINDS: readonly { value: CloudMediaKind; label: string }[] = [
  { value: 'image', label: '图片' },
  { value: 'video', label: '视频' },
  { value: 'audio', label: '音频' },
  { value: '3d', label: '3D' },
];
/**
 * Declared const so that the chosen value has the type 'local' or 'cloud' and not just string.
 */
const SOURCES = [
  { value: 'local', label: '本地' },
  { value: 'cloud', label: '云端' },
] as const;
/**
 * The value serves twice: as an entry in the list of local services and as the provider id by
 * which a route to it is recognised.
 */
const NATIVE_IMAGE = { value: 'codex-cli-image', label: 'Codex CLI' } as const;
const LOCAL_NAMES: Readonly<Record<string, string>> = {
  comfyui: 'ComfyUI',
  'local-adapter': 'Fabrio推理适配器',
};

/**
 * The names above go first, then the label in the provider catalogue, then the general name:
 * comfyui gives ComfyUI without a look at the catalogue.
 */
const providerLabel = (id: string) => LOCAL_NAMES[id] ?? mediaProviderIn(id)?.label ?? mediaProviderName(id);

/** What makes pictures, films, sounds and objects: the choice for each, and where this machine's models lie. */
export function GenerationModelsSection() {
  const t = useTranslate();
  const listName = useListName();
  const models = useSettingsService(createGenerationModels);
  const catalog = useGenerationModelCatalog();
  const options = catalogModelOptions(catalog);
  useNativeImageCatalog(true);
  // The void keeps the promise from being returned, since React takes what an effect returns for
  // its cleanup function.
  useEffect(() => void models.load(), [models]);
  // A pendingRoute of undefined means that no form is open; null means an open form that has no
  // route to show.
  const { kind, pendingRoute } = useStore(models.store);
  // A draft without routes counts as empty, so the route below is undefined and the page says that
  // no model is chosen.
  const { mediaRoutes = {}, inferenceServiceMode = 'local-comfyui' } = useSettingsDraft();
  const route = mediaRoutes[kind];
  // The title depends on the route in the draft, not on the pending one: a kind that has no model
  // yet gets the title for adding, even once the form has a route.
  const title = pendingRoute === undefined ? undefined : route ? '编辑模型' : '添加模型';
  // Called without a title, too, when no form is open: hooks have to run in the same order on each
  // render, so this must stay above the early return.
  useSettingsForm(title, '返回模型列表', models.closeForm);
  if (pendingRoute !== undefined) {
    return <RouteForm models={models} kind={kind} route={pendingRoute} options={options} />;
  }
  // Such a route makes the list of local services show this entry instead of the service mode. The
  // list offers it for images only.
  const isNative = route?.providerId === NATIVE_IMAGE.value;
  // Id and provider must both match. Where the catalogue has no such option, the row shows the
  // route's bare model id.
  const option = options.find(
    ({ id, providerId }) => id === route?.modelId && providerId === route.providerId,
  );
  // Until the catalogue's sources are ready, the section for missing models gets undefined instead
  // of a list, so that a catalogue still being read differs from one without options.
  return (
    <div className="settings-groups">
      <SegmentedChoice
        label="媒体类型"
        value={kind}
        items={KINDS.map(({ value, label }) => ({ value, label: listName(label) }))}
        actionId="settings.model-kind"
        onChange={models.selectKind}
      />
      <SettingsFeedback line="generationModels" />
      <SettingsGroup title="生成模型">
        <SettingsRow
          label={option?.label ?? route?.modelId ?? '尚未选择模型'}
          description={
            route ? providerLabel(route.providerId) : '可以选本机的模型或云端服务；节点使用上次用过的。'
          }
        >
          <Button actionId="settings.generation-model.edit" onClick={() => models.openForm(options)}>
            {t(route ? '更改' : '选择模型')}
          </Button>
        </SettingsRow>
        <SettingsRow label="本地服务" description="选择后立即生效">
          <SettingsSelect
            label="本地服务"
            value={isNative ? NATIVE_IMAGE.value : inferenceServiceMode}
            options={[...INFERENCE_SERVICE_MODE_OPTIONS, ...(kind === 'image' ? [NATIVE_IMAGE] : [])]}
            actionUiId="settings.generation-model.local-service"
            onChange={(service) => void models.chooseLocalService(service as LocalService, options)}
          />
        </SettingsRow>
      </SettingsGroup>
      <MissingModelsSection kind={kind} options={catalog.sourcesReady ? options : undefined}>
        <ModelFoldersSection />
        {kind === 'audio' && <VoiceRuntimesSection />}
        <ModelProductJsonSettings products={catalog.productRegistry?.products ?? []} />
      </MissingModelsSection>
    </div>
  );
}

interface RouteFormProps {
  models: GenerationModels;
  kind: CloudMediaKind;
  /**
   * Null where the chosen source has nothing for this kind; the form then shows a hint and cannot
   * be submitted.
   */
  route: MediaRoute | null;
  options: readonly GenerationModelOption[];
}

/**
 * Edits the pending route and keeps only the chosen source for itself. Provider, model and the
 * notes about them are worked out from the route on each render, so they follow each change in the
 * store.
 */
function RouteForm({ models, kind, route, options }: RouteFormProps) {
  const t = useTranslate();
  // A state of its own, because a null route cannot tell which side was chosen. The route gives
  // only the first value; after that the choice below sets it.
  const [source, setSource] = useState(route?.source ?? 'cloud');
  const provider = route ? mediaProviderIn(route.providerId) : undefined;
  // Undefined for a provider that is not in the catalogue and for a model id that it does not
  // list; no workflow is asked for then.
  const model = provider?.models.find(({ id }) => id === route?.modelId);
  const offers = localOffers(options, kind);
  // True when the chosen local model needs ComfyUI and it is not there. The form then shows a row
  // about it and blocks the submit button.
  const isLacking = offers.some(
    ({ id, providerId, lacksComfy }) =>
      lacksComfy && id === route?.modelId && providerId === route.providerId,
  );
  // Local providers come from the models found, each named once however many it offers; cloud
  // providers come from the catalogue for this kind.
  const providers =
    source === 'local'
      ? [...new Set(offers.map(({ providerId }) => providerId))]
      : cloudProvidersFor(kind).map(({ id }) => id);
  // Replaces the pending route with a changed copy and keeps its other members. Without a route it
  // does nothing.
  const patch = (change: Partial<MediaRoute>) => route && models.setPending({ ...route, ...change });
  // Such a model gets a field for the workflow id and the import of the service's file. The import
  // is keyed by provider, so another provider starts it afresh, without a pending workflow or an
  // old message.
  const needsWorkflow = model?.status === 'workflow-required';
  return (
    <form
      className="settings-groups"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void models.confirm();
      }}
    >
      <SegmentedChoice
        label="来源"
        value={source}
        items={SOURCES}
        actionId="settings.route.source"
        onChange={(chosen) => {
          // Both are needed: the state switches the lists in this form, and the store picks a
          // pending route for the new source.
          setSource(chosen);
          models.chooseSource(chosen, options);
        }}
      />
      {route ? (
        <SettingsGroup title="模型">
          <SettingsRow label="服务">
            <SettingsSelect
              label="服务"
              value={route.providerId}
              options={providers.map((id) => ({ value: id, label: providerLabel(id) }))}
              actionUiId="settings.route.provider"
              onChange={(id) => models.chooseProvider(source, id, options)}
            />
          </SettingsRow>
          <SettingsRow label="模型">
            {provider?.namesOwnModels ? (
              <TextField
                label="模型"
                hideLabel
                value={route.modelId}
                actionId="settings.route.own-model"
                onValueChange={(modelId) => patch({ modelId })}
              />
            ) : (
              <SettingsSelect
                label="模型"
                value={route.modelId}
                options={
                  source === 'local'
                    ? offers
                        .filter(({ providerId }) => providerId === route.providerId)
                        .map(({ id, label }) => ({ value: id, label }))
                    : (provider ? producing(provider, kind) : []).map(({ id, status }) => ({
                        value: id,
                        label: id,
                        disabled: status === 'blocked',
                      }))
                }
                actionUiId="settings.route.model"
                onChange={(modelId) => {
                  // False for the cloud, and undefined where no local offer has the id; both lead
                  // to the plain change of the model id below.
                  const offer = source === 'local' && offers.find(({ id }) => id === modelId);
                  // A local model brings its whole route along, so nothing of the former model's
                  // route is carried over. A cloud model changes the id alone and keeps members
                  // such as the deployment id.
                  if (offer) models.setPending(mediaRouteFromOption(offer));
                  else patch({ modelId });
                }}
              />
            )}
          </SettingsRow>
          {route.providerId === 'volcengine-ark' && (
            <SettingsRow label="部署 ID">
              <TextField
                label="部署 ID"
                hideLabel
                value={route.deploymentId ?? ''}
                actionId="settings.route.deployment"
                onValueChange={(deploymentId) => patch({ deploymentId })}
              />
            </SettingsRow>
          )}
          {isLacking && <LackingComfyRow label="这个模型需要 ComfyUI" />}
          {needsWorkflow && (
            <SettingsRow label="工作流 ID">
              <TextField
                label="工作流 ID"
                hideLabel
                value={route.workflowId ?? ''}
                actionId="settings.route.workflow"
                onValueChange={(workflowId) => patch({ workflowId })}
              />
            </SettingsRow>
          )}
        </SettingsGroup>
      ) : (
        <p className="settings-hint">
          {t(source === 'local' ? '此电脑上没有能生成此类内容的模型。' : '没有能生成此类内容的云端服务。')}
        </p>
      )}
      {route && needsWorkflow && (
        <CloudWorkflowApiField
          key={`workflow-${route.providerId}`}
          kind={kind}
          route={route}
          onChange={models.setPending}
          onProblem={models.setWorkflowProblem}
        />
      )}
      {kind === '3d' && provider?.source === 'cloud' && (
        <p className="settings-hint">
          {t('云端 3D 服务的密钥只供 Agent 使用；画布上的 3D 节点用此电脑上的模型生成。')}
        </p>
      )}
      {provider?.source === 'cloud' && (
        <ProviderCredential key={provider.id} models={models} provider={provider} />
      )}
      <SettingsFeedback line="generationModels" />
      <div className="settings-actions">
        <Button type="submit" look="primary" disabled={!route || isLacking} actionId="settings.route.confirm">
          {t('使用此模型')}
        </Button>
      </div>
    </form>
  );
}
