// What a card on the phone may ask of its host: the desktop makes the media.
import type { StoreApi } from 'zustand/vanilla';
import { pick } from '../../../config/contracts/json-values.ts';
import type { RemoteNodeActionCommand } from '../../../config/contracts/remote/remote-node-actions.ts';
import { openedOnDesktop } from '../../backend/open-on-desktop.ts';
import { remoteDesktopNodeAction } from '../../backend/remote-node-action.ts';
import type { CardHostOperations } from '../../canvas-view/cards/canvas-cards.ts';
import { generationOperationId, pageUpdate } from '../../media-generation/executor/generation-run.ts';
import {
  clearMediaOperation,
  publishMediaOperation,
} from '../../media-generation/operations/media-operations.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';

/**
 * The open canvas is looked up at each call and not when the host is made, so one host goes on
 * serving after another canvas has been opened.
 */
export function createPhoneCardHost(open: StoreApi<{ canvas: CanvasStore }>): CardHostOperations {
  return Object.freeze<CardHostOperations>({
    onOpenPluginSurface: (nodeId) => openedOnDesktop(open.getState().canvas, nodeId),
    async onGenerateMedia(nodeId, node, _document, options = {}) {
      const { canvas } = open.getState();
      const { projectId, canvasId } = options.scope ?? canvas;
      // The desktop works with what is stored.
      await canvas.flushPendingChanges();
      // Settings go along only if a node was passed. Without them the payload has no data, and the
      // desktop takes the card by its id alone.
      const command: RemoteNodeActionCommand = {
        projectId,
        canvasId,
        nodeId,
        action: 'generate',
        payload: {
          ...(node && { data: node.data }),
          ...pick(options, ['recoveryOnly', 'inBatch', 'agentRequestId', 'paidTo']),
        },
      };
      // Shows the card as being prepared on this page while the desktop works.
      publishMediaOperation(nodeId, projectId, { ...pageUpdate(nodeId, 'preparation'), canvasId });
      try {
        // The await matters: with the bare promise returned, the finally would clear the operation
        // at once and not after the answer or the error.
        return await remoteDesktopNodeAction(command);
      } finally {
        clearMediaOperation(nodeId, generationOperationId(nodeId));
      }
    },
  });
}
