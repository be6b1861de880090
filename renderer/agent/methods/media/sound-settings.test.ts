/*
 * Checks how the settings of a finished sound get onto its card. The stubbed project answers a
 * canvas and a revision, turns down a given number of patches as conflicts, and records those it
 * takes. The first test covers a sound on a card of its own, the second a sound that replaces the
 * card's content, along with the cases that are left alone or refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import type { CanonicalPatchRequest } from '../../../../config/contracts/project-answers.ts';
import { commitAudioNodeSettings } from './sound-settings.ts';

const card = (id: string, data: object, members: object = {}) =>
  ({
    id,
    type: 'audio',
    position: { x: 0, y: 0 },
    size: { width: 1, height: 1 },
    data,
    ...members,
  }) as CanvasNode;
const canvasOf = (...nodes: CanvasNode[]): CanvasDocument => ({ version: 10, title: '', nodes, edges: [] });

const route = { source: 'local', providerId: 'local-adapter', modelId: 'local:cosyvoice' } as const;
/**
 * The blanks around the words are there on purpose: the written text has to come out trimmed.
 */
const asked = card('asked', { text: ' Good night. ', speakerVoice: 'Anna', speed: 1.2 });
const place = { projectId: 'film', canvasId: 'film' };
const MADE = {
  status: 'succeeded',
  backend: 'native-tts',
  assetId: 'asset:new',
  canonicalRevision: 7,
} as const;

/** A project at some revision, where others are faster a few times. */
function project(nodes: readonly CanvasNode[], revision = 7, conflicts = 0) {
  const written: CanonicalPatchRequest[] = [];
  let left = conflicts;
  const backend = {
    // Each refused patch lowers `left` and so raises the revision by one. From 9 with two
    // conflicts, the canvas is opened at 9, 10 and 11.
    projectOpen: async () => ({ document: canvasOf(...nodes), revision: revision + conflicts - left }),
    async projectCanonicalPatch(request: CanonicalPatchRequest) {
      left -= 1;
      if (left >= 0) return { ok: false, error: 'revision_conflict' };
      written.push(request);
      return { ok: true, ledgerId: 40, revision: Number(request.expectedRevision) + 1 };
    },
  };
  return { written, backend: backend as never };
}

test('a sound on a card of its own says its words, its voice and its model', async () => {
  const context = { node: asked, operation: 'generate', sourceNodeId: 'asked', route } as const;
  const made = card('made', { assetId: 'asset:new', title: 'New', text: '' });
  const { written, backend } = project([asked, made], 9, 2);
  const answer = await commitAudioNodeSettings(
    canvasOf(asked),
    context,
    { ...MADE, nodeId: 'made' },
    place,
    backend,
  );
  // The third patch expects revision 11 and is answered with 12, while the sound itself keeps its
  // own revision 7.
  assert.deepEqual(answer, {
    canonicalRevision: 7,
    audioSettingsLedgerId: 40,
    audioSettingsRevision: 12,
  });
  const [patch] = written[0]!.patch;
  const value = {
    ...made.data,
    speakerVoice: 'Anna',
    speed: 1.2,
    text: 'Good night.',
    prompt: 'Good night.',
    mediaRoute: route,
    operation: 'generate',
    sourceNodeId: 'asked',
  };
  // The made card is second on the canvas, hence index 1. Its title and asset stay, and its empty
  // text gives way to the asked words.
  assert.deepEqual(patch, { op: 'replace', path: '/nodes/1/data', value });
});

test('what somebody else has changed is left alone, and a lost sound is told with the file of the new one', async () => {
  const context = { node: asked, operation: 'generate', sourceNodeId: 'asked', route } as const;
  const replaced = card('asked', { ...asked.data, assetId: 'asset:new' });
  // Answers whether anything was committed, and how many patches were taken.
  const commit = async (before: CanvasNode[], now: CanvasNode[], nodeId: string, revision = 7) => {
    const { written, backend } = project(now, revision);
    const result = { ...MADE, nodeId, outputPath: '/film/new.wav' };
    const answer = await commitAudioNodeSettings(canvasOf(...before), context, result, place, backend);
    return [answer !== undefined, written.length];
  };
  assert.deepEqual(await commit([asked], [replaced], 'asked'), [true, 1]);
  // Revision 8 is no error, since the card still shows the sound; but someone has written since 7,
  // so nothing is patched.
  assert.deepEqual(await commit([asked], [replaced], 'asked', 8), [false, 0], 'another revision');
  const rewritten = card('asked', { ...replaced.data, text: 'Good day.' });
  assert.deepEqual(await commit([asked], [rewritten], 'asked'), [false, 0], 'other words');

  const old = card('old', { assetId: 'asset:old' });
  const lost = card('old', { assetId: 'asset:new' });
  const cases: [now: CanvasNode, code: string][] = [
    [lost, 'MEDIA_AUDIO_ORIGINAL_ASSET_REPLACEMENT_REJECTED'],
    [old, 'MEDIA_AUDIO_CANONICAL_RECEIPT_MISMATCH'],
  ];
  // In the first case the card showed another sound before and has lost it. In the second it still
  // shows the old one, so the new sound never got there. Both errors carry the path of the file.
  for (const [now, code] of cases) {
    const refused = { code, recoverableOutputPath: '/film/new.wav' };
    await assert.rejects(commit([asked, old], [asked, now], 'old'), refused);
  }
});
