import { useEffect, useSyncExternalStore } from 'react';
import { type Failure, failure, failureOf, thrown } from '../../../../config/contracts/failure.ts';
import { DEFAULT_PROJECT_ID } from '../../../../config/contracts/identifiers.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import {
  type ComfyNodeCatalogEntry,
  comfyNodeCatalog,
} from '../../../media-actions/workflows/comfy-node-catalog.ts';
import { type PackedNodes, packNodes, unpackNodes } from '../../../media-actions/workflows/packed-nodes.ts';
import { comfyNodesAge, onComfyNodesOld, readComfyNodes } from '../../../model-routes/comfy-nodes.ts';

export interface ComfyNodes {
  readonly catalog?: readonly ComfyNodeCatalogEntry[];
  readonly error?: Failure;
}

let known: ComfyNodes = {};
/** How old what ComfyUI tells was when it last answered. */
let askedAt: number | undefined;
let reading: Promise<ComfyNodes> | undefined;
const listeners = new Set<() => void>();

function listen(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

function keep(nodes: ComfyNodes): ComfyNodes {
  known = nodes;
  for (const listener of [...listeners]) listener();
  return nodes;
}

const askForNodes = async (): Promise<ComfyNodes> => {
  const backend = getLocalBackend();
  if (backend.offers('remoteDesktopNodeAction')) {
    const action = { projectId: DEFAULT_PROJECT_ID, action: 'comfy-node-catalog' };
    return { catalog: unpackNodes((await backend.remoteDesktopNodeAction(action)) as PackedNodes) };
  }
  if (!backend.offers('comfyProxyRequest')) throw failure('comfy_unavailable_here');
  const { nodes } = await readComfyNodes(backend);
  if (!nodes) throw failure('comfy_inputs_undescribed');
  return { catalog: comfyNodeCatalog(nodes) };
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

/** One reading serves all cards. Where it fails, what is known stays. */
function readNodes(mayStart: boolean): Promise<ComfyNodes> {
  if (reading && !mayStart) return reading;
  askedAt = comfyNodesAge();
  const read = askForNodes()
    .catch((error) => (mayStart ? askStarted() : Promise.reject(error)))
    .catch((error): ComfyNodes => {
      askedAt = undefined;
      return known.catalog ? known : { error: failureOf(error) };
    })
    .then(keep)
    .finally(() => {
      if (reading === read) reading = undefined;
    });
  reading = read;
  return read;
}

/** For a phone that waits for them. */
export async function readPackedComfyNodes(): Promise<PackedNodes> {
  const { catalog, error } = await readNodes(false);
  if (!catalog) throw thrown(error);
  return packNodes(catalog);
}

interface WantedNodes {
  isWanted?: boolean;
  /** Only who really needs them has ComfyUI started. */
  mayStart?: boolean;
  /** The one that a card stands for: while that is known, nothing newer is needed. */
  className?: string;
}

/** The classes of the ComfyUI in use, also once it has others, and the way to ask for them again. */
export function useComfyNodeCatalog({
  isWanted = true,
  mayStart = false,
  className,
}: WantedNodes = {}): ComfyNodes & { reload: () => void } {
  const nodes = useSyncExternalStore(listen, () => known);
  useEffect(() => {
    if (!isWanted) return undefined;
    const look = (isFirst: boolean) => {
      const { catalog } = known;
      const isEnough =
        className === '' ||
        askedAt === comfyNodesAge() ||
        catalog?.some((entry) => entry.className === className) === true;
      if (!catalog || !isEnough) void readNodes(isFirst && mayStart && !catalog);
    };
    look(true);
    return onComfyNodesOld(() => look(false));
  }, [isWanted, mayStart, className]);
  const reload = () => {
    keep({ catalog: known.catalog });
    void readNodes(mayStart);
  };
  return { ...nodes, reload };
}
