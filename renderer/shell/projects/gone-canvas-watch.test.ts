/*
 * Runs the watch through a table of cases. Each gives the store's answer, the canvases that the
 * host reports one after the other, and the reasons for leaving that are expected.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import { createGoneCanvasWatch } from './gone-canvas-watch.ts';

const FILM = { projectId: 'film', canvasId: 'scene' };

test('a window leaves the canvas that is gone, and no other', async () => {
  const cases: [answer: string | null, settled: (typeof FILM | undefined)[], left: string[]][] = [
    ['canvas_not_found', [FILM, FILM], ['canvas_not_found']],
    ['project_not_found', [FILM, FILM], ['project_not_found']],
    // The list was older than the canvas.
    [null, [FILM, FILM], []],
    ['local_backend_unreachable', [FILM, FILM], []],
    // Somebody began to write, or went elsewhere, while the store was asked.
    ['canvas_not_found', [FILM, undefined], []],
    ['canvas_not_found', [FILM, { ...FILM, canvasId: 'film' }], []],
    ['canvas_not_found', [undefined], []],
  ];
  for (const [answer, settled, expected] of cases) {
    const left: string[] = [];
    const projectOpen = async () => {
      if (answer) throw new Error(answer);
      // What it holds is of no interest here.
      return {} as ProjectSnapshot;
    };
    const watch = createGoneCanvasWatch(
      {
        backend: () => ({ projectOpen }),
        // Each call takes the next entry: the first is read before the store is asked, the second
        // after its answer. A lone `undefined` ends the check before the store is asked.
        settledCanvas: () => settled.shift(),
        leave: (reason) => left.push(reason),
      },
      0,
    );
    watch.check();
    // Waits at least once, so that an unexpected leaving can show up in the cases that expect
    // none. The others wait on until their reason has arrived.
    do await new Promise((resolve) => setTimeout(resolve, 10));
    while (left.length < expected.length);
    assert.deepEqual(left, expected, `${answer}`);
  }
});
