/*
 * Shows the layers of one batch on top of each other, lets each be hidden, and saves the visible
 * ones to a file. The layers come from the project's asset catalogue, and the component itself
 * keeps only which are hidden. The stage, the count on the button and the export all use the same
 * `chosen` list, so what is seen is what is saved. Stage and thumbnails load their pictures
 * through the same small component.
 */
import { Download, X } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failureOf } from '../../../../config/contracts/failure.ts';
import type { Said } from '../../../../config/contracts/messages/said.ts';
import { useProjectAssetCatalog } from '../../../canvas-view/assets/use-project-read-models.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { saveFile } from '../../../media/save-file.ts';
import { useProjectAssetObjectUrl } from '../../../media/use-project-asset-url.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import { MediaEditorDialog } from '../../../ui/surfaces/media-editor-dialog.tsx';
import { layersOfBatch } from './image-layers.ts';
import { exportImageLayers, type ImageLayer, layerFileName } from './layer-export.ts';
import './image-layer-comparison.css';

const PREFIX = 'canvas.image-layers';

export interface ImageLayerComparisonProps {
  projectId: string;
  batchId: string;
  /** What the picture is called. */
  title: string;
  onClose: () => void;
}

/** The layers of a picture on top of each other, as many of them as wanted, and the way to take them out. */
export function ImageLayerComparison({ projectId, batchId, title, onClose }: ImageLayerComparisonProps) {
  const t = useTranslate();
  const { entries } = useProjectAssetCatalog(projectId);
  const layers = useMemo(() => layersOfBatch(entries, batchId), [entries, batchId]);
  // Holds the hidden layers, not the shown ones, so a layer that enters the catalogue later is
  // visible and chosen at once.
  const [hidden, setHidden] = useState<ReadonlySet<string>>(new Set());
  const [isExporting, setExporting] = useState(false);
  const [problem, setProblem] = useState<Said | null>(null);
  // Keeps the order of the list. The stage reverses it, because later elements are painted over
  // earlier ones and the first layer belongs on top.
  const chosen = layers.filter(({ assetId }) => !hidden.has(assetId));

  // Adds the id if it is absent and removes it if present: a and b toggled with b leaves a. The
  // result is a new set, which React needs to notice the change.
  const toggle = (id: string) => setHidden((before) => before.symmetricDifference(new Set([id])));
  const exportChosen = async () => {
    setExporting(true);
    // Clears the message of an earlier try, so that it does not stand beside a new one.
    setProblem(null);
    try {
      const content = await exportImageLayers(projectId, chosen);
      // The button is disabled while nothing is chosen, so there is a first layer here.
      const [only, ...others] = chosen;
      const stem = layerFileName(title).replace(/\.png$/, '');
      // A single layer is saved under its own name, several as an archive named after the picture:
      // a title that gives cat.png becomes cat.zip.
      saveFile(content, others.length === 0 ? layerFileName(only!.name) : `${stem}.zip`);
    } catch (error) {
      setProblem(failureOf(error));
    } finally {
      // Runs after a failure too, otherwise the button would stay busy and the export could not be
      // tried again.
      setExporting(false);
    }
  };
  return (
    <MediaEditorDialog owner="image" label="图层" actionUiId={`${PREFIX}.panel`} onOutside={onClose}>
      <header>
        <h2>
          {t('图层')} — {title}
        </h2>
        <IconButton icon={X} label="关闭" onClick={onClose} />
      </header>
      <div className="image-layers">
        <div className="image-layers-stage" data-alpha-preview="true">
          {chosen.toReversed().map((layer) => (
            <LayerPicture key={layer.assetId} projectId={projectId} layer={layer} />
          ))}
        </div>
        <ul aria-label={t('图层')}>
          {layers.map((layer) => (
            <li key={layer.assetId}>
              <label>
                <input
                  type="checkbox"
                  checked={!hidden.has(layer.assetId)}
                  onChange={() => toggle(layer.assetId)}
                />
                <ImageLayerThumbnail projectId={projectId} layer={layer} />
                <span title={layer.name}>{layer.name}</span>
              </label>
            </li>
          ))}
        </ul>
      </div>
      <footer>
        <p className="image-layers-problem" role="alert">
          {problem && t(problem)}
        </p>
        <Button
          look="primary"
          icon={Download}
          busy={isExporting}
          disabled={chosen.length === 0}
          actionId={`${PREFIX}.export`}
          onClick={() => void exportChosen()}
        >
          {t('导出 {count} 个图层', { count: chosen.length })}
        </Button>
      </footer>
    </MediaEditorDialog>
  );
}

interface LayerProps {
  projectId: string;
  layer: ImageLayer;
}

/** A small picture of the layer, read once it has come into sight. */
export function ImageLayerThumbnail(props: LayerProps) {
  const frame = useRef<HTMLSpanElement>(null);
  const [isSeen, setSeen] = useState(false);
  useEffect(() => {
    const observer = new IntersectionObserver((entries) => {
      // An observer also reports once when it starts, even for an element out of sight, so only an
      // intersecting entry counts. After that the thumbnail stays, and there is nothing more to
      // observe.
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
      setSeen(true);
      observer.disconnect();
    });
    observer.observe(frame.current!);
    return () => observer.disconnect();
  }, []);
  return (
    <span ref={frame} className="image-layers-thumbnail" data-alpha-preview="true" aria-hidden="true">
      {isSeen && <LayerPicture {...props} />}
    </span>
  );
}

function LayerPicture({ projectId, layer: { assetId } }: LayerProps) {
  // The hook that reads the picture expects a node, so a minimal one is made from the asset id. It
  // is memoized so that a render does not hand the hook a new object for the same asset.
  const shown = useMemo<Pick<CanvasNode, 'id' | 'type' | 'data'>>(
    () => ({ id: assetId, type: 'image', data: { assetId } }),
    [assetId],
  );
  const { url } = useProjectAssetObjectUrl(projectId, shown);
  // Nothing is drawn until there is a URL. The alt text is empty because the list beside it
  // already names the layers.
  return url && <img src={url} alt="" draggable={false} />;
}
