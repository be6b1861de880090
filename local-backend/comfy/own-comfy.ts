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
}

/** Only settings that nobody has changed, and that lead nowhere, are changed. */
export function createOwnComfyFinder({ connectionStore, managedRoot, isReady }: OwnComfyKnowledge) {
  return async function findOwnComfy(): Promise<void> {
    const { inferenceServiceMode: mode, localComfyUrl } = connectionStore.readConnection();
    const usual = DEFAULT_INFERENCE_CONNECTION;
    const isUnchanged = mode === usual.inferenceServiceMode && localComfyUrl === usual.localComfyUrl;
    if (!isUnchanged || managedRoot() !== '') return;
    if ((await isReady(COMFY_MANAGED_PORT)) || !(await isReady(COMFY_EXTERNAL_PORT))) return;
    connectionStore.writeConnection({ localComfyUrl: COMFY_EXTERNAL_ORIGIN });
  };
}
