/*
 * Gives a component the address of the media that a node shows, with its state and a way to try
 * again. The shared hook works out the current asset of the node, passes it to an acquire function
 * and keeps what that reports, and its cleanup gives the address back. The object URL variant
 * acquires from one store for the whole module, which reads files from the back end as blobs.
 */
import { useCallback, useEffect, useState } from 'react';
import { currentProjectMediaAssetId } from '../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../config/contracts/canvas-document.ts';
import { dataOf } from '../../config/contracts/node-data/node-data.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { type AssetRequest, type AssetUrlState, createAssetUrls } from './project-asset-urls.ts';

const RETENTION_MS = 10_000;

export const projectAssetUrls = createAssetUrls(async ({ projectId, assetId }, signal) => {
  const backend = getLocalBackend();
  if (!backend.offers('projectReadWebFile')) throw new Error('file_reader_unavailable');
  const request = { projectId, assetKey: assetId };
  // The signal goes along only where the back end says it can handle one; elsewhere an abort
  // doesn't reach it.
  return backend.projectReadWebFile(
    backend.projectReadWebFileSupportsAbort ? { ...request, signal } : request,
  ) as Promise<Blob>;
});

export interface ProjectAssetObjectUrl {
  url?: string;
  state: AssetUrlState['state'] | 'none';
  retry(): void;
}

type MediaNode = Pick<CanvasNode, 'id' | 'type' | 'data'> & { assetId?: string };

/** Tells how it stands with the address, and answers what gives it back. */
export type AcquireAddress = (wanted: AssetRequest, settle: (state: AssetUrlState) => void) => () => void;

const acquireObjectUrl: AcquireAddress = (wanted, settle) =>
  projectAssetUrls.acquire(wanted, RETENTION_MS, settle).release;

/** The address of the media that a node shows now. */
export const useProjectAssetObjectUrl = (projectId: string, node: MediaNode): ProjectAssetObjectUrl =>
  useShownAddress(projectId, node, acquireObjectUrl);

/** `acquire` is the same function for every call. */
export function useShownAddress(
  projectId: string,
  node: MediaNode,
  acquire: AcquireAddress,
): ProjectAssetObjectUrl {
  const assetId = currentProjectMediaAssetId(node);
  const { contentVersion = 1, available } = dataOf(node);
  const isGone = available === false;
  const [state, setState] = useState<AssetUrlState | null>(null);
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt asks again
  useEffect(() => {
    // The returned function becomes the cleanup, so the old address is given back before another
    // is acquired. The content version counts too: a file rewritten under the same id is asked for
    // again.
    if (assetId && !isGone) return acquire({ projectId, assetId, contentVersion }, setState);
    // Media marked as not available fail at once, without a request.
    setState(isGone ? { state: 'failed' } : null);
    return undefined;
  }, [projectId, assetId, contentVersion, isGone, attempt, acquire]);
  // Raising the number only serves to run the effect again, which releases the address and
  // acquires it anew.
  const retry = useCallback(() => setAttempt((before) => before + 1), []);
  // Stands in until the first report: effects run after rendering, so the first render has no
  // state yet.
  const atFirst = isGone ? 'failed' : assetId ? 'loading' : 'none';
  return { url: state?.state === 'ready' ? state.url : undefined, state: state?.state ?? atFirst, retry };
}
