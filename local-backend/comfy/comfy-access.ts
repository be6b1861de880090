// How ComfyUI is reached and started, and what callers say when they take and return it.
import type { ProcessIdentity } from '../runtime/helper-leases.ts';
import type { RuntimeSpec } from '../runtime/runtime-start.ts';

export const COMFY_MANAGED_PORT = 18188;
export const COMFY_EXTERNAL_PORT = 8188;
export const COMFY_MANAGED_ORIGIN = `http://127.0.0.1:${COMFY_MANAGED_PORT}`;
export const COMFY_EXTERNAL_ORIGIN = `http://127.0.0.1:${COMFY_EXTERNAL_PORT}`;

/** Why one that is there isn't ready. */
export const COMFY_SILENT = 'comfy_runtime_silent';

export interface ComfyRequest {
  kind: 'comfyui';
  /** 18188 for the managed ComfyUI, 8188 for one that the user has started. */
  port?: number;
  managedRoot?: string;
  launchArgs?: string;
  /** Who the execution is for; null when no agent asked for it. */
  executionOwner?: string | null;
  /** Only the managed installation may serve the request. */
  enforceRoot?: boolean;
  disablePinnedMemoryOnWindowsRocm?: boolean;
}

export interface ComfyOutcome {
  failedRun?: boolean;
  /** The process whose graphics context the failed run left unusable. */
  deviceFault?: ProcessIdentity;
  releaseAfterRun?: boolean;
}

export type ComfyHealth =
  /** One that is silent is there, and may be loading a model. One that names no version is years old. */
  | { ready: false; busy?: boolean; isSilent?: true; isTooOld?: true }
  | { ready: true; version: string; busy: boolean; accelerator: ComfyAccelerator };

export interface ComfyAccelerator {
  backend: 'cpu' | 'directml' | 'amd-rocm' | 'nvidia-cuda' | 'unknown';
  device?: string;
  type?: string;
  pytorchVersion?: string;
  vramTotal?: number;
  vramFree?: number;
}

export interface ComfyAccess {
  /** A ComfyUI that doesn't answer is one that is not ready. */
  healthProbe(port: number): Promise<ComfyHealth>;
  /** Asks a ComfyUI to free what its models take. */
  releaseComfyModels(port: number): Promise<unknown>;
  comfySpec(
    managedRoot: string | undefined,
    hostPid: number,
    launchArgs: string | undefined,
    /** Without one, the launch finds the accelerator by itself. */
    detectAccelerator?: DetectAccelerator,
    options?: ComfySpecOptions,
  ): Promise<RuntimeSpec>;
}

/** What a graphics card is used through, as ComfyUI's Python tells. */
export type DetectAccelerator = (
  python: string,
  signal?: AbortSignal,
) => { backend: string; available: boolean } | Promise<{ backend: string; available: boolean }>;

export interface ComfySpecOptions {
  disablePinnedMemoryOnWindowsRocm?: boolean;
  /** Nobody waits for the answer any more. */
  signal?: AbortSignal;
  platform?: string;
}

/** The signature of the paths of the models tells whether they have changed. */
export type ComfyPreparation = { signature?: string; skipped?: string };
