// Why a folder that is a model as a whole can't be run on ComfyUI yet.
import type { MessageTable, Sentence } from './message-table.ts';

/**
 * Shared by the codes for which ComfyUI has no loading node. Whoever raises one of them must send
 * `packages` along, as the sentence names what has to be installed. Because of that place,
 * plainMessage gives nothing for these codes.
 */
const NO_LOADER: Sentence = [
  'ComfyUI 没有能加载这个模型的节点。需要另装运行环境：{packages}。',
  'ComfyUI has no node that loads this model. It needs programs of its own: {packages}.',
];
/**
 * A bad model index and a missing text encoder both end here, since a new download is the remedy
 * for either.
 */
const INCOMPLETE: Sentence = [
  '模型文件夹不完整，请重新下载后再准备。',
  'The folder of this model is incomplete. Download it again, then prepare it.',
];

/**
 * Each entry names the next step where there is one: start or update ComfyUI, add a folder, import
 * a workflow, or pick the file in a card's menu. The entry for the voice worker needs `packages`
 * as well, though it doesn't use NO_LOADER, because that model does have programs that run it.
 */
export const MODEL_PACKAGE_MESSAGES: MessageTable = {
  package_comfy_schema_unavailable: [
    '还不知道 ComfyUI 有哪些节点。请先启动 ComfyUI，再准备这个模型。',
    'It isn’t known yet which nodes ComfyUI has. Start ComfyUI, then prepare this model.',
  ],
  package_comfy_diffusers_loader_unavailable: NO_LOADER,
  package_diffusers_image_encoder_pipeline_not_supported_by_comfy_core: NO_LOADER,
  package_no_comfy_onnx_tts_loader: NO_LOADER,
  package_no_comfy_repo_3d_loader: NO_LOADER,
  package_reviewed_kokoro_worker: [
    '这是语音模型，由语音运行环境加载，需要：{packages}。可在声音模型中准备。',
    'This model speaks. It is run by the programs for voices, which need: {packages}.',
  ],
  package_diffusers_model_index_invalid: INCOMPLETE,
  package_diffusers_missing_text_encoder: INCOMPLETE,
  package_checkpoint_not_visible_to_comfy: [
    'ComfyUI 的模型列表里没有这个文件。请把它所在的文件夹加入模型目录，再启动 ComfyUI。',
    'ComfyUI doesn’t list this file. Add its folder to the folders of models, and start ComfyUI again.',
  ],
  package_checkpoint_workflow_not_implemented: [
    '单个权重文件不需要准备：在节点的模型菜单中选择它即可。',
    'A single weight file needs no preparation: choose it in the model menu of a card.',
  ],
  package_route_unavailable: [
    'ComfyUI 还没有适合这类模型的工作流。可以在工作流页导入一个。',
    'There is no workflow for models of this kind yet. Import one on the page of workflows.',
  ],
  package_model_package_shape_unknown: [
    '无法识别这个文件夹里的模型。',
    'The model in this folder isn’t known.',
  ],
  model_workflow_schema_mismatch: [
    'ComfyUI 现在的节点与这个模型的工作流不符。请更新 ComfyUI 后重试。',
    'The nodes of this ComfyUI don’t fit the workflow of this model. Update ComfyUI and try again.',
  ],
  model_package_root_invalid: ['模型文件夹已不存在。', 'The folder of this model is gone.'],
};
