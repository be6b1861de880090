// A story is put in order, timed and rated in place of the canvas; what the clip editor holds follows.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../config/contracts/canvas-document.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { browserCanvas } from './canvas-page.ts';
import { takeShot } from './page-actions.ts';
import { until } from './until.ts';

const { setup, page } = await browserCanvas({ after });
const opened = async () => (await setup.request('/api/projects/default')) as ProjectSnapshot;
const press = (id: string) => page.locator(`[data-action-ui-id="${id}"]`).click();
/**
 * Cards stand in one row, 380 apart and 350 wide, which leaves a gap of 30: index 2 begins at x =
 * 800.
 */
const place = (index: number) => ({
  position: { x: 40 + 380 * index, y: 60 },
  size: { width: 350, height: 260 },
});
/**
 * The ids are what ties things together: the card of a shot names its clip in timelineClipId, and
 * the clip names its entry in the media library. The crop covers the whole duration, so nothing is
 * cut at first.
 */
const clip = (id: string, startTime: number, duration: number) => ({
  id: `clip-${id}`,
  mediaId: `media-${id}`,
  startTime,
  duration,
  cropStart: 0,
  cropEnd: duration,
  title: id,
});
/**
 * Name, start and duration. Each shot begins where the one before it ends: 0 + 2 = 2, then 2 + 3 =
 * 5, and the story ends at 9.
 */
const shots: [string, number, number][] = [
  ['first', 0, 2],
  ['second', 2, 3],
  ['third', 5, 4],
];
/**
 * Six numbers: the starts on the three cards, then the starts of the same shots in the clip
 * editor. Both halves keep the order of the list above, not that of the story, so equal halves
 * mean that canvas and editor agree.
 */
const starts = async () => {
  const { nodes } = (await opened()).document;
  // Throws if one of the cards is gone, so a shot that was deleted by mistake doesn't go
  // unnoticed.
  const times = shots.map(([id]) => nodes.find((node) => node.id === id)!.data.startTime);
  const state = nodes.find(({ id }) => id === 'editor')!.data.legacyPluginState as {
    tracks: { v1: { id: string; startTime: number }[] };
  };
  return [
    ...times,
    ...shots.map(([id]) => state.tracks.v1.find((each) => each.id === `clip-${id}`)!.startTime),
  ];
};

test('a shot is moved, and one undo takes that back', async () => {
  const nodes = [
    ...shots.map(([id, startTime, duration], index) => ({
      id,
      type: 'clip',
      ...place(index),
      data: { clipTitle: id, clipIndex: index + 1, startTime, duration, endTime: startTime + duration },
      meta: { timelineClipId: `clip-${id}` },
    })),
    {
      id: 'editor',
      type: 'file',
      ...place(3),
      data: {
        status: 'ready',
        name: 'cut',
        model: 'plugin',
        viewMode: 'preview',
        pluginId: 'clip-studio',
        pluginVersion: '0.10.2',
        pluginEntry: 'index.html',
        pluginDisplayMode: 'launcher',
        legacyPluginState: {
          tracks: { v1: shots.map((shot) => clip(...shot)) },
          mediaLibrary: shots.map(([id]) => ({ id: `media-${id}`, type: 'video' })),
        },
      },
    },
  ] as CanvasNode[];
  const edit = (document: CanvasDocument) => ({ document: { ...document, nodes } });
  await setup.edit('/api/canvas', edit);
  // With this card selected, the Delete key pressed in the story view would remove it if the
  // canvas behind still took keys.
  await page.locator('[data-node-id="first"]').click();
  await page.waitForSelector('[data-node-id="first"] [data-selected]');
  await press('shell.story-view.timeline');
  await page.waitForSelector('.story-table tbody tr:nth-child(3)');
  // The card below it is out of sight.
  await page.keyboard.press('Delete');
  await takeShot(page, 'story-timeline');
  await page.waitForSelector('[aria-label="上移 third"]:enabled');
  // The second press comes while the first move is being stored.
  await page.evaluate(async () => {
    // Both clicks are on the button of the third shot; the names are those of the shots it passes.
    // The order goes from first, second, third to first, third, second and then to third, first,
    // second. Clicking inside the page keeps the two presses close together.
    for (const _ of ['third', 'second']) {
      document.querySelector<HTMLElement>('[aria-label="上移 third"]')!.click();
      // Gives the page a turn to draw the new order before the button is looked up again.
      await new Promise((drawn) => setTimeout(drawn));
    }
  });
  await until(async () => (await starts())[2] === 0, 'the third in first place');
  // The third shot takes 4 seconds, so the first now starts at 4 and the second at 4 + 2 = 6.
  assert.deepEqual(await starts(), [4, 6, 0, 4, 6, 0]);

  await press('shell.story-view.canvas');
  await press('canvas.undo');
  await until(async () => (await starts())[2] === 2, 'one step back');
  // Only the later of the two moves is taken back: first, third, second. The third starts at 2 and
  // the second at 2 + 4 = 6, in the cards and in the editor alike.
  assert.deepEqual(await starts(), [0, 6, 2, 0, 6, 2]);
});

test('a change in the clip editor alone is named, and one click aligns both', async () => {
  // Shortens the first shot on its card only, from 2 seconds to 1. The editor still holds 2, and
  // this difference is what the align button is there for.
  await setup.edit('/api/canvas', (document: CanvasDocument) => ({
    document: {
      ...document,
      nodes: document.nodes.map((node) =>
        node.id === 'first' ? { ...node, data: { ...node.data, duration: 1, endTime: 1 } } : node,
      ),
    },
  }));
  await press('shell.story-view.timeline');
  await press('shell.story.align');
  await page.waitForFunction(() => !document.querySelector('[data-action-ui-id="shell.story.align"]'));
  const { nodes } = (await opened()).document;
  // The pattern can't cross a closing brace, so the duration has to belong to the clip itself and
  // not to a later one. The comma at its end keeps 1.5 or 10 from passing for 1.
  assert.match(JSON.stringify(nodes.find(({ id }) => id === 'editor')), /"clip-first"[^}]*"duration":1,/);
});

// Goes on with the story as the tests before left it: the first shot lasts 1 second, the second 3
// and the third 4.
test('the shot of the row is cut, and what it says is a caption of the film', async () => {
  await press('shell.story.authority.clip-studio');
  await page.locator('[aria-label="third 字幕"]:enabled').fill('The sea');
  await page.locator('[aria-label="third 保留秒数"]').fill('1.5');
  await page.locator('button::-p-text(缩剪):enabled').click();
  const tracks = async () => {
    const state = (await opened()).document.nodes.find(({ id }) => id === 'editor')!.data.legacyPluginState;
    return (state as { tracks: Record<string, { id: string; duration: number; subtitle?: string }[]> })
      .tracks;
  };
  // Sorted by name, because the track may hold the clips in another order since the third shot was
  // moved.
  const lengths = async () => (await tracks()).v1!.map(({ id, duration }) => `${id} ${duration}`).sort();
  await until(async () => (await lengths()).includes('clip-third 1.5'), 'the shorter shot');
  await takeShot(page, 'story-row');
  assert.deepEqual(await lengths(), ['clip-first 1', 'clip-second 3', 'clip-third 1.5']);
  assert.deepEqual(
    (await tracks()).t1!.map(({ subtitle, duration }) => [subtitle, duration]),
    [['The sea', 1.5]],
  );
});

test('tension is rated, its weakness named, and the review is text for the next card', async () => {
  // The text has two paragraphs, which become the two points of the tension arc. The edge is what
  // brings the text to the card that rates it.
  await setup.edit('/api/canvas', (document: CanvasDocument) => ({
    document: {
      ...document,
      nodes: [
        ...document.nodes,
        {
          id: 'script',
          type: 'text',
          ...place(4),
          data: { title: 'Script', text: 'A quiet sea.\n\nA storm.' },
        },
        { id: 'arc', type: 'story_tension', ...place(5), data: { view: 'tension', title: '戏剧张力' } },
      ],
      edges: [...document.edges, { id: 'edge', sourceNodeId: 'script', targetNodeId: 'arc' }],
    },
  }));
  // Opens the review through an event on the window: with the id of a card for what that card
  // receives, without one for the shots of the story.
  const review = (nodeId?: string) =>
    page.evaluate((card) => {
      const detail = { view: 'tension', nodeId: card };
      window.dispatchEvent(new CustomEvent('fabrio:open-story-review', { detail }));
    }, nodeId);
  const rate = async (shot: string) => {
    const slider = await page.waitForSelector(`[aria-label="${shot} 张力"]`);
    // Keys go to the element in focus. On a slider, End means its highest value, here 100.
    await slider!.focus();
    await page.keyboard.press('End');
  };
  // Two ratings are made in turn, one for the story and one for the card, so that the end of the
  // test can tell whether the second one wiped out the first.
  await review();
  await rate('second');
  await review('arc');
  await rate('A storm.');
  const output = async () =>
    String((await opened()).document.nodes.find(({ id }) => id === 'arc')!.data.outputText ?? '');
  await until(async () => (await output()).includes('最高张力 100｜高潮 A storm.'), 'the saved review');
  await page.waitForSelector('[data-code="ESCALATION_UNPREPARED"]');
  await takeShot(page, 'story-tension');
  const { storyReview } = (await opened()).document;
  // Only the second paragraph was rated; the first stands at 50 without anybody touching it.
  assert.deepEqual(
    storyReview!.tensionArc.points.map(({ shotId, intensity }) => [shotId, intensity]),
    [
      ['input:script:1', 50],
      ['input:script:2', 100],
    ],
  );

  // The review of the card has taken the place of that of the story, whose ratings are there all the same.
  await review();
  // The value is read at once by the next call, which doesn't wait, so the review of the story has
  // to be on the page before.
  await page.waitForSelector('[data-action-ui-id="shell.story.save-tension"]');
  assert.equal(
    await page.$eval('[aria-label="second 张力"]', (slider) => slider.getAttribute('value')),
    '100',
  );

  await setup.edit('/api/canvas', (document: CanvasDocument) => ({
    document: { ...document, canvasLocked: true },
  }));
  // The lock is set from outside while the review is open, and the slider has to follow without a
  // reload.
  await page.waitForSelector('[aria-label="second 张力"]:disabled');
});
