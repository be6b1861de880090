// A page that holds the title of one node, and saves it the way the workspace saves its editors.
import type { CanvasDocument } from '../config/contracts/canvas-document.ts';
import { getLocalBackend, withOperations } from '../renderer/backend/local-backend.ts';
import { connectPersistenceHandshake } from '../renderer/persistence/persistence-handshake.ts';
import { registerPersistenceParticipant } from '../renderer/persistence/persistence-registry.ts';

/**
 * Keeps the title of one node in `workspace`, fed by the input field, and stores it as a
 * transaction on the last known revision. The persistence registry learns from it whether
 * something is unsaved and how to flush it, and the handshake passes the host's requests on unless
 * `silent` is set. Last, the project is opened, or created when opening fails, and after that the
 * page is marked as ready. `workspace` hangs on `window`, so it can be steered from outside.
 */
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

  // `basis` replaces the known revision, so a save on an outdated one can be tried. A refusal
  // comes back as text with the current revision and leaves `saved` and `revision` alone, so the
  // title still counts as unsaved.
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
    // This is the title from before the request. What was typed in the meantime differs from it
    // and stays dirty.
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

connectPersistenceHandshake(
  withOperations(getLocalBackend(), {
    onWorkspacePersistencePrepare: (listener) =>
      backend.onWorkspacePersistencePrepare!((message) => {
        // The listener stays registered and just does not hear of the message, so `silent` can be
        // switched at any time.
        if (!workspace.silent) listener(message);
      }),
  }),
);
backend.onProjectChanged!((event) => workspace.changes.push(event.revision));

const initialDocument: CanvasDocument = {
  version: 10,
  title: 'film',
  nodes: [
    {
      id: 'a',
      type: 'text',
      position: { x: 0, y: 0 },
      size: { width: 200, height: 100 },
      data: { title: 'first', text: '' },
    },
  ],
  edges: [],
};
const field = document.querySelector('input')!;
field.addEventListener('input', () => {
  workspace.title = field.value;
  document.title = field.value;
});
const film = backend.projectOpen!({ projectId }).catch(() =>
  backend.projectCreate!({ projectId, initialDocument }),
);
film.then(({ document: stored, revision }) => {
  const title = String(stored.nodes[0]?.data.title);
  Object.assign(workspace, { document: stored, revision, title, saved: title });
  document.title = title;
  field.value = title;
  field.focus();
  document.getElementById('root')?.setAttribute('data-app-startup-ready', 'true');
});
