// A write that must not be lost to others who edit the project meanwhile: it is tried on each newer state, as long as
// what it builds on is still there.
import { setTimeout as sleep } from 'node:timers/promises';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';

export interface FreshWriteContext {
  repository: { openProject(projectId: string): Promise<ProjectSnapshot> };
  projectId: string;
  /** Recognises the node that the results derive from. */
  matchesSource(node: CanvasNode): boolean;
  signal?: AbortSignal;
}

const MAX_ATTEMPTS = 8;

/** It may go while the files are copied. */
function sourceChanged(error: Error): never {
  const isGone = error.message === 'asset_import_source_node_invalid';
  throw isGone ? new Error('MEDIA_TRANSFORM_SOURCE_CHANGED', { cause: error }) : error;
}

/** The answer that is no conflict, or the last one. */
export async function writeFresh<Answer extends { ok: true } | { ok: false; error: string }>(
  { repository, projectId, matchesSource, signal }: FreshWriteContext,
  write: (snapshot: ProjectSnapshot) => Promise<Answer>,
): Promise<Answer> {
  for (let attempt = 1; ; attempt += 1) {
    if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
    const snapshot = await repository.openProject(projectId);
    if (!snapshot.document.nodes.some(matchesSource)) throw new Error('MEDIA_TRANSFORM_SOURCE_CHANGED');
    const answer = await write(snapshot).catch(sourceChanged);
    if (answer.ok || answer.error !== 'revision_conflict' || attempt === MAX_ATTEMPTS) return answer;
    await sleep(Math.min(80, 10 * attempt));
  }
}
