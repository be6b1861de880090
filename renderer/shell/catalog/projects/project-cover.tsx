/*
 * Draws a project's picture from up to four cover assets, or from the canvas preview when there
 * are none. Nothing is read until useNear reports the frame near and the project is available. The
 * image hook reads the files one by one and shows each as it arrives; it owns the object URLs and
 * revokes them when its inputs change or the cover goes away. One picture is shown plainly,
 * several as a collage, none as the placeholder.
 */
import { Clapperboard } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { Icon } from '../../../ui/controls/icon.tsx';
import '../catalog-page.css';
import { useNear } from '../use-near.ts';
import { useCanvasPreview } from './use-canvas-preview.ts';

const MOST_IMAGES = 4;

interface CoverImage {
  assetId: string;
  url: string;
}

export interface ProjectCoverProps {
  projectId: string;
  /** The one that was open last. */
  canvasId?: string;
  /** Another one reads the cover anew. */
  revision?: number;
  unavailable?: boolean;
  placeholder?: ReactNode;
}

/** What a project looks like: the pictures of its collage, or its first one; without any, its canvas. */
export function ProjectCover(props: ProjectCoverProps) {
  const { projectId, canvasId = projectId, revision, unavailable = false, placeholder } = props;
  const frame = useRef<HTMLDivElement>(null);
  const isNear = useNear(frame);
  const { images, isWithout } = useCoverImages(projectId, revision, isNear && !unavailable);
  // The canvas preview is wanted only once the cover assets have turned out to be missing or
  // unreadable.
  const preview = useCanvasPreview({ projectId, canvasId, revision }, isWithout);
  const shown = images.map(({ assetId, url }) => <img key={assetId} src={url} alt="" />);
  if (isWithout && preview) shown.push(<img key="canvas" className="catalog-canvas" src={preview} alt="" />);
  return (
    <div ref={frame} className="catalog-cover">
      {shown.length === 0 &&
        (placeholder ?? (
          <span data-action-ui-id="project.cover-placeholder">
            <Icon icon={Clapperboard} size="hero" />
          </span>
        ))}
      {shown.length === 1 && shown}
      {shown.length > 1 && (
        <div className="catalog-collage" data-action-ui-id="project.cover-collage">
          {shown}
        </div>
      )}
    </div>
  );
}

function useCoverImages(projectId: string, revision: number | undefined, isWanted: boolean) {
  const [images, setImages] = useState<CoverImage[]>([]);
  const [isWithout, setWithout] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another revision may have another cover
  useEffect(() => {
    if (!isWanted) return undefined;
    const reading = new AbortController();
    const read: CoverImage[] = [];
    const load = async () => {
      const backend = getLocalBackend();
      if (!backend.offers('projectCoverAssets', 'projectReadWebFile')) return;
      const assets = await backend.projectCoverAssets({ projectId });
      // An empty list turns to the canvas; if the backend lacks either call, this isn't reached
      // and the placeholder stays.
      if (!reading.signal.aborted) setWithout(assets.length === 0);
      for (const { assetId } of assets.slice(0, MOST_IMAGES)) {
        if (reading.signal.aborted) return;
        const request = { projectId, assetKey: assetId, previewOnly: true };
        const file = await backend.projectReadWebFile(
          backend.projectReadWebFileSupportsAbort ? { ...request, signal: reading.signal } : request,
        );
        // This has to come before the URL is made: cleanup has already gone through read by then,
        // so a later URL would never be revoked.
        if (reading.signal.aborted) return;
        read.push({ assetId, url: URL.createObjectURL(file) });
        // React ignores a state set to the same reference, so the growing list is copied each
        // time.
        setImages([...read]);
      }
    };
    // What was read stays; a cover is nothing to complain about. The first picture may be one that is still to be made.
    load().catch(() => !reading.signal.aborted && read.length === 0 && setWithout(true));
    // The abort comes first, so that a read under way adds nothing after the URLs are revoked.
    return () => {
      reading.abort();
      for (const { url } of read) URL.revokeObjectURL(url);
      setImages([]);
      setWithout(false);
    };
  }, [projectId, revision, isWanted]);
  return { images, isWithout };
}
