import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AudioDialogueLine } from '../../../config/contracts/media/dialogue-draft.ts';
import { newDialogueDraft, newLine } from '../draft/script-edits.ts';
import { layoutDialogueTimeline } from './timeline-layout.ts';

const tracks = ['one', 'two'].map((id) => ({ id, label: id, height: 72 }));
type Given = Partial<AudioDialogueLine> & { long: number };

/** Each line as start and end. */
function placed(...given: Given[]): number[][] {
  const lines = given.map(({ long: _, ...line }, at) =>
    newLine({ id: `l${at}`, trackId: 'one', pauseMs: 0, ...line }),
  );
  const length = ({ id }: AudioDialogueLine) => given[Number(id.slice(1))]!.long;
  const draft = { ...newDialogueDraft(), tracks, lines };
  return layoutDialogueTimeline(draft, length).map(({ startMs, endMs }) => [startMs, endMs]);
}

test('lines follow one another, and never lie over each other on one track', () => {
  const cases: [lines: Given[], placed: number[][]][] = [
    [
      [{ long: 500, pauseMs: 100 }, { long: 300 }],
      [
        [0, 500],
        [600, 900],
      ],
    ],
    [
      [
        { long: 2000, startMs: 0, pauseMs: 300 },
        { long: 500, startMs: 100 },
      ],
      [
        [0, 2000],
        [2300, 2800],
      ],
    ],
    [
      [
        { long: 2000, startMs: 0 },
        { long: 500, startMs: 100, trackId: 'two' },
      ],
      [
        [0, 2000],
        [100, 600],
      ],
    ],
    // The second waits for its track, and the third for the second, though its own track is free.
    [
      [{ long: 2000 }, { long: 500, startMs: 100, pauseMs: 50 }, { long: 300, trackId: 'two' }],
      [
        [0, 2000],
        [2000, 2500],
        [2550, 2850],
      ],
    ],
    // One that was put first in time has its track before the one that stands first in the script.
    [
      [
        { long: 500, startMs: 1000 },
        { long: 800, startMs: 400 },
      ],
      [
        [1200, 1700],
        [400, 1200],
      ],
    ],
    [
      [{ long: 1000, trim: { startMs: 200, endMs: 700 } }, { long: 1 }],
      [
        [0, 500],
        [500, 501],
      ],
    ],
  ];
  for (const [lines, expected] of cases) assert.deepEqual(placed(...lines), expected, JSON.stringify(lines));
});
