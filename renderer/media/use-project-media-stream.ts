import { useCallback, useEffect, useState } from 'react';
import { currentProjectMediaAssetId } from '../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../config/contracts/canvas-document.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import {
  type ProjectMediaStreamDescriptor,
  parseProjectAssetKey,
  validateProjectMediaStream,
} from '../backend/project-media-stream.ts';
import type { AssetUrlState } from './project-asset-urls.ts';
import { type ProjectAssetObjectUrl, projectAssetUrls } from './use-project-asset-url.ts';

export interface MediaStream {
  url: string;
  mimeType: string;
  size: number;
  release(): void;
}

/** An address from which a film or sound is read piece by piece; nothing where the backend has none. */
export async function acquireProjectMediaStream(
  projectId: string,
  assetKey: string,
): Promise<MediaStream | undefined> {
  const identity = parseProjectAssetKey(projectId, assetKey);
  const backend = getLocalBackend();
  const { projectAcquireMediaStream: acquire, projectReleaseMediaStream: release } = backend ?? {};
  if (!acquire || !release) return undefined;
  const given = await acquire({ projectId, assetKey: identity.assetId });
  const { url, mimeType, size, streamId } = validateProjectMediaStream(
    given as ProjectMediaStreamDescriptor,
    identity,
  );
  let isReleased = false;
  return {
    ...{ url, mimeType, size },
    release() {
      if (isReleased) return;
      isReleased = true;
      release({ projectId, streamId }).catch(() => {
        // The next call tries again; in the end the server forgets the stream by itself.
        isReleased = false;
      });
    },
  };
}

/** The address at which the film or sound of a node is played, however long it is. */
export function useProjectMediaStream(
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
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt asks again
  useEffect(() => {
    setState(available === false ? { state: 'failed' } : assetId ? { state: 'loading' } : null);
    if (!assetId || available === false) return undefined;
    let isOver = false;
    let release = () => {};
    const settle = (next: AssetUrlState) => !isOver && setState(next);
    acquireProjectMediaStream(projectId, assetId).then(
      (stream) => {
        if (isOver) return stream?.release();
        if (stream) {
          release = stream.release;
          settle({ state: 'ready', url: stream.url });
        } else {
          ({ release } = projectAssetUrls.acquire({ projectId, assetId, contentVersion }, 0, settle));
        }
      },
      () => settle({ state: 'failed' }),
    );
    return () => {
      isOver = true;
      release();
    };
  }, [projectId, assetId, contentVersion, available, attempt]);
  const retry = useCallback(() => setAttempt((before) => before + 1), []);
  return { url: state?.state === 'ready' ? state.url : undefined, state: state?.state ?? 'none', retry };
}
