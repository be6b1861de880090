/*
 * Lets React components follow the page's shared node batches, either one by its id or the whole
 * list, and rerenders them on changes.
 */
import { useSyncExternalStore } from 'react';
import { type NodeBatch, pageNodeBatches } from './node-batches.ts';

const { nodeBatches, nodeBatchOf, subscribeNodeBatches } = pageNodeBatches;

/** Nothing while none is under way. */
export const useNodeBatch = (id: string): NodeBatch | undefined =>
  useSyncExternalStore(subscribeNodeBatches, () => nodeBatchOf(id));

export const useNodeBatches = (): readonly NodeBatch[] =>
  useSyncExternalStore(subscribeNodeBatches, nodeBatches);
