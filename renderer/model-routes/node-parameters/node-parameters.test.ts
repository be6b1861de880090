/*
 * Checks how settings become a schema and how a node's values are read and written back, with a
 * fake backend in place of the platform. `window` builds one audio node and records each update,
 * and the real platform request and configuration service run on top of it. Most cases load the
 * node, apply values with the returned snapshot, and then look at the recorded patch or the
 * refusal. The last case tries the request layer alone, with routes it must turn down.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { declaredControl } from '../../../config/contracts/models/declared-controls.ts';
import { createNodeParameterConfiguration } from './node-parameter-configuration.ts';
import { parameterControlSchema } from './parameter-schema.ts';
import { createNodeParameterPlatformRequest } from './platform-request.ts';

test('a control tells its values in the form of a schema', () => {
  const control = { id: 'steps', label: 'Steps', type: 'number', step: 2 };
  // `multipleOf` counts from zero, so it fits only when the minimum lies on the step's grid. A
  // missing minimum counts as 0, and 0 and 4 are multiples of 2; from 1 the values would be 1, 3,
  // 5, which `multipleOf: 2` would refuse, so it's left out.
  const grids = [undefined, 0, 4, 1].map(
    (minimum) => parameterControlSchema({ ...control, minimum }).multipleOf,
  );
  assert.deepEqual(grids, [2, 2, 2, undefined]);
  const size = { id: 'size', label: 'Size', type: 'choice', choices: [{ value: 1, label: 'one' }] };
  // `choice` is no type of a JSON schema, so the type follows from the first value, here the
  // number 1. The strict comparison also proves that absent fields are dropped, not left as
  // undefined.
  assert.deepEqual(parameterControlSchema({ ...size, randomizeOnZero: true }), {
    type: 'number',
    title: 'Size',
    enum: [1],
    optionLabels: ['one'],
    description: '0 为随机',
  });
  const when = { key: 'styled', value: true };
  const style = { key: 'style', label: 'Style', type: 'text', maxLength: 9, when } as const;
  assert.deepEqual(parameterControlSchema(declaredControl(style)), {
    type: 'string',
    title: 'Style',
    maxLength: 9,
    when,
  });
});

const speaker = {
  id: 'speaker',
  providerId: 'local-adapter',
  label: 'Speaker',
  category: 'audio',
  origin: 'local',
};
const recording = { id: 'mine', name: 'Mine', filePath: '/voices/mine.wav', referenceText: 'hello' };

/**
 * `data` is spread after the default route, so a test can replace `mediaRoute` as well. The node
 * is never altered by an update: each later `load` sees the same data again, and changes show only
 * in `written`.
 */
function window(data: object, voices: object) {
  const node = { id: 'voice', type: 'audio', data: { mediaRoute: { ...routeOf(speaker) }, ...data } };
  const written: { patch: { data: Record<string, unknown> } }[] = [];
  const backend = {
    projectCanvasList: async () => ({ canvases: [], currentCanvasId: 'main' }),
    projectOpen: async () => ({ revision: 3, document: { nodes: [node], edges: [], settings: {} } }),
    modelCatalog: async () => ({ models: [] }),
    modelAdapterInspect: async () => ({ compatibility: {} }),
    audioVoiceCatalog: async () => voices,
    voiceLibraryList: async () => ({ entries: [recording, { id: 'weight', filePath: '/voices/x.pth' }] }),
    canvasUpdateNode: async (request: (typeof written)[0]) => {
      written.push(request);
      return { ok: true, revision: 4 };
    },
  };
  return { backend, written };
}
/**
 * A `const` can't be used before its declaration has run; `window` may stand above it because it
 * is called only by the tests below.
 */
const routeOf = ({ id: modelId, providerId }: typeof speaker) => ({ source: 'local', providerId, modelId });

test('a recording is offered to a model that imitates it, and only cleared for one that cannot', async () => {
  const place = { projectId: 'film', nodeId: 'voice' };
  const open = async (data: object, voices: object) => {
    const { backend, written } = window(data, voices);
    const service = createNodeParameterConfiguration({
      request: createNodeParameterPlatformRequest(backend),
    });
    return { service, written, ...(await service.load('', place)) };
  };
  // The node holds only the path of the recording. That `load` answers with the id `mine` shows
  // that the path is looked up in the library.
  const kept = { speakerVoicePath: '/voices/mine.wav' };
  const cloning = { status: 'ready', task: 'speech', referenceAudio: true, voices: [] };
  const clone = await open(kept, cloning);
  assert.equal(clone.value.referenceVoiceId, 'mine');
  await clone.service.apply('', { referenceVoiceId: '', voiceAdjustment: { pitch: 2 } }, clone.snapshot);
  const { data } = clone.written[0]!.patch;
  // The empty id has removed the path from the node's data, while the nested adjustment was
  // written in the same change.
  assert.deepEqual([data.speakerVoicePath, data.voiceAdjustment], [undefined, { pitch: 2 }]);

  const plain = await open(kept, {
    status: 'ready',
    task: 'speech',
    referenceAudio: false,
    voices: [{ id: 'a' }],
  });
  const properties = plain.schema.properties as Record<string, Record<string, unknown>>;
  // The recording isn't offered as a current value, yet the schema keeps the property with its id,
  // so that an agent can see what is stale and clear it.
  assert.equal(plain.value.referenceVoiceId, undefined);
  assert.equal(properties.referenceVoiceId?.incompatibleReferenceVoiceId, 'mine');
  assert.deepEqual(properties.speakerVoice?.enum, ['', 'a']);
  // `b` isn't in the enum of `''` and `a`, so validation fails and names the setting.
  await assert.rejects(plain.service.apply('', { speakerVoice: 'b' }, plain.snapshot), /speakerVoice/);
});

test('a voice is chosen for a cloud model as for one of this machine', async () => {
  const voices = { status: 'ready', task: 'speech', voices: [{ id: 'nova' }] };
  // Replaces the local route of the fake node; the catalog of voices is answered in the same way
  // for both.
  const mediaRoute = { source: 'cloud', providerId: 'openai-audio', modelId: 'tts-1' };
  const { backend, written } = window({ mediaRoute }, voices);
  const request = createNodeParameterPlatformRequest(backend);
  const service = createNodeParameterConfiguration({ request });
  const { snapshot } = await service.load('', { projectId: 'film', nodeId: 'voice' });
  await service.apply('', { speakerVoice: 'nova' }, snapshot);
  assert.equal(written[0]?.patch.data.speakerVoice, 'nova');
});

test('what a spoken sound has left in its node is no reason to refuse the words of another recording', async () => {
  const capabilities = { emotion: { options: [{ value: 'sad', label: 'Sad' }] } };
  const voices = {
    schema: 'fabrio.audio-voice-catalog.v1',
    modelId: 'speaker',
    status: 'ready',
    task: 'speech',
    generationAvailable: true,
    allowManual: false,
    referenceAudio: true,
    voices: [],
    capabilities,
  };
  // `neutral` isn't among the emotions that this model offers, so validating everything in the
  // node would refuse any change at all.
  const { backend, written } = window({ emotion: 'neutral', speakerVoicePath: '/voices/mine.wav' }, voices);
  const service = createNodeParameterConfiguration({
    request: createNodeParameterPlatformRequest(backend),
  });
  const open = () => service.load('', { projectId: 'film', nodeId: 'voice' });
  const { schema, snapshot } = await open();
  const { emotion } = schema.properties as Record<string, Record<string, unknown>>;
  assert.deepEqual(emotion?.enum, ['natural', 'sad']);
  // Passes because `emotion` is neither changed nor required here, and so isn't validated.
  await service.apply('', { speakerVoiceText: 'good evening' }, snapshot);
  assert.equal(written[0]?.patch.data.speakerVoiceText, 'good evening');
  // Loads again because the successful change has used up the first snapshot. `glad` is refused
  // since it is itself the changed value.
  await assert.rejects(service.apply('', { emotion: 'glad' }, (await open()).snapshot), /emotion/);
});

test('a window serves only the routes that the settings need', async () => {
  const { backend } = window({}, {});
  const request = createNodeParameterPlatformRequest(backend);
  // A known path with a method that isn't served, a path with a doubled slash, and two that aren't
  // served at all. A missing method sends an empty request.
  for (const [path, method] of [
    ['/api/projects', 'DELETE'],
    ['//api/projects'],
    ['/etc/passwd'],
    ['/api/other'],
  ]) {
    await assert.rejects(request('', path!, method ? { method } : {}), {
      message: 'NODE_CONFIGURATION_ROUTE_UNSUPPORTED',
    });
  }
  // This route is supported, but the fake backend has no `projectList`, so the error names the
  // function that is lacking.
  await assert.rejects(request('', '/api/projects'), {
    message: 'NODE_CONFIGURATION_PLATFORM_UNAVAILABLE:projectList',
  });
});
