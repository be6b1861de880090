import { useCallback, useEffect, useState } from 'react';
import { type Failure, failure, failureOf, thrown } from '../../../../config/contracts/failure.ts';
import { DEFAULT_PROJECT_ID } from '../../../../config/contracts/identifiers.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import {
  type ComfyNodeCatalogEntry,
  comfyNodeCatalog,
} from '../../../media-actions/workflows/comfy-node-catalog.ts';
import { type PackedNodes, packNodes, unpackNodes } from '../../../media-actions/workflows/packed-nodes.ts';

export interface ComfyNodes {
  readonly catalog?: readonly ComfyNodeCatalogEntry[];
  readonly error?: Failure;
}

let known: ComfyNodes = {};
let reading: Promise<ComfyNodes> | undefined;

const askForNodes = async (): Promise<ComfyNodes> => {
  const backend = getLocalBackend();
  if (backend.offers('remoteDesktopNodeAction')) {
    const action = { projectId: DEFAULT_PROJECT_ID, action: 'comfy-node-catalog' };
    return { catalog: unpackNodes((await backend.remoteDesktopNodeAction(action)) as PackedNodes) };
  }
  if (!backend.offers('comfyProxyRequest')) throw failure('comfy_unavailable_here');
  const answer = await backend.comfyProxyRequest({ path: '/object_info' });
  return { catalog: comfyNodeCatalog((answer as { json?: unknown }).json) };
};

/** ComfyUI rests while nobody needs it. */
async function askStarted(): Promise<ComfyNodes> {
  const { runtimeEnsure, runtimeRelease } = getLocalBackend();
  await runtimeEnsure({ kind: 'comfyui' });
  try {
    return await askForNodes();
  } finally {
    await runtimeRelease({ kind: 'comfyui' }).catch(() => {});
  }
}

/** One reading serves all cards: what ComfyUI tells of its nodes takes many megabytes. */
function readNodes(mayStart: boolean): Promise<ComfyNodes> {
  if (reading && !mayStart) return reading;
  const read = askForNodes()
    .catch((error) => (mayStart ? askStarted() : Promise.reject(error)))
    .then((found) => {
      known = found;
      return found;
    })
    .catch((error): ComfyNodes => ({ ...known, error: failureOf(error) }))
    .finally(() => {
      if (reading === read) reading = undefined;
    });
  reading = read;
  return read;
}

/** For a phone that waits for them. */
export async function readComfyNodes(): Promise<PackedNodes> {
  const { catalog, error } = await readNodes(false);
  if (!catalog) throw thrown(error);
  return packNodes(catalog);
}

/** The classes of the ComfyUI in use, and the way to ask for them again. Only who really needs them has it started. */
export function useComfyNodeCatalog(isWanted = true, mayStart = false): ComfyNodes & { reload: () => void } {
  const [nodes, setNodes] = useState(known);
  const reload = useCallback(() => {
    setNodes(known);
    void readNodes(mayStart).then(setNodes);
  }, [mayStart]);
  useEffect(() => {
    if (!isWanted) return;
    if (known.catalog) setNodes(known);
    else reload();
  }, [isWanted, reload]);
  return { ...nodes, reload };
}
