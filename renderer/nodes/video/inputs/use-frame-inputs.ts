/*
 * Links the connected pictures and films of a video node with the inputs of its chosen model. Each
 * render derives the selection and the mode's active inputs from the node's data and its connected
 * references. Setting a frame changes the canvas document first and, if that changed anything,
 * then the node's own remembered selection and the address of the picture. Switching sound touches
 * the remembered selection alone.
 */
import { dataOf, type NodeData } from '../../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards, useConnectedInputs, useNodeEdits } from '../../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../../canvas-view/cards/node-kind-view.ts';
import type { NodeModelProduct } from '../../../media-actions/generation-model-option.ts';
import { productModeInputs } from '../../../media-actions/inputs/product-mode-inputs.ts';
import { nodeProductSelection } from '../../../media-actions/products/product-selection.ts';
import { type FrameInput, type FrameRole, withFrameInputs } from '../derived/derived-nodes.ts';
import { framesPatch, withSoundOf } from './selected-inputs.ts';

/**
 * A plain reference has no entry, so giving a picture that role writes no address to the node.
 */
const ADDRESS_FIELDS: Readonly<Partial<Record<FrameRole, keyof NodeData>>> = {
  'first-frame': 'previewImageUrl',
  'last-frame': 'lastFrameUrl',
};
const UNDER_WAY: readonly unknown[] = ['queued', 'generating'];

/** What the connected pictures and films are to the film that is to be made. */
export function useFrameInputs(node: ProjectedNode, product: NodeModelProduct | undefined) {
  const { editing, edits, locked } = useCanvasCards();
  const { update } = useNodeEdits(node.id);
  const { references } = useConnectedInputs(node.id);
  const data = dataOf(node);
  const selection = product && nodeProductSelection(product, data.mediaProductSelection, data);
  const choice = data.videoInputMode;
  // Undefined without a product; `active` is then empty and neither frames nor sound reach the
  // stored selection.
  const taken =
    product && selection && productModeInputs(product.capabilityProfile, selection, references, choice);
  const active = taken?.active ?? [];

  const applyFrameInputs = (frames: readonly FrameInput[]): boolean => {
    const isChanged = editing.updateCanvas((document) => withFrameInputs(document, node.id, frames), {
      action: 'canvas.video.frames',
      summary: '更改视频参考画面',
      payload: { nodeId: node.id },
    });
    // An unchanged document ends it here, so the caller doesn't write an address either.
    if (!isChanged) return false;
    // Without a mode there is no input to fit, yet the answer is still true because the document
    // did change.
    if (taken?.mode && selection) update(framesPatch(taken, selection, frames));
    return true;
  };
  return {
    mode: taken?.mode,
    active,
    selection,
    /** The picture is where the film begins or ends, or only something to look at. */
    setVideoFrameImage(role: FrameRole, sourceNodeId: string, url: string) {
      if (locked || UNDER_WAY.includes(data.status)) return;
      edits.begin();
      try {
        // A picture that leaves its other end frees it. If it is the last frame and becomes the
        // first, `others` is `[{ role: 'last-frame' }]`; having no source, that entry clears the
        // role and adds nothing.
        const others = (['first-frame', 'last-frame'] as const)
          .filter((other) => other !== role && hasRole(references, sourceNodeId, other))
          .map((other) => ({ role: other }));
        const isDone = applyFrameInputs([...others, { role, sourceNodeId }]);
        const field = ADDRESS_FIELDS[role];
        if (isDone && field && url) update({ [field]: url });
      } finally {
        // Closes what `begin` opened even when an update throws.
        edits.end();
      }
    },
    toggleSound(filmId: string) {
      if (!taken?.mode || !selection) return;
      // The inputs are rebuilt from all active references, and only the film with this id has its
      // sound turned round.
      const inputs = withSoundOf(taken.mode, active, selection.inputs, filmId);
      update({ mediaProductSelection: { ...selection, inputs } });
    },
  };
}

const hasRole = (
  references: readonly { nodeId: string; role?: string }[],
  nodeId: string,
  role: FrameRole,
): boolean => references.some((reference) => reference.nodeId === nodeId && reference.role === role);
