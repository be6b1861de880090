// What passes between the thread that serves the program and the worker that holds its projects: copies of plain data.
// A canvas document goes as the bytes that the store holds anyway.

import type { Failure } from '../../../config/contracts/failure.ts';
import type { ProjectChangeEvent } from '../../../config/contracts/project-answers.ts';
import type { DocumentVersion } from '../../../config/contracts/transfer/document-parcel.ts';
import type { AuditCapability } from '../writes/host-write-guards.ts';
import type { ProjectMemoryState } from './memory-lifecycle.ts';

export interface WorkerSettings {
  projectsRoot: string;
  idleMs?: number;
  /** The owner of the worker's lock markers. */
  workerToken: string;
}

export interface WorkerCall {
  id: number;
  method: string;
  args: unknown[];
  /** That of the second argument. */
  documentText?: string;
  auditCapability?: AuditCapability;
}

/** The document of an answer or event, apart from it. */
export interface DocumentApart {
  /** Its JSON. Left out when it is that of the message before it which had a document. */
  documentBytes?: Uint8Array;
  documentVersion?: DocumentVersion;
}

export type WorkerAnswer =
  | ({ id: number; result: unknown; memory?: ProjectMemoryState } & DocumentApart)
  | { id: number; failure: Failure; stack?: string };

export type WorkerNotice =
  | ({ type: 'changed'; event: ProjectChangeEvent } & DocumentApart)
  /** The worker holds nothing any more, and may end. */
  | { type: 'idle'; released: string[] };

export type ProjectWorkerMessage = WorkerAnswer | WorkerNotice;
