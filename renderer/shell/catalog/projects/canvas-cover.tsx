/*
 * Draws a canvas from its saved preview, or else from the images its document refers to, tried one
 * after another. Once the preview comes back as an empty string, the first effect opens the
 * document and lists the candidates; the second leases a URL for the one at the current index. A
 * failed lease or a broken image raises the index, and past the end the placeholder shows.
 */
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { projectAssetUrls } from '../../../media/use-project-asset-url.ts';
import { useNear } from '../use-near.ts';
import { type CoverCandidate, canvasCoverCandidates } from './canvas-cover-candidates.ts';
import { useCanvasPreview } from './use-canvas-preview.ts';

export interface CanvasCoverProps {
  projectId: string;
  canvasId: string;
  isDefault: boolean;
  /** Another one reads the picture anew. */
  revisionKey?: string;
  placeholder: ReactNode;
}

/** A canvas as it was drawn when it was last open, or else by the first picture on it that can be seen. */
export function CanvasCover(props: CanvasCoverProps) {
  const { projectId, canvasId, isDefault, revisionKey = '', placeholder } = props;
  const frame = useRef<HTMLDivElement>(null);
  const isNear = useNear(frame);
  const preview = useCanvasPreview({ projectId, canvasId, revision: revisionKey }, isNear);
  // Only the empty string opens the document; any other value, undefined included, does not.
  const isWithout = preview === '';
  const [candidates, setCandidates] = useState<readonly CoverCandidate[]>([]);
  const [at, setAt] = useState(0);
  const [url, setUrl] = useState('');
  const key = useMemo(
    () => JSON.stringify([projectId, canvasId, isDefault, revisionKey]),
    [projectId, canvasId, isDefault, revisionKey],
  );
  useEffect(() => {
    const [project, canvas, isFirst, revision] = JSON.parse(key) as [string, string, boolean, string];
    const backend = getLocalBackend();
    if (!isWithout || !backend.offers('projectReadWebFile')) return undefined;
    let isOver = false;
    const open = async () => {
      const answer = (await (isFirst
        ? backend.projectOpen({ projectId: project })
        : backend.projectCanvasOpen({ projectId: project, canvasId: canvas, activate: false }))) as
        | { document?: CanvasDocument }
        | undefined;
      // An answer that arrives after the cleanup must not list the pictures of an earlier canvas.
      if (!isOver) setCandidates(canvasCoverCandidates(answer?.document, revision));
    };
    // Then the placeholder stays.
    open().catch(() => {});
    // Candidates and index go back together, so that the next canvas starts at its first picture.
    return () => {
      isOver = true;
      setCandidates([]);
      setAt(0);
    };
  }, [key, isWithout]);
  // This is undefined past the last one: when both of two candidates have failed, at is 2, nothing
  // is leased and the placeholder shows.
  const candidate = candidates[at];
  useEffect(() => {
    if (!candidate) return undefined;
    const { assetId, contentVersion } = candidate;
    const lease = projectAssetUrls.acquire({ projectId, assetId, contentVersion }, 0, (state) => {
      if (state.state === 'ready') setUrl(state.url);
      if (state.state === 'failed') setAt((now) => now + 1);
    });
    // The URL came with the lease, so it is dropped from view along with it.
    return () => {
      setUrl('');
      lease.release();
    };
  }, [projectId, candidate]);
  return (
    <div ref={frame} className="catalog-cover">
      {preview && <img src={preview} alt="" />}
      {!preview && (url ? <img src={url} alt="" onError={() => setAt(at + 1)} /> : placeholder)}
    </div>
  );
}
