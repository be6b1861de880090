// Gives several pictures and films the colours of one of them, one after another.
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { dataOf, withData } from '../../../config/contracts/node-data/node-data.ts';
import { registerExitGuard } from '../../persistence/persistence-registry.ts';
import { readStored } from './video-queue.ts';

export interface ColorMatchBatch {
  readonly projectId: string;
  readonly nodeIds: readonly string[];
  readonly referenceNodeId: string;
  /** In seconds, of a film. */
  readonly referenceFrameTime?: number;
  readDocument(): Promise<CanvasDocument>;
  generate(nodeId: string, node: CanvasNode, document: CanvasDocument): Promise<unknown>;
  stopped(): boolean;
  onProgress(made: number, of: number): void;
}

const ACTIONS: Readonly<Record<string, string>> = {
  image: 'image.color-adjust',
  video: 'video.color-adjust',
};
/**
 * An empty string stands for every reason a node can't take part: it is absent, its type isn't a
 * key of ACTIONS, or it holds no asset. Callers therefore need only test whether the answer is
 * empty.
 */
const assetOf = (node: CanvasNode | undefined): string =>
  (node && Object.hasOwn(ACTIONS, node.type) && dataOf(node).assetId) || '';

export async function runColorMatchBatch(
  batch: ColorMatchBatch,
): Promise<{ outputs: string[]; stopped: boolean }> {
  const { projectId, referenceNodeId, referenceFrameTime = 0, generate, stopped, onProgress } = batch;
  const release = registerExitGuard('统一调色仍在处理，请等待当前素材完成。');
  const read = () => readStored(projectId, batch.readDocument);
  const find = ({ nodes }: CanvasDocument, nodeId: string) => nodes.find(({ id }) => id === nodeId);
  try {
    const reference = find(await read(), referenceNodeId);
    const referenceAssetId = assetOf(reference);
    // The reference must itself be one of the given nodes, and hold a picture or film, before
    // anything is generated.
    if (!reference || !referenceAssetId || !batch.nodeIds.includes(referenceNodeId)) {
      throw failure('color_match_reference_missing');
    }
    // Duplicates are dropped and the reference is never matched to itself: a, b, a, c with
    // reference b leaves a, c.
    const targets = [...new Set(batch.nodeIds)].filter((id) => id !== referenceNodeId);
    const outputs: string[] = [];
    for (const targetId of targets) {
      if (stopped()) break;
      // Read anew for each target, because the canvas may change while the one before it is being
      // made.
      const document = await read();
      const target = find(document, targetId);
      const now = find(document, referenceNodeId);
      const sourceAssetId = assetOf(target);
      // The reference must still have the type and asset it had at the start. Otherwise later
      // outputs would take their colours from something else than the earlier ones.
      if (!target || !sourceAssetId || now?.type !== reference.type || assetOf(now) !== referenceAssetId) {
        throw failure('color_match_media_changed');
      }
      const actionId = ACTIONS[target.type];
      // The ids from before the order are kept, so that an older match with the same provenance
      // isn't taken for this one's result.
      const known = new Set(document.nodes.map(({ id }) => id));
      const editorSettings = { referenceAssetId, referenceFrameTime, matchFrameTime: 0 };
      const edit = { operation: 'edit', mediaActionId: actionId, editorSettings };
      await generate(targetId, withData(target, edit), document);
      // What generate returns is ignored. The result is looked for in the stored document: a new
      // node of the target's type with an asset, whose provenance names the same action, source
      // and reference.
      const made = (await read()).nodes.find((node) => {
        const { actionId: by, sourceAssetId: of, colorMatch } = dataOf(node).provenance ?? {};
        const isMatch = colorMatch?.referenceAssetId === referenceAssetId;
        const isNew = !known.has(node.id) && node.type === target.type && assetOf(node) !== '';
        return isNew && by === actionId && of === sourceAssetId && isMatch;
      });
      if (!made) throw failure('color_match_result_unclear');
      outputs.push(made.id);
      onProgress(outputs.length, targets.length);
    }
    // Asked once more, so a stop during the last target is reported although every output is
    // there.
    return { outputs, stopped: stopped() };
  } finally {
    release();
  }
}
