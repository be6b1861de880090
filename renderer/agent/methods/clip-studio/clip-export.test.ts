/*
 * Runs exportClipTimeline against a backend made up in memory and looks at what it asks for and
 * what it answers. The helpers build cards and timelines whose clips point at assets of known
 * sizes; exported opens the canvases it is given in turn and records the requests for rendering
 * and importing. One test follows a film and a sound through to the answer, and tries the limits
 * of the metadata. The other goes through the refusals, where rendering must not even begin, and
 * ends with an import that fails after it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import { defaultClipState } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { testBackend } from '../../../backend/test-backend.ts';
import { exportAssetMetadata, exportClipTimeline } from './clip-export.ts';

/**
 * 64 hexadecimal digits with a capital letter, so that the lower case expected in the provenance
 * shows the conversion.
 */
const SHA = 'A1'.repeat(32);
/**
 * Three shapes that don't agree: 9 to 16, 16 to 9 and 1 to 1. A timeline of all three has no
 * common shape to export in.
 */
const SIZES: Readonly<Record<string, number[]>> = {
  tall: [900, 1600],
  wide: [1600, 900],
  square: [500, 500],
};
/**
 * The sizes are known only by these assets; the media library of a timeline holds just their ids.
 */
const assets = Object.fromEntries(
  Object.entries(SIZES).map(([name, [width, height]]) => [`asset:${name}`, { metadata: { width, height } }]),
);
/**
 * Each card is 300 wide and 200 high at the same y, so x alone decides which cards stand in each
 * other's way.
 */
const node = (id: string, type: string, data: JsonObject, x = 0): CanvasNode => ({
  ...{ id, type, data, position: { x, y: 10 }, size: { width: 300, height: 200 } },
});
/**
 * Clips of length 1, one after another: the second starts at 1, the third at 2.
 */
function timeline(id: string, names: readonly string[]): CanvasNode {
  const clips = names.map((mediaId, index) => ({ id: mediaId, mediaId, startTime: index, duration: 1 }));
  const mediaLibrary = names.map((name) => ({ id: name, type: 'video', assetId: `asset:${name}` }));
  const legacyPluginState = { ...defaultClipState(), tracks: { v1: clips }, mediaLibrary };
  return node(id, 'file', { model: 'plugin', pluginId: 'clip-studio', legacyPluginState });
}

/** The canvases as they are opened, one after another; the last one stays. */
async function exported(params: JsonObject, canvases: CanvasNode[][], members: JsonObject = {}) {
  // Filled by the backend below with what it is asked, for the tests to compare.
  const asked: JsonObject = {};
  let opened = 0;
  const backend = testBackend({
    async projectOpen() {
      // With canvases [film] and then [one, film], the first opening shows no timeline and every
      // later one does, as if it had been added in between.
      const nodes = canvases[Math.min(opened, canvases.length - 1)]!;
      opened += 1;
      return { document: { nodes, edges: [] } satisfies CanvasDocument, revision: opened };
    },
    projectReadModels: async () => ({ assets }),
    async clipExport(request: JsonObject) {
      asked.render = request;
      // Gives back the size that was asked for; for a sound both sides are undefined.
      const probe = { duration: 3, width: request.width, height: request.height, codec: 'h264' };
      return { outputPath: '/out.mp4', sha256: SHA, size: 9, sourceCount: 1, probe };
    },
    async projectImportAsset(request: JsonObject) {
      asked.put = request;
      // The request comes back in the answer, with a revision and a path of its own, so a test can
      // tell them from those of the opening and the rendering.
      return { ok: true, ...request, revision: 50, ledgerId: 6, artifactPath: '/kept.mp4' };
    },
    ...members,
  });
  const place = { projectId: 'p', canvasId: 'p', threadKey: 't', requestId: 'r', provider: 'local' };
  const call = { place, actionId: 'action', signal: new AbortController().signal, backend };
  return { asked, data: objectOf((await exportClipTimeline(params, call)).data) };
}

test('a film is rendered in the shape of its clips, and lies beside its timeline', async () => {
  // The editor reaches from 0 to 300 and the note from 350 to 650. Right behind the editor a film
  // would cover the note, so it lands at 650 + 80 = 730.
  const nodes = [timeline('cut', ['tall']), node('note', 'text', {}, 350)];
  const { asked, data } = await exported({ fps: 75 }, [nodes]);
  // Clips of 900 by 1600 give 1080 by 1920, and 75 frames a second are held at 60.
  assert.partialDeepStrictEqual(asked.render, { nodeId: 'cut', width: 1080, height: 1920, fps: 60 });
  assert.partialDeepStrictEqual(asked.put, {
    forceCopy: true,
    sourceNodeId: 'cut',
    // Behind the note, which stands in the way.
    position: { x: 730, y: 10 },
    metadata: { duration: 3, codec: 'h264', provenance: { sha256: SHA.toLowerCase(), actionId: 'action' } },
  });
  // The path is the one the project keeps, not /out.mp4 from the renderer.
  assert.partialDeepStrictEqual(data, {
    outputPath: '/kept.mp4',
    canonicalRevision: 50,
    historyRef: 'project-ledger:6',
  });
  // Compared in full, as a sound must be asked for without width, height or fps.
  const heard = await exported({ format: 'wav' }, [nodes]);
  assert.deepEqual(heard.asked.render, { projectId: 'p', canvasId: 'p', nodeId: 'cut', format: 'wav' });
  assert.partialDeepStrictEqual(heard.asked.put, {
    kind: 'audio',
    metadata: { provenance: { format: 'wav' } },
  });
  // Each value fails by itself: 90,000 seconds are more than 86,400, 0.5 is no whole number, and
  // the codec has a space in it.
  const large = exportAssetMetadata('mp4', SHA, undefined, { duration: 90_000, width: 0.5, codec: 'a b' });
  assert.deepEqual(Object.keys(large), ['provenance']);
  assert.throws(() => exportAssetMetadata('mp4', 'a'), /CLIP_EXPORT_IDENTITY_INVALID/);
});

test('nothing is rendered where it isn’t clear what', async () => {
  const [one, other] = [timeline('one', ['wide']), timeline('two', ['wide'])];
  const film = node('film', 'video', { assetId: 'asset:film', videoUrl: '/film.mp4' });
  const mixed = timeline('mixed', Object.keys(SIZES));
  const sourceNodeIds = ['film'];
  // Reports success without saying which card was made.
  const stale = { pluginInstantiate: async () => ({ ok: true }) };
  // Each case holds the params, the canvases in the order of their opening, how the message must
  // begin, and what is different about the backend.
  const cases: [params: JsonObject, canvases: CanvasNode[][], fault: string, members?: JsonObject][] = [
    [{}, [[one, other]], 'AMBIGUOUS_SURFACE: project.export requires surfaceNodeId'],
    [{}, [[film]], 'SURFACE_NOT_ATTACHED: create the current task timeline with plugin.instantiate'],
    [{ sourceNodeIds }, [[one, film]], 'CLIP_EXPORT_SOURCE_SCOPE_CONFLICT: there are films in the making'],
    [{ sourceNodeIds }, [[film], [one, film]], 'CLIP_EXPORT_SURFACE_CHANGED: read the current timeline'],
    [{ sourceNodeIds: [] }, [[film]], 'CLIP_EXPORT_SOURCE_REQUIRED'],
    [{ sourceNodeIds }, [[film]], 'CLIP_EXPORT_TIMELINE_CREATE_FAILED', stale],
    [{}, [[mixed]], 'The clips have no common shape'],
    [{}, [[one]], 'CLIP_EXPORT_AUTHORITY_UNAVAILABLE', { projectImportAsset: undefined }],
  ];
  // Were a case to get as far as rendering, its message would be "rendered" and wouldn't match the
  // expected fault.
  const clipExport = () => assert.fail('rendered');
  for (const [params, canvases, fault, members] of cases) {
    await assert.rejects(exported(params, canvases, { clipExport, ...members }), ({ message }: Error) =>
      message.startsWith(fault),
    );
  }
  // This one does render, by the backend's usual clipExport: the refusal comes from the import and
  // isn't a conflict of revisions.
  const projectImportAsset = async () => ({ ok: false, error: 'asset_import_source_invalid' });
  await assert.rejects(exported({}, [[one]], { projectImportAsset }), /CLIP_EXPORT_ASSET_IMPORT_FAILED/);
});
