/*
 * Checks the rules behind node cards without mounting a component: how failures are told and
 * cleared, how lost assets are recovered, and how slots, toolbars, plug-in kinds and floating
 * panels behave. The tests feed small literal data to the rule functions and compare what comes
 * back. Where a rule needs its surroundings, the test supplies them: a fake backend for recovery,
 * and stub browser classes on globalThis for decoding. The plug-in test writes into the node
 * catalog that the whole process shares, so kinds it registers stay there for tests that run after
 * it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findBuiltinPluginManifest } from '../../config/canvas-model/kinds/builtin-plugins.ts';
import {
  listNodeCatalogEntries,
  registerPluginNodeTypes,
} from '../../config/canvas-model/kinds/node-catalog.ts';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import { readNodeData } from '../../config/contracts/node-data/node-data.ts';
import { testBackend } from '../backend/test-backend.ts';
import { placeFloatingRect } from './frame/floating-rect.ts';
import { nodeStatusState } from './frame/node-status.ts';
import {
  assetRecoveryFailure,
  recoverNodeAssetFromFile,
  verifyRecoveredFile,
} from './media/asset-recovery.ts';
import {
  failureActions,
  generationFailurePresentation,
  holdsGenerationFailure,
  withoutFailure,
} from './media/generation-failure.ts';
import { removeImageSlot, removeVideoSlot, selectVideoSlot, videoSlotsOf } from './media/media-slots.ts';
import { masterRenderPrompt, outputSettings } from './output/output-settings.ts';
import { dockedTools, keptPins, moveToolbarPin, splitToolbarTools } from './toolbar/node-tools.ts';

test('A failed generation is told by what can still be done about it', () => {
  // One receipt serves three places below: the preparation row of the table, the prepared node,
  // and the submitted one, which overrides its phase.
  const receipt = {
    nodeId: 'n',
    operation: 'generate',
    phase: 'preparation',
    code: 'MODEL_PRODUCT_UNAVAILABLE',
  };
  // Each row holds stored data, then the variant and title expected of it. The first row fixes the
  // precedence: status_unknown alone reads as uncertain, as the fourth row shows, but a cancelled
  // generationFailure beside it wins.
  const cases: [Record<string, unknown>, string, string][] = [
    [{ status: 'status_unknown', generationFailure: { status: 'cancelled' } }, 'cancelled', '已取消'],
    [
      { generationFailure: { status: 'failed', retryGeneration: true, taskId: 't' } },
      'failed',
      '云端生成失败',
    ],
    [{ generationFailure: { status: 'submitted', taskId: 't' } }, 'recoverable', '云端任务待核对'],
    [{ status: 'status_unknown' }, 'uncertain', '生成结果待确认'],
    [
      { status: 'error', generationFailure: { status: 'preparation', nodeFailure: receipt } },
      'recoverable',
      '任务待处理',
    ],
    [{ status: 'recoverable_error' }, 'recoverable', '生成暂时中断'],
    [{ errorReason: 'concurrency_limit' }, 'concurrency', '同时生成数量已达上限'],
    [{ errorMessage: 'SOME_CODE' }, 'failed', '生成失败'],
  ];
  for (const [data, variant, title] of cases) {
    const told = generationFailurePresentation(data);
    assert.deepEqual([told.variant, told.title], [variant, title]);
  }
  // The exception text is technical English, so the description has to be a translation that
  // speaks of video memory. Only that word is matched, which leaves the rest of the wording free.
  const memory = {
    status: 'failed',
    retryGeneration: false,
    runId: 'r',
    failure: { exceptionMessage: 'AIMDO Memory Compile Error' },
  };
  assert.match(String(generationFailurePresentation({ generationFailure: memory }).description), /显存/);

  // failureActions takes the data together with its presentation. Deriving the second from the
  // first here keeps the two from drifting apart in the cases below.
  const actionsOf = (data: Record<string, unknown>) =>
    failureActions(data, generationFailurePresentation(data));
  const prepared = { status: 'error', generationFailure: { status: 'preparation', nodeFailure: receipt } };
  assert.equal(actionsOf(prepared).returnToEditing, true);
  // The failure record is the same as one line above. The run id on the node alone turns the
  // answer round.
  assert.equal(actionsOf({ ...prepared, runId: 'r' }).returnToEditing, false, 'it may have been submitted');
  const submitted = { ...receipt, phase: 'submitted' };
  // Here the run id sits inside the receipt, not on the node. Without one the placeholder may be
  // cleared; with one a run exists that could still deliver, so it has to stay.
  for (const [more, isFree] of [
    [{}, true],
    [{ runId: 'r' }, false],
  ] as const) {
    const generationFailure = { status: 'submitted', nodeFailure: { ...submitted, ...more } };
    assert.equal(actionsOf({ status: 'recoverable_error', generationFailure }).clearPlaceholder, isFree);
  }
  // There is no generationFailure in this case: the recovery offer must be read out of the message
  // text alone, code and kept path included.
  const kept =
    'MEDIA_OUTPUT_RECOVERABLE:GENERATED_MEDIA_SETTLEMENT_FAILED；生成结果已保留：/out/a.png；恢复导入该文件，不要重新生成';
  assert.equal(actionsOf({ errorMessage: kept }).recover, '恢复成品');
  const recoverableOutputPath = '/out/a.png';
  // An unknown outcome and a revision conflict both ask for a check before recovery, hence another
  // label than the plain one above. The first of them has no path to offer at all.
  for (const generationFailure of [
    { status: 'outcome-unknown' },
    { status: 'recoverable-output', code: 'GENERATED_MEDIA_REVISION_CONFLICT', recoverableOutputPath },
  ]) {
    assert.equal(actionsOf({ generationFailure }).recover, '核对并恢复');
  }
});

test('A failure that its user has done with leaves the node as it rests', () => {
  const generationFailure = { status: 'failed', retryGeneration: true, taskId: 't' };
  const data = { status: 'error', errorMessage: 'SOME_CODE', errorReportedAt: 1, generationFailure };
  const shape = { id: 'n', position: { x: 0, y: 0 }, size: { width: 1, height: 1 } };
  // The resting status depends on kind and asset: an image without an asset goes back to idle, one
  // with an asset to ready, and a clip with an asset to completed.
  for (const [type, assetId, status] of [
    ['image', undefined, 'idle'],
    ['image', 'a', 'ready'],
    ['clip', 'a', 'completed'],
  ]) {
    const node = { ...shape, type: type!, data: { ...data, assetId, pendingClipRun: { runId: 'r' } } };
    // withoutFailure gives a patch, not whole data. Spread over the old data, it can clear a field
    // only by naming it with undefined; a key it left out would keep its old value.
    const after = { ...node.data, ...withoutFailure(node) };
    assert.deepEqual([after.status, holdsGenerationFailure(readNodeData(after))], [status, false]);
    assert.equal(after.pendingClipRun, undefined, 'a clip waits for its run no more');
  }
});

test('A missing file is empty only when nothing tells where it was', () => {
  // The label and the node are judged together. A file without any data is merely empty, while the
  // same label with a url is an error, because the url tells that something was there.
  const file = (data: object) => nodeStatusState('Missing', { type: 'file', data: { ...data } });
  assert.deepEqual(file({}), { state: 'empty', loading: false, error: false });
  assert.equal(file({ url: 'file:///a' }).error, true);
  assert.equal(nodeStatusState('missing', { type: 'asset', data: {} }).error, false);
  assert.equal(nodeStatusState('Queued', { type: 'image', data: {} }).loading, true);
});

test('A lost asset comes back only when the project holds the very bytes that were chosen', async () => {
  const file = new File(['abcd'], 'a.png');
  // The missing id carries the project as a prefix. Recovery must strip it: the backend is asked
  // for asset:abc, not p1:asset:abc.
  const node = {
    id: 'n',
    type: 'image',
    position: { x: 0, y: 0 },
    size: { width: 1, height: 1 },
    data: { assetMissingIds: ['p1:asset:abc'] },
  };
  // This array records the relink calls and also drives the fake: while it is empty the project
  // reports revision 7, and after the first call 8.
  const asked: unknown[] = [];
  const backend = (stored: string, nodes = [node]) =>
    testBackend({
      projectOpen: async () => ({ revision: 7, document: { nodes } }),
      projectReadModels: async () => ({ assets: [] }),
      // Stands for what the project holds after the relink. Recovery compares it with the chosen
      // file, whose bytes are abcd.
      projectReadWebFile: async () => new Blob([stored]),
      // The canvas stores something at the same time.
      projectDiagnostics: async () => ({ revision: asked.length === 0 ? 7 : 8 }),
      // Accepts revision 8 only, so the first attempt with 7 meets a conflict and has to be
      // repeated with a fresh revision.
      projectRelinkAssetFromFile: async ({ assetId, expectedRevision }: Record<string, unknown>) => {
        asked.push([assetId, expectedRevision]);
        return expectedRevision === 8 ? { ok: true } : { ok: false, error: 'revision_conflict' };
      },
    });
  // Decoding is left out by an empty verify, since these bytes are no real picture. The next test
  // covers that step.
  const recover = (authority: LocalBackend) =>
    recoverNodeAssetFromFile({ authority, projectId: 'p1', node, file, verify: async () => {} });
  assert.equal((await recover(backend('abcd'))).assetId, 'asset:abc');
  // Two calls prove the retry: 7 is refused, the revision is read again as 8, and the second call
  // goes through. This has to be compared before the calls below, which share the same array.
  assert.deepEqual(asked, [
    ['asset:abc', 7],
    ['asset:abc', 8],
  ]);
  // A relink that reports success isn't enough: abcx read back in place of abcd is refused.
  await assert.rejects(recover(backend('abcx')), /ASSET_RECOVERY_READ_MISMATCH/);
  // The node is passed in by the caller but is absent from the opened document, and the document
  // decides.
  await assert.rejects(recover(backend('abcd', [])), /ASSET_RECOVERY_NODE_MISSING/);
  await assert.rejects(recover(testBackend({})), /ASSET_RECOVERY_UNAVAILABLE/);
  // The first two codes are passed on as they are, while a message that isn't a known code falls
  // back to the general one.
  const codes = ['ENOSPC', 'upload_too_large_for_browser', 'anything'].map(
    (code) => assetRecoveryFailure(new Error(code)).code,
  );
  assert.deepEqual(codes, ['ENOSPC', 'upload_too_large_for_browser', 'ASSET_RECOVERY_FAILED']);
});

test('A vector picture counts as readable, although the page makes no bitmap of it', async (context) => {
  // Stands in for the browser's image element. The load event waits for a microtask, so a listener
  // added right after src is set still hears it. The size is above zero, as for a picture that was
  // really read.
  class Picture extends EventTarget {
    naturalWidth = 300;
    naturalHeight = 150;
    set src(_: string) {
      queueMicrotask(() => this.dispatchEvent(new Event('load')));
    }
  }
  const page = { Image: Picture, HTMLImageElement: Picture, HTMLMediaElement: class {} };
  // Rejects for every file, so the vector picture can pass only if the check also accepts what the
  // image element reports.
  const createImageBitmap = () => Promise.reject(new DOMException('', 'InvalidStateError'));
  Object.assign(globalThis, page, { createImageBitmap });
  // The stubs sit on the global object that all tests of this process share, so they are taken
  // away when this test ends, also when it fails.
  context.after(() => {
    for (const name of [...Object.keys(page), 'createImageBitmap']) Reflect.deleteProperty(globalThis, name);
  });
  await verifyRecoveredFile(new File(['<svg/>'], 'a.svg', { type: 'image/svg+xml' }), 'image');
  // The same stubs with a PNG: here the failed bitmap must not be forgiven, although the stub
  // element would report a load for this file too.
  const broken = verifyRecoveredFile(new File(['?'], 'a.png', { type: 'image/png' }), 'image');
  await assert.rejects(broken, /ASSET_RECOVERY_DECODE_FAILED/);
});

test('A master is asked for as its card shows it, also where the node says nothing', () => {
  // Only the codec is given, so the frame rate has to come from the data of a new output node.
  assert.equal(outputSettings({ codec: 'h265' }).fps, 30);
  // The full stop right after mp4 matters: with no bitrate set, the prompt has no bitrate clause.
  assert.match(masterRenderPrompt({ codec: 'h265' }), /1080P，帧率 30，编码 h265，格式 mp4。/);
});

test('Removing a slot keeps the current one current', () => {
  const slots = ['a', 'b', 'c'].map((id) => ({ id, status: 'ready', url: id }));
  const currentAfter = (current: number, removed: number) =>
    removeImageSlot(slots, current, removed)?.currentSlotIndex;
  // Of slots a, b and c: removing current c moves to b at 1; removing a shifts current c from 2 to
  // 1; removing c leaves current a at 0; and index 3 doesn't exist, so nothing is returned.
  assert.deepEqual(
    [currentAfter(2, 2), currentAfter(2, 0), currentAfter(0, 2), currentAfter(0, 3)],
    [1, 1, 0, undefined],
  );
  // With its last slot gone the image has nothing to show and rests as idle.
  assert.equal(removeImageSlot([slots[0]!], 0, 0)?.status, 'idle');
  // Removing current b at 1 brings c to that index, and videoUrl must follow it to the new current
  // slot.
  assert.equal(removeVideoSlot(slots, 1, 1)?.videoUrl, 'c');
  assert.equal(selectVideoSlot([{ id: 'q', status: 'queued' }], 0)?.progress, 0);
  // A node that has only a videoUrl is read as one slot, and its failed status becomes error, the
  // word slots use. With neither url nor slots, the list is empty.
  assert.equal(videoSlotsOf({ videoUrl: 'v', status: 'failed' }).slots[0]?.status, 'error');
  assert.deepEqual(videoSlotsOf({ status: 'idle' }).slots, []);
});

test('A dock fills its places; pins only order the tools', () => {
  const tools = Array.from({ length: 10 }, (_, index) => ({ id: `t${index}` }));
  // Gives the numbers of visible and overflowing tools for the first count tools, with t1 pinned
  // throughout.
  const shown = (count: number, external = false, empty = false) => {
    const { visible, overflow } = dockedTools(tools.slice(0, count), ['t1'], external, empty);
    return [visible.length, overflow.length];
  };
  // Seven tools fit. With eight, one place is given up as well, so six stay and two overflow
  // instead of seven and one.
  assert.deepEqual(
    [shown(7), shown(8), shown(3, true)],
    [
      [7, 0],
      [6, 2],
      [3, 0],
    ],
  );
  // With the last flag set, nine fit instead of seven, and the same rule holds one past the limit:
  // ten tools give eight and two.
  assert.deepEqual(
    [shown(9, false, true), shown(10, false, true)],
    [
      [9, 0],
      [8, 2],
    ],
  );
  // Visible tools follow the order of the pins, not of the tools. The pin named gone matches no
  // tool and is skipped, and t1 overflows for want of a pin.
  const split = splitToolbarTools(tools.slice(0, 3), ['t2', 'gone', 't0']);
  assert.deepEqual(
    [split.visible.map(({ id }) => id), split.overflow.map(({ id }) => id)],
    [['t2', 't0'], ['t1']],
  );
  assert.deepEqual(moveToolbarPin(['a', 'b', 'c'], 'c', 'a'), ['c', 'a', 'b']);
  // The new choice is t0 alone, so t1 is dropped. The pin named gone stays, because its tool isn't
  // among those at hand and so couldn't have been unpinned here.
  assert.deepEqual(keptPins(['t1', 'gone', 't0'], tools, ['t0']), ['gone', 't0']);
});

test('Plug-ins add kinds of node, unless the kind is built in', () => {
  registerPluginNodeTypes('paint', ['brush']);
  registerPluginNodeTypes('plugin:clip-studio', ['cut']);
  registerPluginNodeTypes('plugin:paint', ['brush', 'fill'], '画室');
  registerPluginNodeTypes('plugin:paint', ['brush']);
  // Four registrations leave two entries. The cut of clip-studio adds none, brush appears once and
  // under its bare name although it was registered repeatedly, and fill keeps the plug-in's name
  // before its own.
  const added = listNodeCatalogEntries().filter(({ id }) => /brush|fill|cut/.test(id));
  assert.deepEqual(
    added.map(({ label }) => label),
    ['brush', '画室 · fill'],
  );
  assert.equal(findBuiltinPluginManifest('plugin:comfyui'), undefined);
});

test('A floating panel keeps clear of obstacles inside its bounds', () => {
  const bounds = { left: 0, top: 0, width: 500, height: 400 };
  const panel = { left: 450, top: 50, width: 100, height: 50 };
  // The result is an offset, not a place. The panel's right edge at 550 exceeds the bounds of 500;
  // moved by -58 it ends at 492, which leaves a margin of 8.
  assert.deepEqual(placeFloatingRect(panel, bounds, []), { x: -58, y: 0 });
  // The obstacle begins at 380. Moved by -178 the panel spans 272 to 372, again 8 clear of it, and
  // needs no vertical move.
  const moved = placeFloatingRect(panel, bounds, [{ left: 380, top: 40, width: 120, height: 80 }]);
  assert.deepEqual(moved, { x: -178, y: 0 }, 'beside the obstacle, at the same height');
});
