// The page says which material it saw on each connected node: one that shows another by now must not be used in its place.
import { currentProjectMediaAssetId } from '../../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import type { ComfySourceBinding } from '../../../../config/contracts/comfy/source-binding.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { isNonEmptyText, isObject, type JsonObject } from '../../../../config/contracts/json-values.ts';

export function assertComfyExpectedSourceAssets(
  { expectedSourceAssets: expected, productExecution }: JsonObject,
  nodes: ReadonlyMap<string, CanvasNode>,
  bindings: readonly ComfySourceBinding[],
): void {
  // The expectations are optional; without them nothing is compared.
  if (expected === undefined) return;
  const isBound = (id: unknown) =>
    bindings.some(({ sourceNodeId, kind }) => sourceNodeId === id && kind !== 'text');
  // An expectation counts only for a node that is bound as something other than text, and must
  // name an asset.
  const isExpectation = (item: unknown): item is { sourceNodeId: string; assetId: string } =>
    isObject(item) &&
    typeof item.sourceNodeId === 'string' &&
    isNonEmptyText(item.assetId) &&
    isBound(item.sourceNodeId);
  // Expectations belong to products only, and there can be no more of them than bindings. An empty
  // list passes.
  const isValid = isObject(productExecution) && Array.isArray(expected) && expected.length <= bindings.length;
  // The form of all items is checked before any is compared, so a malformed list is reported as
  // invalid, not as changed.
  if (!isValid || !expected.every(isExpectation)) throw failure('MODEL_EXECUTION_SOURCE_IDENTITY_INVALID');
  for (const { sourceNodeId, assetId } of expected) {
    const node = nodes.get(sourceNodeId);
    // A node that is gone counts as changed, just like one that now shows another asset.
    if (!node || currentProjectMediaAssetId(node) !== assetId) {
      throw failure('MODEL_EXECUTION_SOURCE_IDENTITY_CHANGED');
    }
  }
}
