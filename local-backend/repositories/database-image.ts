// The database of an open project lives in memory; these functions save it, read it and put another in its place.
import type { CanvasDocument } from '../../config/contracts/canvas-document.ts';
import type { ProjectDatabase } from './engine.ts';
import type { ProjectStore } from './project-store.ts';

export interface FlushAnswer {
  ok: true;
  projectId: string;
  revision: number;
  document: CanvasDocument;
  updatedAt: number;
  flushedAt: number;
}
export declare function persist(store: ProjectStore): void;
export declare function writeVerifiedRecoveryBackup(store: ProjectStore, bytes: Uint8Array): void;
export declare function restoreDatabase(store: ProjectStore, bytes: Uint8Array): void;
export declare function reloadIfStale(store: ProjectStore): void;
export declare function flush(store: ProjectStore): FlushAnswer;
/** Modification time and size of a file as one text; null when it can't be examined. */
export declare function signatureOf(path: string): string | null;
export declare function openProjectDatabase(bytes?: Uint8Array): ProjectDatabase;
export declare function verifyDatabaseBytes(
  bytes: Uint8Array,
  projectId: string,
  requireSnapshot?: boolean,
  projectDirectory?: string,
): true;
/** The bytes to open: the file's, or those of the newest good recovery image, which then replaced it. */
export declare function readDatabaseWithRecovery(
  projectDirectory: string,
  databasePath: string,
  projectId: string,
): Uint8Array;
export declare function readSnapshotRevision(bytes: Uint8Array, projectId: string): number | null;
/** Whether a name in ".recovery" is that of a recovery image. */
export declare function isProjectRecoverySnapshot(name: string): boolean;
