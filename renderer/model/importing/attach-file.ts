import type { AssetPlacement, ImportKind } from '../../../config/contracts/asset-operations.ts';
import type { CanvasEditing } from '../canvas-editing.ts';
import { filesAt } from './imported-files.ts';

export type AttachingCanvas = Pick<CanvasEditing, 'importFiles'>;

/** Takes a file into the project for the settings of a tool: it gets no node. */
export async function attachFile(
  { importFiles }: AttachingCanvas,
  kind: ImportKind,
  file: File,
): Promise<AssetPlacement> {
  if (!importFiles) throw new Error('asset_import_source_missing');
  const [{ assetId, nodeId }] = filesAt([file], { x: 0, y: 0 }) as [ReturnType<typeof filesAt>[number]];
  const item = { file, kind, assetId, nodeId, position: { x: 0, y: 0 }, attachOnly: true as const };
  const { placements } = await importFiles([item]);
  return placements[0]!;
}
