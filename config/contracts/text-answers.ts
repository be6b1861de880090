// The texts of text nodes and their versions, as the store answers them.
import type { StoreWriteResult } from './project-answers.ts';

export type TextVersionOrigin = 'manual' | 'agent' | 'initial' | 'restore';

export interface TextDocument {
  documentId: string;
  nodeId: string;
  /** The newest version. */
  version: number;
  contentHash: string;
  text: string;
  updatedAt: number;
}

/** With a revision, and the words that stood there, where the text's node took it over in the same write. */
export type WrittenTextDocument = { ok: true; projectId: string; idempotent: boolean } & TextDocument &
  Partial<Pick<StoreWriteResult, 'revision' | 'ledgerId' | 'document'> & { replacedText: string }>;

export interface VersionLabels {
  title: string;
  note: string;
  noteSource: 'manual' | 'ai';
  pinned: boolean;
  origin: TextVersionOrigin;
  /** Absent unless the version came from a restore. */
  restoredFromVersion?: number;
}

export interface TextDocumentVersion extends VersionLabels {
  version: number;
  contentHash: string;
  createdAt: number;
}

export interface TextDocumentVersionRecord {
  documentId: string;
  version: number;
  contentHash: string;
  text: string;
  createdAt: number;
}
