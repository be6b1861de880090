// The agent cuts a film from the films on the canvas, and puts it beside them.
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { AssetImportItem } from '../config/contracts/asset-operations.ts';
import type { CanvasNode } from '../config/contracts/canvas-document.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { applicationCanvas } from './canvas-page.ts';
import { chooseStandIn, heardOf, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';
import { editorFrame } from './film-setup.ts';
import { changeCanvas, nodesOf, openedProject, storeEdit } from './stored-edit.ts';
import { until } from './until.ts';

/**
 * A clip as the tool answers tell it to the model. Both times are seconds on the timeline, so a
 * clip from 1 to 3 lasts two seconds.
 */
interface Told {
  clipId: string;
  fromSec: number;
  toSec: number;
}

const media = createTestMedia({ after });
/**
 * One endpoint, application and project serve the whole file, and the tests build on one another
 * in order: the second and third still look up the answer to the call "again" that the first one
 * made.
 */
const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const shared = await applicationCanvas({ after });
const { setup } = shared;
/**
 * It is reassigned when the application is killed and started anew. The helpers below read the
 * variable when they are called, so they follow to the new page.
 */
let { page } = shared;

/**
 * Fails with the whole answer as its message when the tool call did not succeed; otherwise the
 * result is JSON text and comes back parsed. A call that is meant to be refused has to be read
 * with heardOf instead.
 */
const heard = (callId: string) => {
  const answer = heardOf(endpoint, callId);
  assert.ok(answer.ok, JSON.stringify(answer));
  return JSON.parse(answer.result);
};

/**
 * The lock of a track is kept twice, here and in trackStates. Whoever changes one has to change
 * the other.
 */
interface EditorTrack {
  id: string;
  locked: boolean;
}

interface Timeline {
  brevloProject: { timeline: { tracks: EditorTrack[] } };
  tracks: { v1: { startTime: number; duration: number; transition: string }[] };
  transitions: object[];
  trackStates: { v1: { locked: boolean } };
}

/** As its own editor would change it. */
const changeTimeline = (change: string): Promise<Timeline> =>
  page.evaluate(async (source) => {
    // This function runs inside the page and can reach nothing of the test except the string it is
    // given.
    const { projectOpen, pluginStateBaseline, pluginCommitState } = window.localBackend!;
    // What the agent has made may come to the canvas at the same time.
    for (let tries = 0; tries < 50; tries += 1) {
      // Read anew on each try, so that after a refused commit the change is made to the newest
      // state and not to the one that was refused.
      const { document } = await projectOpen!({ projectId: 'default' });
      const card = (document.nodes as CanvasNode[]).find(({ data }) => data.pluginId === 'clip-studio')!;
      const state = structuredClone(card.data.legacyPluginState) as unknown as Timeline;
      // An empty word is the way to read the timeline: it returns before anything is committed.
      if (source === '') return state;
      // "lock" toggles the lock of v1, so a second call opens it again. "lengthen" moves the start
      // of the last clip to 600 seconds. Any other word, such as "trim", shortens the first clip
      // to half a second.
      if (source === 'lock') {
        const track = state.brevloProject.timeline.tracks.find(({ id }) => id === 'v1')!;
        track.locked = !track.locked;
        state.trackStates.v1 = { locked: track.locked };
      } else if (source === 'lengthen') state.tracks.v1.at(-1)!.startTime = 600;
      else state.tracks.v1[0]!.duration = 0.5;
      const place = { projectId: 'default', pluginId: 'clip-studio', nodeId: card.id };
      // The commit names the state it was made against. An answer that is not ok sends the loop
      // round again, and after fifty tries the helper throws.
      const baseline = await pluginStateBaseline!(place);
      const answer = await pluginCommitState!({ ...place, baseline, state });
      if (answer.ok) return state;
    }
    throw new Error('The timeline was changed by somebody else each time.');
  }, change);

/**
 * The import carries the revision of the project as it was just opened, which is why opening and
 * importing are handed over as two separate steps.
 */
const importAll = (items: AssetImportItem[]) =>
  storeEdit(
    () => openedProject(page),
    ({ projectId, revision: expectedRevision }) =>
      page.evaluate((asked) => window.localBackend!.projectImportAssets!(asked), {
        ...{ projectId, expectedRevision },
        items,
      }),
  );

/**
 * Clip ids are left out, so that two readings of the timeline can be compared by their times
 * alone.
 */
const timesIn = (callId: string) => heard(callId).clips.map(({ fromSec, toSec }: Told) => [fromSec, toSec]);

test('three films become one with a title, and a cut is taken back', async () => {
  // The films last 1, 2 and 3 seconds. Laid end to end they must fill 0 to 1, 1 to 3 and 3 to 6,
  // so a wrong order or a gap shows in the times.
  const items = ['sea', 'fox', 'owl'].map((nodeId, index): AssetImportItem => {
    const sourcePath = media.film(`${nodeId}.mp4`, { seconds: index + 1 });
    return { kind: 'video', nodeId, sourcePath, position: { x: 0, y: index * 230 } };
  });
  await importAll(items);
  // The server begins anew with the chosen service: the films stay to be seen.
  await chooseStandIn(page, endpoint);
  // readyState is 0 until something is known of the film, so the first truthy value means that at
  // least its metadata has been loaded.
  await page.waitForFunction(() => document.querySelector('video')?.readyState);
  await openChat(page);
  const sourceNodeIds = ['sea', 'fox', 'owl'];
  // The answers of the model are queued before the user speaks. Two are tool calls, whose last
  // argument is the id under which heard finds what the tool returned, and the third is what the
  // chat shows at the end.
  endpoint.play(
    toolCall('plugin.instantiate', { pluginId: 'clip-studio', sourceNodeIds }, 'placed'),
    toolCall('project.get', {}, 'read'),
    { pieces: ['They lie on the timeline.'] },
  );
  await sayInChat(page, '把这三段视频剪成一条片子');
  await seenInChat(page, 'They lie on the timeline.');
  heard('placed');
  assert.deepEqual(timesIn('read'), [
    [0, 1],
    [1, 3],
    [3, 6],
  ]);

  const [clipAId, clipBId] = heard('read').clips.map((clip: Told) => clip.clipId);
  // The second clip goes from two seconds to one, so the third has to start at 2 instead of 3 and
  // the film ends at 5 instead of 6.
  const operations: object[] = [
    { type: 'add_transition', clipAId, clipBId, kind: 'crossfade', durationSec: 0.4 },
    // What comes after it moves along.
    { type: 'trim_clip', clipId: clipBId, durationSec: 1 },
    { type: 'add_text', text: 'Sea', atSec: 0, durationSec: 1 },
  ];
  // with() returns a copy in which the title is replaced by this split of an unknown clip. The two
  // valid operations before it must be rolled back too, and the untouched list then goes through
  // as the call "cut".
  const never = { type: 'split_clip', clipId: 'nobody', atSec: 1 };
  endpoint.play(
    toolCall('project.edit', { description: '剪短中段', operations: operations.with(2, never) }, 'refused'),
    toolCall('project.edit', { description: '剪短中段，加上标题', operations }, 'cut'),
    toolCall('project.export', {}, 'film'),
    { pieces: ['The film is there.'] },
  );
  await sayInChat(page, '中间一段剪短到一秒，加上标题，然后导出成片');
  await seenInChat(page, 'The film is there.');
  assert.match(JSON.stringify(heardOf(endpoint, 'refused')), /rolled back.*no clip is called nobody/);
  // Nothing in the batch may be exempt from undo, because the whole of it is taken back further
  // down.
  assert.deepEqual(heard('cut').nonUndoable, []);
  const { tracks, transitions } = await changeTimeline('');
  // The crossfade belongs in the list of transitions. If a clip carried it as well, the same fade
  // would be there twice.
  const fades = tracks.v1.filter(({ transition }) => transition !== 'cut');
  assert.deepEqual([transitions.length, fades.length], [1, 0], 'it fades once');
  const film = heard('film');
  const made = (await nodesOf(page)).find(({ id }) => id === film.nodeId)!;
  assert.equal(made.type, 'video');
  // 1 + 1 + 3 seconds make 5: the crossfade of 0.4 seconds takes nothing off the length.
  assert.deepEqual([made.data.duration, made.data.title], [5, '成片.mp4']);

  // The film is brought into sight by itself. Its editor may be open meanwhile.
  const plays = (id: string) =>
    document.querySelector<HTMLVideoElement>(`[data-node-id="${id}"] video`)?.readyState === 4;
  // The function runs in the page, so the id of the node is passed as an argument. A readyState of
  // 4 means that enough is loaded to play through.
  await page.waitForFunction(plays, {}, film.nodeId);
  // Brings the whole canvas into view, since the timeline card has to be visible before its
  // launcher can be clicked.
  await page.click('[aria-label="适应全部节点"]');
  await page.locator('[data-action-ui-id="canvas.plugin-node.open-launcher"]').click();
  const editor = await (await page.waitForSelector('.clip-editor iframe'))!.contentFrame();
  // The title is an option in the editor just like the three clips, so more than three means that
  // it has arrived, and exactly three later that it is gone.
  const shown = () => editor.$$eval('[role="option"]', (clips) => clips.map(({ ariaLabel }) => ariaLabel));
  await until(async () => (await shown()).length > 3, 'the clips and the title');
  endpoint.play(
    toolCall('project.history', { action: 'undo' }, 'undone'),
    toolCall('project.get', { view: 'clips' }, 'again'),
    { pieces: ['It is as it was.'] },
  );
  await sayInChat(page, '撤销刚才的剪辑');
  await seenInChat(page, 'It is as it was.');
  heard('undone');
  // One undo has to take back the transition, the trim and the title together, because they were
  // made in one edit. The clips are then back at 0, 1 and 3 seconds.
  assert.deepEqual(timesIn('again'), timesIn('read'));
  await until(async () => (await shown()).length === 3, 'the editor without the title');

  await editor.locator('button::-p-text(导出)').click();
  await editor.locator('[role="dialog"] button::-p-text(导出视频)').click();
  // This export is made by the editor itself. The film the agent exported does not count here,
  // since its id begins with agent_clip_export_.
  await until(
    async () => (await nodesOf(page)).some(({ id }) => id.startsWith('export_')),
    'the exported film',
  );
});

test('pauses are cut out of a recording, and frames show what the film will show', async () => {
  // The recording is 2 seconds of tone, 1 of silence, 1 of tone, 1 of silence and 1 of tone, six
  // in all. With both pauses gone, pieces of 2, 1 and 1 seconds must be left.
  const tone = (seconds: number) => `sine=440:d=${seconds}`;
  const silence = 'anullsrc=r=44100:cl=mono,atrim=duration=1';
  const parts = [tone(2), silence, tone(1), silence, tone(1)];
  // Each part becomes an ffmpeg input of its own, made by a filter instead of a file. The concat
  // filter then joins the five as one audio stream without video.
  const inputs = parts.flatMap((part) => ['-f', 'lavfi', '-i', part]);
  const joined = ['-filter_complex', `concat=n=${parts.length}:v=0:a=1`];
  const sourcePath = media.make('speech.wav', ...inputs, ...joined);
  await importAll([{ kind: 'audio', nodeId: 'speech', sourcePath, position: { x: 0, y: 400 } }]);
  // The recording is named by its node on the canvas, with "node:" before the id, and lands at the
  // start of a1 below the three films.
  const placed = { type: 'import_media', assetId: 'node:speech', trackId: 'a1', atSec: 0 };
  endpoint.play(toolCall('project.edit', { description: '放入录音', operations: [placed] }, 'voice'), {
    pieces: ['It is there.'],
  });
  await sayInChat(page, '把录音放到时间线上');
  await seenInChat(page, 'It is there.');
  const [clipId] = heard('voice').affectedClipIds;
  const cut = { type: 'cut_silences', clipId };
  // v1 is locked before the pauses are cut from a1, so that there is a track which the cut must
  // leave in place.
  await changeTimeline('lock');
  endpoint.play(
    toolCall('project.edit', { description: '剪掉停顿', operations: [cut] }, 'paced'),
    toolCall('project.get', { trackId: 'a1' }, 'pieces'),
    toolCall('project.get', { trackId: 'v1' }, 'locked'),
    toolCall('project.snapshot', { times: [0, 99], maxDim: 320 }, 'frames'),
    { pieces: ['No pause is left.'] },
  );
  await sayInChat(page, '把停顿剪掉，再看看开头和结尾的画面');
  await seenInChat(page, 'No pause is left.');
  assert.match(heard('paced').results[0].detail, /^cut 2 silence/);
  // Where a pause is found to begin and end need not fall on a whole second, hence the rounding.
  const lengths = heard('pieces').clips.map(({ fromSec, toSec }: Told) => Math.round(toSec - fromSec));
  assert.deepEqual(lengths, [2, 1, 1]);
  assert.deepEqual(timesIn('locked'), timesIn('again'), 'a locked track stays');
  // Opens v1 again, because the next test trims and deletes clips on it.
  await changeTimeline('lock');
  const { frames } = heard('frames');
  // A time past the end is brought back to just before it: 99 becomes 5.999 in a film of 6
  // seconds. The films lie, so the largest side of 320 is the width.
  assert.deepEqual(
    frames.map(({ atSec, width }: { atSec: number; width: number }) => [atSec, width]),
    [
      [0, 320],
      [5.999, 320],
    ],
  );
});

test('what the user trims while an edit waits for his word stands, and the edit is refused', async () => {
  // The undo in the first test left this clip in place, so its id from that reading is still good.
  const [clip] = heard('again').clips;
  const operations = [{ type: 'delete_clip', clipId: clip.clipId }];
  endpoint.play(toolCall('project.edit', { description: '删掉第一段', operations }, 'late'));
  await sayInChat(page, '删掉时间线上的第一段');
  // The edit has to be waiting for approval before the trim. Made earlier, the trim would simply
  // be part of what the edit starts from.
  await page.waitForSelector('[data-action-ui-id="chat.approval-once"]:enabled');
  await changeTimeline('trim');
  await page.click('[data-action-ui-id="chat.approval-once"]');
  await seenInChat(page, '工程画布内容已变化');
  endpoint.play(toolCall('project.get', { view: 'clips', trackId: 'v1' }, 'kept'), {
    pieces: ['As you left it.'],
  });
  await sayInChat(page, '时间线现在怎么样？');
  await seenInChat(page, 'As you left it.');
  // The half second is the user's trim. That the clip is there at all shows that the deletion was
  // not carried out.
  assert.deepEqual(timesIn('kept')[0], [0, 0.5]);

  // What else happens on the canvas meanwhile stops nothing.
  endpoint.play(toolCall('project.edit', { description: '删掉第一段', operations }, 'gone'), {
    pieces: ['It is gone.'],
  });
  await sayInChat(page, '还是删掉时间线上的第一段');
  await page.waitForSelector('[data-action-ui-id="chat.approval-once"]:enabled');
  // This moves the card of a film and leaves the timeline card alone, so the approval below has to
  // be honoured, unlike the one after the trim.
  await changeCanvas(page, ({ nodes }) => ({
    nodes: nodes.map((each) => (each.id === 'sea' ? { ...each, position: { x: -900, y: 0 } } : each)),
  }));
  await page.click('[data-action-ui-id="chat.approval-once"]');
  await seenInChat(page, 'It is gone.');
  assert.deepEqual(heard('gone').affectedClipIds, [clip.clipId]);
});

test('a reply that is nothing but edits of the timeline is carried out', async () => {
  // The reply is plain text and no tool call. Here an operation is named by "op", while the
  // operations of project.edit use "type".
  const batch = { timelineOperations: [{ op: 'add_marker', atSec: 1, label: 'Here' }] };
  endpoint.play({ pieces: [JSON.stringify(batch)] });
  await sayInChat(page, '在一秒处加一个标记');
  await seenInChat(page, '时间线操作已应用。');
  assert.match(JSON.stringify(await changeTimeline('')), /"label":"Here"/);
});

test('an application that is taken away while it renders leaves no half film, and makes a whole one later', async () => {
  const exports = join(setup.folder, 'profile', 'Fabrio', 'projects', 'default', 'exports');
  // Counts the films that the agent exported. Those from the editor's own export button have
  // another prefix and stay out.
  const films = async () =>
    (await nodesOf(page)).filter(({ id }) => id.startsWith('agent_clip_export_')).length;
  const before = await films();
  // So large a picture at 60 frames a second keeps the renderer busy long enough for the
  // unfinished file to be noticed and the application killed in the middle.
  const large = { width: 3840, height: 2160, fps: 60 };
  endpoint.play(toolCall('project.export', large, 'lost'));
  await sayInChat(page, '导出一版最清晰的成片');
  await until(
    () => readdirSync(exports).some((name) => name.endsWith('.tmp.mp4')),
    'the half film',
    async () => heardOf(endpoint, 'lost'),
  );
  // The kill comes as soon as the unfinished file is seen, while the tool call still has no
  // result.
  await setup.kill();
  // The request goes on where it was, and its model hears that nobody knows how the export ended.
  endpoint.play({ pieces: ['It was cut off.'] });
  page = await setup.start();
  await openChat(page);
  await seenInChat(page, '结果待核对');
  await seenInChat(page, 'It was cut off.');
  assert.equal(await films(), before);
  endpoint.play(toolCall('project.export', {}, 'whole'), { pieces: ['Now it is there.'] });
  await sayInChat(page, '再导出一次');
  await seenInChat(page, 'Now it is there.');
  heard('whole');
  // Exactly one more: the export that was cut off must not turn up later beside the new one.
  assert.equal(await films(), before + 1);
  // Neither the killed render nor the finished one may leave its temporary file behind.
  assert.deepEqual(
    readdirSync(exports).filter((name) => name.includes('.tmp.')),
    [],
  );
});

test('an editor that plays goes on where it was, and what its user has done there can be taken back', async () => {
  // It may have been opened for the export.
  if (!(await page.$('[data-action-ui-id="canvas.plugin-editor-chrome.close"]'))) {
    await page.click('[aria-label="适应全部节点"]');
    await page.locator('[data-action-ui-id="canvas.plugin-node.open-launcher"]').click();
  }
  // Long enough to be played until the agent has looked.
  await changeTimeline('lengthen');
  const frame = await editorFrame(page);
  const playhead = () =>
    frame.$eval('[role="slider"][aria-label="播放头"]', (slider) =>
      Number(slider.getAttribute('aria-valuenow')),
    );
  // The last clip is three seconds long and now starts at 600, so the slider should end at about
  // 603. Matching the first two digits waits for the editor to take up the change.
  await until(async () => (await frame.$('[role="slider"][aria-valuemax^="60"]')) !== null, 'the long film');
  await frame.locator('[aria-label="播放"]').click();
  // until hands back the first truthy value, and 0 is not one. So this is a position after the
  // start, which proves that the film is running.
  const before = await until(playhead, 'the film that plays');
  endpoint.play(toolCall('project.snapshot', { times: [0] }, 'look'), { pieces: ['I see.'] });
  await sayInChat(page, '看看时间线开头的画面');
  await seenInChat(page, 'I see.');
  assert.match(heard('look').detail, /playback was paused/);
  // The pause button can be clicked only if the film plays again after the snapshot. The playhead
  // must also be further on, and not back at 0 where the frame was taken.
  await frame.locator('[aria-label="暂停"]').click();
  assert.ok((await playhead()) > before);

  const start = async () => (await changeTimeline('')).tracks.v1[0]!.startTime;
  const first = await start();
  await frame.locator('[data-track="v1"] [role="option"]').click();
  await page.keyboard.down('Alt');
  await page.keyboard.press('ArrowRight');
  await page.keyboard.up('Alt');
  // Waits for the stored state, not for the picture in the editor, since the undo below works on
  // what is stored.
  await until(async () => (await start()) > first, 'the clip that was moved');
  endpoint.play(toolCall('project.history', { action: 'undo' }, 'back'), { pieces: ['It is back.'] });
  await sayInChat(page, '撤销我刚才在时间线上的移动');
  await seenInChat(page, 'It is back.');
  // One step is enough for the move, and the start of the clip is then exactly what it was before
  // the keys were pressed.
  assert.equal(heard('back').detail, 'undo ×1');
  await until(async () => (await start()) === first, 'the clip where it was');
});

test('three films in three shapes are not put together before somebody says how large', async () => {
  // Lying, upright and square: no two share a shape, so the films do not settle the shape of the
  // result. The keys serve as node ids and file names.
  const sizes = { lying: '320x180', upright: '180x320', square: '240x240' };
  const items = Object.entries(sizes).map(([nodeId, size], index): AssetImportItem => {
    const sourcePath = media.film(`${nodeId}.mp4`, { size });
    return { kind: 'video', nodeId, sourcePath, position: { x: 1500, y: index * 230 } };
  });
  await page.click('[data-action-ui-id="canvas.plugin-editor-chrome.close"]');
  // The old timeline goes, so that the new films get one of their own. The links are cleared with
  // it, as some could lead to the removed card.
  await changeCanvas(page, ({ nodes }) => ({
    nodes: nodes.filter(({ data }) => data.pluginId !== 'clip-studio'),
    edges: [],
  }));
  await importAll(items);
  const sourceNodeIds = Object.keys(sizes);
  endpoint.play(toolCall('plugin.instantiate', { pluginId: 'clip-studio', sourceNodeIds }, 'shapes'), {
    pieces: ['They lie there.'],
  });
  await sayInChat(page, '把这三段视频剪成一条片子');
  await seenInChat(page, 'They lie there.');
  heard('shapes');
  const exports = join(setup.folder, 'profile', 'Fabrio', 'projects', 'default', 'exports');
  // Compared again at the end: the export has to be refused before it writes anything, even a
  // temporary file.
  const before = readdirSync(exports);
  endpoint.play(toolCall('project.export', {}, 'shapeless'), { pieces: ['How large?'] });
  await sayInChat(page, '导出成片');
  await seenInChat(page, 'How large?');
  assert.match(JSON.stringify(heardOf(endpoint, 'shapeless')), /say width and height of the film/);
  assert.deepEqual(readdirSync(exports), before);
});
