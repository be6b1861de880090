// Which ComfyUI workflows were reviewed, and what of them: the form of `config/frozen-comfyui.json`.
import type { JsonObject } from '../json-values.ts';
import type { IntegerConstraint } from './comfy-dimension-constraints.ts';

export interface InputSlot {
  node_id: string;
  parameter: string;
}

export interface WorkflowRule {
  /** Of the reviewed source file. */
  sha256: string;
  requiredNodeTypes?: string[];
  /** The inputs behind names such as "prompt". */
  semanticSlots?: Record<string, InputSlot>;
  /** By "<node id>.<parameter>". */
  integerInputConstraints?: Record<string, IntegerConstraint>;
  /** The voices that it offers, as an adapter declares them. */
  voiceCatalog?: { referenceAudio?: boolean; referenceTextRequired?: boolean };
  modelDependency?: ModelDependency;
}

/** The model that a workflow needs, and the input that chooses among its variants. */
export interface ModelDependency {
  family?: string;
  identity?: JsonObject;
  variantSlot?: InputSlot;
}

export interface FrozenComfyManifest {
  schemaVersion: number;
  providerKind: string;
  origin: string;
  allowOnlineUpdate: boolean;
  allowArbitraryInstall: boolean;
  workflows: Record<string, WorkflowRule>;
}
