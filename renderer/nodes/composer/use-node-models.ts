/*
 * Works out which models one node can be given and which of them it has now. The settings are read
 * from the canvas document, routed, and then used twice: to get the model options, and to sum them
 * up for this node's type, data and kind. The summary is memoized, so it is made anew only when
 * one of those inputs or the version changes.
 */
import { useCallback, useMemo } from 'react';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { useFromCanvas } from '../../canvas-view/cards/use-canvas-document.ts';
import type { GenerationModelOption } from '../../media-actions/generation-model-option.ts';
import { useRoutedSettings } from '../../model-routes/catalog/use-model-catalog.ts';
import { type ModelOptionSummary, summarizeNodeModelOptions } from '../../model-routes/node-model-options.ts';
import { useGenerationModelOptions } from '../../model-routes/use-generation-model-options.ts';

export interface NodeModels extends ModelOptionSummary {
  /** The node's model, as far as the menus know it. */
  option: GenerationModelOption | undefined;
  /**
   * Passed on from the catalog; while it is true, the options may still be incomplete.
   */
  isPending: boolean;
}

/** The menu of models of one node. */
export function useNodeModels(node: ProjectedNode, kind: CloudMediaKind): NodeModels {
  // The selector is wrapped in useCallback with no dependencies so that it stays the same function
  // from render to render.
  const { editing } = useCanvasCards();
  const settings = useRoutedSettings(
    useFromCanvas(
      editing,
      useCallback((document: CanvasDocument) => document.settings ?? NO_SETTINGS, []),
    ),
  );
  const { generationModelOptions, mediaModelCatalogPending, version } = useGenerationModelOptions(settings);
  // Taken apart so that the memo depends on these two: a new node object with the same type and
  // data does not bring a new summary.
  const { type, data } = node;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version also counts the last used models
  return useMemo(() => {
    const summary = summarizeNodeModelOptions({ type, data }, kind, settings, generationModelOptions);
    // Stays undefined if the node's model is not on offer, as with the id c among the options a
    // and b.
    const option = summary.mediaModelOptions.find(({ id }) => id === summary.mediaModelId);
    return { ...summary, option, isPending: mediaModelCatalogPending };
  }, [type, data, kind, settings, generationModelOptions, mediaModelCatalogPending, version]);
}

/**
 * One shared object, because a new {} on each read would look like changed settings and undo the
 * memo.
 */
const NO_SETTINGS = {};
