// What the workspace does with a dialogue of several voices, in the same way as when a person dubs it.
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import type { AudioDialogueDraft } from '../../../../config/contracts/media/dialogue-draft.ts';

export interface DialogueOrder {
  /** Of the dialogue that the caller knows. */
  readonly expectedBasis: string;
  /** In place of the script that is stored. */
  readonly script?: AudioDialogueDraft;
  /** Lines to be spoken; "missing" speaks those that have no sound. */
  readonly speak?: readonly string[] | 'missing';
  /** Other words for a stretch of a line, in seconds. */
  readonly repair?: {
    readonly lineId: string;
    readonly text: string;
    readonly start: number;
    readonly end: number;
  };
  /** By which the write is found in the project. */
  readonly actionId: string;
  readonly signal: AbortSignal;
}

export interface DialogueWork {
  /** The script as it stands, and by what another writer's would be noticed. */
  read(nodeId: string): Promise<{ readonly basis: string; readonly script?: AudioDialogueDraft }>;
  /** Cards that would go with their sounds or texts once this is the script. */
  lostTo(nodeId: string, script: AudioDialogueDraft): Promise<readonly CanvasNode[]>;
  /** Answers what there is now, with the proof of the change. */
  write(nodeId: string, order: DialogueOrder): Promise<JsonObject>;
}
