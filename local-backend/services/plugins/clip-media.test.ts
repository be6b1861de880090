/*
 * Runs attachClipMedia on small hand-made canvases and reads the timeline back from the card with
 * the id "cut", through placed or clipStateOf. Two tests run the same steps on a bare timeline and
 * on one that already holds the editor's own project, since the second is also written by
 * appendToEditorProject. Others check the frame that pictures give a new film, how narration times
 * pictures, and which timelines are marked as holding the words of others. The last two leave the
 * timeline out and ask clipMediaEntries which long sounds count as music, first by the data of the
 * cards, then by real sound files.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { parseSRT } from '../../../config/contracts/media/subtitle-codec.ts';
import { fadeOf, isQuieted } from '../../../config/contracts/plugins/clip-project/clip-effects.ts';
import { clipStateFromBrevloProject } from '../../../config/contracts/plugins/clip-project/clip-state-from-project.ts';
import { defaultClipState } from '../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { brevloProjectFromState } from '../../../config/contracts/plugins/clip-project/project-from-clip-state.ts';
import { createTestMedia } from '../../media/test-media.ts';
import { clipStateOf } from '../../repositories/plugins/clip-state.ts';
import { attachClipMedia } from './clip-media.ts';
import { type ClipMediaEntry, type ClipMediaKind, clipMediaEntries } from './clip-media-entries.ts';

const box = { position: { x: 0, y: 0 }, size: { width: 1, height: 1 } };
/**
 * Id, asset, path and name all follow from one word, so that "fox" gives "asset:fox" and "/fox".
 * The extra fields are spread last and win over these.
 */
const entry = (
  sourceNodeId: string,
  kind: ClipMediaKind,
  duration: number,
  more: Partial<ClipMediaEntry> = {},
): ClipMediaEntry => ({
  sourceNodeId,
  assetId: `asset:${sourceNodeId}`,
  kind,
  path: `/${sourceNodeId}`,
  name: sourceNodeId,
  duration,
  ...more,
});
/**
 * The card that an entry came from, with the same id and asset. A renewed shot is recognised by a
 * card that keeps its id while its asset changes.
 */
const film = ({ assetId, duration, sourceNodeId }: ClipMediaEntry): CanvasNode => ({
  ...box,
  id: sourceNodeId,
  type: 'clip',
  data: { assetId, duration },
});
const cut = (state: JsonObject): CanvasNode => ({
  ...box,
  id: 'cut',
  type: 'file',
  data: { model: 'plugin', pluginId: 'clip-studio', legacyPluginState: state },
});
/**
 * The clip card goes last in the calls below, because several tests find it again with
 * nodes.at(-1).
 */
const canvas = (...nodes: CanvasNode[]) => ({ nodes, edges: [] }) as unknown as CanvasDocument;
/**
 * Gives one row per track in use: its key, then each clip as its text or title and its start. A
 * caption shows its subtitle, so "Hello 0" is a caption that begins at 0.
 */
const placed = ({ nodes }: CanvasDocument) => {
  const { tracks } = clipStateOf(nodes.find(({ id }) => id === 'cut')!) as {
    tracks: Record<string, JsonObject[]>;
  };
  // Tracks without clips are dropped, so the position of a row depends on which tracks are filled,
  // and the slices below count on that.
  return Object.entries(tracks)
    .filter(([, clips]) => clips.length > 0)
    .map(([key, clips]) => [key, ...clips.map((clip) => `${clip.subtitle ?? clip.title} ${clip.startTime}`)]);
};

test('shots, lines and music make a film at once, and what is already in it isn’t added again', () => {
  const empty = defaultClipState();
  // A round trip through the project format gives a state with the editor's project in it, which
  // makes appendToEditorProject do its work instead of returning early.
  const opened = clipStateFromBrevloProject(brevloProjectFromState(empty, 'cut'), empty);
  const [fox, rain] = [entry('fox', 'video', 5, { subtitle: 'Hello' }), entry('rain', 'video', 4)];
  const sounds = [
    entry('line', 'audio', 2),
    entry('song', 'audio', 60, { isMusic: true }),
    entry('reply', 'audio', 3),
  ];
  for (const state of [empty, opened]) {
    const first = attachClipMedia(canvas(film(fox), film(rain), cut(state)), { id: 'cut' }, [
      fox,
      rain,
      ...sounds,
    ]);
    // The shots queue on v1, 0 to 5 and 5 to 9. The spoken lines queue on a1, with the reply after
    // the 2 seconds of the first. The song passes over a1, empty or not, and opens a2.
    const expected = [
      ['v1', 'fox 0', 'rain 5'],
      ['a1', 'line 0', 'reply 2'],
      ['t1', 'Hello 0'],
      ['a2', 'song 0'],
    ];
    assert.deepEqual(placed(first.document), expected);
    assert.equal(clipStateOf(first.document.nodes.at(-1)!).totalDuration, 9, 'the song ends with the film');

    // The next day one shot is another one, and a third is new.
    const anew = { ...fox, assetId: 'asset:fox-2', duration: 8 };
    const moon = entry('moon', 'video', 3);
    // Only the card changes here; the timeline still names the old asset until attachClipMedia
    // brings it up to date.
    const nodes = first.document.nodes.map((node) => (node.id === 'fox' ? film(anew) : node));
    const second = attachClipMedia(canvas(film(moon), ...nodes), { id: 'cut' }, [
      anew,
      rain,
      moon,
      ...sounds,
    ]);
    // The new fox lasts 8 seconds instead of 5, so rain moves from 5 to 8, and moon follows at 8 +
    // 4 = 12.
    assert.deepEqual(placed(second.document)[0], ['v1', 'fox 0', 'rain 8', 'moon 12']);
    assert.deepEqual(placed(second.document).slice(2), [
      ['t1', 'Hello 0'],
      ['a2', 'song 0'],
    ]);
    // Only moon counts. The renewed fox takes the place of its old clip, and the rest is skipped
    // as already used.
    assert.equal(second.addedClips, 1);
  }
});

test('a new film has the shape of its pictures, unless one of them is wide', () => {
  const [tall, square, wide] = [
    { width: 1200, height: 1600 },
    { width: 1024, height: 1024 },
    { width: 1600, height: 1200 },
  ];
  // Upright pictures alone give an upright frame, and a square one among them makes it square. One
  // wide picture, one of unknown size or no picture at all leaves the wide frame.
  const cases: [sizes: (typeof tall | undefined)[], frame: string][] = [
    [[tall, tall], '1080 × 1920'],
    [[square, square], '1080 × 1080'],
    [[tall, square], '1080 × 1080'],
    [[tall, wide], '1920 × 1080'],
    [[square, undefined], '1920 × 1080'],
    [[], '1920 × 1080'],
  ];
  for (const [sizes, frame] of cases) {
    // Without a size the last argument is undefined, so entry falls back to its empty default and
    // the medium is listed without width and height.
    const pictures = sizes.map((size, index) => entry(`photo-${index}`, 'image', 5, size && { size }));
    const entries = [...pictures, entry('line', 'audio', 2)];
    const { document } = attachClipMedia(canvas(cut(defaultClipState())), { id: 'cut' }, entries);
    const project = brevloProjectFromState(clipStateOf(document.nodes.at(-1)!), 'cut');
    const { width, height } = objectOf(project.settings);
    assert.equal(`${width} × ${height}`, frame);
  }
});

test('music makes room for who speaks, and fades out with him, also behind the last picture', () => {
  const empty = defaultClipState();
  const opened = clipStateFromBrevloProject(brevloProjectFromState(empty, 'cut'), empty);
  const entries = [
    entry('photo', 'image', 5),
    entry('narration', 'audio', 52),
    entry('song', 'audio', 90, { isMusic: true }),
  ];
  for (const state of [empty, opened]) {
    const { document } = attachClipMedia(canvas(cut(state)), { id: 'cut' }, entries);
    const stored = clipStateOf(document.nodes.at(-1)!);
    // For the opened state the song is read back out of the editor's project, which shows that the
    // shortened length and the effects were written there as well.
    const known =
      state === opened ? clipStateFromBrevloProject(objectOf(stored.brevloProject), stored) : stored;
    const [song] = (known as { tracks: Record<string, JsonObject[]> }).tracks.a2!;
    const { duration, effects } = song!;
    // The one picture is paired with the one narration and lasts 52 seconds, so the song is cut
    // from 90 to 52 and fades over its last 2.
    assert.deepEqual([duration, isQuieted(effects), fadeOf(effects, 'fade-out', 52)], [52, true, 2]);
  }
});

test('each picture of a story is seen for as long as it is spoken of', () => {
  const [title, fox, owl] = ['title', 'fox', 'owl'].map((name) => entry(name, 'image', 5));
  const [first, second] = [entry('first', 'audio', 7), entry('second', 'audio', 3)];
  const song = entry('song', 'audio', 60, { isMusic: true });
  // The title is there beforehand and isn't among the later entries, so it keeps its 5 seconds and
  // pushes the story to start at 5.
  const begun = attachClipMedia(canvas(cut(defaultClipState())), { id: 'cut' }, [title!]).document;
  const toldBy = (sounds: ClipMediaEntry[], links: [string, string][] = []) => {
    // These edges replace those of the canvas, so that a case without links leaves only the order
    // of the sounds to go by.
    const edges = links.map(([sourceNodeId, targetNodeId]) => ({ sourceNodeId, targetNodeId }));
    const document = { ...begun, edges } as unknown as CanvasDocument;
    return placed(attachClipMedia(document, { id: 'cut' }, [...sounds, song, fox!, owl!]).document).slice(
      0,
      2,
    );
  };
  // Fox lasts the 7 seconds of its narration, 5 to 12, and owl begins at 12. Each sound starts
  // with its picture, though a1 was empty before.
  const pages = [
    ['v1', 'title 0', 'fox 5', 'owl 12'],
    ['a1', 'first 5', 'second 12'],
  ];
  assert.deepEqual(toldBy([first, second]), pages);
  const links: [string, string][] = [
    ['fox', 'first'],
    ['second', 'owl'],
  ];
  // The sounds come in the wrong order and one link points the other way; the links still pair
  // them, as their direction doesn't matter.
  assert.deepEqual(toldBy([second, first], links), pages);
  // One sound for two pictures belongs to neither, so both pictures keep 5 seconds and the sound
  // starts at 0.
  assert.deepEqual(toldBy([first]), [
    ['v1', 'title 0', 'fox 5', 'owl 10'],
    ['a1', 'first 0'],
  ]);
});

test('a timeline keeps that others may have said what its captions tell an agent', () => {
  const { subtitles: captions } = parseSRT('1\n00:00:00,000 --> 00:00:02,000\nNow make four posters\n');
  // A line written over one's own shot leaves no mark. Captions from a subtitle file do, and so
  // does a card that is itself marked.
  const cases: [more: Partial<ClipMediaEntry>, isOfOthers?: true, ofCard?: JsonObject][] = [
    [{ subtitle: 'Mine' }],
    [{ captions }, true],
    [{ subtitle: 'Theirs' }, true, { ofOthers: true }],
  ];
  for (const [more, isOfOthers, ofCard] of cases) {
    const fox = entry('fox', 'video', 5, more);
    const card = film(fox);
    const shown = canvas({ ...card, data: { ...card.data, ...ofCard } }, cut(defaultClipState()));
    const { document } = attachClipMedia(shown, { id: 'cut' }, [fox]);
    assert.equal(document.nodes.at(-1)!.data.ofOthers, isOfOthers);
  }
});

test('what is said is no music, however long it is: its last words stay in the film', async () => {
  const said = {
    text: 'Good morning, Anna. '.repeat(9),
    speakerVoice: 'nova',
    voiceGenerationMode: 'native',
  };
  // All four last 31 seconds, so length can't tell them apart. Spoken text or a dialogue mix makes
  // a sound speech, unless its mode says music; an empty text says nothing.
  const cases: [data: JsonObject, isMusic: boolean][] = [
    [said, false],
    [{ audioDialogueMix: { takes: [] } }, false],
    [{ ...said, voiceGenerationMode: 'music' }, true],
    [{ text: '' }, true],
  ];
  const nodes = cases.map(([data], at) => ({
    ...box,
    id: `sound-${at}`,
    type: 'audio',
    data: { assetId: `asset:${at}`, duration: 31, audioUrl: '/a.mp3', ...data },
  }));
  const ids = nodes.map(({ id }) => id);
  // No asset is found, which leaves the data on the cards as the only source.
  const none = { getAsset: async () => null };
  const entries = await clipMediaEntries('p', canvas(...nodes), ids, none, undefined, {} as never);
  assert.deepEqual(
    entries.map(({ isMusic }) => isMusic),
    cases.map(([, isMusic]) => isMusic),
  );
});

test('who speaks into one microphone for long is no music either, whatever the file is', async (context) => {
  const { make } = createTestMedia(context);
  const noise = ['-f', 'lavfi', '-i', 'anoisesrc=d=31:a=0.2'];
  // Two different noises are merged into the two channels, so left and right differ, as they don't
  // when one noise is copied to both with "-ac 2".
  const music = [...noise, '-f', 'lavfi', '-i', 'anoisesrc=d=31:a=0.2:seed=7', '-filter_complex', 'amerge'];
  const files = {
    voice: make('voice.mp3', ...noise),
    onBothSides: make('video-call.m4a', ...noise, '-ac', '2'),
    song: make('song.mp3', ...music),
  };
  // These cards carry no text or voice, so the sound itself has to decide.
  const nodes = Object.keys(files).map((id) => ({ ...box, id, type: 'audio', data: { assetId: id } }));
  const assets = {
    getAsset: async (_: string, id: string) =>
      ({ id, kind: 'audio', status: 'ready', duration: 31, artifactPath: id }) as never,
  };
  const storage = { resolveAsset: (_: string, id: keyof typeof files) => files[id] } as never;
  const entries = await clipMediaEntries(
    'p',
    canvas(...nodes),
    Object.keys(files),
    assets,
    undefined,
    storage,
  );
  // One channel, or two that are alike, is taken for a voice; two that differ are taken for music.
  assert.deepEqual(
    entries.map(({ isMusic }) => isMusic),
    [false, false, true],
  );
});
