// Which folders the model catalogue looks into.
import type { NativeAudioCloneConfigurationSnapshot } from './voice-clone-runtime.ts';

export interface ModelCatalogConfig {
  /** In the user's order. */
  roots: string[];
  defaultRoot: string;
  automaticRoots: string[];
  manualRoots: string[];
  /** 0 when they never were. */
  updatedAt: number;
  scannedAt: number;
  audioClone: NativeAudioCloneConfigurationSnapshot;
}
