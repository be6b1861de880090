import type { MessageTable } from './message-table.ts';

/** What picture tools need, and what they return. */
export const PICTURE_RESULT_MESSAGES: MessageTable = {
  element_tool_missing: [
    '逐元素拆分工具尚未接通，请由 Agent 完成模型接入；原图已保留。',
    'The tool that takes pictures apart is not set up. The picture is unchanged.',
  ],
  foreground_model_outside: ['图片抠图产品路径无效。', 'A model for cutting out lies outside its folder.'],
  model_view_program_missing: [
    '三维参考图处理需要已配置的本地运行环境。',
    'Pictures of 3D models need the programs for picture tools.',
  ],
  model_view_changed: [
    '三维参考图处理身份校验失败。',
    'The picture of the 3D model has changed. Start again.',
  ],
  model_view_foreground_invalid: [
    '三维参考图前景处理结果无效。',
    'The picture of the 3D model could not be cut out.',
  ],
  replacement_picture_required: [
    '请选择当前工程中的替换图片。',
    'Choose a picture of this project to put there.',
  ],
  local_edit_result_missing: ['局部编辑缺少有效的模型结果。', 'The model returned no picture.'],
  picture_tool_record_invalid: [
    '图片工具没有返回有效输出记录。',
    'The picture tool returned nothing usable.',
  ],
  picture_tool_output_exchanged: [
    '图片工具输出身份不一致。',
    'The picture tool returned another picture than it says.',
  ],
  picture_tool_layers_invalid: ['图片图层输出记录无效。', 'The picture tool returned damaged layers.'],
  picture_tool_format_invalid: ['图片工具输出格式无效。', 'The picture tool returned no picture.'],
  picture_tool_size_mismatch: [
    '图片工具实际输出尺寸不一致。',
    'The picture tool returned a picture of another size than it says.',
  ],
  panorama_component_outside: ['全景投影配置路径无效。', 'The panorama component lies outside its folder.'],
  panorama_repair_unreadable: [
    '已有极区修补结果不可用，禁止重新推理覆盖历史。',
    'The earlier repair can’t be read. Nothing is written over it.',
  ],
  panorama_repair_unproven: [
    '极区完成状态缺少权威资产回执，禁止信任仅写在节点上的状态。',
    'The card says that it is repaired, but the project has no such picture.',
  ],
  panorama_repair_saved_elsewhere: [
    '另一窗口已保存该全景的修补结果；当前补丁已保留，不创建重复节点。',
    'Another window has saved this repair already.',
  ],
  picture_edit_output_unclear: [
    '图片局部编辑需要一个明确的最终图片输出。',
    'The workflow has to return exactly one picture.',
  ],
  foreground_model_invalid: [
    '图片抠图模型配置无效。',
    'The settings of the model that cuts subjects out can’t be used.',
  ],
  foreground_product_invalid: [
    '图片抠图产品配置无效。',
    'The settings of the model that cuts subjects out can’t be used.',
  ],
  panorama_result_changed: [
    '已有全景结果已变化，请读取当前结果，不重复修补。',
    'The repaired panorama has changed. Look at it as it is now.',
  ],
  panorama_result_changed_meanwhile: [
    '全景修补结果在保存前已变化；完成的补丁已保留，不重新推理。',
    'The repaired panorama changed before the new repair was saved. The repair is kept.',
  ],
  panorama_receipt_unsaved: [
    '已有全景结果回执保存失败。',
    'The panorama is repaired already, but that could not be noted in the project.',
  ],
  panorama_receipt_conflict: [
    '已有全景结果保留，待核对保存回执。',
    'The panorama is repaired already. The canvas keeps changing, so that could not be noted.',
  ],
  panorama_repair_unsaved: ['极区修补保存失败。', 'The repair could not be saved.'],
  panorama_repair_conflict: [
    '极区修补结果保留，待完成素材保存。',
    'The canvas keeps changing. The repair is kept: try again.',
  ],
};
