// Brings the file of an earlier attempt into the project, in place of making it a second time.
import { replaceableEmptyMediaNode } from '../../../config/canvas-model/kinds/replaceable-media-node.ts';
import { nameOfFurtherResult, nameOfResult } from '../../../config/canvas-model/kinds/result-name.ts';
import type { SingleAssetImport } from '../../../config/contracts/asset-operations.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { failure, thrown } from '../../../config/contracts/failure.ts';
import { withoutAbsent } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { onNewest } from '../../../config/contracts/on-newest.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { placeBeside } from '../executor/generation-run.ts';
import type { MediaGenerationResult } from '../generation-request.ts';
import { receiptResult } from '../roads/generated-receipt.ts';
import { audioOutputBindingOfRecord } from './audio-output-binding.ts';

export type RetainedResult = Omit<MediaGenerationResult, 'status'> & {
  /**
   * With the second one the file is there, and the node still lacks what it now asks for. With the third one the node is a
   * copy of the one that the file came back to.
   */
  status: 'succeeded' | 'recovered-only' | 'of-original';
};

/** A kept sound was made to take the place of the one in its node. */
const REPLACES = { operation: 'generate', outputBinding: 'replace-source' };
const WANTED = { sameRoute: true, operation: 'generate', binding: 'replace-source' };

export async function importRetainedOutput(
  backend: Pick<LocalBackend, 'projectOpen' | 'projectImportAsset'>,
  projectId: string,
  node: CanvasNode,
  kind: CloudMediaKind,
  path: string,
  canvasId?: string,
): Promise<RetainedResult> {
  const { projectOpen, projectImportAsset } = backend;
  let status: RetainedResult['status'] = 'succeeded';
  const open = () => projectOpen({ projectId, canvasId });
  const answer = await onNewest(open, async ({ document, revision }) => {
    const stored = document.nodes.find(({ id }) => id === node.id);
    if (!stored) throw failure('MEDIA_SOURCE_NODE_NOT_FOUND');
    // Another window may have asked for it at the same moment.
    const there = document.nodes.find((each) => {
      const { assetId, provenance } = dataOf(each);
      return assetId && provenance?.sourcePath === path;
    });
    if (there) {
      const { assetId = '', provenance: { sourceNodeId = node.id } = {} } = dataOf(there);
      if (sourceNodeId !== node.id) status = 'of-original';
      return {
        ok: true,
        assetId,
        nodeId: there.id,
        revision,
        ledgerId: undefined,
        placements: [],
      };
    }
    const { item, isWanted } = importOf(stored, document.nodes, kind, path);
    status = isWanted ? 'succeeded' : 'recovered-only';
    return projectImportAsset({ projectId, canvasId, ...item, expectedRevision: revision });
  });
  if (!answer.ok) throw thrown(answer);
  const { assetId, nodeId, revision, ledgerId, placements } = answer;
  const placed = placements.find((placement) => placement.nodeId === nodeId);
  const receipt = { assetId, nodeId, revision, ledgerId, outputPath: path, sha256: placed?.sha256 };
  return {
    ...receiptResult('retained-output', receipt),
    ...(placed && { size: placed.size }),
    status,
  };
}

/** Into the node that waits for it; beside it, where the node shows something or asks for another sound by now. */
function importOf(node: CanvasNode, nodes: readonly CanvasNode[], kind: CloudMediaKind, sourcePath: string) {
  const recipe = dataOf(node).generationFailure?.generationRecipe;
  const { detached, output } = audioOutputBindingOfRecord({ recipe, ...REPLACES }, node, WANTED);
  const { generationRecipe, generationParametersUnknown } = output;
  const isWanted = kind !== 'audio' || !detached;
  const fileKind = kind === '3d' ? 'file' : kind;
  const fills = isWanted && replaceableEmptyMediaNode(node, fileKind, { generates: true });
  const place = fills
    ? { nodeId: node.id, replaceEmptyNode: true as const }
    : { nodeId: `recovered_${randomUUID().replaceAll('-', '')}`, position: placeBeside({ node }) };
  // Its file is called after a run, which says nothing to anybody.
  const label = fills ? nameOfResult(node) : nameOfFurtherResult(node, nodes);
  const item: Omit<SingleAssetImport, 'expectedRevision'> = {
    kind: fileKind,
    sourcePath,
    ...(label && { label }),
    sourceNodeId: node.id,
    ...place,
    metadata: {
      provenance: { source: 'preserved-generation-output', sourceNodeId: node.id, sourcePath },
      ...(kind === 'audio' && withoutAbsent({ generationRecipe, generationParametersUnknown })),
    },
  };
  return { item, isWanted };
}
