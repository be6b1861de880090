// Drags a clip of a film in the clip editor, with real events and without a GPU: how long each frame takes among 500 clips on six
// tracks. Floor: the same among 30.
import type { JsonObject } from '../config/contracts/json-values.ts';
import { changeClipState, openEditor, openFilmProject } from '../journeys/film-setup.ts';
import type { Answer } from '../server/test-server.ts';
import { measureFrames, paced } from './canvas-page/frame-times.ts';

/**
 * The page is opened once, and the film in it is replaced twice, first by one of 30 clips and then
 * by one of 500. Each round opens the editor, presses the mouse on one clip, moves it along a
 * curve while frames are measured, and releases it. The editor must be closed and gone before the
 * next round changes the film.
 */
const TRACKS = ['v1', 'v2', 'v3', 'a1', 'a2', 't1'];
const [LENGTH, GAP] = [2, 0.5];

const ends: (() => unknown)[] = [];
/**
 * Collects what the setup wants done at the end; the cast lets an object with nothing but after
 * pass as the whole context.
 */
const context = { after: (end: () => unknown) => ends.push(end) } as never;
const { setup, page } = await openFilmProject(context, { film: 'testsrc2=s=640x360:r=24:d=4' });

function filmOf(state: Answer, clips: number): JsonObject {
  const [source] = state.tracks.v1;
  // The first clip of v1 is the pattern for those on the other tracks, except the title track. The
  // count in the id keeps the selector of one round from matching a clip of the other.
  const clip = (track: string, index: number) => ({
    ...(track === 't1' ? { title: 'Line', subtitle: 'Line', speed: 1, transition: 'cut' } : source),
    id: `${track}-${clips}-${index}`,
    clipIndex: index + 1,
    track: track.toUpperCase(),
    startTime: index * (LENGTH + GAP),
    duration: LENGTH,
    cropStart: 0,
    cropEnd: LENGTH,
  });
  // Rounded up, so 30 clips give 5 on each track and 500 give 84, which makes 504 in all.
  const length = Math.ceil(clips / TRACKS.length);
  const tracks = TRACKS.map((track) => [track, Array.from({ length }, (_, index) => clip(track, index))]);
  return { ...state, tracks: Object.fromEntries(tracks), brevloProject: undefined };
}

for (const clips of [30, 500]) {
  await changeClipState(setup, (state) => filmOf(state, clips));
  const frame = await openEditor(page, `[data-clip="v2-${clips}-2"]`);
  // Its pictures are made once.
  await new Promise((resolve) => setTimeout(resolve, 5000));
  const box = (await (await frame.$(`[data-clip="v2-${clips}-2"]`))!.boundingBox())!;
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
  await page.mouse.move(x, y);
  await page.mouse.down();
  // The sines start at 0, so the drag begins where the button went down and swings 60 pixels
  // sideways and 30 up and down.
  const { median, p95, p99, worst } = await measureFrames(frame, () =>
    paced(240, (index) => page.mouse.move(x + 60 * Math.sin(index / 12), y + 30 * Math.sin(index / 30))),
  );
  await page.mouse.up();
  const told = Object.entries({ median, p95, p99, worst }).map(
    ([name, time]) => `${name} ${time.toFixed(1)} ms`,
  );
  console.log(`${String(clips).padStart(4)} clips: ${told.join(', ')}`);
  await page.click('[data-action-ui-id="canvas.plugin-editor-chrome.close"]');
  await page.waitForSelector('[data-action-ui-id="canvas.plugin-editor-host.root"]', { hidden: true });
}
// What was set up last is taken down first.
for (const end of ends.reverse()) await end();
