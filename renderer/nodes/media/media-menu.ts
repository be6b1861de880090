// What the context menu offers for the media that a node shows.
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { translateHere } from '../../i18n/translate.ts';
import { mediaFileName } from '../../media/media-file-name.ts';
import { saveStoredFile } from '../../media/name-outside.ts';
import { mediaKindForNodeType } from '../../media/resources/media-kinds.ts';
import { readProjectAssetBlob } from '../../media/resources/read-project-asset.ts';
import { readFileToSave } from '../../media/use-project-media-stream.ts';
import type { CanvasEditing } from '../../model/canvas-editing.ts';
import { showAlert } from '../../ui/notices/alerts.ts';
import { showToast } from '../../ui/notices/toasts.ts';
import type { MenuEntry } from '../../ui/surfaces/menu.tsx';
import { downloadVideoSlot } from '../video/results/download-video.ts';

/** The only kind of picture that a clipboard takes. */
const PNG = 'image/png';

/**
 * The list stays empty unless the node has a current project asset and a type that maps to a media
 * kind. The leading '-' is therefore added together with real entries and can't be left standing
 * alone.
 */
export function mediaMenuEntries(
  node: CanvasNode,
  { projectId, canvasId }: Pick<CanvasEditing, 'projectId' | 'canvasId'>,
): MenuEntry[] {
  const assetId = currentProjectMediaAssetId(node);
  const kind = mediaKindForNodeType(node.type);
  if (!assetId || !kind) return [];
  const backend = getLocalBackend();
  // Reading starts when the entry is chosen, not when the menu is built. The read runs inside
  // `told`, so a failed read ends in the same alert as a failed copy.
  const withContent = (use: (content: Blob) => unknown) =>
    told(async () => use(await readProjectAssetBlob({ projectId, assetKey: assetId })));
  return [
    '-',
    ...(kind === 'image'
      ? [{ id: 'copy-picture', label: '复制图片内容', onSelect: withContent(copyNodeImage) }]
      : []),
    {
      id: 'save-media',
      label: '另存当前文件',
      // The promise can be dropped here because `saveNodeMedia` runs its work through `told`,
      // which reports a failure itself.
      onSelect: () => void saveNodeMedia(node, { projectId, canvasId }),
    },
    ...(backend.offers('projectRevealAsset')
      ? [
          {
            id: 'reveal-media',
            label: '在文件夹中显示',
            onSelect: told(() => backend.projectRevealAsset({ projectId, assetId })),
          },
        ]
      : []),
  ];
}

/**
 * Wraps work as a menu handler that shows a failure as an alert instead of rejecting. The work is
 * called inside the try, so an error thrown before its first await is caught too.
 */
const told = (work: () => Promise<unknown>) => async () => {
  try {
    await work();
  } catch (error) {
    void showAlert(failureOf(error));
  }
};

/** Takes what the node shows out of the program. */
export function saveNodeMedia(
  node: CanvasNode,
  { projectId, canvasId }: Pick<CanvasEditing, 'projectId' | 'canvasId'>,
): Promise<void> {
  const assetId = currentProjectMediaAssetId(node) ?? '';
  return told(async () => {
    // A video is handed over as a node with its ids and is done there. Other kinds are read into a
    // blob first, since their file name depends on the content type.
    if (mediaKindForNodeType(node.type) === 'video') {
      await downloadVideoSlot({ projectId, canvasId, node, assetId });
      return;
    }
    const content = await readFileToSave(projectId, assetId, node.type);
    await saveStoredFile(content, fileNameOf(node, content), projectId, assetId);
  })();
}

/**
 * Unlike `saveNodeMedia` this rejects on failure, so the caller has to report it; the menu does so
 * through `withContent`.
 */
export async function copyNodeImage(content: Blob): Promise<void> {
  if (!globalThis.ClipboardItem || !navigator.clipboard) throw new Error('IMAGE_COPY_CLIPBOARD_UNAVAILABLE');
  // A PNG goes through untouched, while an image/jpeg blob, for instance, is encoded anew, because
  // the clipboard item below is labelled as PNG.
  const picture = content.type === PNG ? content : await asPng(content);
  await navigator.clipboard.write([new ClipboardItem({ [PNG]: picture })]);
  showToast('图片已复制。');
}

/**
 * Decodes the picture, draws it at its full pixel size on an off-screen canvas and encodes that as
 * PNG. A blob that can't be decoded makes `createImageBitmap` reject.
 */
async function asPng(content: Blob): Promise<Blob> {
  const bitmap = await createImageBitmap(content);
  const canvas = new OffscreenCanvas(bitmap.width, bitmap.height);
  canvas.getContext('2d')!.drawImage(bitmap, 0, 0);
  // Frees the decoded pixels at once instead of waiting for garbage collection. It has to follow
  // `drawImage`, which can't draw a closed bitmap.
  bitmap.close();
  return canvas.convertToBlob({ type: PNG });
}

/** Called as its card is on the screen. */
export function fileNameOf(node: CanvasNode, { type }: Blob): string {
  // An empty title counts as missing: the clip title comes next, then the node id, so there is
  // some text to build the name from.
  const { title, clipTitle } = dataOf(node);
  return mediaFileName(shownNodeTitle(title || clipTitle || node.id, node.type, translateHere), type);
}
