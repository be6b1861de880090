// The state of one open project. Operations are plain functions that take a store; a canvas view is the same
// store with `canvasScopeId` set, so that the database image exists once per project.

import type { ProjectPayloadFiles } from '../agents/project-payload-files.ts';
import type { StoredDocuments } from '../canvases/stored-documents.ts';
import type { ProjectDatabase } from '../database/engine.ts';

/** What a reload or a rollback replaces; every view of a project shares this one object. */
export interface StoreImage {
  db: ProjectDatabase;
  /** Signature of "project.sqlite" as this store last read or wrote it. */
  persistedSignature: string | null;
  /** True after a save that failed while writing or replacing the file. */
  persistenceFailed: boolean;
  /** While several writes are to be saved as one. */
  isSavedLater?: boolean;
  /** A removal needs the room that copies of the database would take. */
  isSavedWithoutCopy?: boolean;
  closed: boolean;
}

export interface ProjectStore {
  readonly projectId: string;
  readonly projectsRoot: string;
  readonly projectDirectory: string;
  readonly assetDirectory: string;
  readonly exportDirectory: string;
  readonly databasePath: string;
  readonly payloadFiles: ProjectPayloadFiles;
  /** `createStoredDocuments(payloadFiles)`: canvas documents, read and validated once per payload file. */
  readonly documents: StoredDocuments;
  readonly image: StoreImage;
  /** Present only on a view that is bound to one canvas. */
  readonly canvasScopeId?: string;
}
