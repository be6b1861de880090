// The voices that a user has collected: recordings to imitate, and trained weights.

export interface VoiceLibraryEntry {
  readonly id: string;
  readonly name: string;
  readonly filePath: string;
}

export interface VoiceLibrarySnapshot {
  readonly entries: readonly VoiceLibraryEntry[];
  /** Folders whose voices belong to it. */
  readonly directories: readonly string[];
  /** Its revision. */
  readonly updatedAt: number;
}
