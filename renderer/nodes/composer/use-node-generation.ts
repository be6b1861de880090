import { useState } from 'react';
import { ownPromptText } from '../../../config/canvas-model/kinds/own-prompt.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { type Failure, failureOf } from '../../../config/contracts/failure.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { mediaActionSpec } from '../../../config/contracts/media/media-actions.ts';
import { dataOf, type NodeData, type Stored } from '../../../config/contracts/node-data/node-data.ts';
import { canvasLockedMessage } from '../../canvas-engine/edits/canvas-lock.ts';
import {
  generationHere,
  useCanvasCards,
  useConnectedInputs,
  useNodeEdits,
} from '../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import type { ConnectedMediaInputs } from '../../media/connected-media-inputs.ts';
import { productPromptText, transcriptTextPatch } from '../../media-actions/inputs/transcripts.ts';
import { needsWords, nodeProductSelection } from '../../media-actions/products/product-selection.ts';
import { isCancellation, wasBegun } from '../../media-generation/failures/generation-failures.ts';
import { useMediaOperation } from '../../media-generation/operations/use-media-operation.ts';
import { placeOf } from '../../model/saving/edit-stored-canvas.ts';
import { isOwnWorkflow } from '../../model-routes/capabilities/model-capabilities.ts';
import { resolveNodeMediaRoute } from '../../model-routes/media-routes.ts';
import { showToast } from '../../ui/notices/toasts.ts';
import { redrawPicture } from '../media/run-image-tool.ts';
import { canFetchMissingFiles } from './missing-model-offer.ts';
import { type NodeModels, useNodeModels } from './use-node-models.ts';
import { type PromptDraft, usePromptDraft } from './use-prompt-draft.ts';

export interface NodeGeneration {
  readonly models: NodeModels;
  readonly inputs: ConnectedMediaInputs;
  readonly prompt: PromptDraft;
  readonly locked: boolean;
  readonly isBusy: boolean;
  /** What is under way; nothing while a model generates. */
  readonly tool: string | undefined;
  /** Nothing says yet what is to be made. */
  readonly isEmpty: boolean;
  /** Its own, or those of connected texts. */
  readonly hasWords: boolean;
  /** Why nothing was begun, or nothing came of it. */
  readonly failure: Failure | null;
  /** The card tells of it as well. */
  readonly wasBegun: boolean;
  /** The files that its model lacks are offered: nothing can be made before. */
  readonly isOffering: boolean;
  closeOffer(): void;
  update(patch: Stored<NodeData>): void;
  /** What goes with the other model is written in the same step. */
  chooseModel(modelId: string, more?: Record<string, unknown>): void;
  /** Without a node the stored one. */
  generate(node?: CanvasNode): Promise<void>;
  /** Has the picture of the card changed as the words say. */
  redraw(): Promise<void>;
}

/** A sound says only what is said or written before it. */
const connectedWords = (inputs: ConnectedMediaInputs, kind: CloudMediaKind): string =>
  kind === 'audio' ? productPromptText({}, inputs) : inputs.referenceText;

/** What a composer needs to have one node make its media. */
export function useNodeGeneration(node: ProjectedNode, kind: CloudMediaKind): NodeGeneration {
  const { editing, locked, host } = useCanvasCards();
  const { projectId, canvasId } = editing;
  const { update } = useNodeEdits(node.id);
  const inputs = useConnectedInputs(node.id);
  const models = useNodeModels(node, kind);
  const operation = useMediaOperation(node.id, { projectId, canvasId });
  const [failed, setFailed] = useState<{ failure: Failure; wasBegun: boolean } | null>(null);
  const [isOffering, setOffering] = useState(false);
  const data = dataOf(node);
  // A text that was there before the prompt would be read first.
  const hasText = kind === 'audio' || Boolean(data.text);
  const prompt = usePromptDraft(projectId, ownPromptText(data), (text) =>
    update(hasText ? transcriptTextPatch(data, text) : { prompt: text }),
  );

  const product = models.option?.product;
  const needsText =
    !product || needsWords(product, nodeProductSelection(product, data.mediaProductSelection, data));

  const hasWords = prompt.text.trim() !== '' || connectedWords(inputs, kind) !== '';
  // It may be about the picture alone.
  const hasMedium = isOwnWorkflow(models.option) && (Boolean(data.assetId) || inputs.references.length > 0);

  const attempt = async (order: () => Promise<unknown>) => {
    setFailed(null);
    prompt.commit();
    try {
      if (locked) throw canvasLockedMessage('generate');
      await order();
    } catch (error) {
      // The card tells of it by itself, until something else is done with it.
      if (!isCancellation(error)) setFailed({ failure: failureOf(error), wasBegun: wasBegun(error) });
    }
  };

  return {
    models,
    inputs,
    prompt,
    locked,
    failure: failed?.failure ?? null,
    wasBegun: failed?.wasBegun ?? false,
    isOffering,
    closeOffer: () => setOffering(false),
    update,
    isBusy: operation !== undefined,
    tool: mediaActionSpec(operation?.actionId)?.label,
    isEmpty: needsText && !hasMedium && !hasWords,
    hasWords,
    chooseModel(modelId, more) {
      const chosen = models.select(modelId, inputs.references);
      if (chosen) update({ ...chosen.patch, ...more });
    },
    generate: (changed) =>
      attempt(async () => {
        if (product && (await canFetchMissingFiles(product))) return setOffering(true);
        await host.onGenerateMedia!(node.id, changed);
      }),
    redraw: () =>
      attempt(async () => {
        const document = editing.getDocument();
        const newest = document.nodes.find(({ id }) => id === node.id) ?? node;
        const route = resolveNodeMediaRoute(newest, objectOf(document.settings), 'image');
        const generate = generationHere({ editing, host });
        const run = { node: newest, route, place: placeOf(editing), generate };
        const told = await redrawPicture(run, prompt.text);
        if (told) showToast(told);
      }),
  };
}
