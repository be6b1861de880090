// Which models make sounds, and in which ways.
import type { GenerationModelOption, NodeModelProduct } from '../../media-actions/generation-model-option.ts';

export interface AudioModelGroup {
  readonly source: string;
  readonly models: readonly { readonly kinds: readonly string[] }[];
}

/** Those of one source that hold a model for this kind of media. */
export const audioModelGroupsBySource = <Group extends AudioModelGroup>(
  groups: readonly Group[],
  kind: string,
  source: string,
): Group[] =>
  groups.filter((group) => group.source === source && group.models.some(({ kinds }) => kinds.includes(kind)));

/** What a product makes: a song, a voice, or any other sound. */
export function productAudioModes(product: NodeModelProduct | undefined): string[] {
  const { modes = [], audioTask } = product?.capabilityProfile ?? {};
  const generates = modes.some(({ operation, mediaActionId }) => operation === 'generate' && !mediaActionId);
  if (!generates) return [];
  return [audioTask === 'music' ? 'music' : audioTask === 'speech' ? 'native' : 'audio'];
}

/** What a model says of itself, as long as nobody has asked it. */
export const declaredAudioModes = ({
  product,
  audioGenerationModes,
}: Pick<GenerationModelOption, 'product' | 'audioGenerationModes'>): readonly string[] =>
  audioGenerationModes ?? productAudioModes(product);

interface AudioAdapterFamily {
  readonly id: string;
  readonly label: string;
  readonly kind: 'audio';
  readonly formats: readonly string[];
  readonly operations: readonly string[];
  /** Of the file's name, and of its path. */
  readonly file?: readonly RegExp[];
  readonly path?: readonly RegExp[];
  readonly preferredEngine: 'onnx-runtime' | 'python-worker';
  readonly runtimePreparation?: {
    readonly adapterId: string;
    readonly worker: string;
    readonly packages: readonly string[];
  };
  readonly runtimeConfigurationSchema?: string;
  readonly officialProfiles?: readonly ReturnType<typeof profile>[];
}

const QWEN_CONFIGURATION = 'fabrio.qwen3-tts-clone.runtime.v1';
const QWEN_SOURCE = 'https://github.com/QwenLM/Qwen3-TTS';
const common = { kind: 'audio', operations: ['generate'] } as const;

/** Declared only: nothing of it was tried, and none takes a recording. */
const profile = (id: string, modelType: string, method: string, task: string) => ({
  id,
  source: QWEN_SOURCE,
  license: 'apache-2.0',
  modelType,
  method,
  task,
  parameterDefaultsSource: 'generation_config.json',
  referenceAudio: false,
  baseCloneWorkerCompatible: false,
  runtimeVerified: false,
});
const customVoice = (size: string) =>
  profile(
    `Qwen/Qwen3-TTS-12Hz-${size}-CustomVoice`,
    'custom_voice',
    'generate_custom_voice',
    'builtin-voice-tts',
  );

/** The speech models that are known by their files. The first that fits has it. */
export const LOCAL_AUDIO_ADAPTER_FAMILIES: readonly AudioAdapterFamily[] = [
  {
    id: 'kokoro-onnx',
    label: 'Kokoro ONNX',
    ...common,
    formats: ['onnx'],
    file: [/kokoro.*\.onnx$/i],
    path: [/kokoro/i],
    preferredEngine: 'onnx-runtime',
    runtimePreparation: {
      adapterId: 'kokoro-onnx-v1-local',
      worker: 'kokoro_onnx_worker.py',
      packages: ['kokoro_onnx', 'numpy', 'onnxruntime'],
    },
  },
  {
    id: 'kokoro-torch',
    label: 'Kokoro Torch',
    ...common,
    formats: ['pth'],
    file: [/^kokoro-v1[_.](?:0|1-zh)\.pth$/i],
    preferredEngine: 'python-worker',
    runtimePreparation: {
      adapterId: 'kokoro-torch-v1-local',
      worker: 'kokoro_onnx_worker.py',
      packages: ['kokoro', 'torch', 'numpy'],
    },
  },
  {
    id: 'kitten-tts',
    label: 'Kitten TTS 0.8',
    ...common,
    formats: ['onnx'],
    file: [/^kitten_tts_(?:nano|mini|micro)_v0_8(?:_int8)?\.onnx$/i],
    preferredEngine: 'onnx-runtime',
    runtimePreparation: {
      adapterId: 'kitten-tts-08-local',
      worker: 'kitten_tts_worker.py',
      packages: ['kittentts', 'numpy', 'onnxruntime'],
    },
  },
  {
    id: 'qwen3-tts-custom-voice',
    label: 'Qwen3-TTS CustomVoice',
    ...common,
    formats: ['safetensors'],
    path: [/Qwen3-TTS-12Hz-(?:0\.6|1\.7)B-CustomVoice[\\/]model(?:-\d+-of-\d+)?\.safetensors$/i],
    preferredEngine: 'python-worker',
    runtimeConfigurationSchema: QWEN_CONFIGURATION,
    officialProfiles: [customVoice('0.6B'), customVoice('1.7B')],
  },
  {
    id: 'qwen3-tts-voice-design',
    label: 'Qwen3-TTS VoiceDesign',
    ...common,
    formats: ['safetensors'],
    path: [/Qwen3-TTS-12Hz-1\.7B-VoiceDesign[\\/]model(?:-\d+-of-\d+)?\.safetensors$/i],
    preferredEngine: 'python-worker',
    runtimeConfigurationSchema: QWEN_CONFIGURATION,
    officialProfiles: [
      profile(
        'Qwen/Qwen3-TTS-12Hz-1.7B-VoiceDesign',
        'voice_design',
        'generate_voice_design',
        'voice-design',
      ),
    ],
  },
];

export function localAudioAdapterFamily(path: string): AudioAdapterFamily | undefined {
  const name = path.split(/[\\/]/).at(-1) ?? '';
  const format = name.split('.').at(-1)!.toLowerCase();
  return LOCAL_AUDIO_ADAPTER_FAMILIES.find(
    ({ formats, file = [], path: paths = [] }) =>
      formats.includes(format) &&
      (file.some((pattern) => pattern.test(name)) || paths.some((pattern) => pattern.test(path))),
  );
}
