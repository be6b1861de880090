/*
 * Puts changes to cards through canvas edits and configuration updates, and checks which of them
 * the user has to see first. For each change isAskedHere says whether he is asked, and the targets
 * of preview say what he reads; the edits themselves are never carried out. The outcome turns on
 * the card's route, on whether others may lead the agent, and on what the user has written. The
 * last test leaves the canvas aside and checks how far a permission for paid orders reaches.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { objectOf } from '../../../../config/contracts/json-values.ts';
import { canvas } from '../../../../local-backend/repositories/database/test-project.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { testBackend } from '../../../backend/test-backend.ts';
import { mediaModelRoutesStoreFor } from '../../../settings/chosen-media-routes.ts';
import { createPaidOrders } from '../../actions/paid-orders.ts';
import type { MethodCall } from '../agent-method.ts';
import { canvasEdit } from '../canvas/canvas-edit.ts';
import { createConfigurationMethods } from '../models/configuration-methods.ts';
import { orderOfCard } from './media-orders.ts';

/**
 * The length stands in two fields, and both start at 5, so a change has to be measured against
 * that.
 */
const film = (id: string, mediaRoute: object): CanvasNode => ({
  ...{ id, type: 'video', position: { x: 0, y: 0 }, size: { width: 400, height: 300 } },
  data: { title: 'Fox', prompt: 'The fox runs', duration: 5, durationSeconds: 5, mediaRoute },
});
const backend = testBackend({
  projectCanvasList: async () => ({ canvases: [], currentCanvasId: 'film' }),
  // Gives the same four cards at each call, so no case sees the change of another: one on a paid
  // service, one without a route, one on a local model, and a paid tune that reuses the film's
  // data as audio.
  projectOpen: async () => ({
    document: canvas(
      film('paid', { source: 'cloud', providerId: 'runway', modelId: 'gen4_turbo' }),
      film('new', {}),
      film('free', { source: 'local', providerId: 'local-adapter', modelId: 'local:film' }),
      {
        ...film('tune', { source: 'cloud', providerId: 'elevenlabs', modelId: 'music_v1' }),
        type: 'audio',
      },
    ),
    revision: 1,
  }),
  modelCatalog: async () => ({ models: [] }),
  workflowCatalog: async () => ({ workflows: [] }),
  mediaProviderSettings: async () => ({ configuredProviderIds: ['runway'] }),
  codexImageCatalog: async () => ({ models: [] }),
  comfyConnectionRead: async () => ({}),
});
const callOf = (isLed: boolean, userText = '') => {
  const place = { projectId: 'film', canvasId: 'film' };
  const said = { userText, providerPrompt: '' };
  return { place, backend, actionId: 'a', hasReadOthers: async () => isLed, said } as unknown as MethodCall;
};

test('an agent that others may lead makes no film of its user’s dearer unseen', async () => {
  // Gives false where nothing is asked, and otherwise the titles the user would read, so one
  // comparison checks both methods.
  const asked = async (data: object, nodeId = 'paid', isLed = true, said = '') => {
    const params = { operations: [{ op: 'updateNode', nodeId, data }] };
    const isAsked = await canvasEdit.isAskedHere!(params, callOf(isLed, said));
    const { targets = [] } = await canvasEdit.preview!(params, callOf(isLed, said));
    return isAsked && targets.map(({ title }) => title);
  };
  // From 5 to 10 seconds is dearer, and the title shows both values. The tune below shows only the
  // new length.
  assert.deepEqual(await asked({ duration: 10, durationSeconds: 10 }), ['Fox · 时长 5 → 10']);
  assert.deepEqual(
    await asked({ durationSeconds: 300 }, 'tune'),
    ['Fox · 300 s'],
    'its model names no length',
  );
  // From 5 down to 2 costs no more, so nothing is asked.
  assert.equal(await asked({ duration: 2, durationSeconds: 2 }), false);
  assert.equal(await asked({ prompt: 'The fox sleeps', title: 'Sleep' }), false);
  assert.equal(await asked({ duration: 10, durationSeconds: 10 }, 'free'), false);
  // The user has named the 10 seconds himself, in either language.
  for (const said of ['Make it 10s long', '改成10秒'])
    assert.equal(await asked({ duration: 10, durationSeconds: 10 }, 'paid', true, said), false);
  // The digits of a 10 are in both sentences, but neither gives a length in seconds, so the
  // question stays.
  for (const said of ['Make 100 of them', 'Read these 10 pages'])
    assert.ok(await asked({ duration: 10, durationSeconds: 10 }, 'paid', true, said), said);
  assert.equal(await asked({ duration: 10, durationSeconds: 10 }, 'paid', false), false);
  // Its source is local, and it is asked about all the same: a route can use up something of the
  // user's without being a cloud route.
  const byCodex = { mediaRoute: { source: 'local', providerId: 'codex-cli-image', modelId: 'pictures' } };
  assert.deepEqual(await asked(byCodex, 'free'), ['Fox · Codex · pictures'], 'it would get his pictures');
  assert.equal(await asked(byCodex, 'free', false), false);

  // Taken by position: the first method is skipped, the second reads and the third updates.
  const [, read, update] = createConfigurationMethods();
  for (const [nodeId, isLed, expected, said = ''] of [
    ['paid', true, true],
    ['paid', true, false, 'Make it 10 seconds'],
    ['paid', false, false],
    ['free', true, false],
  ] as const) {
    const known = { resource: 'node', context: { nodeId } };
    // The update needs the reference of a snapshot, so each case reads the node first.
    const { snapshotRef } = objectOf((await read!.execute(known, callOf(isLed))).data);
    const params = { ...known, snapshotRef, changes: [{ op: 'set', path: '/duration', value: 10 }] };
    const call = callOf(isLed, said);
    assert.equal(await update!.isAskedHere!(params, call), expected, `${nodeId} ${isLed} ${said}`);
    const { targets = [] } = await update!.preview!(params, call);
    // The preview names the change even in the cases where nothing is asked.
    if (nodeId === 'paid') assert.equal(targets.at(-1)?.title, '时长: 10');
  }
});

test('nothing that is asked about besides hides what becomes dearer', async () => {
  const node = { id: 'save', type: 'file', data: { comfyNodeClass: 'SaveImage' } };
  const dearer = { op: 'updateNode', nodeId: 'paid', data: { duration: 10, durationSeconds: 10 } };
  // The new node comes first and brings a target of its own. The dearer film must still be listed
  // after it.
  const operations = [{ op: 'addNode', node }, dearer];
  const { targets = [] } = await canvasEdit.preview!({ operations }, callOf(true));
  assert.deepEqual(
    targets.map(({ title }) => title),
    ['SaveImage', 'Fox · 时长 5 → 10'],
  );
});

test('a new card for a service that its user neither uses nor names is put to him, where others may have asked for it', async () => {
  const own = { source: 'local', providerId: 'comfyui', modelId: 'poster' };
  // "usual" is what paidModel returns: the model the user's own next card would get.
  const asked = async (isLed: boolean, userText = 'Look it up, and draw it', usual: object = own) => {
    const mediaRoute = { source: 'cloud', providerId: 'openai-image', modelId: 'gpt-image-2' };
    const node = { id: 'boat', type: 'image', data: { title: 'Boat', prompt: 'A boat', mediaRoute } };
    const params = { operations: [{ op: 'addNode', node }] };
    const call = { ...callOf(isLed, userText), media: { paidModel: () => usual } } as unknown as MethodCall;
    const { targets = [] } = await canvasEdit.preview!(params, call);
    return (await canvasEdit.isAskedHere!(params, call)) && targets.map(({ title }) => title);
  };
  assert.deepEqual(await asked(true), ['Boat · OpenAI · gpt-image-2']);
  assert.equal(await asked(false), false);
  assert.equal(await asked(true, 'Look it up, and have OpenAI draw it'), false);
  // The full stop after the model id doesn't keep it from being recognised.
  assert.equal(await asked(true, 'Look it up, and draw it with gpt-image-2.'), false);
  // Names count only as whole words: "gpt-image-2-mini" is another model, and "XOpenAIX" is not
  // the service.
  for (const other of ['Look it up, and draw it with gpt-image-2-mini', 'Look up the XOpenAIX fair'])
    assert.ok(await asked(true, other), other);
  const paid = { source: 'cloud', providerId: 'openai-image', modelId: 'gpt-image-2' };
  // The card uses the very model his own would, so there is nothing new to ask about, even for a
  // led agent.
  assert.equal(await asked(true, 'Look it up, and draw it', paid), false);
});

test('a card that follows a paid model from then on, though nobody names it, is put to its user', async (context) => {
  const paid = { source: 'cloud', providerId: 'runway', modelId: 'gen4_turbo' } as const;
  const own = { source: 'local', providerId: 'local-adapter', modelId: 'local:film' } as const;
  // The selection is paid while the last used model is local, so the two can be told apart in what
  // follows.
  const mediaModelRoutes = { selection: { video: paid }, lastUsed: { video: own } };
  const localBackend = { comfyConnectionRead: async () => ({ mediaModelRoutes }) };
  Object.assign(globalThis, { window: { localBackend } });
  // The window is global, so it is taken away again even when the test fails.
  context.after(() => Reflect.deleteProperty(globalThis, 'window'));
  // The routes have to be loaded before the previews below can go by them.
  await mediaModelRoutesStoreFor(getLocalBackend()).refresh();
  const asked = async (productId: string) => {
    const data = { mediaProductSelection: { productId } };
    const params = { operations: [{ op: 'updateNode', nodeId: 'new', data }] };
    const { targets = [] } = await canvasEdit.preview!(params, callOf(false));
    return (await canvasEdit.isAskedHere!(params, callOf(false))) && targets.map(({ title }) => title);
  };
  // The change names only a product and the agent isn't led, yet the card would end up on the paid
  // service, so it is asked about.
  assert.deepEqual(await asked('gen4_turbo'), ['Fox · Runway · gen4_turbo']);
  const named = { operations: [{ op: 'updateNode', nodeId: 'free', data: { mediaRoute: paid } }] };
  const { targets } = await canvasEdit.preview!(named, callOf(false));
  // The id of the target is made of "paid-" and the id of the card.
  assert.deepEqual(targets, [{ id: 'paid-free', title: 'Fox · Runway · gen4_turbo' }]);
  assert.equal(await asked('local:film'), false);

  // A new one that only follows the model that he has used last is his own, also for an agent that others may lead.
  Object.assign(mediaModelRoutes.lastUsed, { image: { ...paid, modelId: 'gen4_image' } });
  // The object was changed in place, so the store has to read it anew before the next case.
  await mediaModelRoutesStoreFor(getLocalBackend()).refresh();
  const operations = [{ op: 'addNode', node: { id: 'owl', type: 'image', text: 'An owl' } }];
  const call = { ...callOf(true), media: { paidModel: () => own } } as unknown as MethodCall;
  assert.equal(await canvasEdit.isAskedHere!({ operations }, call), false);
});

test('who allows all that one workflow of a service makes is still asked about another one', () => {
  const orders = createPaidOrders({ most: () => 0, all: 10, noteMade() {} });
  // Both orders share service and model id, and differ only in the workflow and in the digest made
  // from it.
  const orderOf = (workflowId: string) => {
    const workflow = { workflowId, workflowApi: { kind: 'image', fields: [] } };
    const route = { source: 'cloud', providerId: 'runninghub', modelId: 'app-api', ...workflow };
    const made = {
      configuration: { route, modelLabel: 'App' },
      words: 'A fox',
      sent: [],
      digest: workflowId,
    };
    return orderOfCard('image', made as never)!;
  };
  // Allows further orders like that of workflow 1, within the limit of 10 set above.
  orders.grantsOf({ ...orderOf('1'), ordered: 0, isLed: false }).grant('image.generate', {});
  const isAsked = (workflowId: string) =>
    orders.toAsk(orderOf(workflowId), { events: [] } as never, undefined) !== undefined;
  // Undefined from toAsk means that nothing is asked: workflow 1 is covered, and workflow 2 is
  // not, though its model id is the same.
  assert.deepEqual(['1', '2'].map(isAsked), [false, true]);
});
