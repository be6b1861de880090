/*
 * These tests follow a node's data on its way into a run and the answers on their way back. First
 * come the places in a workflow's graph that take words and sizes, then the requests for cloud
 * models, and then polling, promoted results, media found in answers and connected inputs.
 * Everything runs in memory: nodes, routes and slots are plain objects cast to their types, and
 * the provider's query is a function made in the test. The graph nodes and pictures at the top are
 * shared by several cases, so changing one changes what those cases prove.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { PromotedOutput } from '../../../config/contracts/comfy/comfy-run.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { GenerationOperation } from '../../../config/contracts/models/generation-operations.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import {
  boundedAnswer,
  cloudTaskOf,
  inlineMediaOf,
  pollCloudMediaTask,
  type QueryMediaGeneration,
} from './cloud-answers.ts';
import { cloudInput } from './cloud-input.ts';
import { connectedInputs } from './product-run.ts';
import { promotedResult } from './promoted-result.ts';
import { foundInputValues, framesOf, reviewedInputValues } from './workflow-input-values.ts';

/**
 * Its text is a literal string, so words can be written there. In `linked` the same input holds a
 * link instead, and the words have to go to the node behind it.
 */
const encoder = { class_type: 'CLIPTextEncode', inputs: { text: '' } };
const size = { class_type: 'EmptyLatentImage', inputs: { width: 1, height: 1 } };
const upload = { class_type: 'LoadImage', inputs: { image: 'x.png' } };
const prompted = { class_type: 'Writer', inputs: { prompt: '' } };
/**
 * It has a width and a height, yet nobody asked for them: only `modelParameterIntent`, which
 * `resized` adds, makes them a wish.
 */
const picture = { data: { prompt: 'a fox', width: 640, height: 360 }, kind: 'image' };
const resized = { ...picture, data: { ...picture.data, modelParameterIntent: { width: 640, height: 360 } } };

const NOWHERE = /MEDIA_WORKFLOW_PROMPT_INPUT_NOT_FOUND/;
/**
 * The text comes from output 0 of node 4, which is why the cases that use it put the node under
 * test at id 4.
 */
const linked = { class_type: 'CLIPTextEncode', inputs: { text: ['4', 0] } };
/**
 * It takes the ids of the nodes linked to its positive and negative sides. `sampler('3', '2')`
 * makes encoder 3 the place for the words and leaves encoder 2 to the negative prompt.
 */
const sampler = (positive: string, negative: string) => ({
  class_type: 'KSampler',
  inputs: { positive: [positive, 0], negative: [negative, 1] },
});

test('the words go where only one place can be meant', () => {
  // A string names the expected place as node and parameter, a pattern the error that must be
  // thrown. Undefined means that nothing is written and nothing fails, as in a graph that only
  // takes a picture.
  const cases: [graph: JsonObject, controls: string[], target: RegExp | string | undefined][] = [
    [{ 1: prompted, 2: encoder, 3: encoder }, [], '1.prompt'],
    [{ 2: encoder }, [], '2.text'],
    [{ 2: { class_type: 'AudioTextEncode', inputs: { tags: '' } } }, [], '2.tags'],
    [{ 4: { class_type: 'Other', inputs: { title: '' } } }, ['title'], '4.title'],
    [{ 2: encoder, 3: encoder }, ['title'], /多个提示词输入/],
    [{ 2: encoder, 3: encoder, 4: sampler('3', '2') }, [], '3.text'],
    // Both pass through a node that guides them.
    [{ 2: encoder, 3: encoder, 4: sampler('5', '5'), 5: sampler('3', '2') }, [], '3.text'],
    [{ 2: encoder, 3: encoder, 4: sampler('3', '2'), 5: sampler('2', '3') }, [], /多个提示词输入/],
    // Another node brings them there.
    [{ 2: linked, 4: { class_type: 'Words', inputs: { value: 'a wolf', count: 1 } } }, [], '4.value'],
    [{ 2: linked, 4: { class_type: 'Styled', inputs: { text: 'a wolf', style: 'calm' } } }, [], '4.text'],
    [
      { 2: linked, 4: { class_type: 'Joined', inputs: { one: 'a wolf', other: 'calm' } } },
      [],
      /多个提示词输入/,
    ],
    [{ 2: linked, 4: { class_type: 'Tagger', inputs: { image: ['7', 0] } }, 7: upload }, [], undefined],
    // It reads them out of a file, also beside a picture.
    [{ 2: linked, 4: { class_type: 'Lines', inputs: { file: 'foxes.txt' } }, 7: upload }, [], NOWHERE],
    [{}, [], NOWHERE],
    [{ 7: upload }, [], undefined],
    [{ 1: prompted, 5: size, 6: size }, [], '1.prompt'],
  ];
  for (const [graph, names, target] of cases) {
    // Each named control points at node 4, whether the graph has one or not. With only encoders 2
    // and 3, the control for `title` finds no node and the two stay ambiguous.
    const controls = names.map((parameter) => ({ node_id: '4', parameter }));
    // Kept as a function, so that `assert.throws` can call it.
    const find = () => foundInputValues(graph, picture, controls);
    // Only the first value is compared, since the words come before any size. An empty list has no
    // first value and so matches an undefined target.
    if (target instanceof RegExp) assert.throws(find, target);
    else assert.equal(find().map(({ node_id, parameter }) => `${node_id}.${parameter}`)[0], target);
  }
  // One encoder and one node with a size leave no doubt, so only the wish for a size makes the
  // difference between the two pictures.
  const valuesOf = (node: typeof picture) =>
    foundInputValues({ 2: encoder, 5: size }, node).map(({ value }) => value);
  assert.deepEqual(valuesOf(picture), ['a fox'], 'the workflow keeps its own size');
  assert.deepEqual(valuesOf(resized), ['a fox', 640, 360]);
  // The same graph passed above with `picture`. Two nodes with a size are an error only once a
  // size is wished for.
  assert.throws(() => foundInputValues({ 1: prompted, 5: size, 6: size }, resized), /多个尺寸输入/);
  // Without words even an empty graph is fine, whereas with a prompt it fails in the table above.
  assert.deepEqual(foundInputValues({}, { data: {}, kind: 'image' }), []);
  assert.throws(() => reviewedInputValues('user:x.json', picture), /没有已审查的输入绑定/);
});

test('the shape of a picture that is there is no wish that a model could refuse', () => {
  const gemini = { source: 'cloud', providerId: 'google-gemini', modelId: 'gemini-2.5-flash-image' } as const;
  // The node shows an asset unless a case overrides that, so its measures may be facts about the
  // picture rather than wishes.
  const asked = (operation: GenerationOperation, data: JsonObject, route: MediaRoute = gemini) => {
    const node = { data: { prompt: 'a fox', assetId: 'asset:a', ...data } } as unknown as CanvasNode;
    const { aspectRatio, width, size } = cloudInput({ node, kind: 'image', operation }, route, []);
    return [aspectRatio, width, size];
  };
  // 1344 by 768 is exactly 7:4, which isn't passed on for a new picture. It becomes 16:9 here and
  // 3:2 for the other model, with the pixel size that belongs to it.
  const made = { width: 1344, height: 768, aspectRatio: '7:4' };
  assert.deepEqual(asked('edit', made), [undefined, 1344, undefined], 'it stays as it is');
  assert.deepEqual(asked('generate', made), ['16:9', undefined, undefined]);
  const gpt = { ...gemini, providerId: 'openai-image', modelId: 'gpt-image-1' };
  assert.deepEqual(asked('generate', made, gpt), ['3:2', undefined, '1536x1024']);

  // 3024 by 4032 is 3:4, which contradicts the 16:9 written beside it. The measured shape wins;
  // for `gpt` it becomes 2:3.
  const photo = { mediaDimensions: { width: 3024, height: 4032 }, aspectRatio: '16:9' };
  assert.equal(asked('edit', photo)[0], '3:4');
  // Here the measures stand only in `mediaDimensions`, with no width of the node's own. So an edit
  // asks for a shape, unlike the edit of `made`.
  const enhanced = { mediaDimensions: { width: 1344, height: 768 }, aspectRatio: '7:4' };
  assert.equal(asked('edit', enhanced)[0], '16:9', 'a model may choose the size, but not any shape');
  assert.equal(asked('generate', photo)[0], '3:4', 'nobody chose what stands there');
  assert.deepEqual(asked('generate', photo, gpt), ['2:3', undefined, '1024x1536']);
  // `ratio` is a choice, so it beats the measured 3:4.
  assert.equal(asked('generate', { ...photo, ratio: '16:9' })[0], '16:9');
  // For this action the written 21:9 stays, although the node's width and height make 7:4.
  const panorama = { ...made, mediaActionId: 'image.panorama', aspectRatio: '21:9' };
  assert.equal(asked('edit', panorama)[0], '21:9');
  // The same numbers as a typed wish go out unchanged: 7:4 isn't replaced by 16:9, and the width
  // comes along.
  const typed = { ...made, modelParameterIntent: { width: 1344, height: 768 } };
  assert.deepEqual(asked('generate', typed), ['7:4', 1344, undefined]);
});

test('the length of a film that is there is only asked for where a model makes such films', () => {
  const veo = { source: 'cloud', providerId: 'google-gemini', modelId: 'veo-3.1-generate-preview' } as const;
  // Without an `assetId` the duration is a wish; with one it is the length of the film that is
  // there.
  const lengthOf = (data: JsonObject) => {
    const node = { data: { prompt: 'a fox', ...data } } as unknown as CanvasNode;
    return cloudInput({ node, kind: 'video', operation: 'generate' }, veo, []).duration;
  };
  // 37.2 is dropped, while 6.04 is rounded to 6 and kept. The wish for 37 stays in the request, so
  // that it can be refused openly instead of vanishing.
  assert.equal(lengthOf({ assetId: 'asset:a', duration: 37.2 }), undefined);
  assert.equal(lengthOf({ assetId: 'asset:a', duration: 6.04 }), 6);
  assert.equal(lengthOf({ duration: 37 }), 37, 'a wish is told that it can not be met');
});

test('a workflow in the cloud makes a film again as it made the first one, whatever that one measures', () => {
  // `workflowApi` is what sets this route apart from a plain cloud model.
  const workflow = { source: 'cloud', providerId: 'runninghub', modelId: 'w', workflowApi: {} } as never;
  const asked = (data: JsonObject, kind: 'video' | 'audio' = 'video', operation = 'generate') => {
    const node = { type: kind, data: { prompt: 'a fox', ...data } } as unknown as CanvasNode;
    const request = { node, kind, operation: operation as GenerationOperation };
    const { width, height, duration, aspectRatio } = cloudInput(request, workflow, []);
    return [width, height, duration, aspectRatio];
  };
  const nothing = undefined;
  // Each number here describes the finished film. A new run leaves them out and keeps only the
  // aspect ratio.
  const film = { assetId: 'asset:a', width: 1664, height: 960, duration: 93.2, aspectRatio: '16:9' };
  assert.deepEqual(asked(film), [nothing, nothing, nothing, '16:9']);
  // `durationSeconds` counts as a wish even beside a film, so 8 is sent and 93.2 is not.
  assert.deepEqual(asked({ ...film, durationSeconds: 8 }), [nothing, nothing, 8, '16:9']);
  // The film measures 832 by 480, so the differing 1664 by 960 can't have come from it and is sent
  // as a wish.
  const larger = { ...film, mediaDimensions: { width: 832, height: 480 } };
  assert.deepEqual(asked(larger), [1664, 960, nothing, '16:9'], 'somebody wrote that size');
  assert.deepEqual(asked({ width: 640, height: 360, duration: 5 }), [640, 360, 5, nothing]);
  assert.deepEqual(asked(film, 'video', 'edit'), [1664, 960, 93.2, '16:9'], 'an edit keeps them');
  // Index 2 is the duration: a sound that is there doesn't set the length of the next one either.
  assert.equal(asked({ assetId: 'asset:a', duration: 93.2 }, 'audio')[2], nothing);
});

test('a film has as many frames as its model takes', () => {
  // 5 seconds are 120 frames, and one more makes 121. 0.2 seconds would make 6, so the minimum of
  // 9 counts. On the grid, 115 / 17 rounds to 7, and 7 * 17 + 5 is 124.
  const lengths = [framesOf(5), framesOf(0.2), framesOf(5, 'nimbra-17k+5')];
  assert.deepEqual(lengths, [121, 9, 124]);
});

test('of the results of a run the one of the node’s kind counts', () => {
  // The ledger id also gives the asset its name, so `a2` is the output with ledger id 2. A missing
  // media type is left out altogether.
  const output = (mediaType?: PromotedOutput['mediaType'], ledgerId = 1): PromotedOutput => ({
    assetId: `a${ledgerId}`,
    nodeId: 'n',
    sha256: 'd',
    size: 1,
    mediaUrl: '/f',
    outputPath: '/p',
    revision: ledgerId,
    ledgerId,
    historyRef: `project-ledger:${ledgerId}`,
    ...(mediaType && { mediaType }),
  });
  // `made` lists the media types that the run itself reports, in the order of its outputs.
  const chosen = (outputs: PromotedOutput[], kind: string, made: string[] = []) =>
    promotedResult({ outputs, run: { outputs: made.map((mediaType) => ({ mediaType })) } }, kind, {
      runId: 'r',
    });
  const film = chosen([output('image', 1), output('video', 2), output('image', 3)], 'video');
  // The asset is the film's, but the ledger id is 3, the highest of the run and not that of the
  // chosen output.
  assert.deepEqual([film.assetId, film.ledgerId], ['a2', 3]);
  // Neither output says what it is, so the run's list decides by position: its second entry is
  // audio, hence `a2`.
  assert.equal(
    chosen([output(undefined, 1), output(undefined, 2)], 'audio', ['image', 'audio']).assetId,
    'a2',
  );
  // A single output of unknown type is accepted, but one known to be an image isn't passed off as
  // a film.
  assert.equal(chosen([output()], 'audio').assetId, 'a1');
  assert.throws(() => chosen([output('image')], 'video'), /MEDIA_PROJECT_OUTPUT_KIND_MISSING/);
});

test('a cloud model hears which voice speaks, and how large its picture is to be', () => {
  const cloud = (providerId: string, modelId: string) => ({ source: 'cloud', providerId, modelId }) as const;
  const asked = (kind: 'image' | 'audio', operation: GenerationOperation, data: JsonObject) => ({
    kind,
    operation,
    node: { data: { prompt: 'a fox', ...data } } as unknown as CanvasNode,
  });
  const gpt = (modelId: string, data: JsonObject, operation: GenerationOperation = 'generate') =>
    cloudInput(asked('image', operation, data), cloud('openai-image', modelId), []).size;
  // 1536 * 9 / 16 is 864, so this model gets a size worked out from the ratio. `gpt-image-1` gets
  // 1024x1536 for 2:3 and no size at all for 21:9.
  assert.equal(gpt('gpt-image-2', { aspectRatio: '16:9' }), '1536x864');
  assert.equal(gpt('gpt-image-1', { aspectRatio: '2:3' }), '1024x1536');
  // Width and height written on the node win over its 1:1.
  assert.equal(gpt('gpt-image-2', { aspectRatio: '1:1', width: 2048, height: 1024 }), '2048x1024');
  assert.equal(gpt('gpt-image-1', { aspectRatio: '21:9' }), undefined);
  assert.equal(gpt('gpt-image-2', { aspectRatio: '16:9' }, 'edit'), undefined);

  // One picture for each letter, with the letter as its data, so the comparison also shows which
  // ones were kept and in what order.
  const five = Array.from('abcde', (base64) => ({ kind: 'image', base64, mimeType: 'image/png' }) as const);
  const edited = cloudInput(
    asked('image', 'edit', {}),
    cloud('google-gemini', 'gemini-2.5-flash-image'),
    five,
  );
  assert.deepEqual(
    edited.images,
    five.slice(0, 3),
    'what a picture was made from comes along as far as it may',
  );
  // The limit depends on the model: three of five pictures went along above, eight of nine do
  // here. The first ones are kept.
  const nine = Array.from('abcdefghi', (base64) => ({ ...five[0]!, base64 }));
  const { images } = cloudInput(asked('image', 'edit', {}), cloud('openai-image', 'gpt-image-2'), nine);
  assert.deepEqual(images, nine.slice(0, 8));

  // The same voice is given to both requests, but only the speech model's carries it; the one for
  // music leaves it out.
  const said = { speakerVoice: 'nova' };
  const speech = cloudInput(asked('audio', 'generate', said), cloud('openai-audio', 'tts-1'), []);
  const song = cloudInput(asked('audio', 'generate', said), cloud('elevenlabs', 'music_v1'), []);
  assert.deepEqual([speech.voiceId, song.voiceId], ['nova', undefined]);
  // A plain model gets the recording as `audioBase64`. Once the route has a `workflowApi`, it
  // travels in `images` instead, although it is a sound.
  const recording = { kind: 'audio', base64: 'AAAA', mimeType: 'audio/wav' } as const;
  const route = cloud('elevenlabs', 'eleven_multilingual_sts_v2');
  const changed = cloudInput(asked('audio', 'voice-change', said), route, [recording]);
  assert.deepEqual([changed.voiceId, changed.audioBase64, changed.images], ['nova', 'AAAA', undefined]);
  const workflow = { ...route, workflowApi: {} as never };
  assert.deepEqual(cloudInput(asked('audio', 'voice-change', said), workflow, [recording]).images, [
    recording,
  ]);
});

test('a cloud task has ended only when its provider says so', async () => {
  // The query either throws the given error or returns the given object as its response.
  const poll = (answer: Error | JsonObject) =>
    pollCloudMediaTask(
      (async () => {
        if (answer instanceof Error) throw answer;
        return { response: answer };
      }) as unknown as QueryMediaGeneration,
      ...(['p', 'm', 't'] as const),
    );
  // An error ends the task only if its message closes with the task code, in either case of
  // letters; what follows the prefix becomes `terminal` in lower case. With more text after the
  // code, or a failed fetch, `terminal` stays undefined. A state reported in the answer counts
  // too.
  const cases: [Error | JsonObject, terminal: string | undefined][] = [
    [new Error('MEDIA_PROVIDER_TASK_EXPIRED'), 'expired'],
    [new Error('no more credit: media_provider_task_8'), '8'],
    [new Error('MEDIA_PROVIDER_TASK_8 of 9'), undefined],
    [new Error('fetch failed'), undefined],
    [{ _cloudTask: { state: 'Canceled' } }, 'canceled'],
  ];
  for (const [answer, terminal] of cases) {
    // Both handlers go to one `then`, so the failure thrown by the first isn't caught by the
    // second and mistaken for the expected error.
    const error = await poll(answer).then(
      () => assert.fail('it should have failed'),
      (thrown: { terminal?: string }) => thrown,
    );
    assert.equal(error.terminal, terminal);
  }
  // A running task is no error: its answer comes back without the `response` around it.
  assert.deepEqual(await poll({ state: 'running' }), { state: 'running' });
  const context = { providerId: 'p', modelId: 'm', kind: 'video' } as const;
  // The path leads through nested objects, and a numeric id becomes text.
  assert.equal(cloudTaskOf({ output: { task_id: 7 } }, 'output.task_id', context)?.taskId, '7');
  assert.equal(cloudTaskOf({}, null, context), undefined);
});

test('the medium is found in an answer, and never kept twice', () => {
  const data = 'A'.repeat(40);
  // An inline medium without a type counts as PNG. `ff` is read as hexadecimal, one byte, which is
  // `/w==` in base64. `fff` has an odd length and `fg` isn't hexadecimal, so neither is taken, nor
  // is a `base64` text as short as `short`.
  const cases: [unknown, { base64: string; mimeType: string } | undefined][] = [
    [{ candidates: [{ content: { inlineData: { data } } }] }, { base64: data, mimeType: 'image/png' }],
    [{ _media: { base64: data, contentType: 'video/mp4' } }, { base64: data, mimeType: 'video/mp4' }],
    [{ data: { audio: 'ff' } }, { base64: '/w==', mimeType: 'audio/mpeg' }],
    [{ audio: 'fff', more: { audio: 'fg' } }, undefined],
    [{ base64: 'short' }, undefined],
  ];
  for (const [answer, media] of cases) assert.deepEqual(inlineMediaOf(answer), media);

  const stored = '[media stored in project asset]';
  const long = 'word '.repeat(1000);
  const nested = { a: { b: { c: { d: { e: { f: 1 } } } } } };
  // `B64_JSON` is replaced because of its name, however short its value, and `url` because of its
  // content. Ordinary text is cut at 2048 characters, and what lies too deep gives way to a
  // marker.
  assert.deepEqual(boundedAnswer({ B64_JSON: 'x', url: 'A'.repeat(10_000), long, nested }), {
    B64_JSON: stored,
    url: stored,
    long: long.slice(0, 2048),
    nested: { a: { b: { c: { d: { e: '[bounded]' } } } } },
  });
});

test('a model gets no sound of a film whose sound is switched off', () => {
  const slot = { id: 'films', kind: 'video', role: 'reference', minimum: 0, maximum: 4 } as const;
  const film = (nodeId: string) => ({ nodeId, kind: 'video' }) as const;
  // Only film `a` has an entry. Film `b` is connected without one, so its `includeAudio` must stay
  // undefined and not become false.
  const chosen = [
    { inputId: 'films', kind: 'video', role: 'reference', sourceNodeId: 'a', includeAudio: false },
  ];
  const inputs = connectedInputs({ inputs: [slot] } as never, [film('a'), film('b')], chosen);
  assert.deepEqual(
    inputs.map(({ sourceNodeId, includeAudio }) => [sourceNodeId, includeAudio]),
    [
      ['a', false],
      ['b', undefined],
    ],
  );
});
