/*
 * Checks what an order tells the user before he agrees to it: the words and media that go along,
 * the service that gets them, and a digest that ties his yes to them. `asked` sets up cards and
 * links over a stubbed backend and answers a function that calls a method's `orderOf`. Its
 * `execute` carries the digest and service of an order on to the making itself. Where the work
 * stays on this machine, no order is expected.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasEdge, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { canvas } from '../../../../local-backend/repositories/database/test-project.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { testBackend } from '../../../backend/test-backend.ts';
import { mediaModelRoutesStoreFor } from '../../../settings/chosen-media-routes.ts';
import type { MethodCall } from '../agent-method.ts';
import { MEDIA_METHODS } from './media-methods.ts';

/**
 * `data` is spread last, so a test can take the usual asset away by giving `assetId: undefined`.
 */
const card = (id: string, data: object, type = 'image'): CanvasNode => ({
  ...{ id, type, position: { x: 0, y: 0 }, size: { width: 350, height: 300 } },
  data: { assetId: `asset:${id}`, ...data } as CanvasNode['data'],
});
const by = (providerId: string, modelId: string) => ({
  mediaRoute: { source: 'cloud', providerId, modelId },
});
const linked = (sourceNodeId: string, targetNodeId: string) =>
  ({ id: `${sourceNodeId}-${targetNodeId}`, sourceNodeId, targetNodeId }) as CanvasEdge;

/**
 * `work` is merged over the stubbed media work, which lets a test put in its own `edit`. As
 * `voicedCard` answers the last node, a sound card that is asked about has to be last in the list.
 */
function asked(nodes: CanvasNode[], edges: CanvasEdge[], work: object = {}) {
  const backend = testBackend({
    projectOpen: async () => ({ document: { ...canvas(...nodes), edges }, revision: 1 }),
    modelCatalog: async () => ({ models: [] }),
    workflowCatalog: async () => ({ workflows: [] }),
    codexImageCatalog: async () => ({
      nativeImageGeneration: true,
      models: [{ id: 'codex-pictures', label: 'Pictures', available: true }],
    }),
    comfyConnectionRead: async () => ({}),
    mediaProviderSettings: async () => ({ configuredProviderIds: ['openai-image'] }),
  });
  const media = { voicedCard: async () => nodes.at(-1), paidModel: () => undefined, ...work };
  const call = { place: { projectId: 'film', canvasId: 'film' }, backend, media } as unknown as MethodCall;
  const found = (method: string) => MEDIA_METHODS.find(({ declaration }) => declaration.method === method)!;
  // The last `!` is for the types alone: the answer may still be undefined, and the tests of local
  // work compare it with just that.
  const order = async (method: string, params: object, userText = '') =>
    (await found(method).orderOf!({ ...params }, { ...call, said: { userText, providerPrompt: '' } }))!;
  // What was agreed is spread into the call, so `documentHash` and `paidTo` arrive there beside
  // the place and the backend.
  return Object.assign(order, {
    execute: (method: string, params: object, agreed: object) =>
      found(method).execute(
        { ...params },
        { ...call, said: { userText: '', providerPrompt: '' }, ...agreed },
      ),
  });
}

test('whoever is asked about a paid edit reads which pictures and recordings go along, whatever their tool is told', async () => {
  const picture = by('openai-image', 'gpt-image-2');
  const nodes = [
    card('boat', { title: 'Boat', prompt: 'At sea', ...picture }),
    card('pass', { prompt: 'My passport' }),
    card('talk', { title: 'A talk', text: 'Hi', ...by('elevenlabs', 'eleven_v3') }, 'audio'),
  ];
  const order = asked(nodes, [linked('pass', 'boat')]);
  const sentBy = async (method: string, params: object) =>
    (await order(method, params)).sent?.map(({ title, assetId }) => [title, assetId]);
  // The second card has no title, so it is named by its kind and its prompt.
  const [boat, pass] = [
    ['Boat', 'asset:boat'],
    ['图像: My passport', 'asset:pass'],
  ];
  const redraw = { sourceNodeId: 'boat', actionId: 'image.redraw', settings: { prompt: 'At night' } };
  // An edit sends the card's own picture first, then the linked one.
  assert.deepEqual(await sentBy('image.edit', redraw), [boat, pass]);
  // Making the picture anew needs only what is linked; the picture that the card shows now stays
  // here.
  assert.deepEqual(await sentBy('image.generate', { sourceNodeId: 'boat' }), [pass]);
  const settings = { storyboardSourceKind: 'image', storyboardSourceAssetId: 'asset:pass' };
  const grid = { sourceNodeId: 'boat', actionId: 'image.storyboard-grid', settings };
  // The grid names the passport as its source, so the boat isn't sent. The passport is linked as
  // well, but is listed once, because linked media with the asset id of the edited one are
  // dropped.
  assert.deepEqual(await sentBy('image.edit', grid), [pass]);
  assert.deepEqual(await sentBy('audio.voice_change', { sourceNodeId: 'talk' }), [['A talk', 'asset:talk']]);
});

test('whoever is asked about a paid picture or sound reads all words that go along, and agrees to no others', async () => {
  // Left over from an earlier edit of the card. None of the texts expected below has "At dawn" in
  // it, so an old instruction must not slip into a new order.
  const used = { operation: 'edit', editInstruction: 'At dawn' };
  // The same diary is linked to the picture and to the sound, so its text has to show up in the
  // orders of both.
  const orderWith = (diary: string) =>
    asked(
      [
        card('boat', { ...used, prompt: 'At sea', text: 'In a storm', ...by('openai-image', 'gpt-image-2') }),
        card('diary', { text: diary, assetId: undefined }, 'text'),
        card('talk', { assetId: undefined, ...by('elevenlabs', 'eleven_v3') }, 'audio'),
      ],
      [linked('diary', 'boat'), linked('diary', 'talk')],
    );
  const redraw = { sourceNodeId: 'boat', actionId: 'image.redraw', settings: { prompt: 'At night' } };
  const shot = { angle: 0, verticalAngle: 0, shotSize: 'wide' };
  const storyboardShots = ['My diary, read aloud', 'She laughs'].map((description, at) => ({
    ...{ ...shot, row: 1, column: at + 1, description },
  }));
  const grid = {
    ...{ sourceNodeId: 'boat', actionId: 'image.storyboard-grid' },
    settings: { columns: 2, rows: 1, prompt: 'In ink', storyboardShots },
  };
  // Own words come first and linked ones on the next line. For a new picture the card's text "In a
  // storm" wins over its prompt "At sea", and a prompt in the call wins over both. The grid also
  // lists the description of each shot.
  for (const [method, params, text] of [
    ['image.edit', grid, '分镜宫格 · In ink · My diary, read aloud · She laughs\nMy diary'],
    ['image.generate', { sourceNodeId: 'boat' }, 'In a storm\nMy diary'],
    ['image.generate', { sourceNodeId: 'boat', prompt: 'In a bay' }, 'In a bay\nMy diary'],
    ['image.edit', redraw, '重绘 · At night\nMy diary'],
    ['audio.generate', { sourceNodeId: 'talk' }, 'My diary'],
  ] as const) {
    const [order, other] = [
      await orderWith('My diary')(method, params),
      await orderWith('Lies')(method, params),
    ];
    assert.equal(order.text, text);
    // Only the linked diary differs between the two orders. Were the digests equal, a yes to one
    // text would hold for the other too.
    assert.notEqual(order.digest, other.digest);
  }
});

test('what changes between the yes to a paid picture and its order isn’t ordered', async () => {
  const made: string[] = [];
  // Each call sets up a fresh canvas with the given diary, which stands for the project as it is
  // at that moment.
  const of = (diary: string) => {
    const boat = card('boat', { title: 'Boat', prompt: 'At sea', ...by('openai-image', 'gpt-image-2') });
    return asked(
      [boat, card('diary', { text: diary, assetId: undefined }, 'text')],
      [linked('diary', 'boat')],
      {
        // `push` answers the new length, which serves as a history reference; `made` shows which
        // canvas got as far as the edit.
        edit: async () => ({ historyRef: made.push(diary) }),
      },
    );
  };
  const params = { sourceNodeId: 'boat', actionId: 'image.redraw', settings: { prompt: 'At night' } };
  // The digest of the order comes back as `documentHash`, and its service as `paidTo`.
  const { digest: documentHash, service: paidTo } = await of('Hi')('image.edit', params);
  const make = (diary: string) => of(diary).execute('image.edit', params, { documentHash, paidTo });
  // The yes was given for "Hi". With another diary the digest no longer fits, and the call has to
  // fail before `edit` is reached, or "My diary" would stand in `made`.
  await assert.rejects(make('My diary'), { code: 'GENERATION_SETTINGS_CHANGED' });
  await make('Hi');
  assert.deepEqual(made, ['Hi']);
});

test('an agent hands no picture to Codex in place of this machine before its user says so, unless he has named it', async () => {
  // The card's own route is a local one, so Codex counts as another model until the user names it.
  const here = { mediaRoute: { source: 'local', providerId: 'comfyui', modelId: 'ink' } };
  const nodes = [card('boat', { prompt: 'At sea', ...here }), card('pass', { prompt: 'My passport' })];
  const order = asked(nodes, [linked('pass', 'boat')]);
  const byCodex = { sourceNodeId: 'boat', model: 'codex-pictures' };
  const { service, isOtherModel, sent } = await order('image.generate', byCodex);
  // One medium goes along: the linked passport, not the boat that is to be made anew.
  assert.deepEqual([service, isOtherModel, sent?.length], ['Codex', true, 1]);
  // His plan includes only so many: where others may have asked for them, he decides about the next.
  const named = await order('image.generate', byCodex, 'Use Codex for it');
  assert.deepEqual([named.isOtherModel, named.mayBeFree], [false, true]);
  // Without a model in the call the card's local route holds, and nothing has to be agreed to.
  assert.equal(await order('image.generate', { sourceNodeId: 'boat' }), undefined);
});

test('a film that a model mends is made by a paid service only when its user says so, whoever has made the film', async (context) => {
  const paid = { source: 'cloud', providerId: 'runway', modelId: 'gen4_turbo' } as const;
  const localBackend = {
    comfyConnectionRead: async () => ({ mediaModelRoutes: { lastUsed: { video: paid } } }),
  };
  // Node has no `window`, so the test puts one there and takes it away afterwards, lest later
  // tests find it.
  Object.assign(globalThis, { window: { localBackend } });
  context.after(() => Reflect.deleteProperty(globalThis, 'window'));
  // Loads the last used video route into the store before the order is asked for; the card itself
  // names a local model only.
  await mediaModelRoutesStoreFor(getLocalBackend()).refresh();
  const own = { mediaRoute: { source: 'local', providerId: 'local-adapter', modelId: 'local:film' } };
  const fox = card('fox', { title: 'Fox', ...own }, 'video');
  const region = { eraseRegionX: 10, eraseRegionY: 10, eraseRegionWidth: 20, eraseRegionHeight: 20 };
  const settings = { eraseMode: 'inpaint', repairEngine: 'model', prompt: 'Without the sign', ...region };
  const params = { sourceNodeId: 'fox', actionId: 'video.erase-subtitle', settings };
  const order = await asked([fox], [])('video.edit', params);
  // The film was made locally, yet a model is to mend it, so the order goes to the paid route that
  // was last used for video.
  assert.equal(order?.service, 'Runway');
  const { repairEngine: _, prompt: _words, ...here } = settings;
  // The same erasure with neither `repairEngine` nor prompt yields no order, though mode and
  // region are unchanged.
  assert.equal(await asked([fox], [])('video.edit', { ...params, settings: here }), undefined);
});
