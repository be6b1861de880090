/*
 * Pins down three things about the video model: which prompt texts pass its format check, which
 * prompts are found in a workflow graph, and which model or workflow names count as its own. The
 * first two share the modes "base" and "ref": the search gives each prompt the mode by which the
 * check would judge it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isNimbraRoute } from './nimbra-route.ts';
import { type NimbraPromptMode, nimbraPromptFormatIssue } from './prompt-format.ts';
import { findNimbraPromptInputs } from './prompt-inputs.ts';

/**
 * What is passed as `more` stands before the first field, where the check accepts only blank space
 * or, in base mode, a keyframe alignment line.
 */
const base = (description: string, more = '') =>
  `${more}integrated_multimodal_description: ${description}\noverall_soundscape: Rain.\nnon_diegetic_music: None.`;
const ref = [
  'subject_definitions: A fox.',
  'summary: It runs.',
  'retention_analysis: Keep its fur.',
  'detailed_description: It runs through snow.',
  'overall_soundscape: Wind.',
  'non_diegetic_music: None.',
].join('\n');

test('a prompt is taken in the model’s own form, and what is wrong with any other is said', () => {
  const form = /^当前 Nimbra 输入使用文生／关键帧三段式/;
  // Field names are case-sensitive, so "Overall" leaves two fields of three. "(S1, S2)" is no
  // speaker mark because of its space. In the last case the full stop parts "lips remain" from
  // "closed", which must share a sentence.
  const cases: readonly (readonly [text: string, issue: RegExp | undefined, mode?: NimbraPromptMode])[] = [
    [base('A red boat.'), undefined],
    [ref, undefined, 'ref'],
    [`A fox.\n${ref}`, /完整参考六段式.*subject_definitions、summary/, 'ref'],
    [base('A boat.', 'Keyframe alignment: first and last frame.\n'), undefined],
    [base('A boat.', 'Here is the prompt:\n'), form],
    [base(' '), form],
    [base('A boat.').replace('overall', 'Overall'), form],
    [`${base('A boat.')}\nsummary: It sails.`, form],
    ['一只红色的船', form],
    [base('(S1) says <d>[chinese] 你好</d> and waves.'), undefined],
    [base('(S1) says <d>你好</d>.'), /\[Chinese\]逐字台词/],
    [base('(S1, S2) say <d>Hello</d>.'), /说话者标记/],
    [base('A sign reads "开门".'), undefined],
    [base('A sign reads “开门”.'), /请使用英文/],
    [base('She says in an off-screen voiceover; her lips remain gently closed.'), undefined],
    [base('She says in an off-screen voiceover. Her lips remain still. Closed.'), /嘴唇闭合/],
  ];
  for (const [text, issue, mode = 'base'] of cases) {
    const found = nimbraPromptFormatIssue(text, mode);
    if (issue) assert.match(found ?? '', issue, text);
    else assert.equal(found, undefined, text);
  }
});

test('only the prompts count that a film comes of', () => {
  const made = (prompt: unknown, kind = 'OrvexNimbraImageToVideo') => ({
    class_type: kind,
    inputs: { prompt },
  });
  // The film leads back through `decode` to 10; nothing leads to 2, so its prompt is left out.
  const graph = {
    film: { class_type: 'VHS_VideoCombine', inputs: { images: ['decode', 0] } },
    decode: { class_type: 'VAEDecode', inputs: { samples: ['10', 0] } },
    10: made('A boat.'),
    2: made('Nobody sees it.'),
  };
  assert.deepEqual(findNimbraPromptInputs(graph), [{ id: '10', prompt: 'A boat.', mode: 'base' }]);
  // No node links to this CreateVideo, so it doesn't count as a film, and without films both
  // prompts are found. Integer-like keys are listed in ascending order, so 2 comes before 10.
  const unlinked = { film: { class_type: 'CreateVideo', inputs: {} }, 10: graph[10], 2: graph[2] };
  assert.deepEqual(
    findNimbraPromptInputs(unlinked).map(({ id }) => id),
    ['2', '10'],
  );
  // A linked prompt is read from its source node only if exactly one of the known text inputs
  // there holds a text.
  const written = {
    words: { class_type: 'PrimitiveString', inputs: { value: 'A fox.' } },
    a: made(['words', 0], 'OrvexNimbraReferenceToVideo'),
  };
  assert.deepEqual(findNimbraPromptInputs(written), [{ id: 'a', prompt: 'A fox.', mode: 'ref' }]);
});

test('the model is known by its names', () => {
  // The name must end or go on with a separator, which "nimbra2" doesn't. In a workflow id it must
  // follow the start, a colon or a slash, so "my-orvex-nimbra" fails.
  const cases: readonly (readonly [modelId: string, isIt: boolean, workflowId?: string])[] = [
    ['local-orvex-nimbra', true],
    ['nimbra_ref2va', true],
    ['orvex-nimbra2', false],
    ['', true, 'user:orvex-nimbra-clip.json'],
    ['flux', false, 'user:my-orvex-nimbra.json'],
  ];
  for (const [modelId, isIt, workflowId] of cases) {
    assert.equal(isNimbraRoute({ modelId, ...(workflowId && { workflowId }) }), isIt, modelId);
  }
});
