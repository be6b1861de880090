// What the cards of the open canvas may ask of the workspace beyond editing.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { withNodeData } from '../../../config/canvas-model/edits/node-data-patch.ts';
import type { CanvasScope } from '../../backend/canvas-scope.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import type { CardHostOperations } from '../../canvas-view/cards/canvas-cards.ts';
import { pause } from '../../media-generation/executor/revision-retries.ts';
import {
  describeGenerationFailure,
  recordGenerationFailure,
} from '../../media-generation/failures/generation-failures.ts';
import {
  clearMediaOperation,
  publishMediaOperation,
} from '../../media-generation/operations/media-operations.ts';
import {
  flushPersistenceScope,
  isPersistencePreparing,
  withExitGuard,
} from '../../persistence/persistence-registry.ts';
import type { Workspace } from '../workspace.ts';
import { bindRequestInputs } from './bound-request.ts';
import { createGenerationDocuments } from './generation-document.ts';
import { createNodeGeneration } from './node-generation.ts';
import { type CommitNodeResult, createNodeResults } from './node-result.ts';
import { createWebAsyncLifecycle } from './web-async-lifecycle.ts';

const EXIT_GUARD = 'window_work_under_way';

/**
 * Outcomes of the lifecycle write that `onNodeUpdate` passes over without logging.
 */
const NOTHING_TO_NOTE = ['NOT_ASYNC_LIFECYCLE', 'WEB_LIFECYCLE_UNAVAILABLE'];

type OpenCanvas = Pick<Workspace, 'open'>;

const backend = (scope: CanvasScope) => getLocalBackend(scope);

/** Writes into the node of any canvas, the open one or not. */
export function createResultWriter({ open }: OpenCanvas): CommitNodeResult {
  // Looked up at each step of a result, since the canvas may be opened or left while one is being
  // written. Undefined unless both project and canvas match.
  const shownCanvas = ({ projectId, canvasId }: CanvasScope) => {
    const { canvas } = open.getState();
    return canvas.projectId === projectId && canvas.canvasId === canvasId ? canvas : undefined;
  };
  // The function returned below decides on each call whether to wrap this in the exit guard: while
  // persistence is already being prepared, the result is written without a guard.
  const commitResult = createNodeResults({
    backend,
    // For the open canvas the work runs through its own `storing`; for any other it runs directly.
    storing: (scope, work) => shownCanvas(scope)?.storing(work) ?? work(),
    updateOpenNode(scope, nodeId, patch) {
      const canvas = shownCanvas(scope);
      // False says that nothing was written here, because the node's canvas isn't the open one.
      if (!canvas) return false;
      return canvas.updateCanvas((document) => withNodeData(document, nodeId, patch), {
        action: 'media.node.result',
        summary: '媒体生成结果已回填',
        payload: { nodeId },
      });
    },
    pause,
  });
  // The work itself goes on without this window; what it says of the node does not.
  return (...result) =>
    (isPersistencePreparing() ? commitResult : withExitGuard(commitResult, EXIT_GUARD))(...result);
}

export function createCardHost({ open }: OpenCanvas): CardHostOperations {
  // A function and not a value, so that each operation meets the canvas open at that moment,
  // although the host is made once.
  const openCanvas = () => open.getState().canvas;
  const persistLifecycle = createWebAsyncLifecycle();
  return Object.freeze<CardHostOperations>({
    onGenerateMedia: createNodeGeneration({
      // Ids and document are taken from the same canvas in one go, so they belong together even if
      // another is opened during the generation.
      openCanvas() {
        const canvas = openCanvas();
        const { projectId, canvasId } = canvas;
        return { projectId, canvasId, document: canvas.getDocument() };
      },
      prepareDocument: createGenerationDocuments({
        openCanvas,
        backend,
        // Text documents are flushed before the canvas, and the answer is that of the canvas
        // flush.
        async flushDrafts(projectId) {
          // A text that is still open feeds the generation too.
          await flushPersistenceScope({ projectId, resource: 'text-document' }, { checkpointDrafts: true });
          return flushPersistenceScope({ projectId, resource: 'canvas' }, { checkpointDrafts: true });
        },
      }),
      bindInputs: bindRequestInputs,
      async execute(request) {
        // Loaded when a generation is first executed, which keeps the executor out of the initial
        // load; later imports get the same module.
        const { executeMediaGeneration } = await import('../../media-generation/media-generation.ts');
        return executeMediaGeneration(request);
      },
      recordFailure: recordGenerationFailure,
      describeFailure: describeGenerationFailure,
      backend,
      commitResult: createResultWriter({ open }),
      // Goes to whichever canvas is open when the result arrives. The kind stands after the
      // spread, so it wins over one in the result.
      onCanonicalResult: (result) => openCanvas().applyProjectChange({ ...result, kind: 'document' }),
      // The canvas id also stands last and replaces any in the update.
      publishOperation: (nodeId, { projectId, canvasId }, update) =>
        publishMediaOperation(nodeId, projectId, { ...update, canvasId }),
      clearOperation: clearMediaOperation,
    }),
    async onNodeUpdate(nodeId, partial) {
      const { projectId, canvasId, getDocument } = openCanvas();
      const node = nodesById(getDocument()).get(nodeId);
      const authority = backend({ projectId, canvasId });
      // Clips are left out, as are nodes that are gone by now and windows without a backend.
      if (!authority || !node || node.type === 'clip') return;
      const result = await persistLifecycle(authority, { projectId, nodeId, nodeType: node.type, partial });
      if (result.ok || NOTHING_TO_NOTE.includes(result.error)) return;
      // A failed write is only logged; the update of the card doesn't reject for it.
      console.error('Web async lifecycle persistence failed', result.error);
    },
  });
}
