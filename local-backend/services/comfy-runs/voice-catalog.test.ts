// A voice is cloned only where a workflow was reviewed for it, and a preview is only what it says it is.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import { comfyAudioOutputOptions, type SoundEffectModel } from './audio-output-options.ts';
import { selectedReferenceAudio } from './inputs/reference-audio.ts';
import { readComfyAudioVoiceCatalog } from './voice-catalog.ts';

/**
 * `say` takes its voice from the first output of `hear`. `words` is linked to nothing and is found
 * through its slot alone.
 */
const graph: ComfyPromptGraph = {
  say: { class_type: 'Speak', inputs: { text: 'hello', model: 'local:base', voice: ['hear', 0] } },
  hear: { class_type: 'LoadAudio', inputs: { audio: 'none.wav' } },
  words: { class_type: 'CharacterVoicesNode', inputs: { reference_text: 'as I said' } },
};
const slot = (node_id: string, parameter: string) => ({ node_id, parameter });
const slots = {
  prompt: slot('say', 'text'),
  inputAudio: slot('hear', 'audio'),
  referenceText: slot('words', 'reference_text'),
};
/**
 * The reviewed rule that the cases below vary. Its digest equals `source_sha256` of `detail`, and
 * each slot points at an input that `graph` has.
 */
const speaking = {
  sha256: 'digest',
  voiceCatalog: { voices: [], referenceAudio: true, referenceTextRequired: true, task: 'speech' },
  semanticSlots: slots,
  modelDependency: { variantSlot: slot('say', 'model') },
};
const detail = {
  id: 'bundled:speak.json',
  format: 'api',
  agent_enabled: true,
  executable: true,
  source_sha256: 'digest',
  graph,
};
/**
 * Either argument may be left out or undefined, and then the valid rule or workflow is used.
 */
const authorities = (rule: object = speaking, found: object = detail) => ({
  workflowCatalog: { detail: async () => found as typeof detail },
  frozenPolicy: {
    manifest: { workflows: { [detail.id]: rule as typeof speaking } },
    verifyWorkflowSource: () => ({
      workflowId: detail.id,
      sourceSha256: 'digest',
      authority: 'bundled-frozen' as const,
    }),
    // Neither reading the voices nor checking a recording may call these two; a call fails the
    // test.
    verifyWorkflow: () => assert.fail(),
    verifyCompiledWorkflow: () => assert.fail(),
  },
});

test('a workflow tells its voices, or why it has none', async () => {
  // Without arguments it reads the valid pair, so each case states just what differs.
  const read = (...changes: [object?, object?]) =>
    readComfyAudioVoiceCatalog({ modelId: `workflow:${detail.id}`, ...authorities(...changes) });
  const ready = await read();
  assert.equal(ready.status, 'ready');
  // Compared as a whole: the binding carries the slots under names of its own and nothing besides.
  assert.deepEqual(ready.status === 'ready' && ready.workflowBinding, {
    workflowId: detail.id,
    sourceSha256: 'digest',
    prompt: slots.prompt,
    referenceAudio: slots.inputAudio,
    referenceText: slots.referenceText,
  });
  // Music that requires no voice is ready with an empty list, whereas the speaking rule has to
  // allow a reference recording instead.
  const music = { voiceCatalog: { voices: [], task: 'music', voiceRequired: false }, semanticSlots: slots };
  assert.equal((await read(music)).status, 'ready');
  // Each case breaks one thing. The prompt slot moved to `voice` meets a link instead of text, and
  // `say` has no input `audio` for a recording to go to.
  const cases: [code: string, rule: object, detail?: object][] = [
    ['UNDECLARED', { ...speaking, voiceCatalog: undefined }],
    ['UNDECLARED', { ...speaking, voiceCatalog: { voices: [] } }],
    ['WORKFLOW_UNAVAILABLE', speaking, { ...detail, agent_enabled: false }],
    ['WORKFLOW_DECLARATION_INVALID', { ...speaking, requiredNodeTypes: ['Sing'] }],
    ['PROMPT_SLOT_INVALID', { ...speaking, semanticSlots: { ...slots, prompt: slot('say', 'voice') } }],
    [
      'REFERENCE_SLOT_INVALID',
      { ...speaking, semanticSlots: { ...slots, inputAudio: slot('say', 'audio') } },
    ],
    ['REFERENCE_TEXT_SLOT_INVALID', { ...speaking, semanticSlots: { ...slots, referenceText: undefined } }],
  ];
  for (const [code, ...changes] of cases) {
    const answer = await read(...changes);
    // A workflow that is ready yields an empty text, which the pattern refuses, so a missing
    // refusal fails too.
    assert.match(answer.status === 'unavailable' ? answer.code : '', new RegExp(`^AUDIO_COMFY_.*${code}$`));
  }
});

test('a recording goes only where the reviewed workflow takes it', async () => {
  // `bell` is the one node that can be a source; the last case below asks for `gong`, which is not
  // there.
  const project = { projectId: 'p', document: { nodes: [{ id: 'bell', type: 'audio' }], edges: [] } };
  // Describes the node in the form of ComfyUI's object info, where `audio_upload` marks the input
  // as one that takes an uploaded file.
  const upload = { LoadAudio: { input: { required: { audio: [['none.wav'], { audio_upload: true }] } } } };
  // The defaults form a request that is accepted. `changes` alters the request, `drawn` the graph
  // to be run, and `rule` the reviewed workflow, while `detail` keeps the original graph.
  const check = (changes: object = {}, drawn = graph, rule?: object) =>
    selectedReferenceAudio(
      {
        ...authorities(rule),
        projectRepository: { openProject: async () => project, getAsset: async () => undefined } as never,
      },
      {
        sourceInputKind: 'audio',
        sourceInputNodeId: 'hear',
        sourceInputParameter: 'audio',
        sourceNodeId: 'bell',
        ...changes,
      },
      'p',
      detail,
      drawn,
      upload,
    );
  assert.equal((await check())?.sourceSha256, 'digest');
  // Without a kind of source there is no recording to check, which is no error.
  assert.equal(await check({ sourceInputKind: undefined }), undefined);
  // A film or a sound that any other workflow works on is no voice.
  assert.equal(await check({ sourceInputKind: 'video' }, graph, { sha256: 'digest' }), undefined);
  const value = (place: object, given: string) => ({ inputValues: [{ ...place, value: given }] });
  // Here the rule is the speaking one, so a film is an error, unlike above. One node more in the
  // drawn graph or another model than `local:base` is a drift from what was reviewed, and a blank
  // reference text counts as none.
  const cases: [code: string, changes?: object, drawn?: ComfyPromptGraph][] = [
    ['source_input_kind_invalid', { sourceInputKind: 'video' }],
    ['reference_workflow_graph_drift', {}, { ...graph, more: graph.hear! }],
    ['reference_model_variant_drift', value(slot('say', 'model'), 'local:other')],
    ['reference_slot_invalid', { sourceInputParameter: 'file' }],
    ['reference_binding_conflict', { sourceBindings: [slots.referenceText] }],
    ['reference_text_required', value(slots.referenceText, ' ')],
    ['reference_target_missing', { sourceNodeId: 'gong' }],
  ];
  for (const [code, ...rest] of cases)
    await assert.rejects(check(...rest), new RegExp(`^Error: comfy_.*${code}$`));
});

test('a preview is short, and nothing but a preview', () => {
  // The limits that the cases below cross: `a long bell` has 11 characters where 10 are allowed,
  // and 31 seconds exceed 30.
  const model: SoundEffectModel = {
    workflowId: 'bundled:ring.json',
    slots: { prompt: slot('a', 'text'), duration: slot('a', 'seconds'), seed: slot('a', 'seed') },
    duration: { minimum: 1, maximum: 30 },
    promptMaxLength: 10,
  };
  // The same values go into the request and into the graph, so a refusal comes from the value
  // itself and not from a difference between the two.
  const ring = (inputs: object = {}, changes: object = {}) => {
    const values = { text: 'a bell', seconds: 2, seed: 0, ...inputs };
    const inputValues = Object.entries(values).map(([name, given]) => ({ ...slot('a', name), value: given }));
    return comfyAudioOutputOptions(
      { audioPreview: 'sound-effect', inputValues, ...changes },
      { id: model.workflowId },
      undefined,
      { a: { class_type: 'Ring', inputs: values } },
      model,
    );
  };
  assert.deepEqual(ring(), { audioPreview: 'sound-effect' });
  const invalid = /^Error: AUDIO_WORKFLOW_PREVIEW_REQUEST_INVALID$/;
  // Besides values out of range, an input that has no slot in the model, such as `more`, is
  // refused.
  for (const inputs of [
    { text: ' ' },
    { text: 'a long bell' },
    { seconds: 31 },
    { seed: -1 },
    { seed: 1.5 },
    { more: 1 },
  ])
    assert.throws(() => ring(inputs), invalid, JSON.stringify(inputs));
  // The inputs are valid here; it is the request that asks for more than a preview, or leaves out
  // its values while the graph still has them.
  for (const changes of [{ sourceNodeId: 'a' }, { outputBinding: 'derive' }, { inputValues: [] }])
    assert.throws(() => ring({}, changes), invalid, JSON.stringify(changes));

  // Has no `referenceText`, and the voice preview below works without it.
  const binding = {
    workflowId: 'w',
    sourceSha256: 'd',
    prompt: slots.prompt,
    referenceAudio: slots.inputAudio,
  };
  const speak = (text: string, request: object) =>
    comfyAudioOutputOptions(request as never, { id: 'w' }, binding, {
      say: { class_type: 'Speak', inputs: { text } },
    });
  const voice = { audioPreview: 'voice', sourceNodeId: 'bell' };
  const neutral = { speed: 1, pitch: 0, brightness: 0, roughness: 0 };
  // 180 characters are the most for a voice preview. The neutral adjustment is spelled out though
  // the request names none.
  assert.deepEqual(speak('a'.repeat(180), voice), { audioPreview: 'voice', voiceAdjustment: neutral });
  assert.throws(() => speak('a'.repeat(181), voice), invalid);
  // No preview this time: the adjustment comes from the recipe that goes with the request.
  const adjusted = (voiceAdjustment: object) =>
    speak('a', { generationRecipe: { data: { voiceAdjustment } } });
  // An adjustment that changes nothing is left out of the options. As soon as one value differs,
  // all four are given, the others at their neutral values.
  assert.deepEqual(adjusted({ speed: 1 }), {});
  assert.deepEqual(adjusted({ speed: 2 }), { voiceAdjustment: { ...neutral, speed: 2 } });
});
