// The picture program itself, with pictures that are looked at pixel by pixel. What models would do, small stand-ins do.
import assert from 'node:assert/strict';
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { sha256 } from '../../../files/catalog-files.ts';
import { pixelsOf } from '../../recipes/test-recipe.ts';
import { createTestMedia } from '../../test-media.ts';
import { createImageProcessingRuntime, type ImageProcessingOptions } from './image-processing.ts';
import type { ImageOperationAdapter } from './operation-adapter.ts';
import { createImageOperationBackends } from './operation-backends.ts';
import type { ImageProcessingRequest } from './processing-request.ts';

const env = { ...process.env, FABRIO_IMAGE_PYTHON: '/usr/bin/python3', QUILLION_COMFY_ROOT: '' };

/**
 * `options` is spread after `env`, so a test can bring its own backends or replace the
 * environment. The media folder and the runtime are new for each call, so tests share neither
 * files nor a cached Python.
 */
function studio(t: TestContext, options: ImageProcessingOptions = {}) {
  const media = createTestMedia(t);
  const runtime = createImageProcessingRuntime({ env, ...options });
  return {
    media,
    /** 200 × 100: a shade from left to right. */
    shade: media.make('shade.png', ...drawn("geq=r='X':g='Y':b=0:a=255")),
    /** With a visible square in the middle. */
    sticker: media.make('sticker.png', ...drawn("geq=r=200:g=90:b=30:a='if(between(X,50,149),200,0)'")),
    // A fresh work folder per run keeps the job, receipt and outputs of one run from overwriting
    // those of another in the same test. The first output is read at once, so a rejection by the
    // runtime reaches the caller before any pixel is looked at.
    async run(request: Omit<ImageProcessingRequest, 'workDir'>) {
      const workDir = mkdtempSync(join(media.folder, 'run-'));
      const result = await runtime.process({ ...request, workDir });
      return { ...result, workDir, pixels: pixelsOf(result.outputs[0]!.path) };
    },
  };
}

/**
 * Arguments for one 200 × 100 frame of ffmpeg's generated black. The change to rgba comes before
 * the filter, since otherwise there is no alpha channel for an expression like
 * `a='if(lt(X,100),255,0)'` to write.
 */
const drawn = (filter: string) => [
  '-f',
  'lavfi',
  '-i',
  'color=black:s=200x100',
  '-vf',
  `format=rgba,${filter}`,
  '-frames:v',
  '1',
];
const digestOf = (file: string) => sha256(readFileSync(file));

/**
 * Registers one adapter that claims to be available and verified, so that it can be chosen without
 * any model installed. The given adapter is spread last and may therefore also replace `describe`.
 */
function backends(adapter: Partial<ImageOperationAdapter>) {
  const described = { describe: () => ({ available: true, runtimeVerified: true }), ...adapter };
  return createImageOperationBackends({ env, adapters: [['photoshop-com-mask', described]] });
}

// The sticker has alpha 200 in columns 50 to 149 and 0 elsewhere. That is transparency enough for
// `lookAt` to return before a backend is resolved.
test('what is transparent already is the mask; nobody else is asked', async (t) => {
  const asked: string[] = [];
  const operationBackends = backends({
    // Being called is recorded before the throw, so the test would still see the call if the
    // runtime swallowed the error.
    async prepareMask({ source }) {
      asked.push(source);
      throw new Error('not needed');
    },
  });
  const { run, sticker } = studio(t, { operationBackends });
  const cut = await run({ source: sticker, actionId: 'image.remove-bg' });
  assert.deepEqual(asked, []);
  assert.deepEqual([cut.outputs[0]!.role, cut.provenance.method], ['foreground', 'source-alpha']);
  // Geometry is reported because background removal first makes a normalized copy of the source,
  // even when no backend is asked afterwards.
  assert.deepEqual(cut.sourceGeometry, { width: 200, height: 100, orientation: 'exif-transposed' });
  // The edge is cut clean; the mask keeps how transparent it was.
  assert.deepEqual([cut.pixels.at(100, 50), cut.pixels.at(10, 50)[3]], [[200, 90, 30, 255], 0]);
  // 200 is the sticker's own alpha at column 100, whereas the cut-out above has 255 at the same
  // place.
  assert.equal(pixelsOf(cut.mask!.path).at(100, 50)[0], 200);
  // The receipt belongs to asking a backend, so its absence shows a second time that none was
  // asked.
  assert.equal(existsSync(join(cut.workDir, 'external-mask-dispatch.json')), false);
});

test('a program finds the subject, and what it was asked stays written down', async (t) => {
  // Read by the adapter at each call, so the same backend first succeeds and then fails without a
  // second runtime.
  let fails = false;
  const operationBackends = backends({
    async prepareMask({ output, workDir }) {
      if (fails) throw new Error('it fell over');
      writeFileSync(join(workDir, 'notes.json'), '{}');
      // `media` is declared further down, which works because the adapter first runs inside `run`,
      // when it has its value. The mask is opaque for columns 0 to 99, which makes the left half
      // the subject.
      copyFileSync(media.make('left.png', ...drawn("geq=r=0:g=0:b=0:a='if(lt(X,100),255,0)'")), output);
      const attachments = [{ file: 'notes.json', role: 'notes', mimeType: 'application/json' }];
      return { path: output, channel: 'alpha', method: 'by-hand', preprocessingVersion: '1', attachments };
    },
  });
  const { run, shade, media } = studio(t, { operationBackends });
  const split = await run({ source: shade, actionId: 'image.layers' });
  assert.deepEqual(
    split.outputs.map(({ role }) => role),
    ['foreground', 'background'],
  );
  // Column 50 lies in the mask and keeps its colour, red 50 and green 20. Column 150 lies outside
  // it and becomes fully transparent.
  assert.deepEqual([split.pixels.at(50, 20), split.pixels.at(150, 20)[3]], [[50, 20, 0, 255], 0]);
  // The second output holds what the first left out: the pixel at column 150 is there unchanged
  // and opaque.
  assert.deepEqual(pixelsOf(split.outputs[1]!.path).at(150, 20), [150, 20, 0, 255]);
  assert.equal(split.attachments?.[0]?.role, 'notes');
  const receipt = (folder: string) =>
    JSON.parse(readFileSync(join(folder, 'external-mask-dispatch.json'), 'utf8'));
  assert.equal(receipt(split.workDir).status, 'completed');

  fails = true;
  // The rejection is turned into a value, so that the fields on the error can be looked at and not
  // just its message.
  const failed = await run({ source: shade, actionId: 'image.remove-bg' }).catch((error) => error);
  assert.deepEqual([failed.message, failed.retryGeneration], ['it fell over', false]);
  // The error carries the path of the receipt. It still says `started`, because the adapter threw
  // before the dispatch could be completed.
  assert.equal(JSON.parse(readFileSync(failed.externalMaskDispatch, 'utf8')).status, 'started');
  // The one adapter registered here serves another backend. Naming a backend that nobody serves
  // has to end in an error, not in a quiet change to the one that is there.
  const unserved = { imageOperationBackendId: 'object-alpha-matte' };
  await assert.rejects(run({ source: shade, actionId: 'image.remove-bg', settings: unserved }), {
    code: 'MEDIA_OPERATION_BACKEND_UNAVAILABLE',
  });
});

test('a model changes only the marked region, and only what lies beyond the borders', async (t) => {
  const { run, shade, media } = studio(t);
  const blue = media.picture('blue.png', 'color=blue:s=64x64');
  // Crop values are percentages of the picture: on 200 × 100 they mark columns 50 to 149 and rows
  // 20 to 79.
  const region = { cropX: 25, cropY: 20, cropWidth: 50, cropHeight: 60 };
  // The edited picture must come with its digest, since `requireSizes` refuses a composite that
  // lacks either.
  const edited = { editedSource: blue, editedSha256: digestOf(blue) };

  const marked = { ...region, prompt: 'a lake' };
  const shown = await run({ source: shade, actionId: 'image.annotation-reference', settings: marked });
  // The reference for the model is transparent where it shall paint, as at (100, 50), and keeps
  // its pixels elsewhere, as at (20, 50).
  assert.deepEqual([shown.pixels.at(100, 50)[3], shown.pixels.at(20, 50)], [0, [20, 50, 0, 255]]);
  const composed = await run({
    source: shade,
    actionId: 'image.annotation-composite',
    settings: marked,
    ...edited,
    referenceFrame: 'model-stretch',
    workDimensions: { width: 64, height: 64 },
  });
  // Both steps have to derive the same selection from the same settings. Otherwise the model would
  // fill one region and the composite would paste another.
  assert.equal(composed.provenance.selectionMaskSha256, shown.provenance.selectionMaskSha256);
  assert.deepEqual(composed.pixels.at(100, 50).slice(0, 3), [0, 0, 254]);
  // Columns 49 and 150 are the direct neighbours of the marked region. Their red still equals
  // their column, so nothing bled over the edge.
  assert.deepEqual([composed.pixels.at(49, 50)[0], composed.pixels.at(150, 50)[0]], [49, 150]);

  // Ten percent of 200 is 20 pixels on either side, so the extended picture is 240 × 100.
  const wider = { outpaintLeft: 10, outpaintRight: 10, outpaintTop: 0, outpaintBottom: 0 };
  // Fitting 240 × 100 into 96 × 96 scales by 0.4 to 96 × 40, which leaves bands above and below:
  // row 48 shows the picture, row 5 the padding.
  const canvas = { referenceFrame: 'model-contain', workDimensions: { width: 96, height: 96 } } as const;
  const white = { mode: 'solid', color: [255, 255, 255] } as const;
  const outer = { source: shade, settings: wider, ...canvas };
  // A reference laid into the model's canvas needs to know what fills the bands, so
  // `composedFields` refuses it without padding.
  await assert.rejects(run({ ...outer, actionId: 'image.outpaint-reference' }), {
    message: 'IMAGE_OUTPAINT_REFERENCE_FRAME_INVALID',
  });
  const asked = await run({ ...outer, actionId: 'image.outpaint-reference', referencePadding: white });
  assert.deepEqual(
    [asked.outputs[0]!.width, asked.pixels.at(48, 48)[3], asked.pixels.at(48, 5)[3]],
    [96, 255, 0],
  );
  // The composite takes the same frame without padding, because it reads an answer back from the
  // canvas and fills no bands itself.
  const extended = await run({ ...outer, actionId: 'image.outpaint-composite', ...edited });
  assert.deepEqual(extended.provenance.modelCanvasMapping, asked.provenance.modelCanvasMapping);
  // Column 5 lies in the new left border and is the model's blue. Column 25 is the source's column
  // 25 − 20 = 5, so its red is 5.
  assert.deepEqual([extended.pixels.at(5, 50)[2], extended.pixels.at(25, 50)[0]], [254, 5]);
});

test('another picture takes the place of one cell when it fits to the pixel', async (t) => {
  const { run, shade, media } = studio(t);
  // Two columns and one row split 200 × 100 into cells of 100 × 100. The second one starts at
  // column 100.
  const cell = { replacementColumns: 2, replacementRows: 1, replacementRow: 1, replacementColumn: 2 };
  const settings = { annotationMode: 'replace-asset', replacementAssetId: 'asset:other', ...cell };
  const replaced = (width: number) => {
    const other = media.picture(`${width}.png`, `color=blue:s=${width}x100`);
    const edited = { editedSource: other, editedSha256: digestOf(other) };
    return run({ source: shade, actionId: 'image.annotation-composite', settings, ...edited });
  };
  // A picture 98 wide is refused while the job is still being prepared. It is neither stretched
  // nor padded to fit.
  await assert.rejects(replaced(98), {
    message: /替换图片须为 100×100，当前为 98×100/,
    code: 'cell_picture_size_differs',
  });
  const { pixels, provenance } = await replaced(100);
  // Column 99 is the last of the untouched cell and column 100 the first of the replaced one, so a
  // shift by a single pixel would show.
  assert.deepEqual([pixels.at(99, 50)[0], pixels.at(100, 50)[2]], [99, 254]);
  assert.equal(provenance.method, 'existing-asset-cell-replacement');
});

test('a photo is held as browsers show it', async (t) => {
  const { run, media } = studio(t);
  const settings = { cropX: 25, cropY: 20, cropWidth: 50, cropHeight: 60, prompt: 'a lake' };
  // Expected width and height by format: the same portrait photo is held upright as jpg and png,
  // but lying as webp.
  const held = { jpg: [200, 400], png: [200, 400], webp: [400, 200] };
  for (const [format, [width, height]] of Object.entries(held)) {
    const { pixels } = await run({
      source: media.portraitPhoto(format as keyof typeof held),
      actionId: 'image.annotation-reference',
      settings,
      dimensions: { width: width!, height: height! },
    });
    // The format goes along as the message, so a failure in the loop names the picture it came
    // from.
    assert.deepEqual([pixels.width, pixels.height], [width, height], format);
  }
});

test('selections mark what they say', async (t) => {
  const { run, shade } = studio(t);
  // Selected pixels are white in the preview, so looking at the red channel is enough to tell
  // whether a point is selected.
  const select = async (settings: object) => {
    const request = { source: shade, actionId: 'image.annotation-selection-preview' };
    const { pixels, provenance } = await run({ ...request, settings: { ...settings } });
    const at = (x: number, y: number) => pixels.at(x, y)[0] === 255;
    return { at, count: provenance.selectedPixels };
  };
  const points = [
    { x: 10, y: 50 },
    { x: 90, y: 50 },
  ];
  // Points are percentages too: on 200 × 100 the stroke runs along row 50 from column 20 to column
  // 180, which is why (5, 50) stays out.
  const strokes = [{ mode: 'erase', size: 60, points }];
  const brushed = await select({ annotationSelectionMode: 'brush', maskStrokes: strokes });
  // A brush of 60 is 5 hundredths of the height.
  assert.deepEqual([brushed.at(100, 48), brushed.at(100, 45), brushed.at(5, 50)], [true, false, false]);
  const color = { annotationSelectionMode: 'color-range', annotationColorSeed: { x: 0, y: 0 } };
  // The seed at (0, 0) is black. The shade has [15, 15, 0] at (15, 15), still alike at this
  // tolerance, and [20, 20, 0] at (20, 20), which is beyond it.
  const alike = await select({ ...color, annotationColorTolerance: 5, annotationColorContiguous: true });
  assert.deepEqual([alike.at(15, 15), alike.at(20, 20)], [true, false]);
});

test('a program that answers another size or another picture is not believed', async (t) => {
  const media = createTestMedia(t);
  const source = media.make('shade.png', ...drawn('null'));
  const fake = join(media.folder, 'workers', 'image-processing');
  mkdirSync(fake, { recursive: true });
  const request = {
    source,
    actionId: 'image.annotation-selection-preview',
    workDir: join(media.folder, 'run'),
  };
  // Writes a worker that reports whatever it was told and runs it through the real runtime. `told`
  // is spread last, so a test replaces just the field it is about.
  const answer = (told: object) => {
    const output = { role: 'annotation-selection-preview', file: 'result.png', width: 200, height: 100 };
    const provenance = { device: 'cpu', sourceDimensions: [200, 100] };
    const report = { version: 1, sourceSha256: digestOf(source), provenance, outputs: [output], ...told };
    // The script copies the source, so the real output is 200 × 100 whatever the report claims.
    // The inner `stringify` makes the report, the outer one quotes it as a string literal that
    // Python can read too.
    const script = `import json, shutil, sys
from pathlib import Path
job = json.loads(Path(sys.argv[2]).read_text())
shutil.copy(job["source"], job["workDir"] + "/result.png")
Path(job["workDir"], "result.json").write_text(${JSON.stringify(JSON.stringify(report))})`;
    writeFileSync(join(fake, 'process.py'), script);
    const workerRoot = join(media.folder, 'workers');
    return createImageProcessingRuntime({ env, workerRoot }).process(request);
  };
  await answer({});
  await assert.rejects(answer({ sourceSha256: '0'.repeat(64) }), { message: '图片工具输出身份不一致。' });
  // Provenance says 201 while the output entry still says 200, so the report contradicts itself.
  const larger = { device: 'cpu', sourceDimensions: [201, 100] };
  await assert.rejects(answer({ provenance: larger }), { message: '图片工具输出格式无效。' });
  // Now both places in the report agree on 201, and the error comes from measuring the file, which
  // is 200 wide.
  const outputs = [{ role: 'annotation-selection-preview', file: 'result.png', width: 201, height: 100 }];
  await assert.rejects(answer({ provenance: larger, outputs }), { message: '图片工具实际输出尺寸不一致。' });
});

test('what is written in PostScript under the name of a picture is no picture, and starts no program', async (t) => {
  const { folder } = createTestMedia(t);
  const [program, source] = [join(folder, 'gs'), join(folder, 'drawn.png')];
  // An executable named `gs` that leaves a file beside itself when started. Its folder comes first
  // in `PATH` below, so it would be found before an installed one.
  writeFileSync(program, '#!/bin/sh\ntouch "$0-started"\n', { mode: 0o755 });
  writeFileSync(source, '%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 0 0 20 20\n%%EndComments\nshowpage\n');
  const runtime = createImageProcessingRuntime({ env: { ...env, PATH: `${folder}:${process.env.PATH}` } });
  const settings = { cropX: 25, cropY: 20, cropWidth: 50, cropHeight: 60, prompt: 'a lake' };
  const request = { source, actionId: 'image.annotation-reference', settings, workDir: folder };
  await assert.rejects(runtime.process(request), { code: 'image_tool_failed' });
  // The failure alone would not tell whether the interpreter had been started on the way; the
  // absent file does.
  assert.equal(existsSync(`${program}-started`), false);
});
