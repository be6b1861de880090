// Answers for every audio model what it can speak with. It tells what is declared, and says so: whether a voice sounds well,
// only listening tells.
import { extname } from 'node:path';
import { mediaProviderProtocols } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import {
  hasOnly,
  isNonBlank,
  isObject,
  isTextUpTo,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import {
  type AudioVoice,
  type AudioVoiceCatalog,
  type AudioVoiceQuery,
  emptyVoiceCatalog,
  NATIVE_SPEECH,
  NATIVE_VOICE_CONVERSION,
} from '../../../config/contracts/media/audio-voice-catalog.ts';
import type { AdapterCompatibility } from '../../../config/contracts/models/adapter-compatibility.ts';
import type { AdapterVoiceCatalog } from '../../../config/contracts/models/adapter-manifest.ts';
import { validateAudioCapabilities } from '../../../config/contracts/models/audio-controls.ts';
import { MAX_REFERENCE_TEXT } from '../../repositories/voices/reference-text.ts';
import { MAX_ADAPTER_VOICES, validateAdapterVoiceCatalog } from '../adapters/voice-catalog.ts';
import { readKokoroVoicePack, type VoicePackRules } from '../packages/voice-pack.ts';
import { type CosyVoiceCatalog, selectCatalogVoice } from './cosyvoice-catalog.ts';
import type { CosyVoiceService } from './cosyvoice-service.ts';
import type { CosyVoiceSettings } from './cosyvoice-settings.ts';
import type { RvcAvailability } from './rvc-service.ts';

export interface VoiceCatalogOptions {
  readonly cosyVoice: Pick<CosyVoiceService, 'ensure' | 'voiceCatalog' | 'conversionCatalog'>;
  readonly adapters: {
    audioVoiceCatalog(modelId: unknown): Promise<{ model: unknown; compatibility: unknown }>;
  };
  readonly settings: () => CosyVoiceSettings;
  voicePacks(): VoicePackRules | undefined;
  /** Of a reviewed workflow; never fails. */
  readWorkflowVoices(modelId: string): Promise<unknown>;
}

export type VoiceCatalogService = ReturnType<typeof createVoiceCatalogService>;

/**
 * What one branch contributes to an answer. Schema and model id are left out because read() sets
 * them itself, from the checked query.
 */
type Fields = Partial<Omit<AudioVoiceCatalog, 'schema' | 'modelId'>>;

const MAX_MODEL_ID = 240;
const MAX_VOICE_PATH = 1024;
const MAX_VOICE_TEXT = 120;
const WORKFLOW = 'workflow:';
/**
 * Models answered from a fixed reply in localVoices, without asking an adapter.
 */
const MUSIC = ['ace-step-1.5-xl-turbo', 'melvoy-2.6', 'music_v2'];
const CLOUD_CONVERSION = 'eleven_multilingual_sts_v2';
const CONTROLS = ['speed', 'pitch', 'emotion', 'duration', 'controls'];

/**
 * Looked up by conversionFailure. A well-formed code without an entry here keeps its code and gets
 * the general sentence.
 */
const RVC_SENTENCES: Readonly<Record<string, string>> = {
  RVC_RUNTIME_NOT_FOUND:
    '未在已登记的模型目录或音色库目录中找到 RVC 运行时。请添加包含 RVC 一键包的音色目录。',
  RVC_WORKER_MISSING: '当前安装包缺少 RVC 换声执行文件，需要修复安装包。',
  RVC_FFMPEG_MISSING: 'RVC 运行时目录中缺少 ffmpeg.exe，请补齐原一键包的音频工具。',
  RVC_DEPENDENCIES_UNAVAILABLE: 'RVC 已找到，但 Python 依赖检查未通过，请检查该运行时的依赖。',
  RVC_MODEL_OUTSIDE_CONFIGURED_ROOTS:
    '所选权重不在已登记的模型或音色目录中，请通过音色库重新登记该权重或目录。',
};
const RVC_OTHERWISE = 'RVC 换声检查未通过，请检查已配置的运行时与依赖。';
const COSY_SENTENCES: Readonly<Record<string, string>> = {
  COSYVOICE_RUNTIME_CONFIGURATION_INVALID: 'CosyVoice 运行配置无法读取，请在模型设置中修复原模型 JSON。',
  COSYVOICE_CONFIGURED_RUNTIME_NOT_FOUND:
    '所选 CosyVoice 运行目录或 Python 不可用，请在模型设置中核对实际路径。',
  COSYVOICE_LOCAL_MODEL_REQUIRED: '所选 CosyVoice 运行目录缺少本地模型文件，请检查实际模型目录。',
  COSYVOICE_INSTALLED_API_UNCONFIRMED: '所选 CosyVoice 目录中的本地模型或运行文件不完整，请检查实际目录。',
  COSYVOICE_CONFIGURED_RUNTIME_METADATA_UNAVAILABLE:
    '无法读取所选 CosyVoice 环境的模型信息，请核对运行目录和 Python。',
  COSYVOICE_ACTIVE_RUNTIME_CONFIGURATION_MISMATCH:
    '当前 CosyVoice 服务使用其他运行配置。所选配置已保留，本次不会借用旧环境执行。',
  COSYVOICE_ACTIVE_RUNTIME_IDENTITY_UNVERIFIED:
    '当前 CosyVoice 服务未报告运行环境身份，无法确认所选配置是否生效。',
};
const COSY_OTHERWISE = 'CosyVoice 音色目录不可用。请确认所选模型服务和音色已配置；当前不能确认可用音色。';
/**
 * Used by adapterVoices and its fallback: no configured runtime, no usable declaration, or a
 * lookup that threw. In all three cases the user may still type a voice by hand.
 */
const UNKNOWN_VOICES = {
  unconfigured: '当前不能确认模型音色。可以手动确认它实际支持的音色；生成前仍须连接并验证模型服务。',
  undeclared: '该模型没有声明可查询的音色列表。请填写它实际支持的音色；执行时仍会验证模型能力。',
  unreadable: '无法读取该模型的音色列表。请填写它实际支持的音色；执行时仍会验证模型能力。',
};

export function createVoiceCatalogService(options: VoiceCatalogOptions) {
  const { cosyVoice, adapters, settings } = options;

  // Checks the query, then takes the first source that fits: cloud protocol, workflow, local. Only
  // the local path probes voice conversion and merges its fields, so cloud and workflow models
  // cause no call to the local runtime here.
  async function read(query: unknown): Promise<AudioVoiceCatalog> {
    const { modelId, voicePath, ensureRuntime } = checkedQuery(query);
    // Later fields win: the empty catalog fills the gaps, and runtimeVerified stays false unless a
    // branch says otherwise.
    const answered = (fields: Fields): AudioVoiceCatalog => ({
      ...emptyVoiceCatalog(modelId),
      runtimeVerified: false,
      ...fields,
    });
    const cloud = cloudVoices(modelId);
    if (cloud) return answered(cloud);
    if (modelId.startsWith(WORKFLOW)) return (await options.readWorkflowVoices(modelId)) as AudioVoiceCatalog;
    // The probe turns a failure into available: false, so missing voice conversion doesn't keep
    // the model's own voices from being listed.
    const conversion = await probeConversion(voicePath);
    const fields = await localVoices(modelId, conversion, ensureRuntime === true);
    const { operations = [] } = fields;
    // Adds the operation only where the branch hasn't named it. A music model with ['generate']
    // becomes ['generate', 'voice-change'] when conversion is available; native speech that is
    // ready names both already and gets no duplicate.
    const converts = conversion.available && !operations.includes('voice-change');
    // The order of the spreads matters: what the branch says replaces the general conversion
    // fields. For native voice conversion, voiceFormats ends as ['pth'] instead of the longer list
    // with wav, mp3 and flac.
    return answered({
      ...conversionFields(modelId, voicePath, conversion),
      ...fields,
      ...(converts && { operations: [...operations, 'voice-change'] }),
    });
  }

  async function probeConversion(voicePath: string | undefined): Promise<Partial<RvcAvailability>> {
    // A .pt path is not handed on as a conversion weight; the probe then runs as if no path were
    // given.
    const weight = voicePath && extname(voicePath).toLowerCase() !== '.pt' ? voicePath : undefined;
    try {
      return await cosyVoice.conversionCatalog(weight);
    } catch (error) {
      return { available: false, code: codeOf(error) };
    }
  }

  // Chooses by model id, the fixed ids first. What is none of them is taken for an adapter's
  // model.
  async function localVoices(
    modelId: string,
    conversion: Partial<RvcAvailability>,
    ensureRuntime: boolean,
  ): Promise<Fields> {
    if (modelId === NATIVE_VOICE_CONVERSION) return weightVoices(conversion);
    if (modelId === NATIVE_SPEECH) return nativeVoices(conversion, ensureRuntime);
    if (MUSIC.includes(modelId)) {
      return {
        status: 'manual',
        task: 'music',
        voiceRequired: false,
        operations: ['generate'],
        source: 'reviewed-music-route',
        capabilities: { pitch: false, emotion: false },
        message: '此模型用于音乐生成，无需选择配音音色；执行前仍须验证模型、工作流或服务配置。',
      };
    }
    if (modelId === CLOUD_CONVERSION) {
      return {
        status: 'manual',
        task: 'voice-change',
        allowManual: true,
        operations: ['voice-change'],
        source: 'reviewed-cloud-sts-route',
        message: '使用原音频转换声线；需填写当前服务支持的音色并配置服务。',
      };
    }
    // Catches whatever adapterVoices throws, an invalid declared catalog included, so an
    // unreadable adapter leads to manual entry and not to a failed request.
    return adapterVoices(modelId).catch(() => ({
      status: 'manual',
      allowManual: true,
      code: 'AUDIO_VOICE_CATALOG_UNDECLARED',
      message: UNKNOWN_VOICES.unreadable,
    }));
  }

  async function nativeVoices(conversion: Partial<RvcAvailability>, ensureRuntime: boolean): Promise<Fields> {
    try {
      // Inside the try, so a runtime that fails to start yields an unavailable catalog with its
      // code. It runs only on request; otherwise the catalog is read without calling ensure().
      if (ensureRuntime) await cosyVoice.ensure();
      const catalog = await cosyVoice.voiceCatalog();
      const { voicePacks = [], voicePackAvailable, generationAvailable, source, message } = catalog;
      // Stands in when the catalog tells no capabilities: only speed, as the settings have it, and
      // nothing else.
      const plain = {
        speed: settings().controls.speed,
        pitch: false,
        emotion: false,
        duration: false,
      } as const;
      // A missing flag counts as available here: only an explicit false turns off
      // generationAvailable or voicePackAvailable. Pack fields appear only when there is at least
      // one pack.
      return {
        status: 'ready',
        task: 'speech',
        voices: cosyEntries(catalog),
        referenceAudio: true,
        referenceTextRequired: true,
        operations: ['generate', 'voice-change'],
        ...(catalog.referenceVoiceConversion && { referenceVoiceConversion: true }),
        source: textOf(source) || 'runtime-catalog',
        generationAvailable: generationAvailable !== false,
        capabilities: validateAudioCapabilities(catalog.capabilities ?? plain)!,
        ...(message && { message }),
        ...(voicePacks.length > 0 && { voicePacks, voicePackAvailable: voicePackAvailable !== false }),
      };
    } catch (error) {
      // An empty code falls back to the general one, so the caller is given a code in any case.
      const code = codeOf(error) || 'COSYVOICE_VOICE_CATALOG_UNAVAILABLE';
      // Speech is off, but voice conversion stays offered if its own probe succeeded.
      // Object.hasOwn keeps a code such as "constructor" from finding an inherited member in place
      // of a sentence.
      return {
        status: 'unavailable',
        task: 'speech',
        generationAvailable: false,
        code,
        operations: conversion.available ? ['voice-change'] : [],
        message: (Object.hasOwn(COSY_SENTENCES, code) && COSY_SENTENCES[code]) || COSY_OTHERWISE,
      };
    }
  }

  async function adapterVoices(modelId: string): Promise<Fields> {
    const inspection = await adapters.audioVoiceCatalog(modelId);
    const compatibility = objectOf(inspection.compatibility) as Partial<AdapterCompatibility> & JsonObject;
    const { status, kind, adapterId, conditioning = [], operations = [] } = compatibility;
    // All three must hold before the declared voices are trusted: a configured runtime, the audio
    // kind and an adapter id.
    if (status !== 'runtime-configured' || kind !== 'audio' || !adapterId) {
      const code = 'AUDIO_MODEL_RUNTIME_UNAVAILABLE';
      // Without a runtime, a readable voice pack can still name the voices. Failure to read it
      // counts as no pack, and the answer becomes manual entry.
      const pack = await readKokoroVoicePack(inspection, options.voicePacks()).catch(() => undefined);
      if (pack) return { status: 'ready', code, ...(withoutAbsent(pack) as Fields) };
      return { status: 'manual', allowManual: true, code, message: UNKNOWN_VOICES.unconfigured };
    }
    // A declaration that fails validation by throwing is reported as unreadable by localVoices;
    // one that is absent or offers nothing usable is reported as undeclared.
    const declared = validateAdapterVoiceCatalog(compatibility.voiceCatalog, 'audio', conditioning);
    if (!declared || !isUsable(declared)) {
      return { status: 'manual', allowManual: true, adapterId, message: UNKNOWN_VOICES.undeclared };
    }
    const { capabilitySource, runtimeVerified, runtimeMetadata } = compatibility;
    const reference = conditioning.find(
      (entry) => entry.kind === 'audio' && entry.roles.includes('reference'),
    );
    // The entries after the declared ones replace fields of the same name. The reference maximum
    // is given only if the catalog takes reference audio and the conditioning has an audio entry
    // with that role.
    return {
      status: 'ready',
      ...declared,
      adapterId,
      operations,
      ...(declared.referenceAudio && reference && { referenceAudioMaximum: reference.maxItems }),
      source: textOf(capabilitySource) || 'adapter-manifest',
      runtimeVerified: Boolean(runtimeVerified),
      ...(isObject(runtimeMetadata) && { runtimeMetadata }),
      message:
        capabilitySource === 'runtime-metadata'
          ? '已读取所选运行时的参数能力；声音质量仍需试听。'
          : '这些能力由当前模型适配器声明；声音质量仍需试听。',
    };
  }

  return Object.freeze({
    read,

    /** A phone chooses among voices, and needs neither places of this machine nor what a runtime says of itself. */
    async readForPicker(query: JsonObject): Promise<AudioVoiceCatalog> {
      if (query.view !== 'node-picker') throw new Error('method_not_allowed');
      // Only the model id is passed on, so a picker can neither start the runtime nor name a
      // weight file.
      const catalog = await read({ modelId: query.modelId });
      if (catalog.source === 'provider-protocol' || catalog.modelId.startsWith(WORKFLOW)) return catalog;
      // The rest pattern makes a new object without the two fields; the catalog that was read
      // stays unchanged.
      const { runtimeMetadata: _, voicePacks: __, ...shown } = catalog;
      return shown;
    },
  });
}

/**
 * Throws one error for every kind of bad query. The id is returned trimmed, but its length limit
 * applies to the text as it was sent.
 */
function checkedQuery(query: unknown): AudioVoiceQuery {
  const { modelId, voicePath, ensureRuntime } = objectOf(query);
  const id = textOf(modelId).trim();
  const isNative = id === NATIVE_SPEECH;
  const endings = isNative ? ['.pth', '.pt'] : ['.pth'];
  // Unknown keys are refused. ensureRuntime may be absent or true, not false, and true is accepted
  // for native speech only. A .pt path likewise passes for native speech alone, while .pth passes
  // for every model.
  const isSound =
    hasOnly(query, ['modelId', 'voicePath', 'ensureRuntime']) &&
    id !== '' &&
    isTextUpTo(modelId, MAX_MODEL_ID) &&
    (voicePath === undefined ||
      (isTextUpTo(voicePath, MAX_VOICE_PATH) && endings.includes(extname(voicePath).toLowerCase()))) &&
    (ensureRuntime === undefined || (ensureRuntime === true && isNative));
  if (!isSound) throw new Error('AUDIO_VOICE_CATALOG_PARAMS_INVALID');
  return withoutAbsent<AudioVoiceQuery>({ modelId: id, voicePath, ensureRuntime });
}

/**
 * Gives undefined when no audio provider lists the model, which sends read() on to the other
 * sources.
 */
function cloudVoices(modelId: string): Fields | undefined {
  const provider = mediaProviderProtocols.find(
    ({ kind, models }) => kind === 'audio' && models.includes(modelId),
  );
  if (!provider) return undefined;
  const { voices = [], manualVoice = false, audioTask, audioCapabilities, controls } = provider;
  const isSpeech = audioTask === 'speech';
  // Only speech with a listed choice of voices is ready. For example, speech with manualVoice is
  // manual, and so is a model for music, which needs no voice.
  return {
    status: manualVoice || !isSpeech ? 'manual' : 'ready',
    voices: voices.map((id) => ({ id, name: id, kind: 'builtin' })),
    allowManual: manualVoice,
    // The sound of a door needs a voice as little as a song does.
    task: isSpeech ? 'speech' : 'music',
    voiceRequired: isSpeech,
    operations: ['generate'],
    capabilities: { ...audioCapabilities, ...(controls && { controls }) },
    source: 'provider-protocol',
    message: manualVoice
      ? '请填写此平台账户可用的 Voice ID；此处不创建或克隆音色。'
      : '已读取平台协议；账户权限与实际音频效果在执行时确认。',
  };
}

function conversionFields(
  modelId: string,
  voicePath: string | undefined,
  { available = false, capabilities, code }: Partial<RvcAvailability>,
): Fields {
  // Conversion is wanted if the model is for it or a .pth file was named. Then pth stays among the
  // formats, and a failure is explained, even while conversion is unavailable.
  const isWanted = modelId === NATIVE_VOICE_CONVERSION || extname(voicePath ?? '').toLowerCase() === '.pth';
  // Keeps the known controls that are declared and drops other keys, so the validation sees only
  // these names. Without capabilities the result is empty.
  const offered = Object.fromEntries(
    CONTROLS.filter((name) => capabilities?.[name] !== undefined).map((name) => [name, capabilities?.[name]]),
  );
  return {
    conversionAvailable: available,
    ...(available && { conversionCapabilities: validateAudioCapabilities(offered)! }),
    voiceFormats: ['wav', 'mp3', 'flac', ...(available || isWanted ? ['pth'] : [])],
    ...(isWanted && !available && { conversionMessage: conversionFailure(code).message }),
  };
}

/**
 * Available means manual, since the user brings the weight. Text to speech is denied in both
 * cases.
 */
function weightVoices({ available, code, runtimeVerified }: Partial<RvcAvailability>): Fields {
  return {
    task: 'voice-change',
    status: available ? 'manual' : 'unavailable',
    generationAvailable: false,
    ...(!available && { code: conversionFailure(code).code }),
    runtimeVerified: runtimeVerified === true,
    voiceFormats: ['pth'],
    operations: available ? ['voice-change'] : [],
    source: 'native-voice-conversion',
    message: 'RVC 使用已有音频和所选音色权重换声，不提供文字转语音。',
  };
}

/** A failure may come with more than its code, which is for the log. */
function conversionFailure(told: string | undefined): { code: string; message: string } {
  // Cuts at the first colon: "RVC_FFMPEG_MISSING:detail" becomes "RVC_FFMPEG_MISSING". The rest
  // must not reach the message.
  const start = textOf(told).split(':', 1)[0]!;
  // Any text not of this form, digits included, is replaced by the general code, so no foreign
  // text is shown to the user.
  const code = /^RVC_[A-Z_]{1,70}$/.test(start) ? start : 'RVC_RUNTIME_UNAVAILABLE';
  const sentence = (Object.hasOwn(RVC_SENTENCES, code) && RVC_SENTENCES[code]) || RVC_OTHERWISE;
  return { code, message: `${sentence}（${code}）` };
}

const codeOf = (error: unknown): string => failureOf(error).code.split(':', 1)[0]!;

/**
 * Music or speech without voices is usable only if voiceRequired is exactly false; a missing value
 * counts as required.
 */
const isUsable = ({ voices, referenceAudio, task, voiceRequired }: AdapterVoiceCatalog): boolean =>
  voices.length > 0 || referenceAudio || ((task === 'music' || task === 'speech') && voiceRequired === false);

/** The voices of a CosyVoice runtime in the form that everybody reads. */
export function cosyEntries(catalog: CosyVoiceCatalog): AudioVoice[] {
  // Cloned voices without prompt_audio are left out. Builtin ones come first.
  const voices = [
    ...listOf(catalog.builtin).flatMap((item) => voiceOf(item, 'builtin')),
    ...listOf(catalog.cloned).flatMap((item) => (objectOf(item).prompt_audio ? voiceOf(item, 'cloned') : [])),
  ];
  // One bad entry refuses the whole catalog. An id with blanks around it is bad too, since it is
  // not trimmed here.
  const isSound =
    voices.length <= MAX_ADAPTER_VOICES &&
    voices.every(
      ({ id, name }) => id.length <= MAX_VOICE_TEXT && id.trim() === id && isTextUpTo(name, MAX_VOICE_TEXT),
    );
  if (!isSound) throw new Error('COSYVOICE_VOICE_CATALOG_INVALID');
  // Ids must be unique across both kinds, and choosing by id must lead back to the same kind.
  // Otherwise a listed voice could be spoken by another one.
  const isClear =
    new Set(voices.map(({ id }) => id)).size === voices.length &&
    voices.every(({ id, kind }) => selectCatalogVoice(catalog, id).selectedVoice.kind === kind);
  if (!isClear) throw new Error('COSYVOICE_VOICE_CATALOG_AMBIGUOUS');
  return voices;
}

/**
 * Returns one voice or an empty list, so that flatMap drops entries without a usable id.
 */
function voiceOf(item: unknown, kind: AudioVoice['kind']): AudioVoice[] {
  const { id, name, prompt_text }: JsonObject = isObject(item) ? item : { id: item };
  // A bare "Anna" and { name: "Anna" } both give id and name "Anna"; an id without a name serves
  // as its own name.
  const known = id || name;
  if (!isNonBlank(known)) return [];
  // A reference text that is too long is omitted, and the voice itself stays listed.
  const hasText = kind === 'cloned' && isNonBlank(prompt_text) && prompt_text.length <= MAX_REFERENCE_TEXT;
  return [
    { id: known, name: (name as string) || known, kind, ...(hasText && { referenceText: prompt_text }) },
  ];
}
