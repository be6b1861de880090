// How an agent changes single layers without sending the whole drawing.
import { isObject, type JsonObject } from '../json-values.ts';
import type { DrawingLayer, DrawingScene } from './drawing-scene.ts';
import { isLayerId, normalizeDrawingScene } from './normalize-scene.ts';
import { drawingFault } from './scene-checks.ts';

/**
 * An `add` brings a whole layer with its own id. The other two name a layer that must already be
 * there, and a patch may not carry an id.
 */
export type DrawingLayerEdit =
  | { op: 'add'; layer: DrawingLayer }
  | { op: 'update'; layerId: string; patch: Partial<Omit<DrawingLayer, 'id'>> }
  | { op: 'remove'; layerId: string };

/** All of the edits, or none: the result is as strict as any other scene. */
export function applyDrawingLayerEdits(rawScene: unknown, edits: unknown): DrawingScene {
  // Normalising first gives unique, valid ids, so the map below cannot lose a layer by one id
  // overwriting another.
  const scene = normalizeDrawingScene(rawScene);
  if (!Array.isArray(edits) || edits.length === 0) throw drawingFault('drawing_edits_missing');
  // A map keeps the place of a layer that is replaced.
  const layers = new Map<string, unknown>(scene.layers.map((layer) => [layer.id, layer]));
  // One edit per id: an update and a removal of the same layer in one batch is refused, not played
  // in order.
  const touched = new Set<string>();
  for (const edit of edits as unknown[]) {
    if (!isObject(edit) || !['add', 'update', 'remove'].includes(edit.op as string)) {
      throw drawingFault('drawing_edit_unknown');
    }
    // An `add` without a layer gives undefined here, which `isLayerId` refuses.
    const id = edit.op === 'add' ? (edit.layer as JsonObject | null | undefined)?.id : edit.layerId;
    if (!isLayerId(id) || touched.has(id)) throw drawingFault('drawing_edit_repeated');
    touched.add(id);
    applyEdit(layers, id, edit);
  }
  // Layers are only checked here, after the last edit. A patch that sets `type: 'text'` on a box
  // without a text therefore fails now.
  return normalizeDrawingScene({ ...scene, layers: [...layers.values()] });
}

function applyEdit(layers: Map<string, unknown>, id: string, { op, layer, patch }: JsonObject): void {
  const old = layers.get(id);
  if (op === 'add') {
    if (old) throw drawingFault('drawing_layer_exists', { layer: id });
    layers.set(id, layer);
    return;
  }
  if (!old) throw drawingFault('drawing_layer_changed', { layer: id });
  if (op === 'remove') {
    layers.delete(id);
    return;
  }
  if (!isObject(patch) || Object.hasOwn(patch, 'id')) {
    throw drawingFault('drawing_edit_invalid');
  }
  // The merge is shallow: `keyframes` in a patch replace the whole list.
  layers.set(id, { ...(old as DrawingLayer), ...patch });
}
