import { useCallback, useEffect, useState } from 'react';
import { type Failure, failureOf } from '../../../../config/contracts/failure.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import {
  type ComfyNodeCatalogEntry,
  comfyNodeCatalog,
} from '../../../media-actions/workflows/comfy-node-catalog.ts';

export interface ComfyNodes {
  readonly catalog?: readonly ComfyNodeCatalogEntry[];
  readonly error?: Failure;
}

let known: ComfyNodes = {};
let reading: Promise<ComfyNodes> | undefined;

/** One reading serves all cards: what ComfyUI tells of its nodes takes many megabytes. */
function readNodes(): Promise<ComfyNodes> {
  reading ??= Promise.resolve(getLocalBackend()?.comfyProxyRequest?.({ path: '/object_info' }))
    .then((answer) => {
      if (!answer) throw new Error('当前执行环境没有完整的 ComfyUI 运行接口');
      known = { catalog: comfyNodeCatalog((answer as { json?: unknown }).json) };
      return known;
    })
    .catch((error): ComfyNodes => ({ ...known, error: failureOf(error) }))
    .finally(() => {
      reading = undefined;
    });
  return reading;
}

/** The classes of the ComfyUI in use, and the way to ask for them again. */
export function useComfyNodeCatalog(isWanted = true): ComfyNodes & { reload: () => void } {
  const [nodes, setNodes] = useState(known);
  const reload = useCallback(() => void readNodes().then(setNodes), []);
  useEffect(() => {
    if (isWanted && !known.catalog) reload();
  }, [isWanted, reload]);
  return { ...nodes, reload };
}
