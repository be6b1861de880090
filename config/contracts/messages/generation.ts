/*
 * Holds, by code, what people read about a generation, from choosing a model and a workflow to
 * putting the result on the canvas. Codes that call for the same next step share one of the
 * sentences above the table; these must be declared before it, because the table reads them as
 * soon as the module loads. Words in braces are places to be filled, and the Chinese and the
 * English of an entry name the same ones. Some entries are the {reason} of another: with
 * comfy_workflow_not_runnable inside, COMFY_WORKFLOW_PREFLIGHT_FAILED reads “This workflow can’t
 * run yet: check its nodes and models.” That is why the English of such reasons starts in lower
 * case.
 */
import type { MessageTable, Sentence } from './message-table.ts';

/**
 * For outcomes that are truly open: the task may have run, and in a cloud service it may have cost
 * money. The sentence promises that nothing is started again by itself, so whatever reports one of
 * these codes must not retry on its own. A failure that surely made nothing belongs to another
 * sentence, such as CODEX_SILENT. MEDIA_RESULT_UNCONFIRMED is worded apart, because there a look
 * at the canvas can settle the question.
 */
const UNCONFIRMED: Sentence = [
  '任务可能已经提交，但当前无法确认结果。不会自动重新生成。',
  'The task may have been sent, but its outcome is not known. It is not started again by itself.',
];
/**
 * Sends people to another model, where the general sentence for endings such as _UNAVAILABLE and
 * _UNSUPPORTED would have them restart Fabrio. Not every code with AUTHORITY_UNAVAILABLE belongs
 * here: MEDIA_PROVIDER_AUTHORITY_UNAVAILABLE, COMFY_OUTPUT_AUTHORITY_UNAVAILABLE and
 * MEDIA_RECOVERY_AUTHORITY_UNAVAILABLE point to the desktop application instead, and
 * MEDIA_NODE_RESULT_AUTHORITY_UNAVAILABLE comes after the work is done, when another model would
 * be no help. Before giving a new code this sentence, check that choosing another model really
 * leads on.
 */
const NOT_READY: Sentence = [
  '此生成方式当前不可用，请选择其他模型。',
  'This way of generating is not available here. Choose another model.',
];
/**
 * Says plainly that there is no picture, so it suits only failures after which trying again does
 * no harm. The endings of these codes would not do: CODEX_IMAGE_TURN_INTERRUPTED would be told as
 * damaged content, and CODEX_IMAGE_TURN_FAILED fits no ending at all. Causes that people can act
 * on, such as a missing login, a used-up limit or a tool that isn’t installed, have entries of
 * their own. So has CODEX_IMAGE_MULTIPLE_OUTPUTS, where pictures were made.
 */
const CODEX_SILENT: Sentence = [
  'Codex 没有生成图片，请重试或选择其他模型。',
  'Codex has made no picture. Try again, or choose another model.',
];
/**
 * Promises that the result exists, so a code may use it only once the result has been stored. By
 * its ending, GENERATED_MEDIA_SOURCE_MISSING would tell people to choose something again and hide
 * that the work is already done, which invites them to generate it twice.
 * GENERATED_MEDIA_REVISION_CONFLICT also keeps the result, but has its own words because the
 * canvas has changed and people must decide whether it still fits.
 */
const KEPT: Sentence = [
  '成品已经生成并保留，但还没有放入画布。',
  'The result is made and kept, but not on the canvas yet.',
];
/**
 * Here the workflow can be read, but the place for a value in it can’t be settled; a file that
 * can’t be used at all is MEDIA_WORKFLOW_GRAPH_INVALID. One sentence keeps the three codes alike,
 * where their endings would split them: _MISSING and _NOT_FOUND would speak of something that is
 * gone, _AMBIGUOUS of something incomplete. If the node and the input are known,
 * workflow_inputs_changed can name both and tells more.
 */
const WORKFLOW_UNCLEAR: Sentence = [
  '无法确定提示词或尺寸应写入工作流的哪个输入，请选择其他工作流。',
  'It is not clear where this workflow takes the prompt or the size. Choose another workflow.',
];

/** Pictures, films, sounds and 3D models on their way to the canvas. */
export const GENERATION_MESSAGES: MessageTable = {
  generation_batch_costs: [
    '其中 {count} 个由云端服务生成，每个都可能收费。',
    '{count} of them are ordered from a cloud service. Each may cost money.',
  ],
  generation_card_failed: ['「{name}」：{reason}', '“{name}”: {reason}'],
  generation_cards_failed: ['{first}\n{others}', '{first}\n{others}'],
  generation_cards_failed_alike: ['{count} 个没有生成：{reason}', '{count} were not made: {reason}'],
  generation_source_failed: [
    '「{name}」没有生成，而它是这里的素材。',
    '“{name}” was not made, and this is made from it.',
  ],
  SURFACE_ABORTED: ['本次任务已取消。', 'Cancelled.'],
  MEDIA_RECOVERY_NOT_AVAILABLE: [
    '原任务没有可恢复的成品。',
    'The earlier task has left nothing to bring back.',
  ],
  GENERATED_MEDIA_REVISION_CONFLICT: [
    '生成期间画布有改动。成品已经保留，确认仍然需要后可以放入画布。',
    'The canvas changed while this was made. The result is kept: bring it back if it still fits.',
  ],
  GENERATED_MEDIA_SOURCE_MISSING: KEPT,
  GENERATED_MEDIA_SETTLEMENT_FAILED: KEPT,
  MEDIA_BACKEND_UNAVAILABLE: [
    '工作区服务尚未就绪，请稍后重试。',
    'The workspace is not ready yet. Try again in a moment.',
  ],
  MEDIA_ROUTE_REQUIRED: [
    '还没有选择生成模型。可以在“设置 → 模型接入”中添加。',
    'No model is chosen for this yet. You can add one under “Settings → Models”.',
  ],
  MEDIA_ROUTE_NOT_STORED: [
    '模型选择未能保存，请重试。',
    'The choice of the model couldn’t be saved. Please try again.',
  ],
  MEDIA_ROUTE_UNSUPPORTED: NOT_READY,
  GENERATION_SETTINGS_CHANGED: [
    '生成设置已变化，没有生成。请重试。',
    'The settings have changed, so nothing was made. Please try again.',
  ],
  MEDIA_TRANSFORM_AUTHORITY_UNAVAILABLE: NOT_READY,
  MODEL_ADAPTER_AUTHORITY_UNAVAILABLE: NOT_READY,
  MEDIA_PROVIDER_AUTHORITY_UNAVAILABLE: [
    '云端生成只在桌面应用中可用。',
    'Cloud services are there in the desktop application only.',
  ],
  COMFY_RUN_AUTHORITY_UNAVAILABLE: NOT_READY,
  CODEX_IMAGE_AUTHORITY_UNAVAILABLE: NOT_READY,
  CODEX_IMAGE_GENERATION_SERVICE_UNAVAILABLE: NOT_READY,
  ARTIFACT_SERVICE_UNAVAILABLE: NOT_READY,
  GENERATED_MEDIA_AUTHORITY_UNAVAILABLE: NOT_READY,
  CODEX_IMAGE_RECOVERY_AUTHORITY_UNAVAILABLE: NOT_READY,
  CODEX_IMAGE_ROUTE_INVALID: [
    '所选图片模型当前不可用，请重新选择。',
    'This picture model is not available now. Choose another one.',
  ],
  CODEX_IMAGE_HOST_RESPONSE_UNCONFIRMED: UNCONFIRMED,
  CODEX_IMAGE_USAGE_LIMIT_EXCEEDED: [
    'Codex 的图片额度已用完，没有生成图片。请稍后再试，或选择其他模型。',
    'Codex draws no more pictures for now, its limit is reached. Try again later, or choose another model.',
  ],
  CODEX_IMAGE_NON_IMAGE_TOOL_DENIED: [
    'Codex 试图执行绘图以外的操作，已被阻止，没有生成图片。请改写提示词。',
    'Codex wanted to do more than draw and was stopped. There is no picture. Word the prompt differently.',
  ],
  CODEX_IMAGE_CLI_LOGIN_REQUIRED: ['请先登录 Codex 命令行工具。', 'Sign in to the Codex tool first.'],
  CODEX_IMAGE_CLI_UNAVAILABLE: [
    '找不到 Codex 命令行工具。请安装它，或选择其他模型。',
    'The Codex tool was not found. Install it, or choose another model.',
  ],
  CODEX_IMAGE_DISCOVERY_FAILED: CODEX_SILENT,
  CODEX_IMAGE_NATIVE_TOOL_FAILED: CODEX_SILENT,
  CODEX_IMAGE_NATIVE_OUTPUT_MISSING: CODEX_SILENT,
  CODEX_IMAGE_TURN_FAILED: CODEX_SILENT,
  CODEX_IMAGE_TURN_INTERRUPTED: CODEX_SILENT,
  MEDIA_SOURCE_ASSET_REQUIRED: [
    '请选择已有素材的节点作为编辑源。',
    'Choose a card that shows what is to be changed.',
  ],
  MODEL_PRODUCT_ANNOTATION_PREPARATION_REQUIRED: [
    '当前模型不能编辑图片的一部分。请选择支持区域编辑的模型；原图和编辑要求已保留。',
    'This model can’t change only a part of a picture. Choose one that can. The picture and your words are kept.',
  ],
  MODEL_PARAMETER_IMAGE_UPSCALE_PLAN_REQUIRED: [
    '当前模型自行决定输出像素。请清除目标尺寸，或选择可放大到指定尺寸的模型。',
    'This model decides the size itself. Leave the size out, or choose a model that enlarges to a given size.',
  ],
  IMAGE_STORYBOARD_SOURCE_MISMATCH: [
    '分镜计划是为另一张图片制定的，请重新选择图片。',
    'These shots were planned for another picture. Choose the picture again.',
  ],
  IMAGE_STORYBOARD_SOURCE_UNAVAILABLE: [
    '请选择当前工程中已保存的图片作为分镜来源。',
    'Choose a picture that is saved in this project for the storyboard.',
  ],
  IMAGE_REDRAW_SIZE_INVALID: ['请填写有效的输出宽和高。', 'Give both a width and a height.'],
  IMAGE_REDRAW_SIZE_UNSUPPORTED: [
    '当前尺寸无法用于所选工作流。',
    'The chosen workflow can’t make this size.',
  ],
  MEDIA_PROMPT_REQUIRED: ['请先输入提示词。', 'Write a prompt first.'],
  MEDIA_WORKFLOW_REQUIRED: ['请先选择工作流。', 'Choose a workflow first.'],
  MEDIA_WORKFLOW_GRAPH_INVALID: ['工作流文件无法使用。', 'The file of this workflow can’t be used.'],
  MEDIA_WORKFLOW_BINDING_MISSING: WORKFLOW_UNCLEAR,
  MEDIA_WORKFLOW_INPUT_AMBIGUOUS: WORKFLOW_UNCLEAR,
  MEDIA_WORKFLOW_PROMPT_INPUT_NOT_FOUND: WORKFLOW_UNCLEAR,
  workflow_inputs_changed: [
    '工作流已修改：节点 {node} 的 {input} 与当前模型不符，请选择其他工作流。',
    'The workflow was changed: its node {node} does not take “{input}” as this model needs it. Choose another workflow.',
  ],
  MEDIA_WORKFLOW_CONTROL_UNKNOWN: [
    '所选参数不属于当前工作流，请重新设置参数。',
    'Some settings belong to another workflow. Set them again.',
  ],
  MEDIA_PROJECT_OUTPUT_KIND_MISSING: [
    '工作流没有产生所需类型的结果。',
    'The workflow made something, but not what this card shows.',
  ],
  COMFY_WORKFLOW_PREFLIGHT_FAILED: ['工作流还不能运行：{reason}', 'This workflow can’t run yet: {reason}'],
  COMFY_WORKFLOW_INPUT_CONSTRAINT: ['工作流还不能运行：{reason}', 'This workflow can’t run yet: {reason}'],
  comfy_workflow_model_missing: [
    '缺少模型文件 {model}。请检查设置中的 ComfyUI 目录。',
    'the model file {model} is missing. Check the folder of ComfyUI in the settings.',
  ],
  comfy_workflow_model_folder_empty: [
    'ComfyUI 的 models/{folder} 文件夹中还没有适合的模型。请放入一个，或在模型列表中选择可由 Fabrio 下载的模型。',
    'there is no fitting model in ComfyUI’s folder models/{folder}. Put one there, or choose one from the list of models that Fabrio can get.',
  ],
  comfy_workflow_size_invalid: [
    '尺寸 {width}×{height} 不可用，最接近的是 {fittingWidth}×{fittingHeight}。',
    'it can’t make {width} × {height}. The nearest size is {fittingWidth} × {fittingHeight}.',
  ],
  comfy_workflow_input_invalid: [
    '节点 {node} 的 {parameter} 不可用。',
    'the node {node} does not take this value for {parameter}.',
  ],
  comfy_workflow_not_runnable: ['请检查节点和模型。', 'check its nodes and models.'],
  COMFY_RUN_CANCELLED: [
    '本次任务已取消，原素材和设置已保留。',
    'Cancelled. The media and settings are as they were.',
  ],
  COMFY_RUN_EXECUTION_FAILED: [
    'ComfyUI 没有完成这次生成，原素材和设置已保留。{detail}',
    'ComfyUI did not finish this. The media and settings are as they were. {detail}',
  ],
  COMFY_RUN_OUTCOME_UNKNOWN: UNCONFIRMED,
  media_recovery_preserved_file_unavailable: [
    '保留的成品文件已不存在。',
    'The file that was kept is not there any more.',
  ],
  generation_project_not_ready: [
    '工程尚未完成加载或保存，暂未开始生成。',
    'The project is still being loaded or saved. Nothing was generated.',
  ],
  generation_project_changed: [
    '当前工程已切换，暂未开始生成。',
    'Another project is open now. Nothing was generated.',
  ],
  generation_draft_not_saved: [
    '参数尚未保存，暂未开始生成。草稿已保留。',
    'The settings are not saved yet, so nothing was generated. The draft is kept.',
  ],
  generation_already_running: [
    '此节点正在生成，请等待完成或先取消。',
    'This card is being generated. Wait for it, or cancel it first.',
  ],
  MEDIA_NODE_KIND_UNSUPPORTED: ['此节点不能生成素材。', 'This card makes no media.'],
  MEDIA_SOURCE_NODE_NOT_FOUND: ['节点已不在画布上。', 'The card is no longer on the canvas.'],
  MEDIA_NODE_RESULT_AUTHORITY_UNAVAILABLE: [
    '生成已结束，但当前无法写回画布。重新打开工程后会再次写回。',
    'The work is done, but can’t be put on the canvas now. Open the project again.',
  ],
  MEDIA_NODE_RESULT_COMMIT_CONFLICT: [
    '画布正在频繁变化，生成状态未能保存，请重试。',
    'The canvas keeps changing, so the state of the generation was not saved. Try again.',
  ],
  MEDIA_CANVAS_RESULT_SNAPSHOT_UNCONFIRMED: [
    '结果已写入工程，但画布尚未更新，请重新打开画布。',
    'The result is in the project, but the canvas doesn’t show it yet. Open the canvas again.',
  ],
  model_catalog_unavailable: [
    '当前运行时无法索引模型目录。',
    'Model folders can’t be looked into from here.',
  ],
  model_catalog_not_saved: ['模型目录未保存。', 'The model folder was not saved.'],
  COMFY_OUTPUT_AUTHORITY_UNAVAILABLE: [
    '当前环境无法取回 ComfyUI 的结果，请使用桌面应用。',
    'Results of ComfyUI can’t be fetched here. Use the desktop application.',
  ],
  GENERATED_MEDIA_TARGET_INVALID: [
    '结果不能放入所选节点。请新建一个空节点后重试。',
    'The result doesn’t fit into this card. Make an empty one and try again.',
  ],
  MEDIA_RECOVERY_AUTHORITY_UNAVAILABLE: [
    '当前环境无法取回已保留的文件，请使用桌面应用。',
    'Kept files can’t be fetched here. Use the desktop application.',
  ],
  MEDIA_RESULT_UNCONFIRMED: [
    '无法确认是否已生成。请先查看画布，再决定是否重试。',
    'Nobody can tell whether it was made. Look at the canvas before you try again.',
  ],
  INVALID_PARAMS: [
    '设置不完整或不符合要求。请检查后重试。',
    'The settings are incomplete or don’t fit. Check them and try again.',
  ],
  MEDIA_INSPECTION_UNAVAILABLE: [
    '当前环境无法查看这个媒体文件，请使用桌面应用。',
    'This file can’t be looked at here. Use the desktop application.',
  ],
  MEDIA_INSPECTION_FRAME_INVALID: [
    '无法从文件中读出画面。请换一个文件。',
    'No picture can be read from this file. Choose another one.',
  ],
  lifecycle_write_failed: ['任务记录没有保存，请重试。', 'The record of the task was not saved. Try again.'],
  CODEX_IMAGE_CONFIG_FAILED: [
    '无法准备 Codex 的图像工具。请检查 Codex 后重试。',
    'The picture tool of Codex can’t be set up. Check Codex and try again.',
  ],
  CODEX_IMAGE_DISCOVERY_RPC_FAILED: [
    'Codex 没有说明它能否生成图像。请检查 Codex 后重试。',
    'Codex did not tell whether it makes pictures. Check it and try again.',
  ],
  CODEX_IMAGE_MULTIPLE_OUTPUTS: [
    'Codex 一次生成了多张图像，无法确定是哪一张。请重试。',
    'Codex made several pictures at once, and nobody can tell which one is meant. Try again.',
  ],
};
