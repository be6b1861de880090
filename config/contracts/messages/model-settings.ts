// What keeps the settings of a model from being found, shown or changed.
import type { MessageTable } from './message-table.ts';

/**
 * Each code maps to a pair, Chinese first and English second, so swapping the two strings would
 * show the wrong language. Names in braces have to be the same in both strings and match what the
 * code's caller supplies, here {key} and {files}. {files} follows a line break in its three
 * messages, which leaves room for a list with one file per line. Two of those are easily confused:
 * model_files_same_name is for several files sharing a name, model_files_others for files whose
 * name fits but whose size differs. MODEL_PRODUCT_CONFIGURATION_FILE_INVALID says that nothing was
 * changed, so it only fits where the damaged file was left alone.
 */
export const MODEL_SETTING_MESSAGES: MessageTable = {
  workflow_definitions_missing: ['ComfyUI 未返回有效参数定义。', 'ComfyUI didn’t say what its nodes take.'],
  workflow_outputs_unknown: [
    '尚未取得工作流输出节点定义，无法确认可调参数。',
    'ComfyUI doesn’t know the output nodes of this workflow, so its settings can’t be found.',
  ],
  workflow_settings_alike: [
    '工作流参数身份重复，请检查节点定义。',
    'Two settings of the workflow can’t be told apart.',
  ],
  workflow_nodes_unknown: [
    '尚未取得完整工作流节点定义，无法确认可调参数。',
    'ComfyUI doesn’t know all nodes of this workflow, so its settings can’t be found.',
  ],
  workflow_uploads_ambiguous: [
    '工作流有多个素材上传输入，无法自动确定连线目标；请明确工作流输入绑定。',
    'The workflow takes several files. Say first where each link goes.',
  ],
  workflow_settings_unavailable: [
    '当前后端未提供工作流参数定义。',
    'Settings of workflows can’t be read here.',
  ],
  comfy_not_chosen: ['当前推理服务未选择 ComfyUI。', 'ComfyUI is not the chosen service.'],
  default_provider_not_cloud: [
    '默认服务商只能设为云端 API 服务商。',
    'Only a cloud provider can be the usual one.',
  ],
  program_provider_added: [
    '命令行服务商由本机检测得到，不能手动添加。',
    'Programs on this computer are found by themselves and can’t be added.',
  ],
  program_provider_setting_fixed: [
    '命令行服务商只能修改启用状态、模型和推理强度。',
    'Of a program on this computer, only its models, its effort and whether it is used can be changed.',
  ],
  program_provider_model_disabled: [
    '命令行服务商的当前模型须在已启用的模型之中。',
    'The chosen model of a program has to be one of those that are switched on.',
  ],
  cloud_workflow_prompt_required: ['请选择工作流的正向提示词输入。', 'Choose the input for the prompt.'],
  comfy_unavailable_here: ['当前执行环境没有完整的 ComfyUI 运行接口', 'ComfyUI can’t be used from here.'],
  workflow_input_missing: ['所选节点没有这个输入端口。', 'The node has no such input.'],
  application_setting_invalid: ['应用设置无效：{key}', 'This setting can’t be kept: {key}'],
  workflow_sizes_ambiguous: [
    '工作流存在多个尺寸输入，无法自动判断目标；请配置明确的输入绑定。',
    'This workflow has several inputs for the size. Say which of them is meant.',
  ],
  workflow_prompts_ambiguous: [
    '工作流存在多个提示词输入，无法自动判断正向目标；请配置明确的输入绑定。',
    'This workflow has several inputs for words. Say which of them is meant.',
  ],
  MODEL_PRODUCT_CONFIGURATION_FILE_INVALID: [
    '模型配置文件无效，请修复后再生成；原文件和节点参数已保留。',
    'The model’s configuration file is damaged. Mend it, then generate. Nothing was changed.',
  ],
  model_files_missing: ['缺少模型文件：\n{files}', 'Files of this model are missing:\n{files}'],
  model_files_same_name: [
    '有同名的模型文件，无法确定用哪一个。请移走其中一个：\n{files}',
    'Files have the same name, so nobody knows which is meant. Move one of them away:\n{files}',
  ],
  model_files_others: [
    '这些文件的名称相符，但大小不同，不是这个模型的文件：\n{files}',
    'These have the right names, but another size, so they aren’t this model’s:\n{files}',
  ],
  model_not_prepared: ['这个模型尚未准备好。', 'This model is not ready yet.'],
  clip_models_required: [
    '请先为一个镜头选择视频模型，其余镜头会使用同一模型。',
    'First choose a video model for one of the shots. The others take it, too.',
  ],
  clip_model_required: ['请先为这个镜头选择视频模型。', 'First choose a video model for this shot.'],
  model_mode_for_edit_required: [
    '请先选择与此编辑动作对应的模型方式。',
    'First choose a way of this model that fits the edit.',
  ],
  model_edit_mode_unclear: [
    '请先明确这个模型要采用哪种编辑方式，原选择已保留。',
    'First choose how this model is to edit. Your choice is kept.',
  ],
  model_mode_required: ['请先选择这个模型的生成方式。', 'First choose how this model is to work.'],
};
