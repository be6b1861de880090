/*
 * Checks how the size of an exported film is found, from given sides, from the editor's settings
 * or from the clips, and that clips without a common shape are refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../json-values.ts';
import { exportDimensions } from './export-size.ts';

const SIZES: Readonly<Record<string, [width: number, height: number]>> = {
  tall: [1080, 1920],
  wide: [1920, 1080],
  square: [500, 500],
};
const sizeOf = ({ id }: JsonObject) => {
  const [width, height] = SIZES[String(id)]!;
  return { width, height };
};
/**
 * The clips lie on "v2" and "v1" is empty, so an empty track has to be passed over.
 */
const timeline = (clips: [media: string, duration: number][], settings?: JsonObject) => ({
  tracks: { v1: [], v2: clips.map(([mediaId, duration]) => ({ id: mediaId, mediaId, duration })) },
  mediaLibrary: Object.keys(SIZES).map((id) => ({ id, type: 'video' })),
  ...(settings && { brevloProject: { settings } }),
});

test('a film is as large as one says, as its editor has it, or of the shape of most of its clips', () => {
  const mixed = timeline([
    ['tall', 6],
    ['wide', 2],
  ]);
  // 1001 is rounded to the even 1002 and 3999 cut to 3840. In `mixed`, 6 of 8 seconds are tall, so
  // the film is tall.
  const cases: [params: JsonObject, state: ReturnType<typeof timeline>, size: [number, number]][] = [
    [{ width: 1001, height: 3999 }, mixed, [1002, 3840]],
    [{}, mixed, [1080, 1920]],
    [{ width: 540 }, mixed, [540, 960]],
    [{}, timeline([['wide', 1]], { width: 1920, height: 1080 }), [1920, 1080]],
    [{}, timeline([['tall', 1]], { width: 1280, height: 720 }), [1280, 720]],
    [{ height: 360 }, timeline([['tall', 1]], { width: 1280, height: 720 }), [640, 360]],
  ];
  for (const [params, state, [width, height]] of cases) {
    assert.deepEqual(exportDimensions(params, state, sizeOf), { width, height });
  }
  // Three shapes of one second each: none has more than half.
  const shapeless = timeline(Object.keys(SIZES).map((id) => [id, 1]));
  assert.throws(() => exportDimensions({}, shapeless, sizeOf), /say width and height/);
});
