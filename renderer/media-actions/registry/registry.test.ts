/*
 * Checks the decisions that are taken for a media action before anything runs: whether it goes to
 * the local media tools or to a model, and what is written into the node that asks for it. Routing
 * cases are tables of arguments that are spread into the resolver, so a new case is a new row. The
 * patch tests look at which keys are present as well as at their values, because a key that holds
 * undefined means something else than a missing one. The tests share constant inputs but no
 * changing state, so their order doesn't matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { mediaActionNodePatch, mediaEditorToolPatch } from './media-action-patches.ts';
import {
  isNativeMediaActionRequest,
  resolveStoredMediaActionExecution,
  withoutForeignWords,
} from './native-execution.ts';

/**
 * The order is that of the parameters of resolveStoredMediaActionExecution, into which a case is
 * spread.
 */
type Case = [actionId: string, settings: JsonObject, canEdit?: boolean, hasRoute?: boolean];

const rectangle = { eraseRegionX: 10, eraseRegionY: 10, eraseRegionWidth: 20, eraseRegionHeight: 20 };
/**
 * Filling a cell with an existing asset needs no model, even when a prompt lies beside these
 * fields. The first table adds one to prove it.
 */
const replacement = {
  annotationMode: 'replace-asset',
  replacementAssetId: 'asset:cell',
  replacementColumns: 2,
  replacementRows: 2,
  replacementRow: 1,
  replacementColumn: 2,
};

test('an action runs on this machine when it can, and through a model when only that can do it', () => {
  // The last three rows are about the engine. Without a route the own engine is taken, and so it
  // is when the route is known to be unable to edit, even against an explicit wish for
  // 'node-model'.
  const native: Case[] = [
    ['image.crop', { cropX: 0, cropY: 0, cropWidth: 50, cropHeight: 50 }],
    ['image.annotate', { ...replacement, prompt: 'left over from another tool' }],
    ['video.erase-subtitle', { eraseMode: 'inpaint', ...rectangle }],
    ['video.audio-separate', {}],
    ['video.audio-separate', { audioStem: 'all' }],
    ['video.enhance', {}],
    ['video.enhance', {}, false, true],
    ['video.nimbra-upscale', { processingEngine: 'node-model' }, false, true],
  ];
  // The row with undefined matters: a route whose ability to edit is unknown is still used, and
  // just a plain false sends the action back to this machine.
  const byModel: Case[] = [
    ['image.annotate', { prompt: 'a red hat' }],
    ['image.outpaint', { outpaintLeft: 20 }],
    ['video.erase-subtitle', { eraseMode: 'inpaint', repairEngine: 'model', ...rectangle }],
    ['video.audio-separate', { audioStem: 'drums' }],
    ['video.enhance', {}, true, true],
    ['video.enhance', {}, undefined, true],
    ['video.nimbra-upscale', { processingEngine: 'node-model' }, true, true],
  ];
  for (const each of native) assert.ok(resolveStoredMediaActionExecution(...each).native, each[0]);
  for (const each of byModel) assert.ok(!resolveStoredMediaActionExecution(...each).native, each[0]);
  // The chosen engine must also stand in the settings that are handed on, not just in the native
  // flag.
  const upscale = resolveStoredMediaActionExecution('video.nimbra-upscale', {}, false, true);
  assert.equal(upscale.settings.processingEngine, 'local-vulkan');
});

test('only an edit of the own kind of media is a request for the media tools', () => {
  const data = { mediaActionId: 'video.resize', editorSettings: { longEdge: 640 } };
  assert.ok(isNativeMediaActionRequest('video', 'edit', data));
  assert.ok(!isNativeMediaActionRequest('video', 'generate', data));
  assert.ok(!isNativeMediaActionRequest('image', 'edit', data));
  // Settings are checked on the way to the answer, so even this yes-or-no question throws for a
  // speed out of range.
  assert.throws(
    () =>
      isNativeMediaActionRequest('audio', 'edit', {
        mediaActionId: 'audio.voice-adjust',
        editorSettings: { speed: 9 },
      }),
    /AUDIO_VOICE_ADJUSTMENT_INVALID/,
  );
});

// The three fields are in the patch with the value undefined, which is why the test asks with
// `in`: reading them would give the same for a missing key. A crop doesn't carry width at all.
test('a chosen action takes away the size that it decides itself', () => {
  const storyboard = mediaActionNodePatch('image.storyboard-grid', { columns: 2, rows: 2 });
  for (const field of ['width', 'height', 'modelParameterIntent']) assert.ok(field in storyboard, field);
  assert.match(String(storyboard.prompt), /第 2 行第 2 列/);
  const crop = mediaActionNodePatch('image.crop', { cropWidth: 50 });
  assert.equal(crop.editorRecipeActionId, 'image.crop');
  assert.ok(!('editorSettings' in crop) && !('width' in crop));
  assert.ok(!('editorSettings' in mediaActionNodePatch('audio.voice-isolate', {})));
});

test('a model that only makes sharper is told nothing that was written for another tool', () => {
  // The words are dropped before the patch is made, since mediaActionNodePatch puts any prompt it
  // receives into the instruction.
  const told = (actionId: string) =>
    String(mediaActionNodePatch(actionId, withoutForeignWords(actionId, { prompt: 'a red hat' })).prompt);
  for (const actionId of ['image.enhance', 'video.enhance', 'video.nimbra-upscale']) {
    assert.doesNotMatch(told(actionId), /hat/, actionId);
  }
  assert.match(told('image.relight'), /a red hat/);
});

test('the open tool is closed by choosing it again', () => {
  const data = { editorTool: 'crop' };
  const recipe = { editorRecipeActionId: 'image.crop' };
  assert.deepEqual(mediaEditorToolPatch('image', data, 'crop'), { editorTool: undefined, ...recipe });
  // Without a tool the id is built from the open one, 'image.crop', so the recipe stays although
  // the tool closes.
  assert.deepEqual(mediaEditorToolPatch('image', data), { editorTool: undefined, ...recipe });
  // There is no action 'image.pose', so the tool opens and no recipe is written.
  assert.deepEqual(mediaEditorToolPatch('image', {}, 'pose'), { editorTool: 'pose' });
});
