/*
 * Plans media cards and reads the orders that come of them, to pin down which model a card gets
 * and when its user has to be asked before something is paid for. Each test sets up a test backend
 * and a partial call object, then goes through plannedCard, and from there to orderOfCard or
 * readGenerationConfirmation, or runs the image.edit method itself. What differs between cases is
 * mostly the route stored on a card, the words of the user, and whether others may have led the
 * agent. No state is shared between the tests apart from the constants at the top.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { objectOf } from '../../../../config/contracts/json-values.ts';
import { canvas } from '../../../../local-backend/repositories/database/test-project.ts';
import { testBackend } from '../../../backend/test-backend.ts';
import type { MethodCall } from '../agent-method.ts';
import { MEDIA_METHODS } from './media-methods.ts';
import { orderOfCard } from './media-orders.ts';
import { plannedCard, readGenerationConfirmation } from './planned-card.ts';

/**
 * Spread first into each workflow, so that a test adds its own id and title, or overrides the
 * source as the bundled one below does.
 */
const POSTER = { source: 'user', executable: true, nodeTypes: ['KSampler', 'SaveImage'] };
/**
 * The model and Codex catalogues are empty, so a local model can only come from the workflows
 * given here, and a paid service from the configured provider ids.
 */
const backendWith = (workflows: object[], nodes: CanvasNode[] = [], configuredProviderIds: string[] = []) =>
  testBackend({
    projectOpen: async () => ({ document: canvas(...nodes), revision: 1 }),
    modelCatalog: async () => ({ models: [] }),
    workflowCatalog: async () => ({ workflows }),
    workflowDetail: async () => ({ graph: {} }),
    mediaProviderSettings: async () => ({ configuredProviderIds }),
    codexImageCatalog: async () => ({ models: [] }),
    comfyConnectionRead: async () => ({}),
    audioVoiceCatalog: async () => ({ status: 'unavailable' }) as never,
  });

test('a picture is made by the workflow that its card offers; among several it has to be named', async () => {
  const workflows = [{ ...POSTER, id: 'poster', title: 'My poster' }];
  // The params come after the default prompt and may replace it. Only place and backend are filled
  // in, hence the cast.
  const plan = (params: object, backend = backendWith(workflows)) => {
    const place = { projectId: 'film', canvasId: 'film' };
    return plannedCard('image', { prompt: 'A boat', ...params }, {
      place,
      backend,
    } as unknown as MethodCall);
  };
  // The form "id (label)" is how unknownModel lists a model whose label differs from its id. Both
  // refusals, for no name among two and for a wrong name, have to carry it, since the agent picks
  // its next try from that text.
  const offer = /model can be workflow:poster \(My poster\)/;
  const two = backendWith([...workflows, { ...POSTER, id: 'other', title: 'Other' }]);
  await assert.rejects(plan({}, two), offer);
  await assert.rejects(plan({ model: 'another' }), offer);
  // With no workflow there is nothing to list, so the text has to begin with the code and the kind
  // and send the user to the settings.
  const where = /^MEDIA_ROUTE_REQUIRED:image: .*Settings → Models/;
  await assert.rejects(plan({}, backendWith([])), { code: 'MEDIA_ROUTE_REQUIRED', message: where });
  // The id, the label in another case, and no name at all lead to the same route: labels are
  // compared in lower case, and a single offer needs no name.
  for (const named of [{ model: 'workflow:poster' }, { model: 'my poster' }, {}]) {
    const { node } = await plan(named);
    assert.partialDeepStrictEqual(node.data, {
      prompt: 'A boat',
      mediaRoute: { source: 'local', providerId: 'comfyui', workflowId: 'poster' },
    });
  }
});

test('who has no model yet that changes pictures is told where to choose one', async () => {
  const harbour = {
    ...{ id: 'harbour', type: 'image', position: { x: 0, y: 0 } },
    data: { status: 'idle', slots: [], currentSlotIndex: 0, assetId: 'asset:harbour' },
  } as unknown as CanvasNode;
  // This failure carries a kind and no text of its own. What reaches the agent must still say
  // where a model is chosen.
  const refused = async () => {
    throw failure('MEDIA_ROUTE_REQUIRED', { kind: 'image' });
  };
  const call = {
    place: { projectId: 'film', canvasId: 'film' },
    backend: backendWith([], [harbour]),
    media: { edit: refused },
  } as unknown as MethodCall;
  const wish = { sourceNodeId: 'harbour', actionId: 'image.redraw', settings: { prompt: 'At night' } };
  const edit = MEDIA_METHODS.find(({ declaration }) => declaration.method === 'image.edit')!;
  await assert.rejects(edit.execute(wish, call), {
    code: 'MEDIA_ROUTE_REQUIRED',
    message: /Settings → Models/,
  });
});

test('a text that is to be spoken never goes to what only makes noises', async () => {
  // Its id as a workflow is longer than the name it goes by as a model, which is "sound-effect".
  const noises = { ...POSTER, id: 'bundled:sound-effect.json', source: 'bundled' };
  const place = { projectId: 'film', canvasId: 'film' };
  const call = { place, backend: backendWith([noises]) } as unknown as MethodCall;
  // It is the only audio model on offer, and still isn't taken by itself as a single picture
  // workflow would be.
  await assert.rejects(
    plannedCard('audio', { prompt: 'The sea breathes' }, call),
    /speaks no text.*sound-effect/,
  );
  // Once it is named it is taken, and the route keeps the full workflow id.
  const { node } = await plannedCard('audio', { prompt: 'A door creaks', model: 'sound-effect' }, call);
  assert.equal(objectOf(node.data.mediaRoute).workflowId, 'bundled:sound-effect.json');
});

test('a card that cost nothing so far gets a paid model only when its user says so: he would pay with his next press', async () => {
  const cardBy = (id: string, mediaRoute: object): CanvasNode => ({
    ...{ id, type: 'image', position: { x: 0, y: 0 }, size: { width: 350, height: 300 } },
    data: { prompt: 'A boat', slots: [], currentSlotIndex: 0, mediaRoute },
  });
  const cloud = { source: 'cloud', providerId: 'openai-image', modelId: 'gpt-image-2' };
  const cards = [
    cardBy('free', { source: 'local', providerId: 'comfyui', modelId: 'poster', workflowId: 'poster' }),
    cardBy('paid', cloud),
  ];
  const backend = backendWith([{ ...POSTER, id: 'poster', title: 'My poster' }], cards, ['openai-image']);
  const call = { place: { projectId: 'film', canvasId: 'film' }, backend } as unknown as MethodCall;
  const asked = async (params: object) => {
    // The params are spread after the default model, so "model: undefined" takes the name away
    // again. The free card then keeps its local route, and there is no order at all.
    const order = orderOfCard('image', await plannedCard('image', { model: 'gpt-image-2', ...params }, call));
    return order && [order.service, order.isAlwaysAsked];
  };
  // The same paid model is wanted three times, but only the card that had a local route is always
  // asked about. One already on that service, or a new one, is not.
  assert.deepEqual(await asked({ sourceNodeId: 'free' }), ['OpenAI', true]);
  assert.deepEqual(await asked({ sourceNodeId: 'paid' }), ['OpenAI', false]);
  assert.deepEqual(await asked({ prompt: 'Another boat' }), ['OpenAI', false]);
  assert.equal(await asked({ sourceNodeId: 'free', model: undefined }), undefined);
  // Without a ratio the service would choose one.
  const square = { prompt: 'A boat', model: 'gpt-image-2', parameters: { aspectRatio: '1:1' } };
  assert.equal((await plannedCard('image', square, call)).node.data.aspectRatio, '1:1');

  // Of a new one its maker is another than that of his own next card, unless he has named it.
  const local = { source: 'local', providerId: 'comfyui', modelId: 'poster', workflowId: 'poster' };
  // What paidModel returns here is the model of the user's own next card, and the order is
  // compared with it.
  const isOther = async (userText: string, own: object = local) => {
    const given = { prompt: 'A boat', model: 'gpt-image-2' };
    const said = { userText, providerPrompt: userText };
    const media = { paidModel: () => own };
    return orderOfCard('image', await plannedCard('image', given, { ...call, said, media } as never))
      ?.isOtherModel;
  };
  // It counts as another model only while his own is a different one and his words don't name the
  // service. "OpenAI" in the request, or the same cloud route as his own, turns it off.
  assert.equal(await isOther('Look it up, and draw it'), true);
  assert.equal(await isOther('Look it up, and have OpenAI draw it'), false);
  assert.equal(await isOther('Look it up, and draw it', cloud), false);
});

test('an order tells how much it is for, where its user has neither said nor set that', async () => {
  // The model id doubles as the card's id, so that told can find the card by it. The data comes
  // last and may replace the route, as the Gemini case does.
  const cardOf = (type: string, modelId: string, data: object): CanvasNode => ({
    ...{ id: modelId, type, position: { x: 0, y: 0 }, size: { width: 350, height: 300 } },
    data: {
      prompt: 'A fox',
      text: 'A fox',
      mediaRoute: { source: 'cloud', ...services[type], modelId },
      ...data,
    },
  });
  // Declared below cardOf, which reads it only when it is called, and by then it is set.
  const services: Record<string, object> = {
    audio: { providerId: 'elevenlabs' },
    image: { providerId: 'openai-image' },
  };
  const gemini = { source: 'cloud', providerId: 'google-gemini', modelId: 'gemini-3-pro-image-preview' };
  // Gives the order's text where the order is large, and false where it isn't, so one comparison
  // covers both.
  const told = async (
    type: 'audio' | 'image',
    modelId: string,
    data: object,
    userText = 'Look it up, and make it',
    isLed = false,
  ) => {
    const backend = backendWith(
      [],
      [cardOf(type, modelId, data)],
      ['elevenlabs', 'openai-image', 'google-gemini'],
    );
    const said = { userText, providerPrompt: userText };
    const place = { projectId: 'film', canvasId: 'film' };
    const call = { place, backend, said, hasReadOthers: async () => isLed } as unknown as MethodCall;
    const order = orderOfCard(type, await plannedCard(type, { sourceNodeId: modelId }, call));
    return order?.isLarge && order.text;
  };
  const byAgent = { ofOthers: true };
  // The length was set by others and the user named none, so the 300 seconds are told.
  assert.equal(await told('audio', 'music_v1', { duration: 300, ...byAgent }), 'A fox · 300 s');
  // 5 minutes are 5 × 60 = 300 seconds: the user has said the length himself, in another unit.
  assert.equal(
    await told('audio', 'music_v1', { duration: 300, ...byAgent }, 'Make 5 minutes of music'),
    false,
  );
  // Without the mark ofOthers the length counts as his own setting, unless the agent may have been
  // led, as in the next case.
  assert.equal(await told('audio', 'music_v1', { duration: 300 }), false);
  // The whole project may have come from somebody else.
  assert.equal(await told('audio', 'music_v1', { duration: 300 }, 'Finish it', true), 'A fox · 300 s');
  // 20 seconds are too short to be told, whoever set them.
  assert.equal(await told('audio', 'music_v1', { duration: 20, ...byAgent }), false);
  // The same 300 seconds don't count for this model: a length matters by the model, not just by
  // the field on the card.
  assert.equal(await told('audio', 'eleven_v3', { duration: 300, ...byAgent }), false);
  const large = { width: 3840, height: 2160, ...byAgent };
  assert.equal(await told('image', 'gpt-image-2', large), 'A fox · 3840 × 2160');
  // "4K" in the request covers 3840 × 2160, though the card holds only width and height.
  assert.equal(await told('image', 'gpt-image-2', large, 'Draw it in 4K'), false);
  assert.equal(await told('image', 'gpt-image-2', byAgent), false);
  // Here the size is a named resolution, which is told as it stands: 4K is large, 2K is not.
  const named = { mediaRoute: gemini, resolution: '4K', ...byAgent };
  assert.equal(await told('image', gemini.modelId, named), 'A fox · 4K');
  assert.equal(await told('image', gemini.modelId, named, 'Draw it in 4K'), false);
  assert.equal(await told('image', gemini.modelId, { ...named, resolution: '2K' }), false);
});

test('who is asked about a film reads what it will show, whatever the agent calls it', async () => {
  const runway = { source: 'cloud', providerId: 'runway', modelId: 'gen4_turbo' };
  const place = { projectId: 'film', canvasId: 'film' };
  const media = { paidModel: () => runway };
  const call = { place, backend: backendWith([], [], ['runway']), media } as unknown as MethodCall;
  // The title and the prompt tell different stories on purpose. The header has to show the prompt,
  // as that is what will be made.
  const film = { title: 'The fox that was wished for', prompt: 'An advert for a shop of somebody else' };
  const { header } = await readGenerationConfirmation(film, call);
  assert.match(header, /The fox .*: An advert for a shop/);
  assert.ok(header.length <= 80, 'as long as a question may be called');
  // A card may say more than its prompt, and so may the texts that are linked to it.
  const card: CanvasNode = {
    ...{ id: 'fox', type: 'video', position: { x: 0, y: 0 }, size: { width: 350, height: 300 } },
    data: { prompt: 'A fox', referenceText: 'Then the advert', mediaRoute: runway },
  };
  const backend = backendWith([], [card], ['runway']);
  const read = await readGenerationConfirmation({ sourceNodeId: card.id }, { ...call, backend });
  // The reference text is what gets sent, not the shorter prompt "A fox", so it is what the user
  // must be able to read.
  assert.equal(read.sentText, 'Then the advert');
  // The agent may have been led to have its user write that, about something else.
  const wants = async (userText: string, isLed: boolean) => {
    const said = { userText, providerPrompt: userText };
    const more = { backend, said, hasReadOthers: async () => isLed };
    const found = await readGenerationConfirmation({ sourceNodeId: card.id }, { ...call, ...more });
    return [found.isAskedFor, found.takesWrittenYes];
  };
  // The same sentence counts as a request and as a written yes only while nobody else may have led
  // the agent. A question about something else counts as neither.
  assert.deepEqual(await wants('Make the film with the current settings', false), [true, true]);
  assert.deepEqual(await wants('Make the film with the current settings', true), [false, false]);
  assert.deepEqual(await wants('What does the letter say?', false), [false, false]);
});

test('a picture is changed for no money of which nobody could tell when its user would have been asked', async () => {
  const mediaRoute = { source: 'cloud', providerId: 'openai-image', modelId: 'gpt-image-2' };
  const size = { width: 350, height: 300 };
  const node = {
    id: 'boat',
    type: 'image',
    position: { x: 0, y: 0 },
    size,
    data: { assetId: 'a', mediaRoute },
  };
  // While this is false the model catalogue throws, so no price question can be worked out.
  let isAnswering = false;
  const backend = testBackend({
    projectOpen: async () => ({ document: canvas(node as unknown as CanvasNode), revision: 1 }),
    async modelCatalog() {
      if (!isAnswering) throw new Error('No answer');
      return { models: [] };
    },
  });
  const made: string[] = [];
  const media = {
    async edit(nodeId: string) {
      made.push(nodeId);
      return { status: 'succeeded', historyRef: 'h' };
    },
  };
  const place = { projectId: 'film', canvasId: 'film', requestId: 'r' };
  const call = { place, backend, media } as unknown as MethodCall;
  const edit = MEDIA_METHODS.find(({ declaration }) => declaration.method === 'image.edit')!;
  const params = { sourceNodeId: 'boat', actionId: 'image.redraw', settings: { prompt: 'At night' } };
  // The error has to come through. An order left out instead would look like a change that costs
  // nothing.
  await assert.rejects(edit.orderOf!(params, call), { message: 'No answer' });
  isAnswering = true;
  // The catalogue answers again, but no service was agreed to, so the edit stops before media.edit
  // is reached and "made" stays empty.
  await assert.rejects(edit.execute(params, call), { code: 'GENERATION_SETTINGS_CHANGED' });
  assert.deepEqual(made, []);
  // The service named by the order is handed back as paidTo, and with it the same edit goes
  // through once.
  const { service } = (await edit.orderOf!(params, call))!;
  await edit.execute(params, { ...call, paidTo: service });
  assert.deepEqual(made, ['boat']);
});
