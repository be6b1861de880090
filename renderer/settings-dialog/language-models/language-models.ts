// The language models that the agent can talk to: tools of this machine, services with a key, and servers of one's own.
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { AgentProviderPublic } from '../../../config/contracts/agents/agent-providers.ts';
import { DEFAULT_REASONING_EFFORTS } from '../../../config/contracts/agents/model-settings.ts';
import { safeAgentFailureReason } from '../../../config/contracts/agents/public-failure-text.ts';
import { type Failure, failureOf, finding, messageOf } from '../../../config/contracts/failure.ts';
import { type JsonObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { hasMessage } from '../../../config/contracts/messages/message-for.ts';
import { announceModelCatalogChanged } from '../../settings/agent-provider-settings.ts';
import type { SettingsController } from '../settings-controller.ts';
import {
  addressOf,
  cloudProviderSavePayload,
  editorFor,
  type FoundModels,
  newProvider,
  type ProviderEditor,
  providerJson,
  readProviderJson,
  selectProviderModel,
  toggled,
  usualModel,
  withFoundModels,
  withProviderJson,
} from './provider-editor.ts';

export interface LanguageModelsState {
  agentProviders: AgentProviderPublic[];
  defaultProvider: string;
  fallbackReasoningEfforts: readonly string[];
  providerActionState: 'idle' | 'probing' | 'saving';
  /** The provider that is added or changed, in place of the list. */
  editor: ProviderEditor | null;
}

export type LanguageModels = ReturnType<typeof createLanguageModels>;

/**
 * Both bounds are inclusive: 1024 passes for the context and 1023 is refused, as 256 and 255 are
 * for the output. saveCloudProvider checks them before anything is sent.
 */
const LEAST_CONTEXT = 1024;
const LEAST_OUTPUT = 256;
/**
 * Each pair holds the key in the settings first and the name in a provider's model settings
 * second. They differ in places, as in inferenceEnabled and thinkingEnabled, so the order within a
 * pair matters to selectAgentProvider.
 */
const MODEL_SETTINGS = [
  ['contextLengthOverride', 'contextLength'],
  ['maxOutputTokens', 'maxOutputTokens'],
  ['reasoningEffort', 'reasoningEffort'],
  ['inferenceEnabled', 'thinkingEnabled'],
] as const;

/**
 * The functions in here share the store, the text in opened and the counter forms. Answers of the
 * backend enter the store through take, changes to the form go through edit, and longer work runs
 * inside act.
 */
export function createLanguageModels(settings: SettingsController) {
  const state: StoreApi<LanguageModelsState> = createStore(() => ({
    agentProviders: [],
    defaultProvider: '',
    fallbackReasoningEfforts: [],
    providerActionState: 'idle',
    editor: null,
  }));
  const { getState, setState } = state;
  const say = (text: string, values?: Parameters<typeof settings.say>[2]) =>
    settings.say('agentModels', text, values);
  const sayFailure = (text: string, error: unknown) =>
    say(text, { reason: agentProviderFailureMessage(error) });
  // Looks in the list as it stands at the moment of the call, so a call after take sees the new
  // providers. The missing id of a provider not yet stored finds nothing.
  const known = (id: string | undefined) => getState().agentProviders.find((provider) => provider.id === id);

  // Providers and default are replaced by what the answer holds. The fallback efforts stay as they
  // were when an answer leaves them out.
  function take(answer: unknown): void {
    const { providers, defaultProvider, fallbackReasoningEfforts } = objectOf(answer);
    setState({
      agentProviders: listOf(providers) as AgentProviderPublic[],
      defaultProvider: textOf(defaultProvider),
      ...(fallbackReasoningEfforts !== undefined && {
        fallbackReasoningEfforts: listOf(fallbackReasoningEfforts) as string[],
      }),
    });
  }

  /** Whoever offers models hears of it: the conversation beside the canvas can begin at once. */
  function takeChanged(answer: unknown): void {
    // The store has the new list before the announcement goes out, so a listener that reads it
    // doesn't find the old one.
    take(answer);
    announceModelCatalogChanged();
  }

  /** One at a time: a second press while something runs does nothing. */
  async function act(action: 'probing' | 'saving', run: () => Promise<void>, failed: string): Promise<void> {
    // Nothing is awaited between this check and the next line, so two presses can't both get
    // through.
    if (getState().providerActionState !== 'idle') return;
    setState({ providerActionState: action });
    try {
      await run();
    } catch (error) {
      // A failure ends here as a message, and act resolves all the same. Callers can't learn from
      // the promise whether run succeeded; they need a sign of their own, such as isTried or an
      // editor that is closed.
      sayFailure(failed, error);
    } finally {
      setState({ providerActionState: 'idle' });
    }
  }

  /** The list as it is stored is there at once; what the tools of this machine offer follows. */
  async function load(): Promise<void> {
    const backend = settings.backend();
    if (!backend.offers('agentProviderSettings')) return say('当前运行方式不支持语言模型设置。');
    try {
      // This first answer stays in the list if the second request fails. Without a provider of
      // kind cli there is no second request.
      take(await backend.agentProviderSettings({ discoverCli: false }));
      if (getState().agentProviders.some(({ kind }) => kind === 'cli'))
        take(await backend.agentProviderSettings({}));
    } catch (error) {
      sayFailure('读取语言模型失败：{reason}', error);
    }
  }

  function selectAgentProvider(id: string, wished?: string): void {
    const provider = known(id);
    if (!provider) return;
    const model = wished ?? provider.model;
    // Settings kept for this very model win; without them the provider's own fields serve. With
    // model 'a' and modelSettings for 'b' alone, wishing 'b' takes those of 'b', and wishing
    // nothing takes the fields of the provider.
    const own = objectOf(provider.modelSettings?.[model] ?? provider);
    settings.set('agentProvider', id);
    settings.set('cloudLlmModel', model);
    for (const [key, name] of MODEL_SETTINGS) {
      // A value that the provider doesn't name is skipped, so the setting keeps what it had
      // before.
      if (own[name] !== undefined) settings.set(key, own[name] as never);
    }
  }

  /** The provider as it was when its form was opened. */
  let opened = '';
  /** Counts the forms that were opened or left: an answer is for the one that asked. */
  let forms = 0;
  // Works on the editor as it is now, not on one read before an await. With no form open nothing
  // is changed, and a late call can't bring a form back.
  const edit = (change: (editor: ProviderEditor) => ProviderEditor) =>
    setState(({ editor }) => ({ editor: editor && change(editor) }));
  const open = (editor: ProviderEditor) => {
    say('');
    // Taken from the editor just as it is shown, so that isUnsaved compares like with like. The
    // text leaves the key out.
    opened = providerJson(editor);
    forms += 1;
    setState({ editor });
  };

  async function refreshCliModels(): Promise<void> {
    await act(
      'probing',
      async () => {
        // These are called without the backend in front of them, so they must work without their
        // this.
        const { offers, agentProviderSettings: read, probeAgentProvider: probe } = settings.backend();
        if (!offers('agentProviderSettings')) return say('模型发现服务不可用');
        const tools = getState().agentProviders.filter(({ kind }) => kind === 'cli');
        // A tool that fails doesn't keep the others from being probed, and the list is read once,
        // after the last of them has ended.
        await Promise.allSettled(tools.map(({ id }) => probe({ providerId: id })));
        take(await read({}));
        say('CLI 登录与可用模型已刷新。');
      },
      '{reason}',
    );
  }

  async function toggleCliModel(providerId: string, model: string): Promise<void> {
    const { saveAgentProviderSettings: save } = settings.backend();
    const provider = known(providerId);
    if (provider?.kind !== 'cli' || !provider.models.includes(model)) return;
    const enabledModels = toggled(provider.enabledModels, model);
    const show = (shown: AgentProviderPublic) =>
      setState(({ agentProviders }) => ({
        agentProviders: agentProviders.map((each) => (each.id === providerId ? shown : each)),
      }));
    await act(
      'saving',
      async () => {
        // The tick shows before the answer comes. It is set inside act, so a press that act turns
        // away changes nothing on the screen.
        show({ ...provider, enabledModels });
        // The current model must be among the enabled ones. With 'a' and 'b' enabled and 'a'
        // current, unticking 'a' makes 'b' current; unticking the last one leaves an empty name.
        const current = enabledModels.includes(provider.model) ? provider.model : (enabledModels[0] ?? '');
        try {
          const choice = { id: providerId, kind: 'cli', enabledModels, model: current, makeDefault: false };
          takeChanged(await save(choice));
        } catch (error) {
          // Puts back the provider from before the press, then hands the error on so that act can
          // report it.
          show(provider);
          throw error;
        }
        say('已保存 CLI 模型选择。');
      },
      '{reason}',
    );
  }

  /** Whether the model has answered. */
  async function probeCloudProvider(): Promise<boolean> {
    const { editor } = getState();
    if (!editor) return false;
    const backend = settings.backend();
    if (!backend.offers('probeAgentProvider')) {
      say('当前运行时不支持连接测试。');
      return false;
    }
    // Stays false when act turns the call away or the probe throws, so save doesn't go on after
    // either.
    let isTried = false;
    const { settings: model, editingProviderKind: kind } = editor;
    const own = known(editor.editingProviderId)?.reasoningEfforts ?? [];
    const reasoningEfforts = own.length > 0 ? own : [...editor.fallbackReasoningEfforts];
    // Remembered before the first await. If forms has moved on when an answer arrives, that form
    // was closed or replaced, and the answer must not touch the one there now.
    const form = forms;
    await act(
      'probing',
      async () => {
        say('正在获取模型列表…');
        // An id goes along for a stored provider, a key if one was typed. Emptied number fields
        // are filled for the test alone: a form without a context length asks with 262144, but the
        // form itself stays empty.
        const asked = {
          ...(editor.editingProviderId && { providerId: editor.editingProviderId }),
          label:
            editor.cloudModelDisplayName || (kind === 'local-http' ? '待测试本地服务' : '待测试云端服务'),
          kind,
          baseUrl: addressOf(editor),
          model: editor.cloudLlmModel,
          ...(editor.cloudApiKey && { apiKey: editor.cloudApiKey }),
          contextLength: model.contextLength ?? 262_144,
          maxOutputTokens: model.maxOutputTokens ?? 32_768,
          reasoningEfforts,
          reasoningEffort: model.reasoningEffort || reasoningEfforts[0],
          thinkingEnabled: model.thinkingEnabled,
        };
        const found = objectOf(await backend.probeAgentProvider(asked));
        if (form !== forms) return;
        edit((current) => withFoundModels(current, found as unknown as FoundModels));
        const models = listOf(found.models) as string[];
        // Looked for only while no model is named. It comes from the reported list, which is why
        // it counts as present below without modelPresent.
        const usual = editor.cloudLlmModel ? '' : usualModel(editor, models);
        const tried = editor.cloudLlmModel || usual;
        const isPresent = Boolean(found.modelPresent) || usual !== '';
        // Some show their list to anybody: only a word of the model proves the key.
        if (isPresent && backend.offers('probeAgentProviderModel')) {
          // With an empty field it is the usual model that gets asked. If this throws, the models
          // found stay in the form, but none is chosen and isTried stays false.
          await backend.probeAgentProviderModel({ ...asked, model: tried });
        }
        // Checked again, since the form may have been left during the second request.
        if (form !== forms) return;
        // Once it stands there, it is saved as what its user has chosen.
        if (usual) edit((current) => (current.cloudLlmModel ? current : selectProviderModel(current, usual)));
        isTried = isPresent;
        const count = Number(found.modelCount ?? models.length);
        if (!tried && count > 0) {
          say('已获取模型列表（共 {count} 个模型），请选择后保存。', { count });
        } else if (isPresent) {
          say('连接成功，目标模型可用（共 {count} 个模型）。', { count });
        } else {
          say('连接成功，但未找到目标模型（共 {count} 个模型）。', { count });
        }
      },
      '连接失败：{reason}',
    );
    return isTried;
  }

  // Overrides win over the form, field by field. The checks run on the merged result, because text
  // written by hand can change the id, the kind or the limits.
  async function saveCloudProvider(overrides: JsonObject = {}): Promise<void> {
    const { editor } = getState();
    if (!editor) return;
    const payload: JsonObject = { ...cloudProviderSavePayload(editor), ...overrides };
    const { offers, saveAgentProviderSettings: save } = settings.backend();
    // A stored provider must keep its id. A new one has none in the editor, so an id written in
    // its text passes.
    if (editor.editingProviderId && payload.id !== editor.editingProviderId) {
      return say('保存失败：JSON 中的服务商 ID 与当前编辑对象不同。');
    }
    if (payload.kind !== editor.editingProviderKind) {
      return say('保存失败：JSON 中的服务类型与当前编辑页面不同。');
    }
    if (!offers('saveAgentProviderSettings')) return say('当前运行时不支持安全存储；未写入任何凭据。');
    // A missing limit becomes NaN, which fails the comparison, so an emptied field is refused just
    // like one that is too small.
    const isLimited =
      Number(payload.contextLength) >= LEAST_CONTEXT && Number(payload.maxOutputTokens) >= LEAST_OUTPUT;
    if (!isLimited) {
      return say('服务商未返回完整的 token 限制，请填写上下文长度和最大输出长度后保存。');
    }
    await act(
      'saving',
      async () => {
        say('正在安全保存模型服务…');
        const form = forms;
        const answer = objectOf(await save(payload));
        takeChanged(answer);
        // If another form was opened while the save ran, that one stays open.
        if (form === forms) setState({ editor: null });
        // Comes after takeChanged, because the provider is looked up in the new list. A payload
        // without makeDefault counts as yes; the id is the one from the answer, as a new provider
        // had none to send.
        if (payload.makeDefault !== false) selectAgentProvider(textOf(answer.selectedProviderId));
        say('模型服务已保存到桌面安全存储。');
      },
      '保存失败：{reason}',
    );
  }

  async function save(): Promise<void> {
    const { editor } = getState();
    if (editor?.json === undefined) {
      // Who doesn't know what its models are called gets the usual one, or chooses from its list.
      const hasModel = editor?.cloudLlmModel !== '' || (await probeCloudProvider());
      // saveCloudProvider reads the editor anew, so it saves the model that the probe has just put
      // there.
      return hasModel ? saveCloudProvider() : undefined;
    }
    try {
      await saveCloudProvider(readProviderJson(editor.json, editor));
    } catch (error) {
      sayJsonFailure(error);
    }
  }

  const sayJsonFailure = (error: unknown) =>
    say(JSON_FAILURES[failureOf(error).code] ?? '保存失败：{reason}', { reason: failureOf(error) });

  /** What is written in the one is in the other, too. A text that can't be read stays until it can. */
  function showJson(isShown: boolean): void {
    const { editor } = getState();
    if (!editor || isShown === (editor.json !== undefined)) return;
    try {
      // Text that can't be read throws before the store is changed, which is how it stays on the
      // screen.
      edit(isShown ? (form) => ({ ...form, json: providerJson(form) }) : withProviderJson);
      say('');
    } catch (error) {
      sayJsonFailure(error);
    }
  }

  function isUnsaved(): boolean {
    const { editor } = getState();
    // A typed key is asked for separately because providerJson leaves it out. Open text is
    // compared letter by letter, so one added space already counts as a change.
    return editor !== null && (editor.cloudApiKey !== '' || (editor.json ?? providerJson(editor)) !== opened);
  }

  settings.lookAfter({
    isUnsaved,
    async save() {
      if (!isUnsaved()) return true;
      await save();
      // A save that was refused or failed leaves the form open, so the closed form is the sign of
      // success. Otherwise the page is shown, where the reason stands.
      const isStored = getState().editor === null;
      if (!isStored) settings.show('agentModels');
      return isStored;
    },
  });

  async function removeCloudProvider(id = getState().editor?.editingProviderId): Promise<void> {
    const provider = known(id);
    if (!provider || provider.kind === 'cli') return;
    await act(
      'saving',
      async () => {
        takeChanged(await settings.backend().removeAgentProviderSettings({ providerId: provider.id }));
        // Read after takeChanged, so the removed provider can't be picked as its own successor.
        // The default comes first, then the first in the list; with an empty list both settings
        // are emptied.
        const { agentProviders, defaultProvider } = getState();
        if (settings.state.getState().draft.agentProvider === provider.id) {
          const next = known(defaultProvider) ?? agentProviders[0];
          if (next) selectAgentProvider(next.id);
          else for (const key of ['agentProvider', 'cloudLlmModel'] as const) settings.set(key, '');
        }
        if (getState().editor?.editingProviderId === provider.id) setState({ editor: null });
        say('模型服务及其安全凭据已删除。');
      },
      '删除失败：{reason}',
    );
  }

  const isForChat =
    settings.state.getState().languageSource === 'cloud' &&
    settings.backend().offers('saveAgentProviderSettings');
  // No list has been loaded yet, so the efforts come from the constant and not from the store,
  // which is still empty.
  if (isForChat) open(newProvider('cloud-api', DEFAULT_REASONING_EFFORTS));

  return Object.freeze({
    state,
    load,
    selectAgentProvider,
    refreshCliModels,
    toggleCliModel,
    addCloudProvider: () => open(newProvider('cloud-api', getState().fallbackReasoningEfforts)),
    addLocalProvider: () => open(newProvider('local-http', getState().fallbackReasoningEfforts)),
    editCloudProvider(id: string, model?: string) {
      const provider = known(id);
      if (!provider) return;
      const editor = editorFor(provider, getState().fallbackReasoningEfforts);
      // The model is chosen before the form opens and is thus part of opened: looking at another
      // model doesn't count as an unsaved change.
      open(model ? selectProviderModel(editor, model) : editor);
    },
    closeAgentProviderEditor() {
      say('');
      // An answer still on its way to this form is dropped when it arrives.
      forms += 1;
      setState({ editor: null });
    },
    edit,
    selectProviderModel: (model: string) => edit((editor) => selectProviderModel(editor, model)),
    toggleProviderModel: (model: string) =>
      edit((editor) => {
        const providerEnabledModels = toggled(editor.providerEnabledModels, model);
        const next = { ...editor, providerEnabledModels };
        // Who ticks the first one wants to use it.
        const isFirst = !editor.cloudLlmModel && providerEnabledModels.includes(model);
        return isFirst ? selectProviderModel(next, model) : next;
      }),
    showJson,
    probeCloudProvider,
    saveCloudProvider,
    save,
    /** Whoever came for a model goes back to the conversation with it. */
    async submit() {
      await save();
      if (isForChat && getState().editor === null) await settings.close();
    },
    removeCloudProvider,
  });
}

const JSON_FAILURES: Readonly<Record<string, string>> = {
  provider_json_malformed: 'JSON 格式错误，请检查后重试。',
  provider_json_no_object: 'JSON 配置错误：必须是一个服务商对象。',
  provider_json_unknown_field: 'JSON 配置错误：请使用页面给出的单个服务商格式，不要粘贴配置集合或未知字段。',
};

const PROBE_STATUS = /AGENT_PROVIDER_PROBE_FAILED:(\d{3})/;
/**
 * The digits caught by the pattern are text, and so are the keys of an object, so they match as
 * they are. A status not listed, such as 503, becomes agent_provider_probe_refused with the status
 * beside it.
 */
const STATUS_CODES: Readonly<Record<string, string>> = {
  401: 'agent_provider_access_refused',
  403: 'agent_provider_access_refused',
  429: 'agent_provider_limited',
};

/** What a service or the store of keys has refused, without anything that nobody may read. */
export function agentProviderFailureMessage(error: unknown): Failure {
  const [, status] = PROBE_STATUS.exec(messageOf(error)) ?? [];
  if (status) return finding(STATUS_CODES[status] ?? 'agent_provider_probe_refused', { status });
  const failed = failureOf(error);
  // A failure that has a message of its own is kept; anything else goes through
  // safeAgentFailureReason first, so raw error text isn't passed on from here.
  return hasMessage(failed) ? failed : failureOf(safeAgentFailureReason(messageOf(error)));
}
