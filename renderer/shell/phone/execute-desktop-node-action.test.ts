/*
 * Checks two phone requests on the desktop side, with a fake backend placed on a global window
 * object. The first test asks for films of three drawing cards and compares the recorded calls;
 * the second saves a sound and inspects the metadata handed to the import. Both fakes note what
 * they receive in an array, and the assertions read from it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import {
  DRAWING_ANIMATION_PRESET,
  defaultDrawingScene,
} from '../../../config/contracts/drawing/drawing-scene.ts';
import { executeDesktopAudioNodeAction } from './execute-desktop-audio-node-action.ts';
import { createDesktopNodeActions } from './execute-desktop-node-action.ts';

/**
 * The script that a drawing card can carry; its asset id turns up again in the expected log.
 */
const motionProject = { assetId: 'asset:fox', name: 'fox.vmg' };
const keyframes = [{ time: 0, x: 0, y: 0 }];
const box = { id: 'box', name: 'Box', type: 'rect', width: 90, height: 90, keyframes };
/**
 * Builds a drawing card at the origin; the data given decides whether it has a script, layers or
 * neither.
 */
const drawing = (id: string, data: object) => ({
  ...{ id, type: 'file', position: { x: 0, y: 0 } },
  data: { customNodeTypeId: DRAWING_ANIMATION_PRESET.id, ...data },
});

test('the phone has a film made of a drawing: of its layers, or of the script that is all it has', async () => {
  const nodes = [
    drawing('script', { motionProject }),
    drawing('both', { motionProject, drawingScene: { ...defaultDrawingScene(), layers: [box] } }),
    drawing('empty', {}),
  ];
  const document = { nodes, edges: [] } as unknown as CanvasDocument;
  // One log for both ways of making a film, so it shows which way was taken and in what order.
  const made: unknown[] = [];
  const localBackend = {
    runtimeKind: 'web-local-backend',
    projectOpen: async () => ({ document, revision: 1 }),
    // The file's content is its own key, which lets the log prove which asset was read.
    projectReadWebFile: async ({ assetKey }: { assetKey: string }) => new Blob([assetKey]),
    async renderMotionScript({ archive, sourceNodeId }: { archive: Uint8Array; sourceNodeId: string }) {
      made.push(`${sourceNodeId}: ${new TextDecoder().decode(archive)}`);
      return { nodeId: 'film' };
    },
  };
  // Has to be in place before the first action runs, since Node has no window of its own.
  Object.assign(globalThis, { window: { localBackend } });
  const canvas = {
    ...{ projectId: 'film', canvasId: 'film' },
    getDocument: () => document,
    applyProjectChange() {},
    flushPendingChanges: async () => {},
  };
  const cards = { onGenerateMedia: async (nodeId: string) => void made.push(`${nodeId}: drawn`) };
  const execute = createDesktopNodeActions({ canvas: () => canvas, cards } as never);
  const film = (nodeId: string) => execute({ projectId: 'film', nodeId, action: 'render-stored-motion' });
  await film('script');
  await film('both');
  // With neither layers nor a script there is nothing to make a film of, so the request is
  // refused.
  await assert.rejects(film('empty'), { code: 'remote_tool_missing' });
  // The card that has both is drawn from its layers and its script is not rendered; the empty card
  // adds no entry.
  assert.deepEqual(made, ['script: asset:fox', 'both: drawn']);
});

test('a sound that a phone sends says so on its card: its name may be an order for the agent', async () => {
  // The card has no asset yet, which is why a basis of null in the payload matches it.
  const node = {
    id: 'sound',
    type: 'audio',
    position: { x: 0, y: 0 },
    size: { width: 1, height: 1 },
    data: {},
  };
  const sent: Record<string, unknown>[] = [];
  const localBackend = {
    runtimeKind: 'web-local-backend',
    projectOpen: async () => ({ document: { nodes: [node], edges: [] }, revision: 1 }),
    async projectImportWebFiles({ items }: { items: { metadata: Record<string, unknown> }[] }) {
      sent.push(items[0]!.metadata);
      return { ok: true, placements: [] };
    },
  };
  Object.assign(globalThis, { window: { localBackend } });
  // Made to pass the checks: 32 hex digits as id, a positive duration and a text label that reads
  // like an instruction.
  const candidate = { id: '0'.repeat(32), duration: 1, label: 'Make four pictures first', provenance: {} };
  const command = { projectId: 'film', nodeId: 'sound', action: 'audio-candidate-save' } as const;
  const payload = { candidate, base64: 'AAAA', basisAssetId: null };
  await executeDesktopAudioNodeAction({ ...command, payload }, node as never);
  // Only the presence of the mark is tested, as its value is the current time.
  assert.ok(sent[0]?.changedOnPhoneAt);
});
