/*
 * Shows one picture of a node in a modal layer over the window, with a close button and a context
 * menu for copying, saving and revealing it. What is drawn comes from the url passed in, while the
 * menu works on the asset id found in the node and reads its bytes from the project when a row is
 * chosen. Failures of the menu's actions go through one wrapper that shows an alert.
 */
import { X } from 'lucide-react';
import { useRef, useState } from 'react';
import { currentProjectMediaAssetId } from '../../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failureOf } from '../../../../config/contracts/failure.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { saveStoredFile } from '../../../media/name-outside.ts';
import { readProjectAssetBlob } from '../../../media/resources/read-project-asset.ts';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import { showAlert } from '../../../ui/notices/alerts.ts';
import { useFocusTrap, useRestoreFocus, useSurface } from '../../../ui/surfaces/focus.ts';
import { usePresence } from '../../../ui/surfaces/presence.ts';
import { Scrim } from '../../../ui/surfaces/scrim.tsx';
import { copyNodeImage, fileNameOf } from '../../media/media-menu.ts';
import { ZoomableImagePreview } from '../handles/zoomable-image-preview.tsx';
import { MediaLightboxContextMenu } from './media-lightbox-context-menu.tsx';
import './image-lightbox.css';

export interface ImageLightboxProps {
  node: CanvasNode;
  projectId: string;
  url: string;
  onClose: () => void;
}

/** The picture of a node, as large as the window. */
export function ImageLightbox({ node, projectId, url, onClose }: ImageLightboxProps) {
  const t = useTranslate();
  const panel = useRef<HTMLDivElement>(null);
  // Null means that the menu is closed; otherwise this is where the pointer was, in viewport
  // coordinates.
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  const { phase } = usePresence(true);
  useRestoreFocus(true);
  useFocusTrap(true, panel);
  useSurface(true, { onEscape: onClose });
  const assetId = currentProjectMediaAssetId(node);
  const { slots = [], title } = dataOf(node);
  // A slot without an asset id gives an empty array, which flatMap drops: the ids 'a', '' and 'b'
  // become ['a', 'b'].
  const results = slots.flatMap(({ assetId }) => assetId || []);
  const backend = getLocalBackend();

  // Makes a plain click handler of async work. Nobody awaits the handler, so a rejection has to be
  // caught here or it would go unhandled.
  const told = (work: () => Promise<unknown>) => () =>
    void work().catch((error) => showAlert(failureOf(error)));
  const read = (id: string) => readProjectAssetBlob({ projectId, assetKey: id });
  // The place counts from zero and is given only when several results are saved; without it the
  // name gets no number.
  const save = async (id: string, place?: number) => {
    const content = await read(id);
    const name = fileNameOf(node, content);
    await saveStoredFile(content, place === undefined ? name : numbered(name, place + 1), projectId, id);
  };
  return (
    <Scrim open phase={phase} onPressBeside={onClose}>
      <div
        ref={panel}
        className="image-lightbox"
        role="dialog"
        aria-modal="true"
        aria-label={title || t('图像')}
        tabIndex={-1}
        data-canvas-control=""
        onContextMenu={(event) => {
          // Without this the browser's own menu would open over ours.
          event.preventDefault();
          event.stopPropagation();
          setMenu({ x: event.clientX, y: event.clientY });
        }}
      >
        <IconButton icon={X} label="关闭" size="m" onClick={onClose} />
        <ZoomableImagePreview url={url} isEditing={false} />
      </div>
      {menu && (
        <MediaLightboxContextMenu
          pointer={menu}
          onClose={() => setMenu(null)}
          onCopy={told(async () => copyNodeImage(await read(assetId)))}
          onSaveAs={told(() => save(assetId))}
          onSaveAllAs={
            results.length > 1
              ? told(async () => {
                  // One after another, so the first failure ends the loop and gives a single
                  // alert. Places come from the filtered list: of three slots with an empty second
                  // one, the files are numbered 1 and 2.
                  for (const [place, id] of results.entries()) await save(id, place);
                })
              : undefined
          }
          onShowInFolder={
            backend.offers('projectRevealAsset')
              ? told(() => backend.projectRevealAsset({ projectId, assetId }))
              : undefined
          }
        />
      )}
    </Scrim>
  );
}

/**
 * Puts the number before the last extension: 'cat.png' and 2 give 'cat 2.png'. Without an
 * extension the group matches nothing, so 'cat' becomes 'cat 2'.
 */
const numbered = (name: string, number: number): string => name.replace(/(\.[a-z0-9]+)?$/i, ` ${number}$1`);
