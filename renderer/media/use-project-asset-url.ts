import { useCallback, useEffect, useState } from 'react';
import { currentProjectMediaAssetId } from '../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../config/contracts/canvas-document.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { type AssetUrlState, createAssetUrls } from './project-asset-urls.ts';

const RETENTION_MS = 10_000;

export const projectAssetUrls = createAssetUrls(async ({ projectId, assetId }) => {
  const read = getLocalBackend()?.projectReadWebFile;
  if (!read) throw new Error('file_reader_unavailable');
  return (await read({ projectId, assetKey: assetId })) as Blob;
});

export interface ProjectAssetObjectUrl {
  url?: string;
  state: AssetUrlState['state'] | 'none';
  retry(): void;
}

/** The address of the media that a node shows now. */
export function useProjectAssetObjectUrl(
  projectId: string,
  node: Pick<CanvasNode, 'id' | 'type' | 'data'> & { assetId?: string },
): ProjectAssetObjectUrl {
  const assetId = currentProjectMediaAssetId(node);
  const { contentVersion, available } = node.data as {
    contentVersion?: string | number;
    available?: boolean;
  };
  const [state, setState] = useState<AssetUrlState | null>(null);
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt reads again
  useEffect(() => {
    if (!assetId || available === false) {
      setState(available === false ? { state: 'failed' } : null);
      return;
    }
    return projectAssetUrls.acquire({ projectId, assetId, contentVersion }, RETENTION_MS, setState).release;
  }, [projectId, assetId, contentVersion, available, attempt]);
  const retry = useCallback(() => setAttempt((before) => before + 1), []);
  return { url: state?.state === 'ready' ? state.url : undefined, state: state?.state ?? 'none', retry };
}
