// Pictures are cut out and panoramas mended, over HTTP: what a result was made of is checked again right before it is saved.
import assert from 'node:assert/strict';
import { cpSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { after, before, test } from 'node:test';
import { until } from '../journeys/until.ts';
import { sha256 } from '../local-backend/files/catalog-files.ts';
import { pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import {
  installSubtitleRemoval,
  type RemovalInstallation,
} from '../stand-ins/subtitle-removal/removal-installation.ts';
import { settleMediaAction } from './test-agent-action.ts';
import { startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import type { Answer } from './test-server.ts';

const PROJECTION = resolve(import.meta.dirname, '../workers/image-processing/panorama-repair');

let host: TestMediaServer;
let removal: RemovalInstallation;
let comfy: string;
/** While it is there, the picture program waits. */
let gate: string;

before(async () => {
  removal = installSubtitleRemoval();
  comfy = mkdtempSync(join(tmpdir(), 'fabrio-comfy-'));
  cpSync(PROJECTION, join(comfy, 'panorama-repair'), { recursive: true });
  gate = join(comfy, 'gate');
  const python = join(comfy, 'python');
  // The server gets a shell script as its Python. It touches gate.reached and sleeps as long as
  // the gate file exists, then hands its arguments to the real interpreter. Without a gate it goes
  // straight through, so one test can hold a run while the others notice nothing.
  const waits = `while [ -e '${gate}' ]; do touch '${gate}.reached'; sleep 0.05; done`;
  writeFileSync(python, `#!/bin/sh\n${waits}\nexec /usr/bin/python3 "$@"\n`, { mode: 0o755 });
  host = await startTestMediaServer({
    ...removal.env,
    FABRIO_IMAGE_PYTHON: python,
    QUILLION_COMFY_ROOT: comfy,
  });
});
// The server is stopped before the folders that it was given are deleted.
after(async () => {
  await host.server.stop();
  host.remove();
  removal.remove();
  rmSync(comfy, { recursive: true, force: true });
});

const digestOf = (file: string) => sha256(readFileSync(file));

const transform = (source: object, actionId: string, settings: object = {}): Promise<Answer> =>
  host.server.ask('/api/media/transform', { ...source, actionId, settings });

/**
 * Makes a single black frame with ffmpeg and runs the filter over it; the rgba format comes first
 * so that the filter can set alpha.
 */
const drawn = (name: string, size: string, filter: string) =>
  host.media.make(
    name,
    ...['-f', 'lavfi', '-i', `color=black:s=${size}`, '-vf', `format=rgba,${filter}`, '-frames:v', '1'],
  );
/**
 * Columns 50 to 149 have alpha 200, the rest 0. Red is a parameter, so two stickers can differ in
 * content and still have the same shape.
 */
const sticker = (name: string, red = 200) =>
  drawn(name, '200x100', `geq=r=${red}:g=90:b=30:a='if(between(X,50,149),200,0)'`);

test('the subject of a transparent picture comes as a node, with the mask that it can be corrected by', async () => {
  const { source, assetId, path } = await host.imported('image', sticker('sticker.png'));
  const cut = await transform(source, 'image.remove-bg');
  assert.ok(cut.ok, cut.error);
  // The partly transparent subject comes out opaque: alpha 200 becomes 255, while the imported
  // file keeps its 200.
  assert.deepEqual(pixelsOf(cut.outputPath).at(100, 50), [200, 90, 30, 255]);
  assert.deepEqual(pixelsOf(path).at(100, 50)[3], 200);
  assert.deepEqual(pixelsOf(cut.outputPath).at(10, 50), [0, 0, 0, 0], 'nobody finds there what was cut away');
  const { document } = await host.open();
  const node = document.nodes.find(({ id }: { id: string }) => id === cut.nodeId);
  assert.equal(node.data.assetId, cut.assetId);

  const mask = cut.outputs.find(({ role }: { role: string }) => role === 'foreground-mask');
  assert.deepEqual([mask.attachment, mask.internalImageProcessingEvidence], [true, true]);
  const points = [{ x: 50, y: 50 }];
  // The correction names the picture and the mask by digest as well as by asset id, so it is tied
  // to their exact bytes.
  const foregroundCorrections = {
    version: 1,
    sourceAssetId: assetId,
    sourceSha256: digestOf(path),
    baseMaskAssetId: mask.assetId,
    baseMaskSha256: digestOf(mask.outputPath),
    maskKind: 'continuous-mask',
    strokes: [{ mode: 'erase', size: 96, points }],
  };
  const corrected = await transform(source, 'image.remove-bg', { foregroundCorrections });
  assert.ok(corrected.ok, corrected.error);
  const pixels = pixelsOf(corrected.outputPath);
  // Points are in percent of the picture: 50, 50 on 200x100 is pixel (100, 50). A stroke of size
  // 96 reaches 48 pixels from there, so the centre is erased, while (60, 20), 50 pixels away,
  // stays opaque.
  assert.deepEqual([pixels.at(100, 50)[3], pixels.at(60, 20)[3]], [0, 255]);
  // Everything but the kind still matches, so the refusal is about the kind alone.
  const foreign = { ...foregroundCorrections, maskKind: 'existing-result-alpha' };
  const refused = await transform(source, 'image.remove-bg', { foregroundCorrections: foreign });
  assert.equal(refused.error, 'FOREGROUND_CORRECTION_MASK_KIND_CHANGED');
});

test('one cell of a grid takes another picture of the project, pixel for pixel', async () => {
  // Red equals the column and green the row, so a shift by one pixel would show in the values
  // compared below.
  const { source, path } = await host.imported('image', drawn('grid.png', '200x100', 'geq=r=X:g=Y:b=9'));
  const { assetId: replacementAssetId } = await host.imported(
    'image',
    drawn('cell.png', '100x100', 'negate'),
  );
  // Rows and columns count from 1. Two columns on 200 pixels make cells 100 wide, so column 2
  // covers x from 100 to 199, and the replacement of 100x100 fits exactly.
  const cell = { replacementColumns: 2, replacementRows: 1, replacementRow: 1, replacementColumn: 2 };
  const settings = { annotationMode: 'replace-asset', replacementAssetId, ...cell };
  const done = await transform(source, 'image.annotate', settings);
  assert.ok(done.ok, JSON.stringify(done));
  const [before, after] = [pixelsOf(path), pixelsOf(done.outputPath)];
  for (const x of [0, 42, 99]) assert.deepEqual(after.at(x, 7), before.at(x, 7));
  for (const x of [100, 199]) assert.deepEqual(after.at(x, 7), [255, 255, 255, 255]);
  // Four columns make cells 50 wide, and the replacement of 100 does not fit.
  const narrow = await transform(source, 'image.annotate', { ...settings, replacementColumns: 4 });
  assert.equal(narrow.ok, false, 'nothing is scaled');
});

test('a program that is not installed is refused, and no other takes its place', async () => {
  const opaque = drawn('opaque.png', '64x64', 'null');
  const { source } = await host.imported('image', opaque);
  const settings = { imageOperationBackendId: 'photoshop-local-mask' };
  const { failure } = await transform(source, 'image.remove-bg', settings);
  assert.equal(failure.code, 'MEDIA_OPERATION_BACKEND_UNAVAILABLE');
});

test('a picture that is replaced while its subject is cut out gets no result; the finished files stay', async () => {
  const { source } = await host.imported('image', sticker('before.png', 150));
  const other = await host.imported('image', sticker('after.png', 120));
  // The gate has to stand before the request goes out, and gate.reached has to appear before the
  // node is changed. That places the replacement between the start of the picture program and its
  // result.
  writeFileSync(gate, '');
  const running = transform(source, 'image.remove-bg');
  await until(() => existsSync(`${gate}.reached`), 'the gate');
  try {
    const { document, revision } = await host.open();
    const { nodes } = document;
    const index = nodes.findIndex(({ id }: { id: string }) => id === source.sourceNodeId);
    const value = nodes.find(({ id }: { id: string }) => id === other.source.sourceNodeId).data;
    // The node keeps its id and its place but takes over the data of the other one, so the job
    // still finds its node, with another asset in it.
    const patch = [{ op: 'replace', path: `/nodes/${index}/data`, value }];
    const changed = { action: 'test', summary: 'another picture', expectedRevision: revision, patch };
    const replaced = await host.server.ask('/api/canvas/patch', { projectId: host.projectId, ...changed });
    assert.ok(replaced.ok, replaced.error);
  } finally {
    // Removed even when the patch fails, or the picture program would go on waiting.
    rmSync(gate);
  }
  const count = (await host.open()).document.nodes.length;
  const refused = await running;
  assert.equal(refused.error, '图片处理已完成，结果已保留，待 Agent 完成素材保存。');
  assert.equal((await host.open()).document.nodes.length, count);
  const staging = join(dirname(dirname(other.path)), 'staging');
  const [kept] = readdirSync(staging).filter((name) => name.startsWith('image-processing-'));
  assert.ok(existsSync(join(staging, kept!, 'result.png')));
  // The answer tells the user that the result is kept; the code of the failure stands in
  // recovery.json beside the picture.
  const { failure } = JSON.parse(readFileSync(join(staging, kept!, 'recovery.json'), 'utf8'));
  assert.equal(failure, 'MEDIA_TRANSFORM_SOURCE_CHANGED');
});

test('the poles of a panorama are filled in once each, in one result', async () => {
  const { source } = await host.imported('image', drawn('around.png', '400x200', 'geq=r=0:g=90:b=200:a=255'));
  const repair = (panoramaRepairPole: string, from: object = source) =>
    transform(from, 'image.panorama-repair', { panoramaRepairPole });
  // Hands an answer to settleMediaAction as the evidence for a repair of the given pole and
  // returns the error; undefined means that it was accepted.
  const settle = async (panoramaRepairPole: string, response: Answer, sourceNodeId = source.sourceNodeId) => {
    const { projectId } = source;
    const wanted = { actionId: 'image.panorama-repair', settings: { panoramaRepairPole } };
    const params = { projectId, sourceNodeId, ...wanted };
    return (await settleMediaAction(host, 'image.edit', params, response)).error;
  };
  const upper = await repair('zenith');
  assert.ok(upper.ok, upper.error);
  assert.equal(await settle('zenith', upper), undefined);
  assert.equal(removal.fills(), 1);
  const both = await repair('both');
  assert.ok(both.ok, both.error);
  // The zenith is filled already, so asking for both adds one fill, for the nadir, and the result
  // stays in the same node: the count goes from 1 to 2.
  assert.deepEqual([removal.fills(), both.nodeId], [2, upper.nodeId]);
  assert.match(await settle('nadir', both), /media_evidence_invalid/);
  assert.equal(await settle('both', both), undefined);
  const pixels = pixelsOf(both.outputPath);
  // The source has no red at all, so red above 200 marks a filled row: the first and the last, but
  // not the middle.
  const isFilled = [0, 100, 199].map((row) => pixels.at(200, row)[0]! > 200);
  assert.deepEqual(isFilled, [true, false, true]);

  // A repeated request may start from the source or from the result itself; both get the existing
  // asset back, and the count of fills stays at 2.
  const from = { ...source, assetId: both.assetId, sourceNodeId: both.nodeId };
  for (const place of [source, from]) {
    const again = await repair('both', place);
    assert.deepEqual([again.reused, again.assetId, removal.fills()], [true, both.assetId, 2], again.error);
    assert.equal(await settle('both', again, place.sourceNodeId), undefined);
  }
  const { document } = await host.open();
  const results = document.nodes.filter(
    ({ data }: Answer) => data.provenance?.actionId === 'image.panorama-repair',
  );
  assert.equal(results.length, 1);

  // Such a model can write files: one of the same size may be anybody's.
  removal.setWeights([], true);
  // A new picture has no earlier result to reuse, so this repair needs the model and meets the
  // refusal.
  const other = await host.imported('image', drawn('sea.png', '400x200', 'geq=r=0:g=0:b=200:a=255'));
  assert.match((await repair('zenith', other.source)).error, /LaMa/);
  assert.equal(removal.fills(), 2);
});
