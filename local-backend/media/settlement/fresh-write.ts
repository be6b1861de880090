// A write that must not be lost to others who edit the project meanwhile: it is tried on each newer state, as long as
// what it builds on is still there.
import { setTimeout as sleep } from 'node:timers/promises';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';

export interface FreshWriteContext {
  repository: { openProject(projectId: string): Promise<ProjectSnapshot> };
  projectId: string;
  /** Recognises the node that the results derive from. */
  matchesSource(node: CanvasNode): boolean;
  signal?: AbortSignal;
  /** The code of the failure when that node is gone or shows something else. */
  sourceChanged?: string;
}

const MAX_ATTEMPTS = 8;

/** The answer that is no conflict, or the last one. */
export async function writeFresh<Answer extends { ok: true } | { ok: false; error: string }>(
  {
    repository,
    projectId,
    matchesSource,
    signal,
    sourceChanged = 'MEDIA_TRANSFORM_SOURCE_CHANGED',
  }: FreshWriteContext,
  write: (snapshot: ProjectSnapshot) => Promise<Answer>,
): Promise<Answer> {
  for (let attempt = 1; ; attempt += 1) {
    if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
    const snapshot = await repository.openProject(projectId);
    if (!snapshot.document.nodes.some(matchesSource)) throw failure(sourceChanged);
    const answer = await write(snapshot).catch((error: Error) => {
      // It may go while the files are copied.
      const isGone = error.message === 'asset_import_source_node_invalid';
      throw isGone ? failure(sourceChanged, {}, { cause: error }) : error;
    });
    if (answer.ok || answer.error !== 'revision_conflict' || attempt === MAX_ATTEMPTS) return answer;
    await sleep(Math.min(80, 10 * attempt));
  }
}
