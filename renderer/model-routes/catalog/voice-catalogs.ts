// What each model can speak with, read once for all who ask.

import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import {
  type AudioVoiceCatalog,
  emptyVoiceCatalog,
  validateAudioVoiceCatalog,
} from '../../../config/contracts/media/audio-voice-catalog.ts';

export type VoiceBackend = Pick<LocalBackend, 'audioVoiceCatalog'>;

export interface VoiceLoad {
  /** A trained weight, or a pack of voices, that is to speak. */
  readonly voicePath?: string | undefined;
  /** Have the program that speaks load its model first. */
  readonly ensureRuntime?: boolean;
  /** Read ahead: a failure is kept as one, and nobody is told of it. */
  readonly prepared?: boolean;
}

interface Entry {
  readonly pending: Promise<AudioVoiceCatalog>;
  /** Once it counts for those who ask later. */
  value?: AudioVoiceCatalog;
}

const MAX_KEPT = 64;
const UNREADABLE = '无法读取当前模型音色目录。';

const catalogsByBackend = new WeakMap<object, Map<string, Entry>>();

const keyOf = (modelId: string, voicePath = '') => JSON.stringify([modelId, voicePath]);

/** Stands for a catalogue that is not there. */
export const placeholderVoiceCatalog = (
  modelId: string,
  message: string,
  code?: string,
): AudioVoiceCatalog => ({
  ...emptyVoiceCatalog(modelId),
  message,
  ...(code !== undefined && { code }),
});

export const knownVoiceCatalog = (
  backend: object,
  modelId: string,
  voicePath?: string,
): AudioVoiceCatalog | undefined => catalogsByBackend.get(backend)?.get(keyOf(modelId, voicePath))?.value;

export const dropVoiceCatalogs = (backend: object): void => void catalogsByBackend.delete(backend);

export const dropVoiceCatalog = (backend: object, modelId: string, voicePath?: string): void =>
  void catalogsByBackend.get(backend)?.delete(keyOf(modelId, voicePath));

export function loadAudioVoiceCatalog(
  backend: VoiceBackend,
  modelId: string,
  { voicePath, ensureRuntime = false, prepared = false }: VoiceLoad = {},
): Promise<AudioVoiceCatalog> {
  const catalogs = catalogsByBackend.get(backend) ?? new Map<string, Entry>();
  catalogsByBackend.set(backend, catalogs);
  const key = keyOf(modelId, voicePath);
  const known = catalogs.get(key);
  if (known && !ensureRuntime) return known.pending;

  const forget = () => void (catalogs.get(key) === entry && catalogs.delete(key));
  const read = async (): Promise<AudioVoiceCatalog> => {
    try {
      const catalog = await readCatalog(backend, modelId, voicePath, ensureRuntime);
      if (prepared || isLasting(catalog)) entry.value = catalog;
      else forget();
      return catalog;
    } catch (error) {
      if (!prepared) {
        forget();
        throw error;
      }
      entry.value = placeholderVoiceCatalog(modelId, UNREADABLE);
      return entry.value;
    }
  };
  const entry: Entry = { pending: Promise.resolve().then(read) };
  catalogs.set(key, entry);
  if (catalogs.size > MAX_KEPT) catalogs.delete(catalogs.keys().next().value!);
  return entry.pending;
}

async function readCatalog(
  backend: VoiceBackend,
  modelId: string,
  voicePath: string | undefined,
  ensureRuntime: boolean,
): Promise<AudioVoiceCatalog> {
  const query = {
    modelId,
    ...(voicePath && { voicePath }),
    ...(ensureRuntime && { ensureRuntime: true as const }),
  };
  return validateAudioVoiceCatalog(await backend.audioVoiceCatalog(query), modelId);
}

/** What is missing now may be there when somebody asks again. */
const isLasting = ({ status, generationAvailable, conversionAvailable }: AudioVoiceCatalog): boolean =>
  status === 'ready' ||
  (status === 'manual' && generationAvailable !== false && conversionAvailable !== false);
