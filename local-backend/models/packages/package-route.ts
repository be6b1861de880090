// How a model package could run: only a running ComfyUI's own list of nodes says what it can load.
import {
  comfyInputChoices,
  comfyInputField,
  type NodeCatalogue,
} from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import { type ComfyPromptGraph, isComfyConnection } from '../../../config/contracts/comfy/prompt-graph.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import type { PackageInspection } from './inspect-package.ts';

export interface LoaderBinding {
  readonly class: string;
  readonly input: string;
  readonly value: string;
}

/**
 * The two comfy routes carry a loader and no reason, the other two a reason and no loader. Of
 * these, only 'independent' brings a plan.
 */
export interface PackageRoute {
  readonly route: 'comfy-diffusers' | 'comfy-checkpoint' | 'independent' | 'unknown';
  readonly kind?: string;
  readonly runtime?: string;
  readonly reason?: string;
  readonly loader?: LoaderBinding;
  readonly pipeline?: string;
  readonly dependencyPlan?: JsonObject;
}

/**
 * Only the code is there in every case. A missing schema belongs to no node, so that issue has
 * nothing else.
 */
export interface SchemaIssue {
  readonly code: string;
  readonly node_id?: string;
  readonly class_type?: string;
  readonly parameter?: string;
  readonly value?: unknown;
}

/** Their choices are files: the list is empty until ComfyUI knows the folders. */
export const FILE_INPUTS: Readonly<Record<string, readonly string[]>> = {
  DiffusersLoader: ['model_path'],
  CheckpointLoaderSimple: ['ckpt_name'],
  CheckpointLoader: ['ckpt_name'],
  ImageOnlyCheckpointLoader: ['ckpt_name'],
  UNETLoader: ['unet_name'],
  UnetLoaderGGUF: ['unet_name'],
  UnetLoaderGGUFAdvanced: ['unet_name'],
  VAELoader: ['vae_name'],
  CLIPLoader: ['clip_name'],
  CLIPLoaderGGUF: ['clip_name'],
  DualCLIPLoader: ['clip_name1', 'clip_name2'],
  TripleCLIPLoader: ['clip_name1', 'clip_name2', 'clip_name3'],
  AudioEncoderLoader: ['audio_encoder_name'],
  LTXVAudioVAELoader: ['ckpt_name'],
  LoraLoader: ['lora_name'],
  ControlNetLoader: ['control_net_name'],
};

/**
 * The order is the order of search: the first loader that lists the model wins, even if a later
 * one lists it too. For an image, the whole folder comes before a checkpoint, and that before bare
 * UNET weights.
 */
const REMOTE_LOADERS: Readonly<Record<string, readonly (readonly [string, string])[]>> = {
  image: [
    ['DiffusersLoader', 'model_path'],
    ['CheckpointLoaderSimple', 'ckpt_name'],
    ['UNETLoader', 'unet_name'],
  ],
  video: [
    ['ImageOnlyCheckpointLoader', 'ckpt_name'],
    ['CheckpointLoaderSimple', 'ckpt_name'],
    ['UNETLoader', 'unet_name'],
  ],
  audio: [
    ['CheckpointLoaderSimple', 'ckpt_name'],
    ['AudioEncoderLoader', 'audio_encoder_name'],
  ],
  '3d': [['CheckpointLoaderSimple', 'ckpt_name']],
};

/**
 * Cuts at both kinds of slash, as the list may come from a ComfyUI on another system:
 * 'sd\base.ckpt' and 'sd/base.ckpt' both give 'base.ckpt'.
 */
const lastSegment = (path: string): string => path.split(/[\\/]/).at(-1) ?? '';

/**
 * An empty object counts as no list at all. Otherwise every loader would seem to be missing, when
 * in truth nothing is known.
 */
const hasClasses = (schema: unknown): schema is NodeCatalogue =>
  isObject(schema) && Object.keys(schema).length > 0;

const choicesOf = (schema: NodeCatalogue, classType: string, input: string) =>
  comfyInputChoices(comfyInputField(schema, classType, input));

/**
 * Goes by the shape that the inspection found and by the nodes that ComfyUI lists. It only picks a
 * way and its reason; whether a graph exists for that way is for prepare to decide.
 */
export function routeFor(
  found: PackageInspection,
  { objectInfo }: { objectInfo?: unknown } = {},
): PackageRoute {
  const independent = (kind: string, runtime: string, reason: string): PackageRoute => ({
    route: 'independent',
    kind,
    runtime,
    reason,
    dependencyPlan: dependencyPlan(found, reason),
  });
  // Stands before the check of the schema, because this worker needs no ComfyUI: such a package
  // gets its route even when no list of nodes could be read.
  if (found.shape === 'onnx' && found.kokoro) {
    return independent('audio', 'kokoro-onnx', 'reviewed_kokoro_worker');
  }
  if (!hasClasses(objectInfo)) return { route: 'unknown', reason: 'comfy_schema_unavailable' };
  switch (found.shape) {
    case 'diffusers': {
      const { kind = 'image', hasTextEncoder, hasImageEncoder, invalid, packageName, diffusersClass } = found;
      // Asks only whether the class exists, not whether it lists this package. The list can be
      // empty for now, and validateWorkflowSchema judges that later.
      const hasLoader = Object.hasOwn(objectInfo, 'DiffusersLoader');
      if (hasLoader && hasTextEncoder && !invalid) {
        const loader = { class: 'DiffusersLoader', input: 'model_path', value: packageName };
        return { route: 'comfy-diffusers', kind, loader, pipeline: diffusersClass };
      }
      // The first reason that holds is told, so the order matters. A package with an image encoder
      // and no text encoder is told about the image encoder. The third case is reached only with a
      // text encoder and a valid index, so there the loader must be what is lacking.
      const reason = invalid
        ? 'diffusers_model_index_invalid'
        : hasImageEncoder
          ? 'diffusers_image_encoder_pipeline_not_supported_by_comfy_core'
          : hasTextEncoder
            ? 'comfy_diffusers_loader_unavailable'
            : 'diffusers_missing_text_encoder';
      return independent(kind, 'diffusers', reason);
    }
    case 'onnx':
      return independent('audio', 'onnxruntime', 'no_comfy_onnx_tts_loader');
    case 'repo-3d':
      return independent('3d', 'torch-triposr', 'no_comfy_repo_3d_loader');
    case 'checkpoint': {
      // Only the file name is compared: 'weights/base.safetensors' is looked for as
      // 'base.safetensors'.
      const value = lastSegment(found.checkpoint.relative);
      // Without such a loader there is no list, and the result is undefined, which takes the same
      // way as a list without the file.
      const isListed = choicesOf(objectInfo, 'CheckpointLoaderSimple', 'ckpt_name')?.includes(value);
      return isListed
        ? {
            route: 'comfy-checkpoint',
            loader: { class: 'CheckpointLoaderSimple', input: 'ckpt_name', value },
          }
        : independent('image', 'diffusers', 'checkpoint_not_visible_to_comfy');
    }
    default:
      return { route: 'unknown', reason: 'model_package_shape_unknown' };
  }
}

/** What somebody would have to install where ComfyUI can't help. */
export function dependencyPlan(found: PackageInspection, reason: string): JsonObject {
  // Has to come before the switch: this package has the shape 'onnx' too and would get the plain
  // onnxruntime plan there.
  if (found.shape === 'onnx' && found.kokoro) {
    const { voices, worker, adapterId } = found.kokoro;
    return {
      runtime: 'kokoro-onnx',
      pythonPackages: ['kokoro-onnx', 'numpy', 'onnxruntime', 'misaki', 'pypinyin', 'cn2an', 'jieba'],
      voices,
      worker,
      adapterId,
      runtimeContract: { transport: 'shared-python', worker, version: 1 },
      optionalLanguagePackages: { ja: ['misaki', 'pyopenjtalk', 'fugashi', 'unidic-lite'] },
      note: '复用已有兼容 Python 与安装内唯一 Kokoro 执行器；通过原适配器登记保存运行配置。缺少依赖时才准备，不创建重复环境；中文使用同版本 Misaki G2P，保留用户所选声线。未验证前不声称可生成。',
      reason,
    };
  }
  switch (found.shape) {
    case 'onnx':
      return {
        runtime: 'onnxruntime',
        pythonPackages: ['onnxruntime'],
        ...(found.voicesFile !== undefined && { voices: found.voicesFile }),
        worker: 'model-adapter-builder',
        note: '需要用户授权安装 onnxruntime 并生成持久化 adapter；未安装前不登记为可用。',
        reason,
      };
    case 'diffusers':
      return {
        runtime: 'diffusers',
        pythonPackages: ['diffusers', 'transformers', 'safetensors', 'torch'],
        components: found.componentNames,
        note: '需要独立 python 运行时（resources/app-python 或项目 venv）与持久化 adapter；Comfy 核心 DiffusersLoader 无法覆盖该 pipeline。',
        reason,
      };
    case 'repo-3d':
      return {
        runtime: 'torch-triposr',
        pythonPackages: ['torch', 'tsr'],
        source: 'VAST-AI-Research/TripoSR',
        note: '需要用户授权的代码/依赖安装与持久化 adapter；Comfy 现有 Tripo 节点仅支持导入文件或云端任务。',
        reason,
      };
    // A checkpoint ends here as well, along with shapes that aren't known.
    default:
      return {
        runtime: 'unknown',
        note: '没有可用的本地 loader 或独立推理路线，需要用户授权后补齐。',
        reason,
      };
  }
}

/**
 * Looks at each node for its class, its required inputs and, where the schema gives a list of
 * choices, its value. Optional inputs and the ranges of numbers aren't looked at. It gathers what
 * it finds and leaves it to the caller what is bad enough to stop.
 */
export function validateWorkflowSchema(
  graph: ComfyPromptGraph,
  schema: unknown,
  { dynamicInputs = FILE_INPUTS }: { dynamicInputs?: typeof FILE_INPUTS } = {},
): SchemaIssue[] {
  if (!hasClasses(schema)) return [{ code: 'comfy_schema_unavailable' }];
  return Object.entries(graph).flatMap(([node_id, { class_type, inputs }]): SchemaIssue[] => {
    // Nothing more can be checked without the class, so this is the node's only issue.
    if (!Object.hasOwn(schema, class_type)) return [{ code: 'node_type_missing', node_id, class_type }];
    const required = objectOf(objectOf(objectOf(schema[class_type]).input).required);
    return Object.keys(required).flatMap((parameter): SchemaIssue[] => {
      if (!Object.hasOwn(inputs, parameter)) return [{ code: 'required_input_missing', node_id, parameter }];
      const value = inputs[parameter];
      const choices = comfyInputChoices(required[parameter]);
      // A link such as ['1', 0] gets its value at run time, and an input without a list takes free
      // values. Neither can be judged by choices.
      if (isComfyConnection(value) || !choices || choices.includes(value)) return [];
      // Only an empty list of a file input is left open. An empty list for sampler_name, or a
      // filled one for model_path that lacks the value, is a real misfit.
      const isOpen = choices.length === 0 && dynamicInputs[class_type]?.includes(parameter);
      const code = isOpen ? 'choice_unverified_dynamic' : 'choice_unavailable';
      return [{ code, node_id, parameter, value }];
    });
  });
}

/** A picture from words, with a folder that ComfyUI loads as a whole. */
export function buildDiffusersImageWorkflow(packageName: string): ComfyPromptGraph {
  // A link names a node and the number of its output: DiffusersLoader gives the model at 0, the
  // text encoder at 1 and the VAE at 2. The same name always makes the same graph, with the keys
  // in the same order, and persist relies on that to recognize a workflow by its hash.
  return {
    '1': { class_type: 'DiffusersLoader', inputs: { model_path: packageName } },
    '2': { class_type: 'CLIPTextEncode', inputs: { text: '', clip: ['1', 1] } },
    '3': { class_type: 'EmptyLatentImage', inputs: { width: 512, height: 512, batch_size: 1 } },
    '4': {
      class_type: 'KSampler',
      inputs: {
        model: ['1', 0],
        seed: 0,
        steps: 20,
        cfg: 7,
        sampler_name: 'euler',
        scheduler: 'normal',
        positive: ['2', 0],
        negative: ['2', 0],
        latent_image: ['3', 0],
        denoise: 1,
      },
    },
    '5': { class_type: 'VAEDecode', inputs: { samples: ['4', 0], vae: ['1', 2] } },
    '6': { class_type: 'SaveImage', inputs: { filename_prefix: `Fabrio/${packageName}`, images: ['5', 0] } },
  };
}

/** A model that a remote ComfyUI has already, under the name by which it has it. */
export function findRemoteBinding(
  schema: unknown,
  packageName: unknown,
  kind: string,
): LoaderBinding | undefined {
  if (!isObject(schema) || !isNonEmptyText(packageName)) return undefined;
  // The name also serves without its ending: asked for 'base.safetensors', the choice 'base' fits.
  // It doesn't work the other way round, so 'base' doesn't find 'base.safetensors'.
  const names = [packageName, packageName.replace(/\.(?:safetensors|ckpt|gguf|onnx|bin)$/i, '')];
  // The check for an own key keeps a kind such as 'constructor' from reaching what every object
  // inherits. An unknown kind has no loaders and so finds nothing.
  const loaders = Object.hasOwn(REMOTE_LOADERS, kind) ? REMOTE_LOADERS[kind]! : [];
  for (const [classType, input] of loaders) {
    // A choice fits as a whole or by its last part, but it is returned whole. Asked for
    // 'base.ckpt', a listed 'sd/base.ckpt' comes back with its folder, because the loader accepts
    // only the listed text.
    const value = choicesOf(schema, classType, input)?.find(
      (choice) => isNonEmptyText(choice) && (names.includes(choice) || names.includes(lastSegment(choice))),
    );
    if (isNonEmptyText(value)) return { class: classType, input, value };
  }
  return undefined;
}
