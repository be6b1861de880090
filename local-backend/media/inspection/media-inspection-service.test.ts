/*
 * Runs the inspection service on real media that ffmpeg makes, and reads the returned pictures
 * back as raw pixels. `inspectionOf` builds the service over a folder of files, with a repository
 * that derives an asset from its id: `film_mp4` stands for `film.mp4`. Tests replace single parts,
 * such as the decoder or the image processor, to count calls, to swap a file halfway or to return
 * known results. The temporary folder is redirected while the module loads, before a test makes
 * the service write there. ffmpeg must be on the path.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { chmodSync, copyFileSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import type { MediaInspectionReport } from '../../../config/contracts/media/media-inspection.ts';
import { createMediaProbeService } from '../../assets/media-probe-service.ts';
import { hashFile } from '../../files/file-identity.ts';
import { createTestMedia, type TestMedia } from '../test-media.ts';
import { createMediaInspectionService, type MediaInspectionOptions } from './media-inspection-service.ts';
import { type RunDecoder, runDecoder } from './visual-frames.ts';

// Others look at media too: what is left behind is told in a folder of one's own.
const ownTemporary = mkdtempSync(join(tmpdir(), 'fabrio-inspection-'));
// One of them is heard on each system.
Object.assign(process.env, { TMPDIR: ownTemporary, TEMP: ownTemporary });
// As the system's own, it is open to all.
chmodSync(ownTemporary, 0o777);
after(() => rmSync(ownTemporary, { recursive: true, force: true }));

/** A project whose assets are files, by their names. */
function inspectionOf(media: TestMedia, options: Partial<MediaInspectionOptions> = {}) {
  const place = (name: string) => `${media.folder}/${name}`;
  // The ending decides: `film.mp4` is a video, `song.mp3` or an `.m4a` is audio, and whatever else
  // there is counts as an image, `portrait.jpg` and `large.png` among them.
  const kindOf = (name: string) =>
    /mp4$/.test(name) ? 'video' : /m(?:p3|4a)$/.test(name) ? 'audio' : 'image';
  // Stands in for the repository methods that an inspection has no need of. It rejects, so a look
  // that called one of them would fail its test.
  const neverAsked = () => Promise.reject(new Error('looking must not ask for this'));
  const service = createMediaInspectionService({
    repository: {
      listAssets: neverAsked,
      openProject: neverAsked,
      registerDerivedFrameAsset: neverAsked,
      // The file is hashed at each call. A film that a test has replaced therefore comes with its
      // new hash and passes the service's comparison of recorded and present bytes.
      async getAsset(_project, id) {
        const name = id.replace('_', '.');
        return { assetId: id, kind: kindOf(name), artifactPath: name, sha256: hashFile(place(name)).sha256 };
      },
    },
    storage: {
      resolveAsset: (_project, name) => place(name),
      // Only the project folder matters here: the service reads it to take paths out of error
      // messages.
      roots: () => ({ project: media.folder, assets: '', staging: '', trash: '' }),
    },
    mediaProbe: createMediaProbeService(),
    ffmpegCandidates: ['ffmpeg'],
    ...options,
  });
  // No project is named, since this repository ignores it. The cast is needed because `inspect`
  // may also answer with a foreground report or with bare content items.
  const look = (assetId: string, more: object = {}) =>
    service.inspect({ assetId, ...more }) as Promise<MediaInspectionReport>;
  return { service, look, place };
}

/** Red, green and blue of each pixel. */
function pixels({ contentItems }: Pick<MediaInspectionReport, 'contentItems'>, index = 0) {
  // `imageUrl` is a data URL. What stands before the comma is cut off, and the rest is the picture
  // in base64.
  const input = Buffer.from(contentItems[index]!.imageUrl.replace(/^.*,/, ''), 'base64');
  const raw = ['-v', 'error', '-i', 'pipe:0', '-f', 'rawvideo', '-pix_fmt', 'rgb24', 'pipe:1'];
  // Raw pixels outgrow Node's usual limit of 1 MiB: 1024 by 768 pixels of three bytes are
  // 2,359,296 bytes.
  return execFileSync('ffmpeg', raw, { input, maxBuffer: 64 * 1024 ** 2 });
}

const left = () => readdirSync(tmpdir()).filter((name) => /^Quillion-(?:color|selection)-preview/.test(name));

test('While a slider moves over a film, its moment is decoded once; a file that was replaced is read anew', async (t) => {
  const media = createTestMedia(t);
  const grey = (name: string, color: string) =>
    media.make(name, '-f', 'lavfi', '-i', `color=${color}:s=64x64:d=1`, '-pix_fmt', 'yuv444p');
  const decoded: string[] = [];
  // Counts how often a film itself is decoded. An input that is no film is a picture kept between
  // two steps, and its folder must give no rights to group or others; Windows has no such mode
  // bits to check.
  const execute: RunDecoder = (command, args) => {
    const input = args[args.indexOf('-i') + 1]!;
    if (input.endsWith('.mp4')) decoded.push(input);
    // What ffmpeg writes may be read by all who come to its folder.
    else if (process.platform !== 'win32') assert.equal(statSync(dirname(input)).mode & 0o077, 0);
    return runDecoder(command, args);
  };
  const { look } = inspectionOf(media, { execute });
  grey('film.mp4', '0x808080');
  // Yields the red value of the first pixel, which speaks for the whole picture because the film
  // has one colour.
  const graded = async (brightness: number, times = [0.5]) =>
    pixels(await look('film_mp4', { times, colorSettings: { brightness } }))[0]!;
  // The three looks run one after another, so the second and third can find the frame that the
  // first one decoded.
  const [dark, plain, bright] = [await graded(-40), await graded(0), await graded(40)];
  // The film's grey is 128, so 40 steps down must land below about 78 and 40 steps up above about
  // 178.
  assert.ok(dark < plain - 50 && bright > plain + 50, `${dark} ${plain} ${bright}`);
  assert.ok(Math.abs(plain - 0x80) < 4, 'a film without a look keeps its colours');
  // Three looks at three brightnesses, one decoding: the moment is kept without its grade, and the
  // grade is applied anew.
  assert.equal(decoded.length, 1);
  // The path and the asset id stay the same while the bytes change. A cache that went by the id
  // alone would still show 128 here, not a value near 32.
  copyFileSync(grey('other.mp4', '0x202020'), `${media.folder}/film.mp4`);
  assert.ok((await graded(0)) < 0x30);
  assert.equal(decoded.length, 2);
  // Of so few frames a second, none begins in the last moment that is looked at.
  media.make('slow.mp4', '-f', 'lavfi', '-i', 'color=0x808080:s=64x64:d=1:r=8');
  // The moments are 0, 0.5 and 0.95 seconds. At eight frames a second the last frame begins at
  // 0.875, so a search for a frame at or after 0.95 would find nothing; three pictures are still
  // due.
  assert.equal((await look('slow_mp4', { colorSettings: {} })).frames.length, 3);
  assert.deepEqual(left(), []);
});

test('A look shows people’s view of a picture, magnified where asked, and never what is behind transparency', async (t) => {
  const media = createTestMedia(t);
  const { look } = inspectionOf(media);
  media.portraitPhoto();
  media.picture('large.png', 'testsrc=s=4000x3000');
  media.picture('clear.png', 'color=red@0:s=64x64,format=rgba');

  const { asset, frames } = await look('portrait_jpg');
  assert.deepEqual([asset.width, asset.height, frames.length, frames[0]?.atSec], [200, 400, 1, 0]);
  // In percent of the picture: of 4000 by 3000 pixels, x 10 is pixel 400 and y 20 is pixel 600,
  // and the sides of 10 are 400 and 300 pixels long.
  const region = { x: 10, y: 20, width: 10, height: 10 };
  const magnified = await look('large_png', { region });
  const view = magnified.frames[0]!.view!;
  assert.deepEqual(view.sourceRectanglePixels, { x: 400, y: 600, width: 400, height: 300 });
  assert.deepEqual([view.previewWidth, view.previewHeight], [1024, 768]);
  assert.equal(pixels(magnified).length, 1024 * 768 * 3);
  // Indices run from 0 to 3999, so dividing by 3999 rather than 4000 puts the last pixel at
  // exactly 100 percent.
  assert.deepEqual(view.sourcePixelIndexToMaskPercent, { x: 100 / 3999, y: 100 / 2999 });

  const checkerboard = pixels(await look('clear_png'));
  // Reads red in the top row. The hidden colour is pure red, so letting it through would give
  // about 255, too far from both the light square's 240 and the dark one's 208.
  const at = (x: number) => checkerboard[x * 3]!;
  assert.ok(Math.abs(at(4) - 240) < 4 && Math.abs(at(20) - 208) < 4, `${at(4)} ${at(20)}`);
  await assert.rejects(look('clear_png', { times: [1] }), {
    message: 'MEDIA_INSPECTION_IMAGE_TIMES_INVALID',
  });
});

test('A film is looked at in its beginning, middle and end, and never described with another one’s pixels', async (t) => {
  const media = createTestMedia(t);
  const film = media.film('film.mp4', { seconds: 2 });
  // Decodes the true picture first and then overwrites the film. Only a comparison of hashes after
  // the decoding can notice this.
  const swapped: RunDecoder = async (command, args) => {
    const picture = await runDecoder(command, args);
    writeFileSync(film, 'something else');
    return picture;
  };
  const { look } = inspectionOf(media);
  const { frames, duration = 0 } = await look('film_mp4');
  // A film of exactly 2 seconds would give 0, 1 and 1.95.
  assert.deepEqual(
    frames.map(({ atSec }) => atSec),
    [0, duration / 2, duration - 0.05],
  );
  assert.equal(new Set(frames.map(({ sha256 }) => sha256)).size, 3);
  // The picture may end before the sound does.
  const [last] = (await look('film_mp4', { times: [duration - 0.001] })).frames;
  // Where no frame is found at the wished moment, the decoder has to seek to an earlier one, and
  // the frame says so.
  assert.ok(
    last!.selection === 'tail-boundary-fallback' && last!.seekAtSec! < duration,
    JSON.stringify(last),
  );
  // The duration itself is already outside: a moment must lie before it.
  await assert.rejects(look('film_mp4', { times: [duration] }), {
    message: 'MEDIA_INSPECTION_TIME_OUTSIDE_ASSET',
  });
  const other = inspectionOf(media, { execute: swapped });
  await assert.rejects(other.look('film_mp4', { times: [0] }), {
    message: 'MEDIA_INSPECTION_SOURCE_CHANGED',
  });
});

test('What can’t be shown is refused by its own name', async (t) => {
  const media = createTestMedia(t);
  const { look } = inspectionOf(media);
  media.song('song.mp3');
  media.picture('picture.png', 'testsrc=s=64x64');
  writeFileSync(`${media.folder}/list.mp4`, '#EXTM3U\n/etc/hostname\n');
  // `gone_png` has no file behind it, so its code shows that the request is checked before the
  // asset is read. The region fails because 60 and 50 percent reach beyond 100.
  const refused: [code: string, assetId: string, more?: object][] = [
    ['MEDIA_INSPECTION_ASSET_UNAVAILABLE', 'list_mp4'],
    ['MEDIA_INSPECTION_AUDIO_TIMES_UNSUPPORTED', 'song_mp3', { times: [0] }],
    ['MEDIA_INSPECTION_COLOR_VISUAL_ONLY', 'song_mp3', { colorSettings: {} }],
    ['MEDIA_INSPECTION_PARAMS_INVALID', 'picture_png', { size: 3 }],
    ['MEDIA_INSPECTION_DIMENSION_INVALID', 'picture_png', { maxDim: 100 }],
    ['MEDIA_INSPECTION_SELECTION_TIME_INVALID', 'picture_png', { annotationAtSec: 0 }],
    ['MEDIA_INSPECTION_SELECTION_SETTINGS_INVALID', 'gone_png', { annotationSettings: {}, times: [0] }],
    ['MEDIA_INSPECTION_REGION_INVALID', 'picture_png', { region: { x: 60, y: 0, width: 50, height: 1 } }],
    [
      'MEDIA_INSPECTION_REFERENCE_INVALID',
      'picture_png',
      { maxDim: 1024, foregroundReference: { assetId: 'a', sha256: 'a'.repeat(64) } },
    ],
  ];
  for (const [message, assetId, more] of refused) await assert.rejects(look(assetId, more), { message });
  const song = await look('song_mp3');
  assert.deepEqual([song.frames, song.contentItems, song.audio?.code], [[], [], 'AUDIO_QC_UNSUPPORTED']);
  assert.ok(song.duration! > 0.9);

  // Decoder `b` fails outright, while another name delivers bytes that are no picture. Delivered
  // rubbish is reported as an invalid frame even with a failing decoder next in line; if both
  // fail, no decoder counts as available.
  const printsRubbish: RunDecoder = async (command) => {
    if (command === 'b') throw new Error('MEDIA_INSPECTION_DECODE_FAILED');
    return Buffer.from('not a picture');
  };
  const decoders = (...ffmpegCandidates: string[]) =>
    inspectionOf(media, { ffmpegCandidates, execute: printsRubbish }).look('picture_png');
  await assert.rejects(decoders('a', 'b'), { message: 'MEDIA_INSPECTION_FRAME_INVALID' });
  await assert.rejects(decoders('b', 'b'), { message: 'MEDIA_INSPECTION_DECODER_UNAVAILABLE' });
});

test('What is looked at while only the sound of a film goes on is its last picture', async (t) => {
  const media = createTestMedia(t);
  media.filmOfColors('song.mp4', ['black', 'white'], 6);
  const { look } = inspectionOf(media);
  // Without settings the plain way is taken. An empty object is truthy, so it takes the graded
  // way, and both must fall back to the last picture.
  for (const colorSettings of [undefined, {}]) {
    for (const time of [5.9, 3]) {
      const [shown] = pixels(
        await look('song_mp4', { times: [time], ...(colorSettings && { colorSettings }) }),
      );
      // The film goes from black to white, so a high value means that the last picture was found.
      assert.ok(shown! > 200, `${time}: ${shown}`);
    }
  }
});

test('The mask of a selection is shown, or handed to one who answers while it lasts', async (t) => {
  const media = createTestMedia(t);
  media.film('film.mp4');
  let asked: { source: string; sourceSha256: string } | undefined;
  // Draws an all-white mask instead of working out a selection, and claims 9 selected pixels. The
  // later checks can thus tell that the count is taken from the provenance, not from the mask.
  const imageProcessor: MediaInspectionOptions['imageProcessor'] = {
    async process(job) {
      asked = job;
      const path = `${job.workDir}/result.png`;
      execFileSync('ffmpeg', [
        '-v',
        'error',
        '-f',
        'lavfi',
        '-i',
        'color=white:s=320x180',
        '-frames:v',
        '1',
        path,
      ]);
      const provenance = {
        sourceDimensions: [320, 180],
        selectedPixels: 9,
        selectionMaskSha256: 'a'.repeat(64),
      };
      return { outputs: [{ path }], provenance };
    },
  };
  const { service, look } = inspectionOf(media, { imageProcessor });
  const selection = {
    annotationSettings: { cropX: 10, cropY: 10, cropWidth: 20, cropHeight: 20 },
    annotationAtSec: 0.5,
  };
  const shown = await look('film_mp4', selection);
  assert.deepEqual([shown.asset.width, shown.asset.height], [320, 180]);
  assert.equal(shown.frames[0]?.annotationSelection?.selectedPixels, 9);
  assert.ok(pixels(shown).every((value) => value === 255));
  // The processor is given a still taken from the film, not the film.
  assert.match(asked!.source, /frame\.png$/);
  const { duration } = await createMediaProbeService().probe(`${media.folder}/film.mp4`);
  const atTheEnd = await look('film_mp4', { ...selection, annotationAtSec: duration - 0.001 });
  assert.equal(atTheEnd.frames.length, 1, 'the last picture stands until the film is over');
  const request = { assetId: 'film_mp4', ...selection };
  // The mask is hashed inside the callback, while its file is sure to be there.
  const size = await service.withAnnotationMask(request, ({ path }) => hashFile(path).size);
  assert.ok(Number(size) > 100);
  // The consumer's own error must come through unchanged.
  await assert.rejects(
    service.withAnnotationMask(request, () => Promise.reject(new Error('consumer failed'))),
    { message: 'consumer failed' },
  );
  assert.deepEqual(left(), []);
});
