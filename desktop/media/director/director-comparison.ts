// Holds a picture of the director's stage against a reference of the project. Pages get an answer in any case.
import { join } from 'node:path';
import { messageOf } from '../../../config/contracts/failure.ts';
import { requireProjectId } from '../../../config/contracts/identifiers.ts';
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import type {
  DirectorComparisonFailure,
  DirectorComparisonRequest,
} from '../../../config/contracts/media/director-snapshots.ts';
import { MEDIA } from '../../../config/contracts/operations/media.ts';
import { createSnapshotStagingService } from '../../../local-backend/services/director/snapshot-staging.ts';
import { saidOver } from '../../app/dialog-texts.ts';
import type { DesktopRuntime, IpcRegistry } from '../../runtime/desktop-runtime.ts';
import { DirectorCompareError } from './compare-error.ts';
import { createDirectorCompareRequestRegistry } from './compare-requests.ts';
import { compareDirectorModels, planDirectorComparisonRuntime } from './comparison-worker.ts';

export interface DirectorComparisonCollaborators {
  ipc: Pick<IpcRegistry, 'handle'>;
  runtime: Pick<DesktopRuntime, 'app' | 'dialogs'>;
  /** The folder that directly holds the project folders. */
  projectsRoot: string;
}

/** Comparisons run in this project only. */
const DIRECTOR_PROJECT_ID = 'default';
const MAX_MESSAGE = 800;

/**
 * Staging, comparing, cancelling and choosing a model are bound here. The request registry is made
 * once per registration and shared by the compare and cancel handlers, which is how the one finds
 * what the other began.
 */
export function registerDirectorComparisonIpc(collaborators: DirectorComparisonCollaborators): void {
  const { ipc, runtime, projectsRoot } = collaborators;
  const staging = createSnapshotStagingService({ projectsRoot });
  const requests = createDirectorCompareRequestRegistry();

  for (const { channel, input } of [MEDIA.stageDirectorSnapshotBatch, MEDIA.stagePreviewSnapshotBatch]) {
    ipc.handle(channel, async (_sender, payload) => {
      try {
        requireProjectId(objectOf(payload).projectId);
        // Awaited inside the try, so that a failed staging reaches the catch and becomes an answer
        // instead of a rejected call. The same goes for input that from() refuses.
        return await staging.stage(input!.from(payload));
      } catch (error) {
        return failureFor(error, 'UPLOAD_FAILED', 'input');
      }
    });
  }

  ipc.handle(CHANNELS.directorModelCompare, async ({ window }, payload) => {
    const { requestId, projectId, renderPath, referencePath } = objectOf(payload);
    // Stands before the try on purpose. Were a duplicate refused inside it, the finally would call
    // finish with the same window and id and drop the entry of the comparison still running.
    const signal = requests.begin(window, requestId);
    // A string is the reason for the refusal and serves as the error code; otherwise it is the
    // signal to run with.
    if (typeof signal === 'string') {
      const message = 'invalid, duplicate, or unowned comparison request';
      return failureFor(new DirectorCompareError(signal, 'input', message), signal, 'input');
    }
    try {
      const { python, worker } = planDirectorComparisonRuntime(runtime.app).entries;
      // The cast checks nothing: compareDirectorModels itself tests that both paths are text.
      const paths = { renderPath, referencePath } as DirectorComparisonRequest;
      // The await keeps the finally back until the comparison is over. Without it the id would be
      // released at once, and a cancel would answer REQUEST_NOT_FOUND.
      return await compareDirectorModels({
        ...paths,
        workspaceRoot: resolveDirectorProjectWorkspace(projectsRoot, projectId),
        signal,
        python: python!.path,
        script: worker!.path,
      });
    } catch (error) {
      return failureFor(error, 'COMPARE_FAILED', 'worker');
    } finally {
      requests.finish(window, requestId);
    }
  });
  // The payload is the bare request id, not an object. A cancel only aborts; the entry stays until
  // the comparison has ended and its finally removes it.
  ipc.handle(CHANNELS.cancelDirectorModelCompare, ({ window }, requestId) =>
    requests.cancel(window, requestId),
  );

  ipc.handle(CHANNELS.selectDirectorModel, async ({ window }) => {
    const filters = [{ name: '3D models', extensions: ['glb', 'gltf'] }];
    // An empty list of files is answered with null.
    const [chosen = null] = await runtime.dialogs.openFiles(window, {
      title: saidOver(window, ['选择 3D 模型', 'Choose a 3D model']),
      filters,
    });
    return chosen;
  });
}

/**
 * The id is compared, never joined: only the constant becomes part of the path, so text from a
 * page cannot lead to another folder.
 */
export function resolveDirectorProjectWorkspace(projectsRoot: string, projectId: unknown): string {
  if (projectId !== DIRECTOR_PROJECT_ID) {
    throw new DirectorCompareError('INVALID_PROJECT_ID', 'input', 'explicit trusted projectId is required');
  }
  return join(projectsRoot, DIRECTOR_PROJECT_ID);
}

/**
 * A DirectorCompareError keeps its own code and phase. For another error the caller's usual pair
 * is used, so an unexpected fault in a comparison arrives as COMPARE_FAILED in phase "worker".
 */
function failureFor(error: unknown, usualCode: string, usualPhase: string): DirectorComparisonFailure {
  const { code, phase } =
    error instanceof DirectorCompareError ? error : { code: usualCode, phase: usualPhase };
  return { ok: false, error: { code, phase, message: messageOf(error).slice(0, MAX_MESSAGE) } };
}
