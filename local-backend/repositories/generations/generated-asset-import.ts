// Brings the result of a generation onto the canvas: into the node that waits for it, in place of the sound it was asked to
// replace, or beside its source. The basis is checked and the file imported in one step, so that no edit comes between.

import { replaceableEmptyMediaNode } from '../../../config/canvas-model/kinds/replaceable-media-node.ts';
import { nameOfFurtherResult, nameOfResult } from '../../../config/canvas-model/kinds/result-name.ts';
import type { AssetImported, SingleAssetImport } from '../../../config/contracts/asset-operations.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { RevisionConflict } from '../../../config/contracts/project-answers.ts';
import { readSnapshot } from '../canvases/snapshots.ts';
import { importAsset } from '../imports/asset-import.ts';
import { shareStagedContents } from '../imports/staged-content.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { basisHolds, basisRecord, type GeneratedOutputBasis, spendBasis } from './generated-output-basis.ts';
import { digestOf } from './source-state.ts';

export type GeneratedAssetImport = Omit<SingleAssetImport, 'expectedRevision' | 'nodeId'> & {
  /** Of the node to create when none takes the result in. */
  readonly nodeId: string;
  /** The sound takes the place of the source node's. */
  readonly bindGeneratedAudio?: boolean;
  /** It is the medium of its source node, changed. */
  readonly isEdit?: boolean;
};

export type GeneratedAssetAnswer =
  AssetImported | RevisionConflict | { ok: false; error: 'revision_conflict' };

/** The source node itself, while it shows nothing; whether its generation still runs doesn't matter. */
export function emptyGeneratedMediaTarget(
  { nodes }: Pick<CanvasDocument, 'nodes'>,
  sourceNodeId: string,
  kind: string,
): CanvasNode | undefined {
  return nodes.find(
    (node) =>
      node.id === sourceNodeId &&
      replaceableEmptyMediaNode(node, kind === '3d' ? 'file' : kind, { generates: true }),
  );
}

export function importGeneratedAsset(
  store: ProjectStore,
  basis: GeneratedOutputBasis,
  payload: GeneratedAssetImport,
): GeneratedAssetAnswer {
  const { bindGeneratedAudio, bindGeneratedClip, isEdit, ...item } = payload;
  const { sourceNodeId = '', kind } = item;
  const record = basisRecord(basis);
  if (record?.store !== store || record.sourceNodeId !== sourceNodeId) {
    throw new Error('generated_output_basis_invalid');
  }
  const snapshot = readSnapshot(store);
  if (!snapshot || !basisHolds(store, record, snapshot)) return { ok: false, error: 'revision_conflict' };
  const { document } = snapshot.stored;
  const source = document.nodes.find(({ id }) => id === sourceNodeId);
  if (sourceNodeId !== '' && !source) throw new Error('generated_output_source_node_missing');

  const empty = emptyGeneratedMediaTarget(document, sourceNodeId, kind);
  const replaced =
    bindGeneratedAudio === true && kind === 'audio' && source?.type === 'audio' ? source : undefined;
  if (replaced) record.replaced = { nodeId: replaced.id, hash: digestOf(replaced) };
  const shot = bindGeneratedClip && source?.type === 'clip' ? source : undefined;
  const target = shot ?? empty ?? replaced;
  const isFurther = !target && source?.type === kind && Boolean(source.data.assetId);
  const label =
    item.label || (isFurther ? nameOfFurtherResult(source, document.nodes, isEdit) : nameOfResult(source));
  const guarded = {
    ...item,
    ...(label && { label }),
    ...(target && { nodeId: target.id }),
    ...(shot && { bindGeneratedClip: true as const }),
    ...(!shot && empty && { replaceEmptyNode: true as const }),
    ...(!empty && replaced && { generatedOutputBasis: basis }),
    expectedRevision: snapshot.revision,
  };
  shareStagedContents(payload, guarded);
  try {
    const answer = importAsset(store, guarded);
    if (answer.ok) spendBasis(basis);
    return answer;
  } finally {
    delete record.replaced;
  }
}
