// The preview of the clip editor shows what the exported film will show.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import type { Frame, Page } from 'puppeteer-core';
import type { JsonObject } from '../config/contracts/json-values.ts';
import { clipStateFromBrevloProject } from '../config/contracts/plugins/clip-project/clip-state-from-project.ts';
import { brevloProjectFromState } from '../config/contracts/plugins/clip-project/project-from-clip-state.ts';
import type { Answer } from '../server/test-server.ts';
import { ask, changeClipState, openEditor, openFilmProject, projectId } from './film-setup.ts';
import { until } from './until.ts';

/**
 * Compares the preview with the exported film, picture by picture. `withLooks` rebuilds the stored
 * film from `CLIPS` and `TITLES`, before the editor opens, so that preview and export start from
 * the same state. For each of `MOMENTS` the test seeks the preview, takes the same frame from the
 * exported file and brings both through `pixelsOf` to one size and format. The seek is not
 * answered here, so the test polls until the pictures are close enough.
 */
const FRAME_RATE = 24;
const SIZE = { width: 320, height: 180 };
/** Of 255, for each colour of each pixel: films are stored with less than one sees. */
const MOST_DIFFERENCE = 5;

const effect = (type: string, params: JsonObject) => ({ effects: [{ type, enabled: true, params }] });
/**
 * `change` is spread last, so a look can replace the scale and leave the position at the centre of
 * its defaults.
 */
const placed = (change: JsonObject) => ({
  transform: { position: { x: 0, y: 0 }, scale: { x: 1, y: 1 }, ...change },
});

/** Clips of one second, each with a look of its own, and how it becomes the next. */
const CLIPS: readonly { look: JsonObject; into?: string }[] = [
  { look: {}, into: 'crossfade' },
  { look: { speed: 2 }, into: 'slide' },
  { look: { reversed: true }, into: 'wipe' },
  { look: placed({ rotation: 30, scale: { x: -0.5, y: 0.5 }, opacity: 0.6 }) },
  { look: placed({ scale: { x: 0.5, y: 1 }, fitMode: 'cover' }), into: 'dip_black' },
  { look: effect('brightness', { value: 0.2 }) },
  { look: effect('saturation', { value: 0 }) },
  { look: effect('blur', { radius: 8 }) },
];
/** By the second in which they begin: in both scripts, and one that takes several lines. */
const TITLES = {
  0: 'One day 有一天',
  3: 'The first ferry leaves the harbour at five in the morning, every day of the year but Sundays',
};
/** In the middle of a clip or of its transition, and at the first and the last frame. */
const MOMENTS = [
  0,
  ...CLIPS.map(({ into }, index) => index + (into ? 0.75 : 0.5)),
  CLIPS.length - 1 / FRAME_RATE,
];

/**
 * Goes from the clip state to a project, changes that, and goes back with the original state as
 * the base.
 */
function withLooks(state: Answer): JsonObject {
  const project = brevloProjectFromState(state, 'film:cut') as Answer;
  const track = project.timeline.tracks.find(({ id }: Answer) => id === 'v1');
  const sources = track.clips;
  // The sources are used in turn, and clip n fills second n. It begins one second into its source
  // and takes as many seconds as its speed: at speed 2 from 1 to 3. Of the 4 seconds at least one
  // stays free at either end, which a transition can draw on.
  track.clips = CLIPS.map(({ look }, index) => {
    const speed = Number(look.speed ?? 1);
    const span = { startTime: index, duration: 1, inPoint: 1, outPoint: 1 + speed };
    return { ...sources[index % sources.length], id: `clip-${index}`, ...span, ...look };
  });
  // A transition joins a clip to the next one, so the last clip must have no `into`. Its type
  // serves as its id, so a type may occur once.
  track.transitions = CLIPS.flatMap(({ into: type }, index) =>
    type ? [{ id: type, type, duration: 0.5, clipAId: `clip-${index}`, clipBId: `clip-${index + 1}` }] : [],
  );
  const { id: trackId } = project.timeline.tracks.find(({ type }: Answer) => type === 'text');
  const style = { fontSize: 120, color: '#ffffff', fontFamily: 'Fabrio磐黑' };
  const title = { trackId, duration: 1, style, transform: { position: { x: 960, y: 540 } } };
  // The keys of an object are strings, so the second is turned back into a number.
  project.textClips = Object.entries(TITLES).map(([startTime, text]) => {
    return { ...title, id: `title-${startTime}`, startTime: Number(startTime), text };
  });
  return clipStateFromBrevloProject(project, state);
}

/** Small, in the plain colours of a screen. */
const pixelsOf = (source: string[], input?: Buffer): Buffer => {
  const small = `scale=${SIZE.width}:${SIZE.height}:flags=area`;
  // Raw RGB without a header: 320 × 180 × 3 = 172800 bytes for one picture, so the same index
  // means the same colour of the same pixel in both buffers.
  const form = ['-frames:v', '1', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-'];
  // An optional second entry of `source` is a filter that runs before the scaling; the export uses
  // it to pick its frame.
  const filter = source.length > 1 ? `${source[1]},${small}` : small;
  return execFileSync('ffmpeg', ['-v', 'error', '-i', source[0]!, '-vf', filter, ...form], { input });
};

const seek = (page: Page, toSec: number): Promise<void> =>
  page.evaluate((to) => {
    // Built inside the page, because the session's id stands in its document. `toSec` is handed
    // over as an argument, since the function cannot reach it otherwise.
    const message = {
      channel: 'fabrio.clip-editor.v1',
      type: 'host.call',
      sessionId: document.querySelector<HTMLElement>('[data-edit-session-id]')!.dataset.editSessionId,
      callId: String(to),
      method: 'project.view',
      params: { action: 'seek', toSec: to },
    };
    document
      .querySelector<HTMLIFrameElement>('.clip-editor iframe')!
      .contentWindow!.postMessage(message, '*');
  }, toSec);

async function shownIn(frame: Frame): Promise<Buffer> {
  const picture = await frame.$eval('[aria-label="预览"]', (canvas) =>
    (canvas as HTMLCanvasElement).toDataURL('image/png'),
  );
  // What follows the comma of the data URL is the PNG itself, which ffmpeg reads from its standard
  // input.
  return pixelsOf(['-'], Buffer.from(picture.slice(picture.indexOf(',') + 1), 'base64'));
}

test('the exported film shows at each moment what the preview has shown, and is as long', async (context) => {
  const { setup, page } = await openFilmProject(context, {
    lines: 'testsrc2=s=640x360:r=24:d=4',
    bars: 'smptehdbars=s=640x360:r=25:d=4',
  });
  await changeClipState(setup, withLooks);
  const frame = await openEditor(page);
  const { document } = await ask(setup, `/api/projects/${projectId}`);
  const { id: nodeId } = document.nodes.find(({ data }: Answer) => data.pluginId === 'clip-studio');
  const wanted = { projectId, nodeId, format: 'mp4', width: 1920, height: 1080, fps: FRAME_RATE };
  const { outputPath, probe } = await ask(setup, '/api/clip/export', wanted);
  // Counted in frames, 8 × 24 = 192, so a deviation of less than half a frame does not matter.
  assert.equal(Math.round(probe.duration * FRAME_RATE), CLIPS.length * FRAME_RATE);
  for (const moment of MOMENTS) {
    await seek(page, moment);
    // 0.75 seconds is frame 18, and the last moment is frame 191, the last of 192. The comma is
    // escaped because ffmpeg would otherwise end the filter there.
    const made = pixelsOf([outputPath, `select=eq(n\\,${Math.round(moment * FRAME_RATE)})`]);
    const difference = async () => {
      const shown = await shownIn(frame);
      // The mean deviation over all values of the picture, so a few differing edge pixels weigh
      // little.
      return shown.reduce((sum, value, at) => sum + Math.abs(value - made[at]!), 0) / shown.length;
    };
    // Its films need a moment to get there.
    await until(async () => (await difference()) <= MOST_DIFFERENCE, `the film at ${moment} s`, difference);
  }
});
