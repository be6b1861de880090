import type { MessageTable } from './message-table.ts';

/** Plug-ins and their editors over the canvas. */
export const PLUGIN_MESSAGES: MessageTable = {
  PLUGIN_SERVICE_UNAVAILABLE: [
    '插件服务尚未就绪，未创建插件节点。',
    'Plug-ins can’t be used yet. No card was made.',
  ],
  plugin_instantiation_failed: ['插件创建失败：{reason}', 'The plug-in was not put on the canvas. {reason}'],
  plugin_disabled: ['此插件已在项目中禁用。', 'This plug-in is switched off in the project.'],
  plugin_state_overtaken: [
    '插件状态修改失败：项目版本已变化，请重试。',
    'The plug-in was not switched, since the project has just changed. Try again.',
  ],
  plugin_program_changed: [
    '此插件的程序刚刚有变化，未运行。请重试。',
    'The program of this plug-in has just changed, so it was not run. Try again.',
  ],
  plugin_not_found: ['找不到此插件。', 'There is no such plug-in any more.'],
  plugin_trim_invalid: ['所选片段超出素材时长。', 'The chosen part is longer than the file.'],
  plugin_source_asset_unavailable: [
    '素材文件不可用，无法加入剪辑台。',
    'The file can’t be used, so it was not added to the clip editor.',
  ],
  plugin_clip_target_track_locked: [
    '剪辑台的目标轨道已锁定，请先解锁。',
    'The track is locked in the clip editor. Unlock it first.',
  ],
  plugin_clip_track_identity_conflict: [
    '无法确定素材应放入哪条轨道，请在剪辑台中添加。',
    'It isn’t clear which track is meant. Add the file in the clip editor.',
  ],

  plugin_editor_busy: [
    '编辑器操作尚未完成，请稍后重试退出。',
    'An editor is still working. Quit in a moment.',
  ],
  'action.edit-stage': ['编辑导演台', 'change the stage'],
  stage_working: ['{work}…', '{work}…'],
  stage_done: ['{work}完成', '{work}: done'],
  stage_no_step: ['没有可{word}的操作', 'Nothing to do here: {word}'],
  stage_changed_elsewhere: [
    '场景已在别处更改，此次修改未保存；现在显示的是最新场景。',
    'The scene was changed elsewhere. Your change was not saved; this is what stands now.',
  ],
  stage_issues: ['机械诊断发现 {count} 个问题', 'The check found {count} problems'],
  stage_snapshots: ['真实快照完成 · {count} 项', 'Pictures taken: {count}'],
  stage_sheets: ['七视图接触表完成 · {count} 组', 'Model sheets made: {count}'],
  stage_not_ready: ['ENGINE_NOT_READY: 视口尚未初始化', 'The stage is still loading.'],
  stage_film_without_webgl: [
    'VIDEO_EXPORT_UNAVAILABLE: 需要可用的 Three/WebGL 相机视口',
    'This computer can’t draw in 3D, so it can’t film the stage.',
  ],
  stage_film_without_server: [
    'VIDEO_EXPORT_UNAVAILABLE: Director 本地导出 authority 不可用',
    'Nobody is there to store the video.',
  ],
  stage_recording_empty: ['录制内容为空，请重试。', 'Nothing was recorded. Try again.'],
  stage_film_stored: [
    'MP4 导出完成 · {seconds}s · SHA-256 {digest}…',
    'MP4 exported · {seconds}s · SHA-256 {digest}…',
  ],
  plugin_drafts_unavailable: ['本地草稿 authority 不可用', 'Drafts can’t be kept here.'],
  plugin_clone_unavailable: ['画布另存 authority 不可用', 'Cards can’t be copied here.'],
  plugin_canvas_unavailable: ['本地画布 authority 不可用', 'The canvas can’t be changed here.'],
  plugin_node_gone: ['插件节点在保存期间已移除', 'The card was removed while it was being saved.'],
  plugin_node_gone_cloning: ['插件节点在另存期间已移除', 'The card was removed while it was being copied.'],
  plugin_editor_restless: [
    '编辑器仍在持续变更，请停止播放或拖拽后重试保存',
    'The editor keeps changing. Stop playing or dragging, then save again.',
  ],
  plugin_draft_not_recovered: ['草稿恢复未写入画布权威', 'The draft was not brought back. Try again.'],
  plugin_node_cloned: ['已另存为画布节点 {id}', 'Copied to a new card, {id}.'],
  'action.clone-plugin-node': ['另存为画布节点', 'copy the card'],
  'action.recover-plugin-draft': ['应用草稿恢复', 'bring the draft back'],
  'action.apply-workflow': ['应用工作流变更', 'change the workflow'],
  'action.run-workflow': ['运行工作流', 'run the workflow'],
  'action.save-clips': ['保存剪辑更改', 'save the edit'],

  workflow_catalog_unavailable: ['本地工作流目录不可用', 'The workflows can’t be read.'],
  workflow_graph_missing: ['工作流目录未返回图', 'This workflow holds no graph.'],
  comfy_inputs_undescribed: ['当前 ComfyUI 未提供输入能力说明', 'ComfyUI doesn’t say what its inputs take.'],
  comfy_editor_parameters_invalid: ['节点参数需填写 JSON 对象。', 'The parameters have to be a JSON object.'],
  comfy_editor_widgets_invalid: ['控件值需填写 JSON 数组。', 'The widget values have to be a JSON list.'],
  comfy_editor_input_undeclared: [
    '当前 ComfyUI 未声明该素材对应的工作流输入',
    'No input of the workflow takes this file.',
  ],
  comfy_editor_parameters_unconfirmed: [
    '请先确认当前工作流参数',
    'Confirm the parameters of the workflow first.',
  ],
  comfy_editor_inputs_unbound: [
    '还有 {count} 个上游节点未映射到工作流输入。',
    'Connected cards without an input of the workflow: {count}.',
  ],
  comfy_editor_preflight_missing: ['Web LocalBackend 预检接口不可用', 'Workflows can’t be checked here.'],
  comfy_editor_preflight_refused: ['Comfy 预检未通过', 'The workflow can’t run as it is.'],
  comfy_editor_queue_missing: ['Web LocalBackend Comfy 运行接口不可用', 'Workflows can’t be run here.'],
  comfy_editor_queue_refused: ['Comfy 队列拒绝', 'ComfyUI did not take the workflow.'],
  comfy_editor_recovery_missing: [
    'Web LocalBackend Comfy 恢复接口不可用',
    'The results of runs can’t be fetched here.',
  ],
  comfy_editor_interrupt_missing: ['Web LocalBackend Comfy 中断接口不可用', 'Runs can’t be stopped here.'],
  comfy_editor_interrupt_failed: ['Comfy 中断失败', 'The run was not stopped.'],
  comfy_editor_end_unchecked: ['Comfy 终态核对失败', 'It isn’t known how the run ended.'],
  comfy_editor_outcome_unknown: [
    'ComfyUI 任务结果尚未确认。请核对原任务。',
    'It isn’t known yet what became of the run. Check it again.',
  ],
  comfy_editor_run_failed: ['Comfy 运行未成功：{reason}', 'The workflow failed. {reason}'],
  comfy_editor_nothing_to_stop: ['没有可取消的 Prompt', 'There is nothing to stop.'],
  COMFY_CANCELLATION_OUTCOME_UNKNOWN: [
    '无法确认任务是否已停止，请核对原任务。',
    'It isn’t known whether the run has stopped. Check it again.',
  ],

  clip_editor_connection_missing: ['剪辑台连接暂不可用', 'The clip editor can’t be reached here.'],
  clip_editor_connection_not_ready: ['剪辑台连接尚未就绪', 'The clip editor can’t be reached yet.'],
  clip_editor_foreign_address: [
    '剪辑台连接地址不一致',
    'The clip editor’s page isn’t on this computer’s server.',
  ],
  clip_editor_unreadable: ['剪辑台资源读取失败', 'The clip editor’s page can’t be read.'],
  clip_editor_empty: ['剪辑台资源为空', 'The clip editor’s page is empty.'],
  clip_editor_starting: [
    '剪辑台正在启动，请稍后重试退出。',
    'The clip editor is starting. Quit in a moment.',
  ],
  clip_editor_media_loading: [
    '剪辑素材尚未载入，请稍后重试退出。',
    'Files are on their way to the clip editor. Quit in a moment.',
  ],
  clip_editor_not_ready: [
    '剪辑台尚未就绪，请稍后重试保存。',
    'The clip editor isn’t ready. Save again in a moment.',
  ],
  clip_editor_silent: [
    '剪辑台保存确认超时，已保留窗口。请稍后重试。',
    'The clip editor doesn’t answer, so the window stays open. Try again in a moment.',
  ],
  clip_editor_state_incomplete: [
    '剪辑台未返回完整保存状态，已保留窗口。',
    'The clip editor did not tell all of its state, so the window stays open.',
  ],
  clip_editor_saving_cancelled: ['剪辑台保存确认已取消。', 'Saving the clip editor was given up.'],
  clip_editor_unsaved: [
    '剪辑台更改尚未保存成功，请稍后重试。',
    'Changes of the clip editor are not saved yet. Try again in a moment.',
  ],
  clip_editor_first_save_refused: [
    '剪辑工程初始化尚未保存，请重试。',
    'The new edit could not be saved. Try again.',
  ],
  clip_changed_elsewhere: [
    '剪辑工程已有片段在其他位置更改，请先核对后再保存。',
    'A clip was changed elsewhere, too. Look at it before you save.',
  ],
  clip_changed_by_both: [
    '你和 Agent 同时改了“{name}”。要保留哪一处更改？',
    'You and an agent changed “{name}” at the same moment. Which change do you want to keep?',
  ],
  clip_media_changed_elsewhere: [
    '剪辑素材的来源在其他位置更改，请先核对后再保存。',
    'A file of the edit was replaced elsewhere. Look at it before you save.',
  ],
  clip_editor_failed_start: ['剪辑台未能启动，请重试。', 'The clip editor did not start. Try again.'],
  clip_editor_failed_sync: ['剪辑更改尚未保存，请重试。', 'The changes are not saved. Save again.'],
  clip_editor_failed_asset_load: [
    '剪辑台未能载入一个素材。',
    'The clip editor could not load one of the files.',
  ],
  clip_editor_failed_asset_read: ['一个素材文件无法读取。', 'One of the files can’t be read.'],
  clip_editor_failed_asset_save: [
    '素材未能添加到画布，请重试。',
    'The file was not added to the canvas. Try again.',
  ],
  clip_editor_failed_export: ['导出未完成。', 'The export did not finish.'],
  clip_editor_asset_added: ['{name} 已添加到画布素材', '{name} is on the canvas now.'],
  clip_editor_exporting: ['正在导出 {format}…', 'Exporting as {format}…'],
  clip_editor_exporting_part: ['正在导出 {format}… {percent}%', 'Exporting as {format}… {percent} %'],
  clip_editor_exported: ['导出完成，时长 {seconds} 秒。', 'Exported, {seconds} seconds long.'],
  clip_editor_export_missing: ['Web LocalBackend 导出接口不可用', 'Edits can’t be exported here.'],
  clip_editor_export_not_placed: [
    '导出文件已生成，但画布资产回填失败：{reason}',
    'The file is among the exports, but not on the canvas. {reason}',
  ],
};
