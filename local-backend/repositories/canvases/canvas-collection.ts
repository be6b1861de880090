// The canvases of a project as a person handles them: listed, made, named, pinned, opened and deleted. Runs in the
// process that was asked and reaches the database through the store manager, one call at a time. No lock spans the
// calls, so each of them checks that what the one before it saw still holds.
import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { requireDocument } from '../../../config/canvas-model/document/document-validator.ts';
import type {
  CanvasCreation,
  CanvasMove,
  CanvasNaming,
  CanvasOpening,
  CanvasPinning,
  OneCanvas,
} from '../../../config/contracts/canvas-requests.ts';
import { requireNewCanvasId, UNGROUPED_PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import type { CanvasList, OpenedCanvas } from '../../../config/contracts/project-answers.ts';
import { type JsonText, splitDocument } from '../../../config/contracts/transfer/lazy-document.ts';
import { replaceFileSync } from '../../files/atomic-file.ts';
import { isWriteRefusal } from '../../files/error-code.ts';
import { createSerialWork } from '../../processes/serial-work.ts';
import type { ProjectStoreManager } from '../manager/manager.ts';
import { hasFurtherCanvases, readProjectListMetadata } from '../projects/project-list.ts';
import {
  type CanvasDirectoryIndex,
  canvasesDirectory,
  defaultCanvasRecord,
  emptyCanvasDocument,
  readIndex,
  requireCanvasId,
  requireDisplayName,
  resolveCanvasCreatedAt,
  wholeIndex,
} from './canvas-directory.ts';
import { moveCanvas } from './canvas-move.ts';

export type ProjectCanvasStore = ReturnType<typeof createProjectCanvasStore>;

/** The manager with the operations on canvases beside its own. */
export function attachProjectCanvasStore<Manager extends ProjectStoreManager>(
  projectsRoot: string,
  manager: Manager,
): Manager & ProjectCanvasStore {
  const canvases = createProjectCanvasStore(projectsRoot, manager);
  return Object.freeze(Object.create(manager, Object.getOwnPropertyDescriptors(canvases)));
}

export function createProjectCanvasStore(projectsRoot: string, manager: ProjectStoreManager) {
  const root = resolve(projectsRoot);
  const canvasFile = (projectId: string, canvasId: string) =>
    join(canvasesDirectory(root, projectId), `${canvasId}.json`);

  /** A second click comes too late, and doesn't disturb the first. */
  const oneMove = createSerialWork();

  /** A copy of the canvas beside the database, which is all that remains should a later step fail. */
  const writeCanvasFile = (projectId: string, canvasId: string, text: JsonText) => {
    mkdirSync(canvasesDirectory(root, projectId), { recursive: true });
    replaceFileSync(canvasFile(projectId, canvasId), text);
  };

  /** The list of canvases. One that was lost or damaged is made anew first, which only the store can do. */
  const indexOf = async (projectId: string): Promise<CanvasDirectoryIndex> => {
    if (!wholeIndex(root, projectId) && hasFurtherCanvases(join(root, projectId), projectId)) {
      await manager.canvasDirectoryWrite(projectId, { operation: 'repair', canvasId: projectId });
    }
    return readIndex(root, projectId);
  };

  const findRecord = async (projectId: string, canvasId: string) => {
    const index = await indexOf(projectId);
    return canvasId === projectId
      ? defaultCanvasRecord(root, projectId, index)
      : index.canvases.find((entry) => entry.canvasId === canvasId);
  };

  const requireRecord = async (projectId: string, canvasId: string) => {
    const record = await findRecord(projectId, canvasId);
    if (!record) throw new Error('canvas_not_found');
    return record;
  };

  return Object.freeze({
    async listCanvases(projectId: string): Promise<CanvasList> {
      // The sidebar asks for them always, also when there are none.
      if (projectId === UNGROUPED_PROJECT_ID && !existsSync(join(root, projectId))) {
        return { projectId, canvases: [], defaultCanvasId: projectId, currentCanvasId: projectId };
      }
      const index = await indexOf(projectId);
      const entries = index.canvases.map((entry) => ({
        ...entry,
        createdAt: resolveCanvasCreatedAt(root, projectId, entry),
      }));
      return {
        projectId,
        canvases: [
          defaultCanvasRecord(root, projectId, index),
          ...entries.filter(({ pinned }) => pinned === true),
          ...entries.filter(({ pinned }) => pinned !== true),
        ],
        defaultCanvasId: projectId,
        currentCanvasId: listedCurrentCanvas(root, projectId, index),
      };
    },

    async createCanvas(projectId: string, payload: CanvasCreation) {
      const canvasId = requireNewCanvasId(requireCanvasId(payload.canvasId ?? payload.canvasName));
      if (canvasId === projectId) throw new Error('canvas_id_conflicts_with_project');
      const displayName = requireDisplayName(payload.displayName ?? canvasId);
      if (await findRecord(projectId, canvasId)) throw new Error('canvas_already_exists');
      const now = Date.now();
      const canvas = {
        canvasId,
        displayName,
        isDefault: false,
        pinned: false,
        createdAt: now,
        updatedAt: now,
      };
      // A new canvas starts with the models and routes chosen on the one that is open.
      const { title = '', settings = {} } = (await manager.openProject(projectId)).document;
      const document = { ...emptyCanvasDocument(), title, settings };
      const basis = await manager.canvasSnapshotLifecycle(projectId, { action: 'target-basis', canvasId });
      await manager.canvasSnapshotLifecycle(projectId, {
        action: 'create',
        canvasId,
        document,
        expectedRevision: basis.revision,
        expectedCanvasRevision: basis.canvasRevision,
        expectedSnapshotHash: basis.snapshotHash,
      });
      writeCanvasFile(projectId, canvasId, JSON.stringify(document, null, 2));
      await manager.canvasDirectoryWrite(projectId, { operation: 'create', canvas });
      return { projectId, canvas };
    },

    async deleteCanvas(projectId: string, payload: OneCanvas) {
      const canvasId = requireCanvasId(payload.canvasId);
      if (canvasId === projectId) throw new Error('canvas_default_delete_unsupported');
      const metadataFingerprint = JSON.stringify(await requireRecord(projectId, canvasId));
      const inspection = await inspectUnlessRemoved(manager, projectId, canvasId, metadataFingerprint);
      if (inspection) {
        writeCanvasFile(projectId, canvasId, requireDocument(inspection.document));
        await manager.canvasSnapshotLifecycle(projectId, {
          action: 'remove',
          canvasId,
          expectedRevision: inspection.revision,
          expectedCanvasRevision: inspection.canvasRevision,
          expectedDocumentHash: inspection.documentHash,
          metadataFingerprint,
        });
      }
      rmSync(canvasFile(projectId, canvasId), { force: true });
      await manager.canvasDirectoryWrite(projectId, { operation: 'remove', canvasId, metadataFingerprint });
      // A picture that stays behind shows nowhere: no reason to call the deletion failed.
      await manager.deleteCanvasPreview(projectId, canvasId).catch(() => {});
      return { projectId, canvasId, deleted: true as const };
    },

    /** With `activate` the canvas is prepared to become the active one; the page's write of it makes it so. */
    async openCanvas(projectId: string, payload: CanvasOpening): Promise<OpenedCanvas> {
      const canvasId = requireCanvasId(payload.canvasId);
      const activate = payload.activate === true;
      const { displayName } = await requireRecord(projectId, canvasId);
      const opened = await manager.openCanvasForUser(projectId, { canvasId, activate });
      const currentCanvasId = opened.currentCanvasId!;
      if (
        activate &&
        canvasId !== currentCanvasId &&
        pendingCanvas(readIndex(root, projectId), opened.revision, currentCanvasId) !== canvasId
      ) {
        const active = await manager.openProject(projectId, { canvasId: currentCanvasId });
        try {
          // The store has checked it, and nobody reads it here.
          writeCanvasFile(projectId, currentCanvasId, splitDocument(active).documentText!);
          await manager.canvasDirectoryWrite(projectId, { operation: 'open', canvasId });
        } catch (error) {
          // On a full disk a canvas can be looked at; the write that makes it the current one will say what is wrong.
          if (!isWriteRefusal(error)) throw error;
        }
      }
      return Object.assign(opened, {
        canvasId,
        isDefault: canvasId === projectId,
        displayName: displayName || canvasId,
        canvasRevision: opened.canvasRevision!,
        currentCanvasId: activate ? canvasId : currentCanvasId,
      });
    },

    renameCanvas: (projectId: string, payload: CanvasNaming) =>
      manager.canvasDirectoryWrite(projectId, { ...payload, operation: 'renameCanvas' }),

    pinCanvas: (projectId: string, payload: CanvasPinning) =>
      manager.canvasDirectoryWrite(projectId, { ...payload, operation: 'pinCanvas' }),

    moveCanvas: (projectId: string, payload: CanvasMove) =>
      oneMove(() => moveCanvas({ root, manager, indexOf }, projectId, payload)),
  });
}

/** The active canvas, told from the list's metadata: looking at the list must not open the project. */
function listedCurrentCanvas(root: string, projectId: string, index: CanvasDirectoryIndex): string {
  const directory = join(root, projectId);
  const summary = readProjectListMetadata(directory, projectId);
  if (!summary) throw new Error('project_not_bootstrapped');
  // The directory forgets its last switch with either of the two canvases; the database doesn't.
  if (summary.canonicalCanvasId) return summary.canonicalCanvasId;
  const isPending = pendingCanvas(index, summary.revision!, undefined) !== undefined;
  return (isPending ? index.previousCanvasId : index.currentCanvasId) ?? projectId;
}

/** The canvas that the directory has switched to while the database still shows another. */
function pendingCanvas(
  { transitionRevision, transitionIdentityRequired, currentCanvasId }: CanvasDirectoryIndex,
  revision: number,
  activeCanvasId: string | undefined,
): string | undefined {
  if (!Number.isInteger(transitionRevision)) return undefined;
  const isPending =
    transitionIdentityRequired && activeCanvasId !== undefined
      ? activeCanvasId !== currentCanvasId
      : revision <= transitionRevision!;
  return isPending ? currentCanvasId : undefined;
}

/** Nothing when an earlier deletion already took the canvas out of the database and was then cut short. */
async function inspectUnlessRemoved(
  manager: ProjectStoreManager,
  projectId: string,
  canvasId: string,
  metadataFingerprint: string,
) {
  try {
    return await manager.canvasSnapshotLifecycle(projectId, {
      action: 'inspect',
      canvasId,
      metadataFingerprint,
    });
  } catch (error) {
    if (error instanceof Error && error.message === 'canvas_not_found') return undefined;
    throw error;
  }
}
