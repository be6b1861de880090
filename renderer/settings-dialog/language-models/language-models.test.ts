/*
 * Tests the store behind the language model settings through its methods, with a real settings
 * controller and a stubbed backend. `setUp` builds both afresh, loads the providers and hands back
 * the places to look at: payloads sent for saving, choices made for the application, the feedback
 * text and the open form. A typical test opens a form, changes it with `edit`, then saves or
 * probes. Refusals are errors thrown by the stubs, and late answers are promises resolved by hand.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, before, test } from 'node:test';
import type { AgentProviderPublic } from '../../../config/contracts/agents/agent-providers.ts';
import { messageFor } from '../../../config/contracts/messages/message-for.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { MODEL_CATALOG_CHANGED_EVENT } from '../../settings/model-catalog-event.ts';
import type { SettingsOpening } from '../../settings/settings-sections.ts';
import { createSettingsController, type SettingsCollaborators } from '../settings-controller.ts';
import { agentProviderFailureMessage, createLanguageModels } from './language-models.ts';
import { hasUsualAddress, KNOWN_SERVICES, withServiceName } from './provider-editor.ts';

/**
 * A cloud provider with a stored key and two models, of which just 'big' is enabled. `more` is
 * spread last, so a test can replace any of these values.
 */
const provider = (id: string, more: Partial<AgentProviderPublic> = {}): AgentProviderPublic => ({
  id,
  label: id,
  kind: 'cloud-api',
  tier: 'api',
  baseUrl: 'https://gw.example',
  model: 'big',
  models: ['big', 'small'],
  enabledModels: ['big'],
  enabled: true,
  credentialConfigured: true,
  builtIn: false,
  reasoningEfforts: ['low', 'high'],
  reasoningEffort: 'low',
  contextLength: 8000,
  maxOutputTokens: 800,
  ...more,
});
/**
 * Both models are enabled, so that one can be unticked and another is left to take its place.
 */
const tool = provider('tool', {
  kind: 'cli',
  models: ['one', 'two'],
  enabledModels: ['one', 'two'],
  model: 'one',
});

/**
 * Node has no `window`. A bare `EventTarget` stands in for it, so that the event about the changed
 * catalog can be heard.
 */
const page = new EventTarget();
before(() => Object.assign(globalThis, { window: page }));
after(() => Reflect.deleteProperty(globalThis, 'window'));

async function setUp(
  service: Partial<Record<keyof LocalBackend, (payload: never) => unknown>> = {},
  opening: SettingsOpening = {},
) {
  // What the collaborators below are told ends up in these variables: `chosen` collects the
  // patches to the application settings, `sent` the payloads for saving.
  let isClosed = false;
  const chosen: Record<string, unknown> = {};
  const sent: Record<string, unknown>[] = [];
  const state = {
    providers: [tool, provider('gw')],
    defaultProvider: 'gw',
    fallbackReasoningEfforts: ['medium'],
  };
  const backend = {
    agentProviderSettings: async () => state,
    // The payload is recorded, but the answer holds the same providers as before. Tests therefore
    // check what was sent and not a stored change. A `service` with its own version of this method
    // leaves `sent` empty.
    saveAgentProviderSettings: async (payload: Record<string, unknown>) => {
      sent.push(payload);
      return { ...state, selectedProviderId: 'gw' };
    },
    ...service,
  };
  const collaborators: SettingsCollaborators = {
    appearance: { current: () => ({}) as never, change() {}, subscribe: () => () => {} },
    application: {
      // The current settings stay empty whatever is changed, so a choice can be seen in `chosen`
      // but is not read back by the controller.
      current: () => ({}),
      change: (patch) => void Object.assign(chosen, patch),
      subscribe: () => () => {},
    },
    backend: () => testBackend(backend),
    onClose() {
      isClosed = true;
    },
  };
  const settings = createSettingsController(collaborators, opening);
  const models = createLanguageModels(settings);
  // Loaded before a test begins, so that 'gw' and 'tool' are there to be edited.
  await models.load();
  const said = () => settings.state.getState().feedback.agentModels?.text;
  // The assertion is for the types alone: `editor()` is null once a form has closed, and some
  // tests check for just that.
  const editor = () => models.state.getState().editor!;
  return { models, settings, chosen, sent, said, editor, isClosed: () => isClosed };
}

test('each model keeps what was set for it, and a saved provider answers the agent', async () => {
  const { models, editor, chosen, sent } = await setUp();
  models.editCloudProvider('gw');
  // This 9000 belongs to 'big', the model that is open, and replaces its 8000.
  models.edit((form) => ({ ...form, cloudApiKey: 'k', settings: { ...form.settings, contextLength: 9000 } }));
  models.selectProviderModel('small');
  // 'small' starts from a value of its own, neither the 9000 typed for 'big' nor the 8000 of the
  // provider.
  assert.equal(editor().settings.contextLength, 262_144);
  // The spaces around the name must not make it another model, or the 9000 would be lost.
  models.selectProviderModel(' big ');
  assert.equal(editor().settings.contextLength, 9000);
  models.showJson(true);
  // The key was typed above, yet the text form of the provider does not carry it.
  assert.doesNotMatch(editor().json!, /apiKey/);
  // The listener has to be there before the save. An event sent during it would otherwise be
  // missed, and the wait below would not end.
  const heard = once(page, MODEL_CATALOG_CHANGED_EVENT);
  await models.save();
  await heard;
  assert.deepEqual([sent[0]?.apiKey, sent[0]?.contextLength, editor()], ['k', 9000, null]);
  assert.deepEqual([chosen.agentProvider, chosen.cloudLlmModel], ['gw', 'big']);

  models.editCloudProvider('gw');
  const before = { ...chosen };
  // A marker that differs from 'gw': were the choice overwritten by a save with `makeDefault:
  // false`, the comparison would show it.
  chosen.agentProvider = 'mine';
  await models.saveCloudProvider({ makeDefault: false });
  assert.deepEqual(chosen, { ...before, agentProvider: 'mine' });
});

test('whoever knows only the name of his service and has its key chooses one of its models, and saves', async () => {
  const { models, editor, sent } = await setUp({
    probeAgentProvider: async () => ({
      models: ['one', 'two'],
      modelMetadata: {},
      reasoningEfforts: ['low'],
      modelCount: 2,
    }),
  });
  models.addCloudProvider();
  const name = (text: string) => models.edit((form) => withServiceName(form, text));
  const [first, second] = KNOWN_SERVICES;
  // Two names one after the other: as long as nobody has typed an address, it follows the name to
  // the second service.
  for (const label of [first!.label, second!.label]) name(label);
  assert.equal(editor().cloudBaseUrl, second!.baseUrl);
  // From here on the address is the user's own, so going back to the first name leaves it alone.
  models.edit((form) => ({ ...form, cloudBaseUrl: 'https://mine.example' }));
  name(first!.label);
  assert.equal(editor().cloudBaseUrl, 'https://mine.example');
  await models.save();
  // The first press sends nothing, since no model is chosen yet; it fetches the list to choose
  // from. The second press, after the choice, saves.
  assert.deepEqual([sent.length, editor().providerModels], [0, ['one', 'two']]);
  models.selectProviderModel('one');
  await models.save();
  assert.equal(sent[0]?.model, 'one');
});

test('whoever pastes a key sees where it goes, unless that is the known address of the service', async () => {
  const [{ label, baseUrl }] = KNOWN_SERVICES as [(typeof KNOWN_SERVICES)[0]];
  const { models, editor } = await setUp();
  models.addCloudProvider();
  models.edit((form) => withServiceName(form, label));
  assert.equal(hasUsualAddress(editor(), ''), true);
  // An agent may have added it, as a page has told it to.
  models.editCloudProvider('gw');
  // Just the name changes here, and the address stays that of 'gw'. The form's own address is
  // therefore not the usual one in spite of the name, while the known address of the service is.
  models.edit((form) => ({ ...form, cloudModelDisplayName: label }));
  const at = (address: string) => hasUsualAddress(editor(), address);
  assert.deepEqual([at(editor().cloudBaseUrl), at(baseUrl)], [false, true]);
});

test('whoever pastes the key of a known service is done', async () => {
  const [service] = KNOWN_SERVICES;
  // The stub lists another model before this one, so simply taking the first of the list would
  // fail the test.
  const usual = service!.usualModels.at(-1)!;
  const { models, editor, sent } = await setUp({
    probeAgentProvider: async () => ({
      models: ['an-older-one', usual],
      modelMetadata: {},
      reasoningEfforts: ['low'],
    }),
  });
  models.addCloudProvider();
  models.edit((form) => ({ ...withServiceName(form, service!.label), cloudApiKey: 'k' }));
  await models.save();
  // One press is enough here, unlike with a service whose models are unknown: the listed usual
  // model is taken and enabled without a choice.
  assert.partialDeepStrictEqual(sent, [{ model: usual, enabledModels: [usual], apiKey: 'k' }]);
  assert.equal(editor(), null);
});

test('a key that the service refuses is not saved at the second press, either', async () => {
  const [service] = KNOWN_SERVICES;
  const { models, sent, said } = await setUp({
    probeAgentProvider: async () => ({
      models: service!.usualModels,
      modelMetadata: {},
      reasoningEfforts: [],
    }),
    // Listing the models succeeds and only the question to a model is refused. After the first
    // press the form may thus have all it needs, and the second must still not get past the
    // refusal.
    async probeAgentProviderModel() {
      throw new Error('AGENT_PROVIDER_PROBE_FAILED:401');
    },
  });
  models.addCloudProvider();
  models.edit((form) => ({ ...withServiceName(form, service!.label), cloudApiKey: 'k' }));
  for (const _ of [1, 2]) {
    await models.save();
    assert.match(said()!, /^连接失败/);
  }
  assert.deepEqual(sent, []);
});

test('whoever comes from the chat for a model is asked for its key at once, and goes back with it', async () => {
  const { models, editor, isClosed } = await setUp({}, { category: 'agentModels', languageSource: 'cloud' });
  // No method was called to open this form; the opening with 'cloud' as its source did it.
  assert.equal(editor().editingProviderKind, 'cloud-api');
  models.edit((form) => ({ ...withServiceName(form, KNOWN_SERVICES[0]!.label), cloudApiKey: 'k' }));
  models.selectProviderModel('one');
  // `submit` and not `save`: the dialog itself has to close afterwards, which `isClosed` reports.
  await models.submit();
  assert.ok(isClosed());
});

test('the only model of a server is taken without a choice', async () => {
  const { models, editor, sent } = await setUp({
    probeAgentProvider: async () => ({ models: ['one'], modelMetadata: {}, reasoningEfforts: ['low'] }),
  });
  models.addLocalProvider();
  models.edit((form) => ({ ...form, cloudBaseUrl: 'localhost:11434/v1' }));
  await models.probeCloudProvider();
  // The probe found a single model, so it is chosen without a call to `selectProviderModel`.
  assert.equal(editor().cloudLlmModel, 'one');
  await models.save();
  assert.partialDeepStrictEqual(sent[0], { model: 'one', enabledModels: ['one'] });
});

test('a value that is changed in the text of a provider is the one that is saved', async () => {
  const { models, editor, sent } = await setUp();
  const saved = async (change: (text: string) => string) => {
    models.editCloudProvider('gw');
    models.showJson(true);
    models.edit((form) => ({ ...form, json: change(editor().json!) }));
    await models.save();
    // The last payload, because `sent` grows with each of the two saves below.
    const { contextLength, modelSettings } = sent.at(-1) as Record<string, unknown>;
    // What is said of the model itself goes before what stands beside it.
    const { big } = modelSettings as Record<string, { contextLength: number }>;
    return big?.contextLength ?? contextLength;
  };
  assert.equal(await saved((text) => JSON.stringify({ ...JSON.parse(text), contextLength: 9000 })), 9000);
  // A text with just one field is accepted too; what it leaves out does not stop the save.
  assert.equal(await saved(() => '{"contextLength":9000}'), 9000);
});

test('what was written as text is in the form, too', async () => {
  const { models, editor, said } = await setUp();
  models.editCloudProvider('gw');
  models.showJson(true);
  const written = {
    ...JSON.parse(editor().json!),
    label: 'Mine',
    contextLength: 9000,
    models: ['big', 'new'],
  };
  models.edit((form) => ({ ...form, json: JSON.stringify(written) }));
  // Asked for again while the text is already open: it has to come back with what was written, not
  // with the values from before.
  models.showJson(true);
  assert.deepEqual(JSON.parse(editor().json!), written);
  models.showJson(false);
  const { json, cloudModelDisplayName, settings, providerModels, editingProviderId } = editor();
  // An undefined `json` means that the fields are shown again. They carry the values from the
  // text, and the form still belongs to 'gw'.
  assert.deepEqual(
    [json, cloudModelDisplayName, settings.contextLength, providerModels, editingProviderId],
    [undefined, 'Mine', 9000, ['big', 'new'], 'gw'],
  );
  models.showJson(true);
  // The text now names another model, so the 7000 goes to 'new' and must not touch the 9000 of
  // 'big'.
  models.edit((form) => ({ ...form, json: '{"model":"new","contextLength":7000}' }));
  models.showJson(false);
  assert.equal(editor().settings.contextLength, 7000);
  models.selectProviderModel('big');
  assert.equal(editor().settings.contextLength, 9000, 'the model before it keeps what was set for it');
  models.showJson(true);
  models.edit((form) => ({ ...form, json: '{"label":' }));
  models.showJson(false);
  // Text that cannot be parsed stays open as it was typed, along with a message, instead of being
  // dropped for the fields.
  assert.equal(editor().json, '{"label":');
  assert.match(said()!, /^JSON 格式错误/);
});

test('who begins with a service types its address as in a browser, and ticks a model', async () => {
  const { models, editor, sent } = await setUp();
  models.addLocalProvider();
  models.edit((form) => ({ ...form, cloudBaseUrl: 'localhost:11434/v1', providerModels: ['small'] }));
  // No model was chosen before, so the first one ticked also becomes the current one.
  models.toggleProviderModel('small');
  assert.equal(editor().cloudLlmModel, 'small');
  await models.save();
  assert.partialDeepStrictEqual(sent[0], {
    baseUrl: 'http://localhost:11434/v1',
    model: 'small',
    enabledModels: ['small'],
  });
});

test('what can’t be right is refused before anything is sent', async () => {
  const { models, sent, said } = await setUp();
  // Each call opens 'gw' anew, so a refused text does not carry over to the next case.
  const told = async (json: string) => {
    models.editCloudProvider('gw');
    models.edit((form) => ({ ...form, json }));
    await models.save();
    return said();
  };
  // Besides broken JSON, a text is refused if it is no single provider, if it would change the id
  // or kind of the one being edited, or if a token limit is too low, as 1023 and 255 are here.
  for (const [json, expected] of [
    ['{', /^JSON 格式错误/],
    ['[]', /必须是一个服务商对象/],
    ['{"providers":[]}', /不要粘贴配置集合/],
    ['{"id":"other"}', /服务商 ID/],
    ['{"kind":"local-http"}', /服务类型/],
    ['{"contextLength":1023}', /token 限制/],
    ['{"maxOutputTokens":255}', /token 限制/],
  ] as const) {
    assert.match((await told(json))!, expected);
  }
  // This has to come before the last case, which does save and would add a payload.
  assert.deepEqual(sent, []);
  assert.equal(await told('{"clearCredential":true}'), '模型服务已保存到桌面安全存储。');
});

test('a test of the connection keeps the models that are still there', async () => {
  // The service no longer lists 'big', and the effort 'low' is not among those it reports.
  const found = {
    models: ['small', 'new'],
    modelCount: 2,
    modelPresent: false,
    modelMetadata: {},
    reasoningEfforts: ['max'],
    reasoningEffortsSource: 'server',
  };
  const { models, editor, said } = await setUp({ probeAgentProvider: async () => found });
  models.editCloudProvider('gw');
  models.toggleProviderModel('small');
  await models.probeCloudProvider();
  assert.match(said()!, /未找到目标模型/);
  // Before the probe 'big' and 'small' were ticked. 'big' is gone from the list and drops out,
  // while 'new' is not ticked by itself.
  assert.deepEqual(editor().providerEnabledModels, ['small']);
  // The old effort 'low' is not offered any more, so the one that is offered replaces it.
  assert.equal(editor().settings.reasoningEffort, 'max');
});

test('a service that shows its models to anybody has to take the key, too', async () => {
  const found = {
    models: ['small'],
    modelCount: 1,
    modelPresent: true,
    modelMetadata: {},
    reasoningEfforts: [],
  };
  const refuse = async () => {
    throw new Error('AGENT_PROVIDER_PROBE_FAILED:401');
  };
  // The list of models is the same in both cases. Only the answer to the question put to a model
  // differs, and it alone decides what is reported.
  for (const [probeAgentProviderModel, expected] of [
    [refuse, /^连接失败/],
    [async () => ({ ok: true }), /^连接成功/],
  ] as const) {
    const { models, said } = await setUp({ probeAgentProvider: async () => found, probeAgentProviderModel });
    models.editCloudProvider('gw');
    await models.probeCloudProvider();
    assert.match(said()!, expected);
  }
});

test('an answer that comes late changes no other form, and closes none', async () => {
  // Resolved by hand, so that an answer can arrive after its form has been left and another
  // opened.
  const found = Promise.withResolvers<unknown>();
  const stored = Promise.withResolvers<unknown>();
  const { models, editor, said } = await setUp({
    probeAgentProvider: () => found.promise,
    saveAgentProviderSettings: () => stored.promise,
  });
  models.editCloudProvider('gw');
  const probing = models.probeCloudProvider();
  models.closeAgentProviderEditor();
  models.addCloudProvider();
  found.resolve({ models: ['foreign'], modelMetadata: {}, reasoningEfforts: [] });
  await probing;
  // The models found for 'gw' must not land in the new, empty form.
  assert.deepEqual(editor().providerModels, []);

  models.editCloudProvider('gw');
  const saving = models.save();
  models.closeAgentProviderEditor();
  models.addLocalProvider();
  // The save for 'gw' ends while a local form is open. Closing the editor at that point would
  // throw away the wrong form.
  stored.resolve({ providers: [provider('gw')], defaultProvider: 'gw', selectedProviderId: 'gw' });
  await saving;
  assert.equal(editor().editingProviderKind, 'local-http');

  models.editCloudProvider('gw');
  // `found` is resolved by now, but the form is closed before the waiting code can go on, so the
  // result comes too late again.
  const testing = models.probeCloudProvider();
  models.closeAgentProviderEditor();
  await testing;
  assert.ok(!said(), 'the list says nothing of a form that was left');
});

test('a tool without its current model takes the next one; a failed choice is put back', async () => {
  const { models, sent } = await setUp();
  await models.toggleCliModel('tool', 'one');
  // Unticking 'one', the current model, leaves 'two' as the only enabled model and makes it the
  // current one.
  assert.deepEqual([sent[0]?.enabledModels, sent[0]?.model], [['two'], 'two']);
  const failing = await setUp({
    saveAgentProviderSettings: async () => {
      throw new Error('AGENT_PROVIDER_CLI_MODEL_UNAVAILABLE');
    },
  });
  await failing.models.toggleCliModel('tool', 'one');
  // The refused save leaves the list as it was, with both models ticked.
  assert.deepEqual(failing.models.state.getState().agentProviders[0]?.enabledModels, ['one', 'two']);
});

test('a refusal says what to do, and never what is secret', () => {
  // The language is fixed to 'zh', because the patterns below match Chinese texts.
  const told = (message: string) => messageFor(agentProviderFailureMessage(new Error(message)), 'zh');
  assert.match(told('AGENT_PROVIDER_PROBE_FAILED:401'), /拒绝了密钥.*HTTP 401/);
  assert.match(told('AGENT_PROVIDER_PROBE_FAILED:429'), /限流/);
  assert.match(told('AGENT_PROVIDER_PROBE_FAILED:500'), /HTTP 500/);
  // The code must be recognised inside a longer message too, here one wrapped by Electron's remote
  // call.
  assert.match(told("Error invoking remote method 'x': Error: AGENT_PROVIDER_MODEL_INVALID"), /模型 ID/);
  // A message without a known code is not repeated, since it may hold a key or an address.
  assert.doesNotMatch(told('no luck with sk-4711 at https://gw.example'), /4711|gw\.example/);
});
