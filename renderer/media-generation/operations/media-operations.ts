// What nodes are being worked on right now. It lives beside the document and never in it, and a change redraws only the
// cards that follow its node.
import type { MediaOperationUpdate } from '../generation-request.ts';

export interface MediaOperationRecord extends MediaOperationUpdate {
  /** Without one, the canvas that is named like the project. */
  canvasId?: string;
  /** The request of an agent that owns it. */
  agentActionId?: string;
}

export interface NodeMediaOperation extends MediaOperationRecord {
  readonly projectId: string;
  readonly nodeId: string;
}

export interface MediaOperationScope {
  projectId?: string;
  canvasId?: string;
  agentActionId?: string;
}

const canvasOf = ({ canvasId, projectId }: { canvasId?: string; projectId: string }) => canvasId ?? projectId;
const keyOf = (operation: Pick<NodeMediaOperation, 'projectId' | 'canvasId' | 'nodeId'>) =>
  JSON.stringify([operation.projectId, canvasOf(operation), operation.nodeId]);

export function createMediaOperations() {
  const operations = new Map<string, NodeMediaOperation>();
  const listeners = new Map<string, Set<() => void>>();

  function tell({ nodeId, agentActionId }: NodeMediaOperation): void {
    for (const follower of [nodeId, agentActionId]) {
      for (const listener of [...(listeners.get(follower ?? '') ?? [])]) listener();
    }
  }

  return Object.freeze({
    /** Makes it the node's operation on its canvas, in place of an earlier one. */
    publishMediaOperation(nodeId: string, projectId: string, record: MediaOperationRecord): void {
      const operation = { ...record, nodeId, projectId };
      operations.set(keyOf(operation), operation);
      tell(operation);
    },

    /** An operation that has followed this one stays. */
    clearMediaOperation(nodeId: string, operationId: string): void {
      for (const [key, operation] of operations) {
        if (operation.nodeId !== nodeId || operation.operationId !== operationId) continue;
        operations.delete(key);
        tell(operation);
      }
    },

    /** All that this window knows of a project. */
    activeMediaOperations: (projectId: string): NodeMediaOperation[] =>
      [...operations.values()].filter((operation) => operation.projectId === projectId),

    /** The one operation that is meant; nothing where several could be. */
    findActiveMediaOperation(
      nodeId: string,
      scope: MediaOperationScope = {},
      operationId?: string,
    ): NodeMediaOperation | undefined {
      const { projectId, canvasId, agentActionId } = scope;
      const isMeant = (operation: NodeMediaOperation) =>
        operationId === undefined || operation.operationId === operationId;
      if (projectId && canvasId && !agentActionId) {
        const operation = operations.get(keyOf({ projectId, canvasId, nodeId }));
        return operation && isMeant(operation) ? operation : undefined;
      }
      const [found, ...others] = [...operations.values()].filter(
        (operation) =>
          (agentActionId ? operation.agentActionId === agentActionId : operation.nodeId === nodeId) &&
          (!projectId || operation.projectId === projectId) &&
          (!canvasId || canvasOf(operation) === canvasId) &&
          isMeant(operation),
      );
      return others.length === 0 ? found : undefined;
    },

    /** Tells of the operations of one node, or of one agent's request where the scope names it. */
    subscribeMediaOperation(nodeId: string, scope: MediaOperationScope, listener: () => void): () => void {
      const followed = (scope.projectId && scope.agentActionId) || nodeId;
      const own = listeners.get(followed) ?? new Set();
      listeners.set(followed, own.add(listener));
      return () => {
        own.delete(listener);
        if (own.size === 0 && listeners.get(followed) === own) listeners.delete(followed);
      };
    },
  });
}

export const {
  activeMediaOperations,
  publishMediaOperation,
  clearMediaOperation,
  findActiveMediaOperation,
  subscribeMediaOperation,
} = createMediaOperations();
