// Why a node can't speak with what was chosen for it, in one sentence; nothing when it can.

import { finding, thrown } from '../../config/contracts/failure.ts';
import { isNonBlank } from '../../config/contracts/json-values.ts';
import type { Said } from '../../config/contracts/messages/said.ts';
import type { NodeData } from '../../config/contracts/node-data/node-data.ts';
import {
  isReferenceRecording,
  isUnread,
  isVoicePack,
  isVoiceWeight,
  type VoiceCatalogView,
  voicePackProblem,
} from './voice-catalog-view.ts';
import {
  audioVoiceModes,
  type ConnectedInputs,
  connectedReferenceAudio,
  isClonedVoice,
  selectedVoiceGenerationMode,
} from './voice-selection.ts';

type Problem = Said | undefined;

const ONLY_CHANGES = '换音色需要已有真实音频，请在音频资产的工具栏中操作。';
const PICK_REFERENCE = '请选择参考录音或已克隆的音色，再按正文生成。';

/**
 * Looks only at cloning: in any other mode it finds nothing wrong, so `undefined` doesn't mean
 * that the whole selection is fine.
 */
export function cloneVoiceProblem(
  data: NodeData,
  catalog: VoiceCatalogView,
  inputs?: ConnectedInputs,
): Problem {
  if (selectedVoiceGenerationMode(data, catalog) !== 'clone') return undefined;
  if (!audioVoiceModes(catalog).includes('clone')) {
    return '当前模型没有声明音色克隆能力，请选择支持克隆的模型。';
  }
  const { speakerVoicePath: path = '', speakerVoice: voice } = data;
  // A pack is judged by its own rules and needs no reference recording, so it leaves before the
  // test for one.
  if (isVoicePack(path)) return voicePackProblem(path, catalog);
  // A connected recording counts only when the node has neither a path nor a voice of its own; an
  // explicit choice goes first.
  const hasRecording = isReferenceRecording(path) || (!path && !voice && connectedReferenceAudio(inputs));
  // A recording helps only a model that takes reference audio, whereas a cloned voice of the
  // catalogue is enough by itself.
  const isFine = (catalog.referenceAudio && hasRecording) || isClonedVoice(data, catalog);
  return isFine ? undefined : PICK_REFERENCE;
}

export function nativeVoiceProblem(
  data: NodeData,
  catalog: VoiceCatalogView,
  inputs?: ConnectedInputs,
): Problem {
  const { speakerVoicePath: path = '' } = data;
  // Weights are refused before the catalogue's status is asked, since no status would let them
  // speak from text.
  if (catalog.task === 'voice-change' || data.operation === 'voice-change' || isVoiceWeight(path)) {
    return ONLY_CHANGES;
  }
  // Without a catalogue that has been read nothing can be said against the choice yet, so no
  // problem is reported.
  if (isUnread(catalog) || catalog.task === 'music') return undefined;
  // Packs go before the mode, because they are allowed in native mode as well as for cloning.
  if (isVoicePack(path)) return voicePackProblem(path, catalog);
  if (selectedVoiceGenerationMode(data, catalog) === 'clone') return cloneVoiceProblem(data, catalog, inputs);
  if (catalog.status === 'ready' && !audioVoiceModes(catalog).includes('native')) {
    return '当前模型没有可用的原生音色，请选择音色克隆或其他 TTS 模型。';
  }
  // Native mode is left here, and packs and weights are dealt with, so a remaining path or a
  // cloned voice contradicts the mode.
  return path || isClonedVoice(data, catalog)
    ? '当前选择为 TTS，请选择原生音色；使用参考声音时先切换到音色克隆。'
    : undefined;
}

/** `isConfirmed`: the user has said that a model of which nothing is known has this voice, or needs none. */
export function audioVoiceSelectionProblem(
  catalog: VoiceCatalogView,
  data: NodeData,
  isConfirmed = false,
  inputs?: ConnectedInputs,
): Problem {
  const { status, task, message, voiceRequired, generationAvailable, referenceAudio } = catalog;
  const { speakerVoice: voice = '', speakerVoicePath: path = '' } = data;
  const hasText = isNonBlank(data.speakerVoiceText);
  const connected = connectedReferenceAudio(inputs);

  // Only an explicit `false` takes speech down this branch; when `voiceRequired` is absent, a
  // voice is still asked for below. Here the rule is reversed: any voice, path, text or connected
  // recording left over is itself the problem.
  if (task === 'music' || (task === 'speech' && voiceRequired === false)) {
    if (status === 'loading') return message || '正在读取当前模型的能力…';
    if (status === 'unavailable' || generationAvailable === false) {
      return message || '当前音乐模型服务不可用。';
    }
    if (!voice && !path && !hasText && !connected) return undefined;
    return task === 'music'
      ? '音乐生成不使用此音色选择，请先清除旧音色设置。'
      : '当前模型按声音描述生成，请先清除旧音色或参考录音。';
  }
  if (status === 'loading') return message || '正在读取当前模型的音色目录…';
  // Weights are asked about before the speech service's availability, because conversion has its
  // own flags and its own message.
  if (isVoiceWeight(path)) return conversionProblem(catalog);
  if (status === 'unavailable') return message || '当前模型的音色目录不可用。';
  if (generationAvailable === false) return message || '音色文件已找到，但所选模型服务尚未连接。';
  if (isVoicePack(path)) return voice ? '请只选择一个音色或音色包。' : voicePackProblem(path, catalog);
  // A manual catalogue can't confirm an id, so the user's word takes its place. It doesn't cover a
  // file: with a path set, the problem stays even when `isConfirmed` is true.
  if (status === 'manual') {
    if (voiceRequired && !voice.trim()) return '请填写当前平台账户可用的 Voice ID。';
    return isConfirmed && !path ? undefined : '请确认当前模型的音色，或明确选择不指定音色。';
  }
  // Every case with a path ends in this block, so the connected recording below is considered only
  // for a node without a file. A voice id next to a path is refused as well.
  if (path) {
    if (!referenceAudio || voice || !isReferenceRecording(path)) {
      return '音色库记录已保留，但此参考音频与当前模型不兼容；模型未声明支持，不能执行换声。';
    }
    return catalog.referenceTextRequired && !hasText
      ? '参考音色的识别结果尚未准备好，请在音色库查看状态。'
      : undefined;
  }
  if (!voice && connected) {
    if (!referenceAudio) return '当前模型未声明支持参考录音，请选择兼容模型或移除参考连线。';
    return catalog.referenceTextRequired && !hasText ? '连接的参考录音正在等待自动识别。' : undefined;
  }
  // An empty voice is fine when the catalogue has a default to fall back on.
  if (!voice) return catalog.defaultVoiceId ? undefined : '请为当前模型选择音色。';
  return isVoiceOf(catalog, voice) ? undefined : finding('voice_not_of_model', { voice });
}

/** Why a trained voice would be of no use where it is chosen; other files are heard before anything is said of them. */
export function trainedVoiceProblem(path: string, catalog: VoiceCatalogView, isForSpeech: boolean): Problem {
  if (!isVoiceWeight(path)) return undefined;
  return isForSpeech ? ONLY_CHANGES : conversionProblem(catalog);
}

/** For those who can't go on with it. */
export function requireNoProblem(problem: Problem): void {
  // Plain sentences become an `Error`; a structured finding goes through `thrown`.
  if (problem) throw typeof problem === 'string' ? new Error(problem) : thrown(problem);
}

/**
 * An absent `conversionAvailable` counts as available and only `false` blocks, but the format
 * `pth` and the capabilities must be declared.
 */
function conversionProblem(catalog: VoiceCatalogView): Problem {
  const { voiceFormats = [], conversionCapabilities, conversionAvailable, conversionMessage } = catalog;
  const canConvert =
    voiceFormats.includes('pth') && conversionCapabilities !== undefined && conversionAvailable !== false;
  if (canConvert) return undefined;
  return conversionMessage || '所选 RVC 音色与当前转换服务不兼容，请连接可用的 RVC 转换服务。';
}

/**
 * An id goes before a name, and the match must be unique. If two voices are both called "Anna" and
 * neither has that id, "Anna" is refused, since it can't be told which one is meant.
 */
function isVoiceOf({ voices }: VoiceCatalogView, voice: string): boolean {
  const byId = voices.filter(({ id }) => id === voice);
  const found = byId.length > 0 ? byId : voices.filter(({ name }) => name === voice);
  return found.length === 1;
}
