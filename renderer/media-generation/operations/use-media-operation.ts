/*
 * Joins two live sources into what a card draws. The node's operation in its scope is read first;
 * while it is a ComfyUI run that can be followed, its operation id leads to an inference task,
 * whose state is then laid over the operation.
 */
import { useMemo, useSyncExternalStore } from 'react';
import { findInferenceTask, subscribeInferenceTask } from './inference-tasks.ts';
import {
  findActiveMediaOperation,
  type MediaOperationScope,
  subscribeMediaOperation,
} from './media-operations.ts';
import { isFollowedRun, type ShownMediaOperation, shownMediaOperation } from './shown-operation.ts';

const nothingToEnd = () => {};

/** What a node is being worked on, kept current. Only the component that asks is drawn anew. */
export function useMediaOperation(
  nodeId: string,
  scope: MediaOperationScope,
): ShownMediaOperation | undefined {
  const { projectId, canvasId, agentActionId } = scope;
  // The scope is keyed by its fields, so a caller may pass a new object on each render without
  // React subscribing anew.
  const operations = useMemo(() => {
    const own = { projectId, canvasId, agentActionId };
    return {
      subscribe: (listener: () => void) => subscribeMediaOperation(nodeId, own, listener),
      read: () => findActiveMediaOperation(nodeId, own),
    };
  }, [nodeId, projectId, canvasId, agentActionId]);
  const operation = useSyncExternalStore(operations.subscribe, operations.read);

  const taskId = operation && isFollowedRun(operation) ? operation.operationId : undefined;
  const taskProject = operation?.projectId;
  const tasks = useMemo(
    () => ({
      subscribe: (listener: () => void) =>
        taskId && taskProject ? subscribeInferenceTask(taskProject, taskId, listener) : nothingToEnd,
      read: () => (taskId ? findInferenceTask(taskId) : undefined),
    }),
    [taskId, taskProject],
  );
  const task = useSyncExternalStore(tasks.subscribe, tasks.read);
  // Merging can build a new object, so the memo hands out the same one until either source
  // changes.
  return useMemo(() => operation && shownMediaOperation(operation, task), [operation, task]);
}
