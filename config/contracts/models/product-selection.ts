// What a node remembers of the model product that it generates with.
import type { JsonObject } from '../json-values.ts';
import type { ControlValues } from './model-controls.ts';

export interface SelectedLora {
  readonly id: string;
  /** Only false switches it off. */
  readonly enabled?: boolean;
  readonly strengths?: ControlValues;
}

/** Which connected node feeds which input of the mode. */
export interface SelectedInput {
  readonly inputId?: string;
  readonly role: string;
  readonly kind: string;
  readonly sourceNodeId: string;
  /** Of a film: only false leaves its sound out. */
  readonly includeAudio?: boolean;
}

export interface ModelProductSelection {
  readonly productId: string;
  readonly modeId: string;
  /** Of the configuration that the values were chosen for. */
  readonly expectedConfigurationDigest?: string;
  readonly parameters: ControlValues;
  readonly loras: readonly SelectedLora[];
  readonly inputs?: readonly SelectedInput[];
  /** Of a clip: what else its run makes, and what it goes on from. */
  readonly clipContext?: JsonObject;
}
