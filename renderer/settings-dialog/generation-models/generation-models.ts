// Which model makes each kind of media, while the settings are open.
import { createStore, type StoreApi } from 'zustand/vanilla';
import {
  type MediaProvider,
  mediaProviderIn,
} from '../../../config/contracts/cloud-media/provider-catalog.ts';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import type {
  MediaProviderCredentialSave,
  MediaProviderPublicState,
} from '../../../config/contracts/cloud-media/provider-requests.ts';
import type { Failure } from '../../../config/contracts/failure.ts';
import { equalJson } from '../../../config/contracts/json-values.ts';
import type { MediaRoute, MediaRouteMap } from '../../../config/contracts/models/media-routes.ts';
import type { GenerationModelOption } from '../../media-actions/generation-model-option.ts';
import { firstRoute, validateMediaRoutes } from '../../model-routes/media-route-rules.ts';
import { rememberLastUsedMediaRoute, writeMediaRouteSelection } from '../../settings/chosen-media-routes.ts';
import { tellModelCatalogChanged } from '../../settings/model-catalog-event.ts';
import type { SettingsController, SettingsDraft } from '../settings-controller.ts';
import { offerToRemoveAgentKey } from './agent-key.ts';

/**
 * The form's own choices beside what the backend knows of credentials: load and saveCredential
 * merge the backend's answers into this same object.
 */
export interface GenerationModelsState
  extends Pick<MediaProviderPublicState, 'configuredProviderIds' | 'providerBaseUrls'> {
  kind: CloudMediaKind;
  /** Being chosen in the form; undefined while the form is closed, null when nothing fits. */
  pendingRoute: MediaRoute | null | undefined;
  /** Typed since the form was opened; a stored key is never read. */
  typedCredential: TypedCredential | null;
  /** What the imported workflow still lacks: it isn't in the pending route yet. */
  workflowProblem: Failure | null;
}

/**
 * Belongs to one provider. It is ignored on saving unless the pending route names the same
 * provider, and typing for another provider starts a new record. Without baseUrl the stored or
 * default address applies.
 */
export interface TypedCredential {
  providerId: string;
  secrets: Readonly<Record<string, string>>;
  baseUrl?: string;
}

/**
 * A provider that declares no fields of its own is asked for a single apiKey.
 */
export const secretNames = ({ credentialFields }: MediaProvider): readonly string[] =>
  credentialFields.length > 0 ? credentialFields : ['apiKey'];

/**
 * Keyed by the part after the first colon in what validateMediaRoutes returns; takePending has a
 * general text for codes that are not listed.
 */
const PROBLEMS: Readonly<Record<string, string>> = {
  deployment_required: '请填写部署 ID。',
  model_required: '请填写服务的模型名称。',
  workflow_required: '请填写工作流 ID，并导入工作流 API 配置。',
  workflow_configuration_invalid: '工作流 API 配置无效，请重新导入。',
};

/** The service runs only what the imported file describes. */
const lacksWorkflow = ({ providerId, modelId, workflowApi }: MediaRoute): boolean =>
  !workflowApi &&
  mediaProviderIn(providerId)?.models.find(({ id }) => id === modelId)?.status === 'workflow-required';

/**
 * 'codex-cli-image' is no inference mode: choosing it only fills the form, while the others are
 * written at once.
 */
export type LocalService = NonNullable<SettingsDraft['inferenceServiceMode']> | 'codex-cli-image';
export type GenerationModels = ReturnType<typeof createGenerationModels>;

/**
 * Choices pass through begin into pendingRoute, where they wait. Both confirm and the save
 * registered with lookAfter run takePending, which checks the route, saves the typed credential,
 * writes the route and closes the form. Success is signalled by pendingRoute being undefined
 * afterwards, not by a return value, so nothing else may set it to undefined when storing fails.
 */
export function createGenerationModels(settings: SettingsController) {
  // With a mediaSource the form starts with a first route for it, which also makes isForCard true.
  const { mediaKind, mediaSource } = settings.state.getState();
  const store: StoreApi<GenerationModelsState> = createStore(() => ({
    kind: mediaKind as CloudMediaKind,
    pendingRoute: mediaSource && firstRoute(mediaSource, mediaKind as CloudMediaKind, []),
    typedCredential: null,
    workflowProblem: null,
    configuredProviderIds: [],
    providerBaseUrls: {},
  }));
  const { getState, setState } = store;
  const say = (text: string) => settings.say('generationModels', text);
  const routes = (): MediaRouteMap => settings.state.getState().draft.mediaRoutes ?? {};

  /** Without a route the kind has no choice of its own. */
  async function writeRoute(kind: CloudMediaKind, route: MediaRoute | undefined): Promise<boolean> {
    // Taking the former entry out first lets an undefined route remove the kind, while the other
    // kinds stay as they are.
    const { [kind]: _former, ...others } = routes();
    const mediaRoutes = route ? { ...others, [kind]: route } : others;
    try {
      if (!(await writeMediaRouteSelection(mediaRoutes, false))) {
        say('当前后端不能保存模型选择。');
        return false;
      }
      // New nodes begin with it.
      if (route) await rememberLastUsedMediaRoute(kind, route);
      // The draft follows only after both writes have succeeded; on failure it keeps the former
      // routes.
      settings.patchDraft({ mediaRoutes });
      say('');
      return true;
    } catch (error) {
      settings.sayFailure('generationModels', '保存失败：{reason}', error);
      return false;
    }
  }

  // Changes the route alone: the message, the workflow problem and proposed stay, so an edit
  // counts as unsaved once it differs from what was proposed.
  const setPending = (pendingRoute: MediaRoute | null) => setState({ pendingRoute });
  function begin(pendingRoute: MediaRoute | null | undefined): void {
    // What was said is about the model before.
    say('');
    // typedCredential is kept, so a key typed for one provider survives a look at another.
    setState({ pendingRoute, workflowProblem: null });
  }
  function closeForm(): void {
    begin(undefined);
    // Typed secrets must not outlive the form.
    setState({ typedCredential: null });
  }
  /** What the form itself has shown: whoever only looks around has changed nothing. */
  let proposed: MediaRoute | null = getState().pendingRoute ?? null;
  /** Whoever came for this form alone goes back to his work with the model. */
  let isForCard = proposed !== null;

  // Serves both saving and removing a key. A failure is told here and returned as false, so
  // callers only need to stop.
  async function saveCredential(credential: MediaProviderCredentialSave): Promise<boolean> {
    const { offers, saveMediaProviderCredential: save } = settings.backend();
    if (!offers('saveMediaProviderCredential')) {
      say('当前运行时没有桌面安全存储，未写入凭据。');
      return false;
    }
    say('正在写入系统安全存储…');
    try {
      // Runs only if save succeeded; after a failure the typed secrets remain for another try.
      setState({ ...(await save(credential)), typedCredential: null });
      tellModelCatalogChanged();
      say(credential.clearCredential ? '密钥已移除。' : '凭据已加密保存；项目文件不包含密钥。');
      return true;
    } catch (error) {
      settings.sayFailure('generationModels', '保存失败：{reason}', error);
      return false;
    }
  }

  /** True when nothing that was typed for the chosen service is left to be saved. */
  async function saveTypedCredential(): Promise<boolean> {
    const { typedCredential: typed, pendingRoute, configuredProviderIds, providerBaseUrls } = getState();
    const provider = pendingRoute ? mediaProviderIn(pendingRoute.providerId) : undefined;
    if (provider?.source !== 'cloud') return true;
    // Nothing was typed for this provider. That is enough if a key is stored already, or if this
    // runtime cannot store one and asking would be pointless.
    if (typed?.providerId !== provider.id) {
      const isUsable =
        configuredProviderIds.includes(provider.id) ||
        !settings.backend().offers('saveMediaProviderCredential');
      if (!isUsable) say('请填写服务的密钥。');
      return isUsable;
    }
    const { apiKey = '', ...credentialFields } = typed.secrets;
    // An incomplete entry is refused only while the provider has no stored key. For a configured
    // one it goes on, so changing just the address sends an empty apiKey.
    const isWhole = secretNames(provider).every((name) => typed.secrets[name]?.trim());
    if (!isWhole && !configuredProviderIds.includes(provider.id)) {
      say('请填写服务的密钥。');
      return false;
    }
    // Typed address first, then the stored one, then the default. A cleared field counts as typed:
    // '  ' trims to '', which ?? does not replace, so a provider that names its own models is then
    // refused below.
    const baseUrl = typed.baseUrl?.trim() ?? providerBaseUrls[provider.id] ?? provider.defaultBaseUrl;
    if (!baseUrl && provider.namesOwnModels) {
      say('请填写服务的接口地址。');
      return false;
    }
    return saveCredential({ providerId: provider.id, apiKey, credentialFields, baseUrl });
  }

  async function takePending(): Promise<void> {
    // Read once before the waiting starts: the route is stored under the kind it was chosen for,
    // even if selectKind runs meanwhile.
    const { kind, pendingRoute, workflowProblem } = getState();
    if (!pendingRoute) return;
    if (workflowProblem) return settings.sayFailure('generationModels', '{reason}', workflowProblem);
    const [problem] = validateMediaRoutes({ mediaRoutes: { [kind]: pendingRoute } });
    if (lacksWorkflow(pendingRoute)) return say(PROBLEMS.workflow_required!);
    // Only the first problem is told. A text ending in ':model_required' with one colon finds the
    // entry model_required.
    if (problem) return say(PROBLEMS[problem.split(':')[1]!] ?? '此模型不能生成所选类型的内容。');
    // The credential goes first, so no route is stored for a cloud service whose key was refused.
    if (!(await saveTypedCredential())) return;
    const isStored = await writeRoute(kind, pendingRoute);
    // Another form may be open by then, or something else be chosen in this one.
    if (isStored && getState().pendingRoute === pendingRoute) closeForm();
  }

  settings.lookAfter({
    // Compared by content, so a change that is undone counts as none. A null route is never
    // unsaved, whatever was typed.
    isUnsaved() {
      const { pendingRoute, typedCredential } = getState();
      return Boolean(pendingRoute) && (typedCredential !== null || !equalJson(pendingRoute, proposed));
    },
    async save() {
      if (!getState().pendingRoute) return true;
      await takePending();
      const isStored = getState().pendingRoute === undefined;
      // Brings the section into view, where the reason was told.
      if (!isStored) settings.show('generationModels');
      return isStored;
    },
  });

  return Object.freeze({
    store,
    async load(): Promise<void> {
      const backend = settings.backend();
      if (!backend.offers('mediaProviderSettings')) return;
      try {
        const known = await backend.mediaProviderSettings();
        // The settings may have been closed while the answer was on its way.
        if (settings.isOpen()) setState(known);
      } catch (error) {
        settings.sayFailure('generationModels', '读取媒体凭据状态失败：{reason}', error);
      }
    },
    selectKind(kind: CloudMediaKind): void {
      // The pending route belongs to the former kind and must go before the kind changes.
      closeForm();
      setState({ kind });
    },
    openForm(options: readonly GenerationModelOption[]): void {
      const { kind } = getState();
      // Opened by hand, so confirm must leave the settings open.
      isForCard = false;
      const present = options.filter(({ lacksComfy }) => !lacksComfy);
      // The stored route wins, then a local model that does not wait for ComfyUI, then a cloud
      // one; null leaves the form open with nothing to confirm.
      proposed =
        routes()[kind] ?? firstRoute('local', kind, present) ?? firstRoute('cloud', kind, options) ?? null;
      begin(proposed);
    },
    closeForm,
    setPending,
    setWorkflowProblem: (workflowProblem: Failure | null) => setState({ workflowProblem }),
    // Whoever chooses what is chosen already keeps the model and the workflow that he has set up for it.
    chooseSource(source: MediaRoute['source'], options: readonly GenerationModelOption[]): void {
      const { kind, pendingRoute } = getState();
      if (pendingRoute?.source === source) return;
      // The proposal moves along with the source, so merely switching leaves nothing unsaved.
      // chooseProvider leaves it alone, so another provider does count as a change.
      proposed = firstRoute(source, kind, options) ?? null;
      begin(proposed);
    },
    chooseProvider(
      source: MediaRoute['source'],
      providerId: string,
      options: readonly GenerationModelOption[],
    ): void {
      const { kind, pendingRoute } = getState();
      if (pendingRoute?.source === source && pendingRoute.providerId === providerId) return;
      const route = firstRoute(source, kind, options, providerId);
      // If the provider has no route for this kind, the present choice stays.
      if (route) begin(route);
    },
    async confirm(): Promise<void> {
      await takePending();
      if (isForCard && getState().pendingRoute === undefined) await settings.close();
    },
    /** Takes effect at once, with the program that computes. */
    async chooseLocalService(
      service: LocalService,
      options: readonly GenerationModelOption[],
    ): Promise<void> {
      const { kind } = getState();
      if (service === 'codex-cli-image') {
        const route = firstRoute('local', 'image', options, service);
        if (!route) return say('Codex CLI 尚未发现可用的原生图片工具，请登录后刷新。');
        begin(route);
        return;
      }
      // Both ComfyUI modes share one provider: 'remote-comfyui' gives 'comfyui', and only the mode
      // tells them apart.
      const providerId = service === 'local-adapter' ? service : 'comfyui';
      // Audio on the local adapter leaves the inference mode untouched, so the mode is not
      // compared for it either.
      const setsMode = kind !== 'audio' || service !== 'local-adapter';
      const { source, providerId: current } = routes()[kind] ?? {};
      const { inferenceServiceMode: mode = 'local-comfyui' } = settings.state.getState().draft;
      if (source === 'local' && current === providerId && (mode === service || !setsMode)) return;
      const route = firstRoute('local', kind, options, providerId);
      if (setsMode) settings.set('inferenceServiceMode', service);
      // When no model fits, route is undefined and the kind loses its stored choice.
      await writeRoute(kind, route);
    },
    // The merge is shallow: secrets in the change replaces the whole record, so the caller must
    // pass the fields typed earlier as well.
    typeCredential: (providerId: string, change: Partial<TypedCredential>) =>
      setState(({ typedCredential: typed }) => ({
        typedCredential: {
          ...(typed?.providerId === providerId ? typed : { providerId, secrets: {} }),
          ...change,
        },
      })),
    async clearCredential({ id, defaultBaseUrl, credentialFields }: MediaProvider): Promise<void> {
      // Read before the removal, because the backend's answer may replace providerBaseUrls.
      const address = getState().providerBaseUrls[id] ?? defaultBaseUrl;
      const isGone = await saveCredential({ providerId: id, clearCredential: true });
      // Only providers with a plain apiKey go on to the agent's key.
      if (!isGone || credentialFields.length > 0) return;
      try {
        await offerToRemoveAgentKey(address, settings.backend());
      } catch (error) {
        settings.sayFailure('generationModels', 'Agent 的密钥没有移除：{reason}', error);
      }
    },
  });
}
