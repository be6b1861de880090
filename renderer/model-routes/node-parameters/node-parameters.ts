// What is known of a node's settings while somebody other than its card changes them.
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { VoiceLibraryEntry } from '../../../config/contracts/media/voice-library.ts';
import type { MediaControlCapabilities } from '../../../config/contracts/models/media-controls.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import type { ModelControl } from '../../../config/contracts/models/model-controls.ts';
import type { ProductMode } from '../../../config/contracts/models/model-product.ts';
import type { ModelProductSelection } from '../../../config/contracts/models/product-selection.ts';
import type { GenerationModelOption, NodeModelProduct } from '../../media-actions/generation-model-option.ts';

export interface VoiceCatalogAnswer {
  readonly status?: string;
  readonly task?: string;
  readonly workflowBinding?: unknown;
  readonly referenceAudio?: boolean;
  readonly allowManual?: boolean;
  readonly voiceRequired?: boolean;
  readonly voices?: readonly { readonly id: string }[];
}

export interface NodeParameterConfiguration {
  readonly kind: 'product' | CloudMediaKind;
  readonly controls: readonly ModelControl[];
  /** By the ids of the controls, with what only sounds have. */
  readonly value: JsonObject;
  readonly route: Partial<MediaRoute> & { readonly modelId: string };
  readonly product?: NodeModelProduct;
  readonly mode?: ProductMode;
  readonly selection?: ModelProductSelection;
  readonly modelCatalog?: JsonObject;
  readonly caps?: MediaControlCapabilities;
  readonly voiceCatalog?: VoiceCatalogAnswer;
  readonly referenceInput?: unknown;
  /** Another one once anything has changed that the settings follow from. */
  readonly authorityDigest: string;
  readonly modelLabel: string;
  readonly modeLabel?: string;
  readonly audioConfiguration?: true;
  readonly audioModelOptions?: readonly GenerationModelOption[];
  readonly promptProtocol?: { readonly promptMaxLength?: number };
  readonly voiceAdjustmentFields?: readonly ModelControl[];
  /** The node has a recording that its model can't imitate. */
  readonly incompatibleReference?: boolean;
  readonly referenceVoices?: readonly VoiceLibraryEntry[];
  readonly incompatibleReferenceVoiceId?: string;
}
