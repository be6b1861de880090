// The application's own files that the adapters build on, read when they are first needed: a broken one fails the models, not
// the whole server.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { parseCatalogJson } from '../../files/catalog-files.ts';
import type { ApplicationResourceLayout } from '../../runtime/application-resources.ts';
import type { VoicePackRules } from '../packages/voice-pack.ts';
import { type CosyVoiceSettings, readCosyVoiceSettings } from '../voices/cosyvoice-settings.ts';
import { type ModelFamily, readModelFamilies } from './model-families.ts';
import { readQwenCloneContract } from './qwen/clone-contract.ts';
import type { QwenResources } from './qwen/runtime-configuration.ts';

export type AdapterFolders = Pick<
  ApplicationResourceLayout,
  'configRoot' | 'workerRoot' | 'modelAdapterRoot'
>;

/**
 * Adds readers to the plain folders, so the same object tells where things lie and what they hold.
 */
export interface AdapterResources extends AdapterFolders {
  families(): readonly ModelFamily[];
  qwen(): QwenResources;
  /** What the application knows of Kokoro's packs of voices. */
  voicePacks(): VoicePackRules | undefined;
  cosyVoice(): CosyVoiceSettings;
}

/**
 * Each value is read at its first call and kept for as long as this object lives, so a later edit
 * on disk goes unnoticed. When a reader throws, nothing is stored, and the next call tries again.
 */
export function createAdapterResources(folders: AdapterFolders): AdapterResources {
  const { configRoot, workerRoot, modelAdapterRoot } = folders;
  let families: readonly ModelFamily[] | undefined;
  let qwen: QwenResources | undefined;
  let cosyVoice: CosyVoiceSettings | undefined;
  let speech: { kokoroVoicePack?: VoicePackRules } | undefined;
  return Object.freeze({
    configRoot,
    workerRoot,
    modelAdapterRoot,
    families() {
      families ??= readModelFamilies(configRoot, modelAdapterRoot);
      return families;
    },
    qwen() {
      // The worker folder travels with the contract, so Qwen's code needs no other source for it.
      qwen ??= { contract: readQwenCloneContract(configRoot), workerRoot };
      return qwen;
    },
    voicePacks() {
      // The whole object is kept, not just the pack. If the file has no pack, the stored object
      // still prevents a second reading, which a stored undefined would not.
      speech ??= objectOf(parseCatalogJson(readFileSync(join(configRoot, 'model-audio-speech.json'))));
      return speech.kokoroVoicePack;
    },
    cosyVoice() {
      cosyVoice ??= readCosyVoiceSettings(configRoot);
      return cosyVoice;
    },
  });
}
