// Many people start their ComfyUI themselves. Where the application has none of its own to start, theirs is taken.
import { COMFY_EXTERNAL_ORIGIN, COMFY_EXTERNAL_PORT, COMFY_MANAGED_PORT } from './comfy-access.ts';
import {
  type createInferenceConnectionStore,
  DEFAULT_INFERENCE_CONNECTION,
} from './settings/inference-connection.ts';

export interface OwnComfyKnowledge {
  readonly connectionStore: Pick<
    ReturnType<typeof createInferenceConnectionStore>,
    'readConnection' | 'writeConnection'
  >;
  /** Empty when nobody said where a ComfyUI lies. */
  managedRoot(): string;
  isReady(port: number): Promise<boolean>;
  /** Also by one that is too busy to answer. */
  isTaken(port: number): Promise<boolean>;
  /** By another person who uses this machine: he would get the pictures. */
  isOfOther(port: number): Promise<boolean>;
}

/** Only settings that nobody has changed, and that lead nowhere, are changed. Answers whether there is a ComfyUI to be used. */
export function createOwnComfyFinder({ connectionStore, managedRoot, ...ports }: OwnComfyKnowledge) {
  return async function findOwnComfy(): Promise<boolean> {
    const { inferenceServiceMode: mode, localComfyUrl, isFoundComfy } = connectionStore.readConnection();
    const usual = DEFAULT_INFERENCE_CONNECTION;
    if (mode !== usual.inferenceServiceMode) return true;
    if (managedRoot() !== '') {
      const isGone = isFoundComfy && !(await ports.isTaken(COMFY_EXTERNAL_PORT));
      if (isGone) connectionStore.writeConnection({ localComfyUrl: usual.localComfyUrl });
      return true;
    }
    if (localComfyUrl !== usual.localComfyUrl || (await ports.isReady(COMFY_MANAGED_PORT))) return true;
    const isThere = await ports.isReady(COMFY_EXTERNAL_PORT);
    if (!isThere || (await ports.isOfOther(COMFY_EXTERNAL_PORT))) return false;
    connectionStore.writeConnection({ localComfyUrl: COMFY_EXTERNAL_ORIGIN, isFoundComfy: true });
    return true;
  };
}
