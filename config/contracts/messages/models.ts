/*
 * Turns the codes of failures and notices about models, their parameters, files, workflows, LoRAs
 * and folders into a Chinese and an English sentence. Where several codes call for the same
 * advice, they point to one shared pair, so the wording is changed in one place while the codes
 * stay distinct. Those pairs have to be declared above the table, because its object literal reads
 * them as soon as the module loads. Braces mark values filled in by name: {reason} stands mid-text
 * in one Chinese sentence but at the end of its English one, so filling by position would not
 * work.
 */
import type { MessageTable, Sentence } from './message-table.ts';

/**
 * Shared by MODEL_PARAMETER_BINDING_MISSING, MODEL_PARAMETER_UNKNOWN and
 * media_provider_parameters_unsupported. It has no placeholder, so it suits failures where no
 * single setting can be named to the user; a code that knows the setting and finds its value wrong
 * belongs with the next pair instead. The table holds this same array under all three codes, not
 * copies, so an edit here changes what each of them says.
 */
const PARAMETERS: Sentence = [
  '所选模型不支持当前参数，请调整后重试。',
  'The model does not take these settings. Change them and try again.',
];
/**
 * Used for a value that is out of range, of the wrong type, off the grid or not among the choices:
 * four codes, one piece of advice, namely to change that value. Whoever raises one of them has to
 * supply {field}, or the sentence can't say which setting is meant. With field given as “steps”,
 * the English reads: The model does not take this value for “steps”. Change it and try again. A
 * value that is absent altogether has its own text under MODEL_PARAMETER_REQUIRED, since there is
 * nothing to change yet.
 */
const SETTING: Sentence = [
  '参数“{field}”的值超出所选模型支持的范围，请调整。',
  'The model does not take this value for “{field}”. Change it and try again.',
];
/**
 * Both hash drift codes, MODEL_TEMPLATE_GRAPH_HASH_DRIFT and comfy_workflow_hash_drift, lead here.
 * The sentence says that the workflow did not run, so it is only true for a check made before the
 * run begins; a code raised afterwards needs other words. MEDIA_REVIEWED_WORKFLOW_SOURCE_MISMATCH
 * also speaks of a changed workflow but stays separate, because its advice is to choose the model
 * again, not to restore a file.
 */
const WORKFLOW_CHANGED: Sentence = [
  '模型的工作流文件已被改动，因此没有运行。请恢复原文件或重新安装。',
  'The workflow of this model was changed, so it did not run. Bring the original file back.',
];
/**
 * For MODEL_EXECUTION_CONFIGURATION_CHANGED and MODEL_EXECUTION_PLAN_CHANGED, where the setup
 * moved between the request and its execution. The only advice is to generate once more, so a code
 * belongs here only if a plain retry can succeed. If the user has to repair or choose something
 * first, this text would send them round in circles. A 3D model or camera that changed during
 * rendering has its own entry, model_view_changed_meanwhile.
 */
const CHANGED_MEANWHILE: Sentence = [
  '模型配置刚刚更改，请重新生成。',
  'The model was set up anew meanwhile. Generate once more.',
];

/**
 * Covers both alias mismatches, identity and selection. The way out is to choose the model again
 * on the card, since a retry with the stored choice would meet the same mismatch; that is what
 * sets it apart from the pair above. It also differs from MODEL_PRODUCT_UNAVAILABLE and
 * model_product_gone, whose English texts ask for another model because the chosen one can't be
 * used. The Chinese text calls the place a node and the English one a card, as elsewhere in this
 * table.
 */
const MODEL_REPLACED: Sentence = [
  '这个节点的模型已更换，请重新选择模型。',
  'The model of this card was replaced. Choose it again.',
];

/** Models, what they take, and where they are kept. */
export const MODEL_MESSAGES: MessageTable = {
  model_input_count_invalid: [
    '所选模型需要的输入素材数量不符，请调整连接的素材后重试。',
    'The model takes another number of inputs. Change what is linked and try again.',
  ],
  model_program_to_read: [
    '“{model}”由下面的程序运行，它还没有在这台电脑上运行过，也可能随他人给的文件夹一起到来。如果是你自己安装的，或你信任给你的人，就可以运行。',
    '“{model}” is run by the program below. It was never started on this computer, and may have come with a folder from somebody else. Run it if you installed it yourself, or trust whoever gave it to you.',
  ],
  model_program_unread: [
    '“{model}”没有运行：它的程序可能来自他人，需要你先确认。请你自己用这个模型生成一次。',
    '“{model}” was not started: somebody else may have brought its program. Make something with this model by hand, and agree to it there.',
  ],
  model_parameter_configuration_only: [
    '此参数只能在模型设置中修改。',
    'This can only be changed in the model settings.',
  ],
  MODEL_PARAMETER_BINDING_MISSING: PARAMETERS,
  MODEL_PARAMETER_UNKNOWN: PARAMETERS,
  MODEL_PARAMETER_RANGE_INVALID: SETTING,
  MODEL_PARAMETER_TYPE_INVALID: SETTING,
  MODEL_PARAMETER_GRID_INVALID: SETTING,
  MODEL_PARAMETER_CHOICE_INVALID: SETTING,
  MODEL_PARAMETER_REQUIRED: ['所选模型还需要填写“{field}”。', 'The model needs a value for “{field}”.'],
  MODEL_EXECUTION_ARTIFACT_UNAVAILABLE: [
    '缺少模型文件：{artifactId}。请下载或重新选择模型目录。',
    'A model file is missing: {artifactId}. Download it, or choose the folder where it is.',
  ],
  MODEL_TEMPLATE_GRAPH_HASH_DRIFT: WORKFLOW_CHANGED,
  comfy_workflow_hash_drift: WORKFLOW_CHANGED,
  MODEL_EXECUTION_CONFIGURATION_CHANGED: CHANGED_MEANWHILE,
  MODEL_EXECUTION_PLAN_CHANGED: CHANGED_MEANWHILE,
  media_provider_parameters_unsupported: PARAMETERS,
  MODEL_PRODUCT_ALIAS_IDENTITY_MISMATCH: MODEL_REPLACED,
  MODEL_PRODUCT_ALIAS_SELECTION_MISMATCH: MODEL_REPLACED,
  lora_not_ready: [
    '{label} 的兼容声明或文件尚不可用',
    'The LoRA “{label}” is not there, or not known to fit this model',
  ],
  storyboard_grid_count_invalid: [
    '分镜行列数须为 1 至 {maximum} 的整数。',
    'A storyboard has 1 to {maximum} rows or columns.',
  ],
  music_model_unconfigured: ['{model}（待配置）', '{model} (not set up yet)'],
  workflow_control_out_of_range: [
    '{label}不在当前工作流支持的范围内。',
    'The workflow does not take this value for “{label}”.',
  ],
  MODEL_CLIP_CONFIGURATION_CYCLE: [
    '镜头连接的模型节点首尾相接，请断开其中一条连线。',
    'The model cards behind this clip are linked in a circle. Remove one of the links.',
  ],
  MODEL_LORA_UNKNOWN: [
    '所选的 LoRA“{field}”已不可用，请重新选择。',
    'The LoRA “{field}” is no longer there. Choose another one.',
  ],
  MODEL_PRODUCT_UNAVAILABLE: [
    '所选模型当前不可用，请重新选择。',
    'The model is not available now. Choose another one.',
  ],
  MEDIA_GRAPH_INPUT_UNSUPPORTED: [
    '当前模型不能使用这些已连接的素材：{inputs}。请更换模型或断开连线。',
    'The model can’t use some of what is linked: {inputs}. Change the model or remove the links.',
  ],
  MEDIA_GRAPH_MODEL_VIEW_REQUIRED: [
    '三维参考图自动渲染未完成：{reason} 尚未提交图片生成。',
    'The linked 3D model could not be photographed, and nothing was generated. {reason}',
  ],
  MODEL_STORYBOARD_IMPORT_OUTCOME_UNKNOWN: [
    '图片可能已经导入项目。请先查看画布，不要再次生成。',
    'The picture may be in the project already. Look at the canvas before you make it again.',
  ],
  model_view_project_missing: [
    '当前工程尚未准备好，无法保存三维参考图片。',
    'The project is not ready to take pictures of the model.',
  ],
  model_view_source_changed: ['连接的三维模型素材已变化。', 'The linked card holds another file now.'],
  model_view_changed_meanwhile: [
    '渲染期间三维模型或机位已变化，请从当前节点重新生成。',
    'The model was turned or changed meanwhile. Generate again.',
  ],
  MEDIA_GRAPH_ADAPTER_CONDITION_LIMIT: [
    '连接的参考素材过多，请断开一部分后重试。',
    'Too much is linked. Remove some links and try again.',
  ],
  MODEL_PRODUCT_CONFIGURATION_INVALID: [
    '模型产品配置有误（{field}），未作更改。',
    'The model products have a mistake ({field}). Nothing was changed.',
  ],
  MODEL_PRODUCT_CONFIG_REPAIR_REQUIRED: [
    '模型产品配置文件已损坏，请先修复。',
    'The file of the model products is damaged. Repair it first.',
  ],
  MODEL_PRODUCT_CONFIG_HISTORY_INVALID: [
    '找不到要恢复的模型产品配置。',
    'The earlier state of the model products can’t be found.',
  ],
  MODEL_EXECUTION_CONFIGURATION_UNAVAILABLE: [
    '模型产品配置当前不可用，请在模型设置中查看。',
    'The model products can’t be used now. See the model settings.',
  ],
  MODEL_LORA_COMBINATION_INCOMPATIBLE: [
    '所选的两个 LoRA 不能同时使用（{field}），请关闭其中一个。',
    'Two of the chosen LoRAs exclude each other ({field}). Switch one of them off.',
  ],
  MODEL_REQUIRED_LORA_MISSING: [
    '所选模型离不开它自带的 LoRA，请重新启用。',
    'The model needs the LoRA that comes with it. Switch it on again.',
  ],
  MODEL_INPUT_TOTAL_EXCEEDED: [
    '连接的素材总数超过所选模型的上限，请断开一部分后重试。',
    'More is linked than the model takes in all. Remove some links and try again.',
  ],
  MODEL_LORA_INCOMPATIBLE: ['所选 LoRA 不适用于此模型。', 'The chosen LoRA doesn’t fit this model.'],
  MODEL_WEIGHT_INSPECTION_REJECTED: [
    '模型文件与声明不符，请重新下载。',
    'The model files are not the expected ones. Download them again.',
  ],
  invalid_model_roots: [
    '模型目录无效，请在设置中重新选择。',
    'The model folder is not valid. Choose it again in the settings.',
  ],
  model_root_must_be_absolute: ['请选择模型目录的完整路径。', 'Choose the full path of the model folder.'],
  model_root_not_found: ['找不到模型目录，请重新选择。', 'The model folder is gone. Choose it again.'],
  model_root_not_directory: ['所选位置不是目录，请重新选择。', 'This is not a folder. Choose another one.'],
  model_root_unreadable: [
    '无法读取模型目录，请检查权限。',
    'The model folder can’t be read. Check its rights.',
  ],
  audio_stem_runtime_unavailable: ['人声分离组件尚未安装。', 'The voice separator is not installed.'],
  model_directories_unavailable: ['本地模型目录服务不可用', 'Folders of models can’t be looked at here.'],
  model_directory_not_chosen: ['选择目录失败：{reason}', 'The folder could not be chosen: {reason}'],
  model_product_gone: [
    '当前模型已不在配置中，请重新选择模型',
    'This model is no longer set up. Choose another one.',
  ],
  model_json_no_object: ['模型 JSON 必须是对象', 'The JSON of a model has to be an object.'],
  model_json_groups_changed: ['请保留当前模型的原有配置分组', 'Keep the groups of this model as they are.'],
  model_json_ids_changed: [
    '请保留当前模型及其依赖的原有 ID；新增模型请使用原模型注册流程',
    'Keep the ids of this model and of what it depends on. New models are added in another way.',
  ],
  model_json_kind_changed: [
    '不能将当前模型改到另一媒体类别',
    'A model can’t be moved to another kind of media.',
  ],
  model_json_no_service: ['当前宿主无法保存模型配置', 'Settings of models can’t be saved here.'],
  model_json_outdated: [
    '配置已更新，请读取当前版本后再保存',
    'The settings have changed since. Read them again before you save.',
  ],
  model_json_record_lost: [
    '保存后缺少原提交记录，请核对当前配置',
    'A record is missing after it was saved. Look at the present settings.',
  ],
  model_json_not_kept: [
    '模型配置保存后读回不一致',
    'The settings read back differ from those that were saved.',
  ],
  IMAGE_STORYBOARD_SETTINGS_UNSUPPORTED: [
    '所选模型不支持这些分镜设置。请更换模型或设置。',
    'This model doesn’t take these storyboard settings. Change the model or the settings.',
  ],
  MEDIA_REVIEWED_MODEL_DEPENDENCY_MISSING: [
    '模型缺少必需的文件。请在设置中检查后重试。',
    'The model lacks a file that it needs. Look at it in the settings.',
  ],
  MEDIA_REVIEWED_WORKFLOW_SOURCE_MISMATCH: [
    '模型的工作流已变化。请在设置中重新选择模型。',
    'The workflow of this model has changed. Choose the model again in the settings.',
  ],
  MODEL_PRODUCT_MODE_MISMATCH: [
    '模型不支持所选的生成方式。请更换方式或模型。',
    'The model doesn’t work in this way. Choose another way or another model.',
  ],
  MODEL_PRODUCT_MODE_SELECTION_REQUIRED: [
    '请先选择模型的生成方式。',
    'Choose first in which way the model is to work.',
  ],
  MODEL_PRODUCT_PREPARATION_REQUIRED: [
    '模型还没有准备好。请在设置中完成准备后重试。',
    'The model is not set up yet. Finish that in the settings, then try again.',
  ],
  MODEL_WEIGHT_INSPECTION_IDENTITY_CHANGED: [
    '模型文件已变化。请重新选择模型后重试。',
    'The file of the model has changed. Choose the model again.',
  ],
  NODE_CONFIGURATION_ROUTE_UNSUPPORTED: [
    '所选模型没有可以在此处修改的设置。',
    'This model has no settings that can be changed here.',
  ],
  MODEL_INSTALL_TOOL_FAILED: [
    '安装模型的程序出错。请检查网络和磁盘空间后重试。',
    'The program that installs the model has failed. Check the connection and the room on the disk, then try again.',
  ],
  QWEN_TTS_CUSTOM_RUNTIME_CONFIGURATION: [
    '这个语音模型使用自定义的运行设置。请在设置中修改。',
    'This speech model is run with settings of your own. Change them in the settings.',
  ],
  model_adapter_shared_runtime_unresolved: [
    '找不到模型使用的运行环境。请在设置中重新选择。',
    'The program that runs this model was not found. Choose it again in the settings.',
  ],
};
