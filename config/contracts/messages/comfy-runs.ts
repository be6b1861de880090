import type { MessageTable } from './message-table.ts';

/** Why a run on ComfyUI can't begin, has ended, or can't bring its results in. */
export const COMFY_RUN_MESSAGES: MessageTable = {
  comfy_preflight_failed: [
    'ComfyUI 不能运行这个工作流，请检查模型和参数。',
    'ComfyUI can’t run this workflow. Check its models and settings.',
  ],
  canvas_execution_failed: ['这个组未能运行。', 'The group could not be run.'],
  comfy_frozen_node_type_missing: [
    'ComfyUI 缺少这个工作流使用的节点，请先安装：{types}',
    'ComfyUI lacks nodes that this workflow uses. Install them first: {types}',
  ],
  comfy_runtime_preparation_failed: [
    'ComfyUI 未能启动，本次没有开始生成。',
    'ComfyUI could not be started. Nothing was generated.',
  ],
  comfy_runtime_exited_before_terminal_receipt: [
    'ComfyUI 在生成过程中退出了，请重新生成。',
    'ComfyUI ended while it was generating. Generate again.',
  ],
  comfy_history_error: ['ComfyUI 生成时出错了。', 'ComfyUI ran into an error while generating.'],
  comfy_source_asset_too_large: [
    '这个素材太大，最多可使用 32 MB。',
    'This file is too large for ComfyUI: it takes 32 MB at most.',
  ],
  comfy_source_asset_integrity_mismatch: [
    '素材文件已损坏或被改动，请重新导入。',
    'The file of this asset is damaged or was changed. Import it again.',
  ],
  comfy_source_edge_unmapped: [
    '有连接的节点没有被这个工作流使用，请断开它，或选择能使用它的工作流。',
    'A connected card has no place in this workflow. Disconnect it, or choose a workflow that uses it.',
  ],
  comfy_source_edge_missing: [
    '所需的节点已不再连接，请重新连接。',
    'A card that is needed is no longer connected. Connect it again.',
  ],
  comfy_source_text_missing: ['连接的文字节点是空的。', 'The connected text is empty.'],
  comfy_source_image_type_unsupported: ['工作流不能使用这个图片。', 'The workflow can’t use this picture.'],
  comfy_source_audio_type_unsupported: ['工作流不能使用这个音频。', 'The workflow can’t use this sound.'],
  comfy_source_video_type_unsupported: ['工作流不能使用这个视频。', 'The workflow can’t use this video.'],
  model_execution_source_identity_changed: [
    '连接的素材刚刚换过，请确认后重新生成。',
    'A connected picture, video or sound has just been replaced. Look at it, then generate again.',
  ],
  model_execution_local_index_remote_forbidden: [
    '本机的模型不能由另一台电脑上的 ComfyUI 运行。请选择一个工作流，或在设置中改用本机的 ComfyUI。',
    'A ComfyUI on another computer can’t run the models of this one. Choose a workflow, or this computer’s ComfyUI in the settings.',
  ],
  comfy_clip_continuation_unverified: [
    '上一个片段的尾帧无法确认，请先重新生成上一个片段。',
    'The last frame of the clip before this one can’t be confirmed. Generate that clip again first.',
  ],
  comfy_audio_reference_text_required: [
    '请填写参考录音中说的话。',
    'Write down what is said in the recording.',
  ],
  audio_workflow_preview_request_invalid: [
    '这段内容不能试听，请缩短后重试。',
    'This can’t be previewed. Make it shorter and try again.',
  ],
  audio_sound_effect_local_comfy_required: [
    '试听音效需要本机的 ComfyUI。',
    'To try a sound effect, use the ComfyUI of this computer.',
  ],
  generated_output_recipe_changed: [
    '节点的设置刚刚改过，请重新生成。',
    'The settings of this card have just changed. Generate again.',
  ],
  generated_output_basis_invalid: [
    '节点在生成期间改过，新的声音没有替换它。',
    'This card was changed meanwhile, so the new sound did not replace its own.',
  ],
  comfy_global_interrupt_confirmation_required: [
    '生成正在进行，停止它需要确认。',
    'It is being generated right now. Confirm that you want to stop it.',
  ],
  comfy_interrupt_other_run_forbidden: [
    'ComfyUI 同时在处理别的任务，现在不能停止。',
    'ComfyUI is working on something else too, so it can’t be stopped now.',
  ],
  comfy_submission_outcome_unknown: [
    '还不知道 ComfyUI 是否收到了这个任务，请稍后再试。',
    'It isn’t known yet whether ComfyUI has this task. Try again in a moment.',
  ],
  comfy_output_too_large: [
    '结果超过 100 MB，保留在 ComfyUI 的输出文件夹中。',
    'The result is larger than 100 MB. It stays in ComfyUI’s output folder.',
  ],
  comfy_audio_primary_output_ambiguous: [
    '工作流产生了多个声音，不知道该用哪一个。',
    'The workflow made several sounds, and nothing says which one to use.',
  ],
  comfy_output_clip_binding_superseded: [
    '这个片段已经重新开始生成，较早的结果没有放进去。',
    'This clip is already being generated anew, so the earlier result was left out.',
  ],
};
