/*
 * Hands the packed project of a drawing to the local backend, which renders it or answers a
 * control request. Where the backend does not offer this, motionDesktopOf gives undefined instead
 * of a function, and callers go by that. The migration of older packages takes the same way, and
 * refuses to start without it.
 */
import { failure } from '../../../config/contracts/failure.ts';
import type { MotionRenderAnswer, MotionRenderCall } from '../../../config/contracts/motion/render-call.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import {
  type DescribedMotionProject,
  packMotionProjectArchive,
  replaceProDocument,
} from './motion-project.ts';
import type { MotionPlace } from './save-motion-project.ts';

export type AskMotionDesktop = (
  archive: File,
  more?: Partial<MotionRenderCall>,
) => Promise<MotionRenderAnswer>;

/** Runs the project of a drawing. In a browser nobody does. */
export function motionDesktopOf({ projectId, canvasId, nodeId }: MotionPlace): AskMotionDesktop | undefined {
  const { offers, renderMotionScript } = getLocalBackend({ projectId, canvasId });
  if (!offers('renderMotionScript')) return undefined;
  return async (archive, more) => {
    const bytes = new Uint8Array(await archive.arrayBuffer());
    // The caller's fields come last, so they add a preview or control request and win over the
    // ones set here.
    return renderMotionScript({ archive: bytes, projectId, canvasId, sourceNodeId: nodeId, ...more });
  };
}

/** Older packages keep the values of their controls apart. Only the composition itself can tell where they belong. */
export async function withControlsInDocument(
  project: DescribedMotionProject,
  archive: File,
  ask: AskMotionDesktop | undefined,
): Promise<{ project: DescribedMotionProject; archive: File }> {
  if (!ask) throw failure('motion_migration_desktop');
  const { controls } = await ask(archive, { control: { type: 'migrate' } });
  if (!controls?.document) throw failure('motion_migration_failed');
  // The archive that was sent no longer matches once the document is replaced; a new one is packed
  // so that the returned pair agrees.
  const migrated = replaceProDocument(project, controls.document);
  return { project: migrated, archive: await packMotionProjectArchive(migrated) };
}
