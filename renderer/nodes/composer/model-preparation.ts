// What a node shows of the preparation of its model: which news of it counts, and for how long.

import { equalJson, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { ModelProductSelection } from '../../../config/contracts/models/product-selection.ts';
import type { NodeModelProduct } from '../../media-actions/generation-model-option.ts';
import { modelProductWeightFiles } from '../../media-actions/products/product-readiness.ts';
import type { ModelAutoAdaptationStatus } from '../../model-routes/model-adaptation.ts';

export interface KeptPreparation {
  readonly status: ModelAutoAdaptationStatus;
  /** The state of the product's files that the news was about. */
  readonly basis: string;
}

const UNDER_WAY: readonly string[] = ['running', 'waiting-input', 'cancelling'];
const STILL_RUNNING: readonly unknown[] = [
  'MODEL_AUTO_ADAPTATION_CANCEL_UNCONFIRMED',
  'MODEL_AUTO_ADAPTATION_ALREADY_RUNNING',
];

export const isPreparing = ({ status, code }: ModelAutoAdaptationStatus): boolean =>
  UNDER_WAY.includes(status) || STILL_RUNNING.includes(code);

export const isAboutSelection = (
  { productId, kind, selection: told }: ModelAutoAdaptationStatus,
  product: NodeModelProduct,
  selection: ModelProductSelection,
): boolean =>
  productId === product.id &&
  kind === product.nodeKind &&
  equalJson(told && whatIsChosen(told), whatIsChosen(selection));

/** The work itself changes the configuration that it was chosen from. */
export function whatIsChosen(selection: ModelProductSelection): JsonObject {
  const { expectedConfigurationDigest: _, ...chosen } = selection;
  return chosen;
}

export function preparationBasis(product: NodeModelProduct, selection: ModelProductSelection): string {
  return JSON.stringify([
    // Settings that were put back are the same settings.
    product.capabilityProfile,
    product.executionProfile,
    product.status,
    product.primary.modelIds,
    modelProductWeightFiles(product, selection).map(({ status }) => status),
    (product.loras ?? []).map(({ id, availability }) => [id, availability.status]),
  ]);
}

/** News of the same task stay with the state that the task began with. */
export function keepPreparation(
  earlier: KeptPreparation | null,
  status: ModelAutoAdaptationStatus,
  basis: string,
): KeptPreparation {
  const isSameTask =
    earlier !== null &&
    ((status.taskId ?? earlier.status.taskId)
      ? status.taskId === earlier.status.taskId
      : isPreparing(earlier.status));
  return { status, basis: isSameTask ? earlier.basis : basis };
}

/** What was told of files that have changed since is over, unless the work goes on. */
export const shownPreparation = (
  kept: KeptPreparation | null,
  basis: string,
): ModelAutoAdaptationStatus | undefined =>
  kept && (kept.basis === basis || UNDER_WAY.includes(kept.status.status)) ? kept.status : undefined;
