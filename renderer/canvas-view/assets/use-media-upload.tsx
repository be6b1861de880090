/*
 * Asks the user for a local file and puts it into an empty media node. requestMediaUpload sends a
 * window event; the mounted hook keeps its detail as the open request, and an effect then opens
 * the hidden file input. The choice goes through take to fillNode, which checks lock, node and
 * file type before it imports. Dropped files can reach fillNode without the event, so those checks
 * stand there and not in the hook.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { replaceableEmptyMediaNode } from '../../../config/canvas-model/kinds/replaceable-media-node.ts';
import type { ImportKind } from '../../../config/contracts/asset-operations.ts';
import { failureOf, finding } from '../../../config/contracts/failure.ts';
import { emptyMediaKindForFile } from '../../media/resources/file-kinds.ts';
import type { CanvasEditing } from '../../model/canvas-editing.ts';
import { ACCEPTED_FILES, fillEmptyNode } from '../../model/importing/imported-files.ts';
import { showAlert } from '../../ui/notices/alerts.ts';

/** A card whose media is still to come asks for a file of the user's. */
export interface MediaUploadRequest {
  nodeId: string;
  kind: ImportKind;
  /**
   * Called when the request ends without a filled node: the choice was cancelled, a newer request
   * took its place, or fillNode answered false.
   */
  onCancel?: () => void;
}

export const REPLACE_EMPTY_MEDIA_EVENT = 'quillion:replace-empty-media';
const WRONG_KIND = {
  image: '请选择图片文件。',
  video: '请选择视频文件。',
  audio: '请选择音频文件。',
  file: '请选择 GLB 或 GLTF 模型文件。',
};

export function requestMediaUpload(request: MediaUploadRequest): void {
  window.dispatchEvent(new CustomEvent(REPLACE_EMPTY_MEDIA_EVENT, { detail: request }));
}

/** Lets the user choose a file for a node. The element has to stand on the page. */
export function useMediaUpload(editing: CanvasEditing): ReactNode {
  const input = useRef<HTMLInputElement>(null);
  // Holds the take of the latest render, so the cancel listener reaches the current request
  // without being added anew at each render.
  const taken = useRef<(file: File | undefined) => Promise<void>>(async () => {});
  const [request, setRequest] = useState<MediaUploadRequest | null>(null);
  useEffect(() => {
    const onRequest = (event: Event) =>
      setRequest((before) => {
        before?.onCancel?.();
        return (event as CustomEvent<MediaUploadRequest>).detail;
      });
    window.addEventListener(REPLACE_EMPTY_MEDIA_EVENT, onRequest);
    return () => window.removeEventListener(REPLACE_EMPTY_MEDIA_EVENT, onRequest);
  }, []);
  useEffect(() => {
    // Runs after the render that set the request, so accept already fits its kind when the click
    // opens the choice.
    const element = input.current;
    if (!element || !request) return undefined;
    const onCancel = () => void taken.current(undefined);
    element.addEventListener('cancel', onCancel);
    element.click();
    return () => element.removeEventListener('cancel', onCancel);
  }, [request]);

  const take = async (file: File | undefined) => {
    // This render's request stays readable below; clearing the state first lets a new request come
    // in during the import without being cancelled by this one.
    setRequest(null);
    const isFilled = file && request && (await fillNode(editing, request.nodeId, request.kind, file));
    if (!isFilled) request?.onCancel?.();
  };
  taken.current = take;
  return (
    <input
      ref={input}
      type="file"
      hidden
      data-action-ui-id="canvas.media-upload"
      accept={request ? ACCEPTED_FILES[request.kind] : undefined}
      onChange={(event) => {
        const file = event.target.files?.[0];
        // Emptied so that choosing the same file again still fires a change; the file is taken out
        // first because this also empties the list.
        event.target.value = '';
        void take(file);
      }}
    />
  );
}

/** Puts the file into the empty node, or tells why not. */
export async function fillNode(
  editing: CanvasEditing,
  nodeId: string,
  kind: ImportKind,
  file: File,
): Promise<boolean> {
  const { nodes, canvasLocked } = editing.getDocument();
  if (canvasLocked) {
    void showAlert('画布编辑已锁定；未替换空媒体节点。');
    return false;
  }
  const node = nodes.find(({ id }) => id === nodeId);
  // Something may have come into it while the user looked for the file.
  if (!node || !editing.importFiles || !replaceableEmptyMediaNode(node, kind)) {
    void showAlert(finding('EMPTY_MEDIA_REPLACEMENT_TARGET_INVALID'));
    return false;
  }
  // Models are judged by the ending of their name alone: "robot.GLB" passes, "robot.glb.zip" does
  // not.
  const isRightKind =
    kind === 'file' ? /\.(glb|gltf)$/i.test(file.name) : emptyMediaKindForFile(file.name, file.type) === kind;
  if (!isRightKind) {
    void showAlert(WRONG_KIND[kind]);
    return false;
  }
  try {
    await editing.importFiles([fillEmptyNode(node, kind, file)]);
    return true;
  } catch (error) {
    void showAlert(finding('media_upload_failed', { reason: failureOf(error) }));
    return false;
  }
}
