import { Clapperboard } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { Icon } from '../../../ui/controls/icon.tsx';
import '../catalog-page.css';
import { useNear } from '../use-near.ts';

const MOST_IMAGES = 4;

interface CoverImage {
  assetId: string;
  url: string;
}

export interface ProjectCoverProps {
  projectId: string;
  /** Another one reads the cover anew. */
  revision?: number;
  unavailable?: boolean;
  placeholder?: ReactNode;
}

/** What a project looks like: the pictures of its collage, or its first one. */
export function ProjectCover({ projectId, revision, unavailable = false, placeholder }: ProjectCoverProps) {
  const frame = useRef<HTMLDivElement>(null);
  const isNear = useNear(frame);
  const images = useCoverImages(projectId, revision, isNear && !unavailable);
  const shown = images.map(({ assetId, url }) => <img key={assetId} src={url} alt="" />);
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

function useCoverImages(projectId: string, revision: number | undefined, isWanted: boolean): CoverImage[] {
  const [images, setImages] = useState<CoverImage[]>([]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another revision may have another cover
  useEffect(() => {
    if (!isWanted) return undefined;
    const reading = new AbortController();
    const read: CoverImage[] = [];
    const load = async () => {
      const backend = getLocalBackend();
      if (!backend.offers('projectCoverAssets', 'projectReadWebFile')) return;
      const assets = await backend.projectCoverAssets({ projectId });
      for (const { assetId } of assets.slice(0, MOST_IMAGES)) {
        if (reading.signal.aborted) return;
        const request = { projectId, assetKey: assetId, previewOnly: true };
        const file = await backend.projectReadWebFile(
          backend.projectReadWebFileSupportsAbort ? { ...request, signal: reading.signal } : request,
        );
        if (reading.signal.aborted) return;
        read.push({ assetId, url: URL.createObjectURL(file) });
        setImages([...read]);
      }
    };
    // What was read stays; a cover is nothing to complain about.
    load().catch(() => {});
    return () => {
      reading.abort();
      for (const { url } of read) URL.revokeObjectURL(url);
      setImages([]);
    };
  }, [projectId, revision, isWanted]);
  return images;
}
