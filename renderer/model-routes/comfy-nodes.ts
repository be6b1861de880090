// What ComfyUI tells of its nodes. The whole page asks for it here, and learns here when it may be told something else.
import type { ProxiedRequest } from '../../config/contracts/comfy/run-requests.ts';
import { isObject, type JsonObject, objectOf, textOf } from '../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import { MODEL_CHANGE_EVENTS } from './catalog/model-catalog-store.ts';

export interface ComfyNodeDefinitions {
  /** By the name of the class; nothing where ComfyUI tells of none. */
  readonly nodes?: JsonObject;
  /** The connection that answered. */
  readonly serviceId?: string;
}

type Readings = Map<string, Promise<ComfyNodeDefinitions>>;

const readingsByBackend = new WeakMap<object, Readings>();
const listeners = new Set<() => void>();
let age = 0;
let isWatching = false;

/**
 * Of the types that are named, or of all. Who asks while the same is being read gets that. Nothing is kept: with thousands of models
 * it is many megabytes long, and each new file changes it.
 */
export function readComfyNodes(
  backend: Pick<LocalBackend, 'comfyProxyRequest'>,
  request: Pick<ProxiedRequest, 'nodeTypes' | 'serviceId' | 'expectedOrigin'> = {},
): Promise<ComfyNodeDefinitions> {
  watch();
  const readings: Readings = readingsByBackend.get(backend) ?? new Map();
  readingsByBackend.set(backend, readings);
  const key = JSON.stringify([age, request]);
  const known = readings.get(key);
  if (known) return known;
  const read = async () => {
    const { json, serviceId } = objectOf(
      await backend.comfyProxyRequest({ ...request, path: '/object_info' }),
    );
    return {
      ...(isObject(json) && { nodes: json }),
      ...(textOf(serviceId) && { serviceId: textOf(serviceId) }),
    };
  };
  const reading = read().finally(() => readings.delete(key));
  readings.set(key, reading);
  return reading;
}

/** What is being read was asked for too early. */
export const forgetComfyReadings = (backend: object): void => void readingsByBackend.delete(backend);

/** Another number once ComfyUI may tell something else than before. */
export const comfyNodesAge = (): number => age;

export function onComfyNodesOld(listener: () => void): () => void {
  watch();
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/**
 * Another ComfyUI was chosen, there are other models, or the user comes back to this window: whoever installs nodes, copies models or
 * starts ComfyUI anew has left it for that.
 */
function watch(): void {
  const page = globalThis.window;
  if (isWatching || !page) return;
  isWatching = true;
  for (const name of [...MODEL_CHANGE_EVENTS, 'focus']) page.addEventListener(name, growOld);
}

function growOld(): void {
  age += 1;
  for (const listener of [...listeners]) listener();
}
