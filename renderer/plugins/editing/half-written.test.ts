/*
 * Checks against an in-memory store that half-written texts return for the same node, stay away
 * from another, and are gone once deleted and kept again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as settled } from 'node:timers/promises';
import type { TextDraft } from '../../persistence/text-drafts.ts';
import { createHalfWritten } from './half-written.ts';

test('what was half written is there when its editor opens again, until it is whole', async () => {
  const stored = new Map<string, readonly TextDraft[]>();
  const drafts = {
    takeOver: async (key: string) => stored.get(key) ?? [],
    write: async (key: string, written: readonly TextDraft[]) => void stored.set(key, written),
  };
  const open = async (nodeId = 'stage') => {
    const opened = createHalfWritten<string>(drafts, { projectId: 'film', canvasId: 'film', nodeId });
    // Recovery runs unawaited inside createHalfWritten, so `texts` is filled only after pending
    // promises have run.
    await settled();
    return opened;
  };
  const first = await open();
  first.texts.set('path', 'orbit rig');
  first.keep();
  const again = await open();
  assert.deepEqual([...again.texts], [['path', 'orbit rig']]);
  assert.equal((await open('other')).texts.size, 0);
  // Keeping an emptied map must overwrite the stored draft, or the text would come back.
  again.texts.delete('path');
  again.keep();
  assert.equal((await open()).texts.size, 0);
});
