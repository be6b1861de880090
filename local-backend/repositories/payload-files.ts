// Large JSON values of a project, each written once into a file named by its digest.
import type { ProjectDatabase } from './engine.ts';

export const FORMAT = 'fabrio-file-payload.v1';

/** What a database column holds in place of a body; fields copied for queries may stand before it. */
export interface PayloadFileReference {
  filePayload: { format: typeof FORMAT; path: string; sha256: string };
  [copiedField: string]: unknown;
}

/** A conversation or a run, as its service stores it. */
export type StoredRecord = Record<string, unknown>;

export declare class ProjectPayloadFiles {
  readonly directory: string;
  readonly namespaces: readonly string[];
  readonly pendingConversationIds: Set<string>;
  readonly pendingRunIds: Set<string>;
  constructor(directory: string, options?: { namespaces?: readonly string[] });
  target(relativePath: string): string;
  putText(text: string, folder: string, copiedFields?: Record<string, unknown>): string;
  put(value: unknown, folder: string, copiedFields?: Record<string, unknown>): string;
  readText(column: string): string;
  read(column: string): unknown;
  /** Notes that a stored payload is a valid canvas document, so that the next save need not validate it again. */
  rememberValidDocument(reference: string): void;
  holdsValidDocument(reference: string): boolean;
  sessionDirectory(conversationId: string): string;
  writeSessionDirectory(conversationId: string): string;
  mergeSessionDirectory(source: string, target: string): void;
  writeMetadata(relativePath: string, value: unknown): void;
  removeSession(conversationId: string): void;
  commitSessionIndex(db: ProjectDatabase): void;
  putConversation(conversation: StoredRecord): string;
  readConversation(column: string): unknown;
  conversationBodyHash(column: string): string;
  readConversationView(column: string): StoredRecord;
  patchConversationView(column: string, view: unknown): string;
  putRun(run: StoredRecord): string;
}
