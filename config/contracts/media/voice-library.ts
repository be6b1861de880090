// The voices that a user has collected: recordings to imitate, and trained weights.
import { IN_PROJECT } from '../operations/inputs.ts';
import { coded, list, loose, type Of, optional, record, text } from '../schema.ts';

export type VoiceFormat = 'wav' | 'mp3' | 'flac' | 'pth';

/** A voice as it lies on the disk, before the library has it. */
export interface VoiceFileEntry {
  readonly id: string;
  readonly name: string;
  readonly fileName: string;
  readonly filePath: string;
  /** The folder in which it was found. */
  readonly root: string;
  readonly relativePath: string;
  readonly group: string;
  readonly format: VoiceFormat;
  readonly voiceKind?: 'rvc-weight' | 'reference-audio';
  /** What a trained weight needs beside it. */
  readonly indexPath?: string;
  /** What is said in a recording. */
  readonly referenceText?: string;
  readonly fileSizeBytes: number;
  readonly lastModified: number;
  readonly source: 'directory' | 'file';
}

/** Who wrote down what a recording says, and of which recording. */
export interface VoiceReferenceTranscriptionProof {
  readonly source: 'local-audio-transcription';
  readonly sourceSha256: string;
  readonly textSha256: string;
  readonly engine: string;
  readonly modelSha256: string;
  readonly language?: string;
  readonly [more: string]: unknown;
}

export interface VoiceLibraryEntry {
  readonly id: string;
  readonly name: string;
  /** The library's own copy of a recording; a weight stays where it is. */
  readonly filePath: string;
  readonly fileName: string;
  readonly originalPath: string;
  /** All files that have led to this voice, the oldest first. */
  readonly originalPaths: readonly string[];
  readonly root: string;
  readonly relativePath: string;
  readonly group: string;
  readonly format: VoiceFormat;
  readonly fileSizeBytes: number;
  readonly lastModified: number;
  readonly source: 'directory' | 'file';
  readonly referenceText?: string;
  readonly referenceTranscription?: VoiceReferenceTranscriptionProof;
}

export interface VoiceLibrarySnapshot {
  readonly entries: readonly VoiceLibraryEntry[];
  /** Folders whose voices belong to it. */
  readonly directories: readonly string[];
  /** Its revision. */
  readonly updatedAt: number;
  /** How many of the given files could not be taken in. */
  readonly skipped?: number;
}

export type VoiceEntryInput = Pick<VoiceFileEntry, 'filePath'> & Partial<Omit<VoiceFileEntry, 'filePath'>>;

export type VoiceLibraryUpdate =
  | { readonly action: 'rename'; readonly id: string; readonly name: string }
  | { readonly action: 'reference-text'; readonly id: string; readonly referenceText: string }
  | { readonly action: 'upsert' | 'import-legacy'; readonly entries: readonly VoiceEntryInput[] }
  | {
      readonly action: 'replace-directory';
      readonly directory: string;
      readonly entries: readonly VoiceEntryInput[];
    };

/** What a microphone has taken up. */
export const VOICE_RECORDING = record({
  ...IN_PROJECT,
  /** A WAV of 3 to 10 seconds, of one channel with 16 bits a sample. */
  dataBase64: loose<string>(),
  referenceText: optional(coded('voice_recording_text_invalid', text)),
  name: optional(coded('voice_name_invalid', text)),
});
export type VoiceRecording = Of<typeof VOICE_RECORDING>;

/** A folder of this machine with voices in it. */
export const VOICE_DIRECTORY = record({ directory: coded('voice_directory_must_be_absolute', text) });
export type VoiceDirectory = Of<typeof VOICE_DIRECTORY>;
export const PICKED_VOICES = record({
  paths: coded('voice_file_selection_invalid', list(coded('voice_file_must_be_absolute', text))),
});
export type PickedVoices = Of<typeof PICKED_VOICES>;

export interface VoiceRecordingSaved {
  readonly ok: true;
  readonly projectId: string;
  readonly entry: VoiceLibraryEntry;
  /** In seconds. */
  readonly duration: number;
  readonly library: VoiceLibrarySnapshot;
}
