// What the rooms of the dubbing workspace hand one another: the node that is dubbed, the voices to choose from, and the takes.

import type { AudioDialogueDraft, TextSpan } from '../../../config/contracts/media/dialogue-draft.ts';
import type { ConnectedReference } from '../../media-generation/voices/voice-reference-text.ts';
import type { VoiceCatalogView } from '../../voices/voice-catalog-view.ts';

export interface DialogueScope {
  readonly projectId: string;
  readonly canvasId: string;
}

/** The audio node or dubbing group that the workspace was opened on, as it was then. */
export interface DialogueTarget extends DialogueScope {
  readonly nodeId: string;
  /** What the node showed; a dubbing group shows none. */
  readonly expectedAssetId: string | undefined;
  readonly isGroup: boolean;
}

/** One line as it was spoken. */
export interface DialogueTake {
  /** Tells from which words and voice it was made. */
  readonly key: string;
  readonly blob: Blob;
  readonly durationMs: number;
  /** 16-bit mono at 24000 Hz. */
  readonly pcm?: Uint8Array;
  readonly sourceAssetId?: string;
  /** The sound that it was repaired from. */
  readonly replacesAssetId?: string;
}

export interface DialogueVoiceOption {
  /** "connected", "default", "model:…" or "library:…". */
  readonly id: string;
  readonly label: string;
  readonly data: { readonly speakerVoice: string; readonly speakerVoicePath?: string };
  /** Changes with the file of a library voice. */
  readonly version?: string;
  readonly reference?: ConnectedReference;
}

/** The clip of a line in a dubbing group, as its node records it under `audioDialogueTake`. */
export interface DialogueClipTake {
  readonly lineId: string;
  readonly assetId: string;
  readonly key: string;
}

/** Seconds within a take, and the words to speak there. */
export interface DialogueRepair extends TextSpan {
  readonly text: string;
}

/** With what the lines of a draft are spoken. */
export interface DialogueSpeech {
  readonly draft: AudioDialogueDraft;
  readonly catalog: VoiceCatalogView | undefined;
  readonly voices: readonly DialogueVoiceOption[];
}
