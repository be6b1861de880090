// A catalogue of voices as the page works with it: also one that is still being read.
import {
  type AudioVoiceCatalog,
  NATIVE_SPEECH,
  NATIVE_VOICE_CONVERSION,
} from '../../config/contracts/media/audio-voice-catalog.ts';

export interface VoiceCatalogView extends Omit<AudioVoiceCatalog, 'status'> {
  readonly status: AudioVoiceCatalog['status'] | 'loading';
}

export const isReferenceRecording = (path = ''): boolean => /\.(?:wav|mp3|flac)$/i.test(path);
/** A trained weight, by which RVC changes a voice. */
export const isVoiceWeight = (path = ''): boolean => /\.pth$/i.test(path);
/** Whether what a model can speak with changes with the voice library: it holds the weights. */
export const dependsOnVoiceLibrary = (modelId: string, voicePath: string): boolean =>
  modelId === NATIVE_VOICE_CONVERSION || isVoiceWeight(voicePath);
/** A voice that was made ready for CosyVoice. */
export const isVoicePack = (path = ''): boolean => /\.pt$/i.test(path);

export const isUnread = ({ status }: VoiceCatalogView): boolean =>
  status === 'loading' || status === 'unavailable';

/** Windows names one file in several ways. */
export function isSameVoicePath(one: string, other: string): boolean {
  return plainPath(one) === plainPath(other);
}

function plainPath(path: string): string {
  const plain = path.replaceAll('\\', '/');
  return /^[a-z]:\//i.test(plain) || plain.startsWith('//') ? plain.toLowerCase() : plain;
}

/** Why a pack can't speak; nothing when it can. */
export function voicePackProblem(path: string, catalog: VoiceCatalogView): string | undefined {
  const { modelId, status, voicePacks = [], voicePackAvailable } = catalog;
  if (modelId !== NATIVE_SPEECH) return '所选音色包只能用于 CosyVoice，请重新选择音色。';
  if (status !== 'ready' || voicePackAvailable === false) {
    return '当前配音服务不能使用预编码音色包，请选择其他音色。';
  }
  const isKnown = voicePacks.some(({ filePath }) => isSameVoicePath(filePath, path));
  return isKnown ? undefined : '所选音色包已不在模型目录中，请重新选择音色。';
}
