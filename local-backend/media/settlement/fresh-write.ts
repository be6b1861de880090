// A write that must not be lost to others who edit the project meanwhile: it is tried on each newer state, as long as
// what it builds on is still there.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { onNewest } from '../../../config/contracts/on-newest.ts';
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

/** Answers as `onNewest` does. */
export function writeFresh<Answer extends { ok: true } | { ok: false; error: string }>(
  {
    repository,
    projectId,
    matchesSource,
    signal,
    sourceChanged = 'MEDIA_TRANSFORM_SOURCE_CHANGED',
  }: FreshWriteContext,
  write: (snapshot: ProjectSnapshot) => Promise<Answer>,
): Promise<Answer> {
  const withSource = async () => {
    if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
    const snapshot = await repository.openProject(projectId);
    if (!snapshot.document.nodes.some(matchesSource)) throw failure(sourceChanged);
    return snapshot;
  };
  return onNewest(withSource, (snapshot) =>
    write(snapshot).catch((error: Error) => {
      // It may go while the files are copied.
      const isGone = error.message === 'asset_import_source_node_invalid';
      throw isGone ? failure(sourceChanged, {}, { cause: error }) : error;
    }),
  );
}
