// What the workspace asks of the rooms that speak, repair and keep its lines, and what it gets back.
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { AudioDialogueMixReceipt } from '../../../config/contracts/media/audio-dialogue.ts';
import type {
  AudioDialogueDraft,
  AudioDialogueLine,
} from '../../../config/contracts/media/dialogue-draft.ts';
import type { ConnectedReference } from '../../media-generation/voices/voice-reference-text.ts';
import type {
  DialogueClipTake,
  DialogueRepair,
  DialogueScope,
  DialogueSpeech,
  DialogueTake,
  DialogueTarget,
} from './dialogue-take.ts';

/** For `synthesizeDialogueLines`, which speaks one line after another. */
export interface DialogueSynthesisRequest {
  readonly scope: DialogueScope;
  readonly draft: AudioDialogueDraft;
  readonly connectedReference: ConnectedReference | undefined;
  readonly lineIds: readonly string[];
  /** The next line waits for it. */
  onTake(lineId: string, take: DialogueTake): Promise<void>;
  readonly signal: AbortSignal;
  /** A take that was spoken is handed over even after the run was stopped. */
  readonly persistReturnedTakes?: boolean;
  /** Keeps the model loaded between single lines. */
  readonly singleLineSessionId?: string;
}

/** For `repairDialogueTake`: the line's text in the draft is what is spoken into the range. */
export interface DialogueRepairRequest {
  readonly scope: DialogueScope;
  readonly draft: AudioDialogueDraft;
  readonly connectedReference: ConnectedReference | undefined;
  readonly lineId: string;
  readonly take: DialogueTake;
  readonly selection: DialogueRepair;
  readonly signal: AbortSignal;
}

/** For `useDialogueTakes`. */
export interface DialogueTakesInput extends DialogueSpeech {
  readonly target: DialogueTarget;
  /** Of the finished sound that the audio node shows. */
  readonly receipt: AudioDialogueMixReceipt | undefined;
  /** Of the dubbing group. */
  readonly savedClips: readonly DialogueClipTake[];
  onError(message: string): void;
}

/** The takes of a workspace by line. */
export interface DialogueTakes {
  /** Earlier takes are still being looked for. */
  readonly isRestoring: boolean;
  /** The take that fits the line as it stands. */
  current(line: AudioDialogueLine): DialogueTake | undefined;
  /** That, or the latest one of the line, made from other words. */
  displayed(line: AudioDialogueLine): DialogueTake | undefined;
  /** The lines that speaking all of them speaks. */
  readonly missing: readonly string[];
  /** Their takes exist, but can't be read at present. */
  readonly unavailable: readonly string[];
  /** Makes it the line's take, and keeps it for when the line has these words again. */
  put(lineId: string, take: DialogueTake): void;
}

/** For `useDialogueDraftSaver`. */
export interface DialogueSaverInput {
  readonly target: DialogueTarget;
  readonly draft: AudioDialogueDraft;
  /** As the canvas has it. */
  readonly storedDraft: AudioDialogueDraft | undefined;
  /** Of the dubbing group that was opened. */
  readonly groupBasis: string | undefined;
  /** The whole sound of that is the one of its script. */
  readonly isWhole: boolean;
  readonly takes: DialogueTakes;
  readonly isBusy: boolean;
  readonly isDisabled: boolean;
  /** A finished dubbing was written: the canvas has a group, perhaps a new one. */
  onSaved(document: CanvasDocument, groupId: string): void;
}

/** How a workspace keeps its draft. */
export interface DialogueDraftSaver {
  isDirty(): boolean;
  markChanged(): void;
  /** Of the dubbing group as it was last read or written. */
  groupBasis(): string | undefined;
  /** Of the group: its whole sound is that of its script, or can't be made. */
  isWhole(): boolean;
  /** Writes the draft alone; of a dubbing group nothing. */
  flush(signal?: AbortSignal): Promise<void>;
  /** Writes the finished dubbing: a group with a clip for each line. */
  finish(signal?: AbortSignal): Promise<void>;
}
