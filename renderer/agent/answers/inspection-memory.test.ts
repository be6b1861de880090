/*
 * Fills a store that is limited to 1000 characters and asks it for pictures again, to see which
 * inspections are still kept. The tests share one store and build on each other's entries, so the
 * order of the calls matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMediaInspectionStore } from './inspection-memory.ts';

const picture = (text: string) => ({ type: 'inputImage', imageUrl: `data:image/png;base64,${text}` });
const seen = (inspectionId: string, ...contentItems: object[]) => ({
  schema: 'fabrio.media-inspection.v1',
  inspectionId,
  ok: true,
  contentItems,
});

test('the pictures of the newest inspections go along with their results, and no others', () => {
  const { rememberMediaInspection, mediaInspectionContentItems } = createMediaInspectionStore(1000);
  const picturesOf = (inspectionId: string, members: object = {}) => {
    const data = { schema: 'fabrio.media-inspection.v1', inspectionId };
    return mediaInspectionContentItems({ method: 'media.inspect', status: 'succeeded', data, ...members });
  };
  const told = rememberMediaInspection(seen('1', picture('AAAA')));
  assert.equal('contentItems' in told, false);
  assert.deepEqual(picturesOf('1'), { contentItems: [picture('AAAA')] });
  assert.deepEqual(picturesOf('1', { status: 'failed' }), {});
  assert.deepEqual(picturesOf('1', { method: 'canvas.get' }), {});

  // Sixteen more make seventeen entries, one above the limit, so the oldest goes.
  for (let index = 2; index <= 17; index += 1) rememberMediaInspection(seen(`${index}`, picture('AAAA')));
  assert.deepEqual([picturesOf('1'), picturesOf('2').contentItems?.length], [{}, 1]);
  // Each small address has 26 characters and this one 922. Together with the sixteen kept that is
  // 1338, so the thirteen oldest, 2 to 14, go until exactly 1000 are left.
  rememberMediaInspection(seen('large', picture('A'.repeat(900))));
  assert.deepEqual([picturesOf('14'), picturesOf('large').contentItems?.length], [{}, 1]);

  const invalid = { code: 'MEDIA_INSPECTION_RESULT_INVALID' };
  assert.throws(() => rememberMediaInspection({ ...seen('x'), schema: 'other' }), invalid);
  assert.throws(() => rememberMediaInspection(seen('x', { type: 'text' })), {
    code: 'AGENT_MEDIA_CONTENT_INVALID',
  });
  // Both calls threw before anything was stored under this id.
  assert.deepEqual(picturesOf('x'), {});
});
