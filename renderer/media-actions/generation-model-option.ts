// One choice in the menus of models.

import type { CloudMediaKind } from '../../config/contracts/cloud-media/provider-protocol.ts';
import type { CloudWorkflowConfig } from '../../config/contracts/cloud-workflow/binding.ts';
import type { Said } from '../../config/contracts/messages/said.ts';
import type { ListedLora, ListedProduct } from '../../config/contracts/models/registry/registry-catalog.ts';

/** A product as the page holds it: with what its registry says about it. */
export type NodeModelProduct = ListedProduct & {
  readonly configurationDigest?: string;
  readonly configurationStatus?: string;
  /** The LoRAs that fit it. */
  readonly loras?: readonly ListedLora[];
};

export interface GenerationModelOption {
  readonly id: string;
  readonly label: string;
  readonly detail?: Said;
  /** Of the files that are still to be fetched. */
  readonly missingBytes?: number;
  /** It runs on ComfyUI, and there is none. */
  readonly lacksComfy?: boolean;
  readonly category: CloudMediaKind;
  readonly providerId: string;
  readonly origin: 'local' | 'configured';
  readonly runtimeVerified?: boolean;
  readonly product?: NodeModelProduct;
  readonly workflowId?: string;
  readonly workflowApi?: CloudWorkflowConfig;
  readonly compatibilityModelIds?: readonly string[];
  /** As far as it is known without asking the model. */
  readonly voiceCatalog?: { readonly status?: string; readonly task?: string };
  readonly audioGenerationModes?: readonly string[];
  readonly referenceAudio?: boolean;
  readonly voiceDesign?: boolean;
  readonly capabilities?: Readonly<Record<string, unknown>>;
}
