// A page that holds the title of one node, and saves it the way the workspace saves its editors.
import type { CanvasDocument } from '../config/contracts/canvas-document.ts';
import { createWorkspacePersistenceCoordinator } from '../renderer/persistence/persistence-coordinator.ts';
import { registerPersistenceParticipant } from '../renderer/persistence/persistence-registry.ts';

const backend = window.localBackend!;
const projectId = 'film';

const workspace = {
  title: '',
  saved: '',
  revision: 0,
  document: { nodes: [], edges: [] } as unknown as CanvasDocument,
  /** Revisions that the host told of. */
  changes: [] as number[],
  /** The page works on, but answers the host no more. */
  silent: false,

  async save(basis?: number): Promise<string> {
    const [node] = workspace.document.nodes;
    const { title, document } = workspace;
    const nodes = [{ ...node!, data: { ...node!.data, title } }];
    const answer = await backend.projectTransact!({
      projectId,
      expectedRevision: basis ?? workspace.revision,
      document: { ...document, nodes },
    });
    if (!answer.ok) return `${answer.error} ${answer.current.revision}`;
    workspace.saved = title;
    workspace.revision = answer.revision;
    return 'saved';
  },
};
Object.assign(window, { workspace });

registerPersistenceParticipant({
  scope: { projectId },
  dirty: () => workspace.title !== workspace.saved,
  async flush() {
    if (workspace.title === workspace.saved) return;
    const answer = await workspace.save();
    if (answer !== 'saved') throw new Error(answer);
  },
});

const coordinator = createWorkspacePersistenceCoordinator({
  reply: backend.completeWorkspacePersistencePreparation,
  progress: backend.completeWorkspacePersistencePreparation,
  flush: async () => {},
  notify: () => {},
  hostHandlesFailure: true,
  pendingInvocations: backend.workspacePersistencePendingCount,
  drainAcceptedInvocations: (token) => backend.workspacePersistenceDrainAccepted({ token }),
  cancelAcceptedInvocations: (token) => backend.workspacePersistenceCancelDrain({ token }),
});
backend.onWorkspacePersistencePrepare((message: Parameters<typeof coordinator.prepare>[0]) => {
  if (!workspace.silent) coordinator.prepare(message);
});
backend.onWorkspacePersistenceComplete(coordinator.complete);
backend.onProjectChanged!((event) => workspace.changes.push(event.revision));

backend.projectOpen!({ projectId }).then(({ document, revision }) => {
  const title = String(document.nodes[0]?.data.title);
  Object.assign(workspace, { document, revision, title, saved: title });
  const root = window.document.getElementById('root')!;
  root.append(Object.assign(window.document.createElement('p'), { textContent: title }));
  root.setAttribute('data-app-startup-ready', 'true');
});
