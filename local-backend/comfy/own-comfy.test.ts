/*
 * Runs the finder against a real connection store in a temporary folder, with the ports faked. The
 * fakes read one shared state that each step changes and the next inherits, so the order of the
 * assertions counts.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createOwnComfyFinder } from './own-comfy.ts';
import { createInferenceConnectionStore } from './settings/inference-connection.ts';

const FABRIOS = 'http://127.0.0.1:18188';
const OWN = 'http://127.0.0.1:8188';

test('whoever names a folder after his own ComfyUI was found has it started from there', async (context) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-own-comfy-'));
  context.after(() => rmSync(root, { recursive: true, force: true }));
  const connectionStore = createInferenceConnectionStore(root);
  const state = { managedRoot: '', isUp: true, isLoading: false, isOfOther: true };
  const find = createOwnComfyFinder({
    connectionStore,
    managedRoot: () => state.managedRoot,
    isReady: async (port) => port === 8188 && state.isUp && !state.isLoading,
    isTaken: async (port) => port === 8188 && state.isUp,
    isOfOther: async (port) => port === 8188 && state.isOfOther,
  });
  const address = async (change: Partial<typeof state>) => {
    Object.assign(state, change);
    await find();
    return connectionStore.readConnection().localComfyUrl;
  };
  assert.equal(await address({}), FABRIOS, 'another user of the machine gets no pictures');
  assert.equal(await address({ isOfOther: false }), OWN);
  // An address that is no longer the usual one is left alone while no folder is named, even with
  // nothing running.
  assert.equal(await address({ isUp: false }), OWN);
  // Still loading counts as taken, so the found address stays. Once the port is free, it falls
  // back.
  assert.equal(await address({ isUp: true, managedRoot: '/comfy', isLoading: true }), OWN);
  assert.equal(await address({ isUp: false }), FABRIOS);
  // An address that was typed in stays.
  connectionStore.writeConnection({ localComfyUrl: OWN });
  // Written without the found flag, so the free port doesn't reset it.
  assert.equal(await address({}), OWN);
});
