import { getLocalBackend } from '../backend/local-backend.ts';
import {
  type ProjectMediaStreamDescriptor,
  parseProjectAssetKey,
  validateProjectMediaStream,
} from '../backend/project-media-stream.ts';
import type { AssetUrlState } from './project-asset-urls.ts';
import { mediaKindForNodeType } from './resources/media-kinds.ts';
import { readProjectAssetBlob, readWrittenAssetBlob } from './resources/read-project-asset.ts';
import {
  type AcquireAddress,
  projectAssetUrls,
  type useProjectAssetObjectUrl,
  useShownAddress,
} from './use-project-asset-url.ts';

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
  if (!backend.offers('projectAcquireMediaStream', 'projectReleaseMediaStream')) return undefined;
  const given = await backend.projectAcquireMediaStream({ projectId, assetKey: identity.assetId });
  const { url, mimeType, size, streamId } = validateProjectMediaStream(
    given as ProjectMediaStreamDescriptor,
    identity,
  );
  let isReleased = false;
  const giveBack = () => {
    if (isReleased) return;
    isReleased = true;
    globalThis.window?.removeEventListener('pagehide', leave);
    backend.projectReleaseMediaStream({ projectId, streamId }).catch(() => {
      // The next call tries again; in the end the server forgets the stream by itself.
      isReleased = false;
    });
  };
  // There are only so many: a page that is loaded anew a few times would leave none for anybody.
  const leave = ({ persisted }: PageTransitionEvent) => persisted || giveBack();
  globalThis.window?.addEventListener('pagehide', leave);
  return { url, mimeType, size, release: giveBack };
}

/** Nothing when it can't be read there after all. */
export const readMediaStream = ({ url, release }: MediaStream): Promise<Blob | undefined> =>
  fetch(url)
    .then((answer) => (answer.ok ? answer.blob() : undefined))
    .catch(() => undefined)
    .finally(release);

/** All of a film or sound. Through the messages of the window the same one takes ten times as long. */
export async function readProjectMedia(projectId: string, assetKey: string): Promise<Blob> {
  const stream = await acquireProjectMediaStream(projectId, assetKey).catch(() => undefined);
  return (stream && (await readMediaStream(stream))) ?? readProjectAssetBlob({ projectId, assetKey });
}

/** For whoever takes the file along. `kind` is that of its asset or of its card. */
export function readFileToSave(projectId: string, assetKey: string, kind = ''): Promise<Blob> {
  const isPlayed = ['video', 'audio'].includes(mediaKindForNodeType(kind) ?? '');
  return isPlayed ? readProjectMedia(projectId, assetKey) : readWrittenAssetBlob({ projectId, assetKey });
}

export const acquireStreamAddress: AcquireAddress = (wanted, tell) => {
  let isOver = false;
  let release = () => {};
  const settle = (next: AssetUrlState) => {
    if (!isOver) tell(next);
  };
  settle({ state: 'loading' });
  acquireProjectMediaStream(wanted.projectId, wanted.assetId).then(
    (stream) => {
      if (isOver) return stream?.release();
      if (stream) {
        release = stream.release;
        settle({ state: 'ready', url: stream.url });
      } else {
        ({ release } = projectAssetUrls.acquire(wanted, 0, settle));
      }
    },
    () => settle({ state: 'failed' }),
  );
  return () => {
    isOver = true;
    release();
  };
};

/** The address at which the film or sound of a node is played, however long it is. */
export const useProjectMediaStream: typeof useProjectAssetObjectUrl = (projectId, node) =>
  useShownAddress(projectId, node, acquireStreamAddress);
