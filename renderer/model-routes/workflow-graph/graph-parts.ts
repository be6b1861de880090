// What a workflow consists of while it is edited, whichever form it came in.
import type { JsonObject } from '../../../config/contracts/json-values.ts';

export interface WorkflowGraphNode {
  readonly id: string;
  readonly type: string;
  readonly title?: string;
  readonly x: number;
  readonly y: number;
  /** Without those that links feed. */
  readonly inputs: JsonObject;
  readonly widgetValues: readonly unknown[];
  readonly connectionInputs: readonly string[];
  readonly raw?: unknown;
}

export interface WorkflowGraphLink {
  readonly id: string;
  readonly from: string;
  readonly fromSlot: number;
  readonly to: string;
  readonly toSlot: number;
  readonly dataType?: string;
  readonly targetInputName?: string;
  /** Where it is known from. */
  readonly sourceEvidence?: 'litegraph-slot' | 'api-input' | 'user';
  readonly raw?: readonly unknown[];
}
