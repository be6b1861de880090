// How a project comes into being, and what it answers when a window opens it.
import { requireDocument } from '../../../config/canvas-model/document/document-validator.ts';
import { settledCanvas } from '../../../config/canvas-model/document/settled-canvas.ts';
import { isPoint } from '../../../config/canvas-model/geometry/node-placement.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { requireNewProjectId } from '../../../config/contracts/identifiers.ts';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import { canvasRevision, currentCanvasId, scopedCanvasStore } from '../canvases/canvas-snapshots.ts';
import { readSnapshot, requireSnapshot } from '../canvases/snapshots.ts';
import type { StoredSnapshot } from '../canvases/stored-snapshot.ts';
import { closeProjectStore, openProjectStore } from '../database/open-store.ts';
import { restoredState } from '../database/restored-state.ts';
import { type BootstrapAnswer, bootstrap } from '../projects/project-metadata.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { canvasForOpening, transact } from '../writes/transact.ts';
import { installProject } from './install-project.ts';
import type { ProjectAccess } from './project-access.ts';

/**
 * The project's state, or that of one of its canvases, with the store's own document. A project whose creation was cut
 * short gets a blank canvas.
 */
export function openProject(store: ProjectStore, canvasId?: string): ProjectSnapshot {
  const { projectId } = store;
  const view = scopedCanvasStore(store, canvasId);
  const snapshot = readSnapshot(view);
  if (!snapshot) {
    const { revision, document, updatedAt } = bootstrap(view, blankProject(projectId));
    return { projectId, revision, document, updatedAt, healed: true, currentCanvasId: projectId };
  }
  const restored = restoredState(store, canvasId ?? currentCanvasId(store));
  const { revision, document, updatedAt } = withSettledCanvas(view, snapshot);
  return {
    projectId,
    revision,
    document,
    updatedAt,
    currentCanvasId: currentCanvasId(store),
    ...(canvasId !== undefined && { canvasRevision: canvasRevision(store, canvasId) }),
    ...(restored && { restored }),
  };
}

/** One of the project's canvases as its user gets it who goes to it, or with `activate` not set only looks at it. */
export function openCanvasForUser(
  store: ProjectStore,
  { canvasId, activate }: { canvasId: string; activate: boolean },
): ProjectSnapshot {
  const snapshot = openProject(store, canvasId);
  return { ...snapshot, document: canvasForOpening(store, snapshot.document, activate) };
}

/** Earlier versions stored nodes without a place, which no window could show. */
function withSettledCanvas(store: ProjectStore, { revision, stored, updatedAt }: StoredSnapshot) {
  const { document } = stored;
  if (document.nodes.every(({ position }) => isPoint(position))) return { revision, document, updatedAt };
  const answer = transact(store, {
    expectedRevision: revision,
    document: settledCanvas(document),
    action: 'canvas.nodes.place',
    summary: '补全节点位置',
    // Nobody made this edit, so there is nothing to take back.
    transientPresentation: true,
  });
  return answer.ok ? answer : { revision, document, updatedAt };
}

/** The state of a project that must have its first document already. */
export function bootstrappedProject(store: ProjectStore): ProjectSnapshot {
  const snapshot = requireSnapshot(store);
  requireDocument(snapshot.document);
  return { projectId: store.projectId, ...snapshot };
}

/** Creates a project, or leaves nothing of it behind. */
export async function createProject(
  access: ProjectAccess,
  projectId: string,
  initialDocument: CanvasDocument,
): Promise<BootstrapAnswer> {
  let answer: BootstrapAnswer;
  return installProject(access, {
    projectId: requireNewProjectId(projectId),
    arrival: 'create',
    build(_, site) {
      const store = openProjectStore(site, projectId);
      try {
        answer = bootstrap(store, initialDocument);
      } finally {
        closeProjectStore(store);
      }
    },
    open: () => answer,
  });
}

function blankProject(title: string): CanvasDocument {
  return {
    version: 10,
    title,
    lastModified: Date.now(),
    viewport: { x: 0, y: 0, zoom: 1 },
    nodes: [],
    edges: [],
    settings: {},
  };
}
