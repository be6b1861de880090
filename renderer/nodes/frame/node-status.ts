/*
 * Turns a node's status word into a lower-case state with flags for loading and error, with
 * exceptions for missing files and assets.
 */
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { dataOf, type NodeData } from '../../../config/contracts/node-data/node-data.ts';

export interface NodeStatusState {
  state: string;
  loading: boolean;
  error: boolean;
}

const LOADING = ['loading', 'generating', 'rendering', 'queued', 'running'];
const FAILED = ['error', 'failed', 'missing', 'recoverable_error', 'status_unknown'];
const FILE_SOURCES: readonly (keyof NodeData)[] = ['assetId', 'path', 'fileUrl', 'url', 'pluginId'];

export function nodeStatusState(
  status: string | undefined,
  node: Pick<CanvasNode, 'type' | 'data'>,
): NodeStatusState {
  // Undefined and an empty string both become 'default', which sets neither flag.
  const state = status?.toLowerCase() || 'default';
  if (state === 'missing') {
    const data = dataOf(node);
    // Without a source there is no file to miss, so the node is empty, not failed.
    if (node.type === 'file' && !FILE_SOURCES.some((key) => data[key])) {
      return { state: 'empty', loading: false, error: false };
    }
    if (node.type === 'asset') return { state, loading: false, error: false };
  }
  return { state, loading: LOADING.includes(state), error: FAILED.includes(state) };
}
