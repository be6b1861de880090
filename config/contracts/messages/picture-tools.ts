/*
 * Gives the Chinese and English texts for what can go wrong while pictures are cut out, mended,
 * split into layers or saved, keyed by code. Many codes share a pair declared above the table,
 * grouped by what the user can do next rather than by the technical cause. Those constants have to
 * come first, since the table reads them as the module loads and a later `const` would throw. Keys
 * are case-sensitive and come in both lower and upper case, so a code must be spelled exactly as
 * it is raised. Texts with names in braces need values for them, and both languages use the same
 * names.
 */
import type { MessageTable } from './message-table.ts';

/**
 * Twelve `object_matte_` codes lead here, all answered by selecting the subject again. Go by the
 * table, not by the ending of a code: `object_matte_native_state_identity_invalid` belongs here,
 * while its neighbours for shape and values use `SELECTION_FAILED`.
 */
const SELECTION_CHANGED = [
  '原图或已保存的选区已发生变化，请重新选择主体。',
  'The picture or its saved selection has changed. Select the subject again.',
] as const;
/**
 * Used when the mask under correction is missing, altered, of another kind or from another
 * picture. Reopening the correction answers all four; a replaced picture has its own text,
 * `foreground_correction_source_changed`, which asks to start again.
 */
const MASK_CHANGED = [
  '要调整的蒙版已发生变化，请重新打开主体调整。',
  'The mask to correct has changed. Open the correction again.',
] as const;
/**
 * Covers results that came back but can't be used as layers, from element splitting as well as
 * from `see_through_output_invalid`. A search that found nothing is kept apart as
 * `image_layer_no_match`, because there other words help and a plain retry does not.
 */
const LAYERS_UNREADABLE = [
  '拆分结果无效，原图未改变，请重试。',
  'What came back are no layers. The picture is unchanged: try again.',
] as const;

/**
 * A required model and an undeclared one read the same. Only the Chinese text names LaMa, so a
 * change of model has to be made there, while the English can stay.
 */
const REPAIR_MODEL_MISSING = [
  '修补图片需要 LaMa 模型。',
  'Filling parts of a picture needs a model first.',
] as const;
/**
 * For work that is done but not saved in the project; trying again is the advice. Pictures,
 * subtitles, drawing films and transcripts share it, so the wording must not speak of a picture.
 */
const RESULT_UNSAVED = [
  '结果已保留，但未能保存到项目，请重试。',
  'The result is kept, but could not be saved in the project. Try again.',
] as const;
/**
 * Differs from `RESULT_UNSAVED` in that the canvas has moved on, so the text offers no retry and
 * only says that the file is kept. Pictures and subtitles use it.
 */
const RESULT_KEPT = [
  '处理已完成，但画布已变化，结果未放入画布。文件仍保留。',
  'It is done, but the canvas has changed and did not take the result. The file is kept.',
] as const;
/**
 * `{reason}` follows a full stop in both languages, so what is filled in has to be a whole
 * sentence with its own punctuation. Two upper-case codes share this pair, and both need that
 * value.
 */
const SETTINGS_INVALID = [
  '还不能这样处理图片。{reason}',
  'The picture can’t be changed like this. {reason}',
] as const;
/**
 * For an answer of the models that holds no usable selection, including a state whose shape or
 * values are wrong. It says that the picture is unchanged and, unlike `SELECTION_CHANGED`, does
 * not claim that anything was altered.
 */
const SELECTION_FAILED = [
  '抠图模型没有返回有效的选区，原图未改变。',
  'The models that cut objects out returned no selection. The picture is unchanged.',
] as const;
/**
 * One text for Photoshop being unavailable, an invalid receipt and a missing output. The wrong
 * processing preference has its own entry, as it is cured by a setting and not by another try.
 */
const PHOTOSHOP_FAILED = [
  'Photoshop 没有返回主体，原图未改变。请确认所选版本可以打开，再试一次。',
  'Photoshop returned no subject. The picture is unchanged. Check that the chosen version opens, and try again.',
] as const;

/**
 * Both the object and the layer tools use this, each able to name its own needs through
 * `{packages}`. The value lands in the middle of a sentence, so it should be a bare list of names
 * without a full stop.
 */
const NEEDS_PYTHON = [
  '这里需要带有 {packages} 的 Python。可以下载，较新的 ComfyUI 也自带它们。',
  'This needs a Python with {packages}. It can be fetched, and a recent ComfyUI brings it.',
] as const;

/** Cutting out, mending and composing pictures on this machine. */
export const PICTURE_TOOL_MESSAGES: MessageTable = {
  image_tool_python_required: [
    '图片工具的程序文件缺失，请重新安装 Fabrio。',
    'The program for pictures is missing. Install Fabrio again.',
  ],
  subject_model_missing: [
    '自动抠图需要一个识别主体的模型。',
    'Finding the subject of a picture needs a model first.',
  ],
  object_matte_product_file_missing: [
    '按标记抠出对象需要两个模型：一个选出对象，一个细化边缘。',
    'Cutting an object out by your marks needs two models: one selects it, one refines its edge.',
  ],
  image_layer_grounding_file_missing: [
    '逐个拆出元素需要能找到它们的模型。',
    'Taking a picture apart into its elements needs the models that find them.',
  ],
  picture_model_incomplete: [
    '抠图模型的文件不完整，或与 ComfyUI 的版本不符。请更新 ComfyUI，或重新下载模型。',
    'The model is incomplete, or doesn’t go with this version of ComfyUI. Update ComfyUI, or fetch the model again.',
  ],
  picture_model_out_of_memory: [
    '内存不足，模型没有完成，原图未改变。请关闭其他程序后重试。',
    'There was not enough memory for the model. The picture is unchanged: close other programs and try again.',
  ],
  picture_model_failed: [
    '模型没有完成这次处理，原图未改变，请重试。',
    'The model did not finish. The picture is unchanged: try again.',
  ],
  object_matte_runtime_unavailable: NEEDS_PYTHON,
  image_layer_runtime_unavailable: NEEDS_PYTHON,
  image_tool_failed: [
    '图片处理失败，请检查图片是否完整，以及所需模型是否已安装。',
    'The picture could not be changed. Check that it is whole, and that its model is installed.',
  ],
  image_tool_size_unsupported: ['图片过大，无法处理。', 'The picture is too large for this tool.'],
  image_repair_model_required: REPAIR_MODEL_MISSING,
  image_repair_model_undeclared: REPAIR_MODEL_MISSING,
  panorama_shape_required: [
    '极区修补需要 2:1 的全景图片。',
    'Only a panorama that is twice as wide as high has poles to mend.',
  ],
  panorama_projection_required: [
    '请先将全景投影组件（panorama-repair）放入 ComfyUI 文件夹。',
    'Put the folder “panorama-repair” into the folder of ComfyUI first.',
  ],
  panorama_repair_busy: [
    '此素材正在处理，请等待完成。',
    'This is being worked on already. Wait until it is done.',
  ],
  cell_picture_size_differs: [
    '替换图片须为 {wanted}，所选图片为 {chosen}。',
    'The picture for this cell has to be {wanted}. The chosen one is {chosen}.',
  ],
  pictures_unsaved: RESULT_UNSAVED,
  subtitles_unsaved: RESULT_UNSAVED,
  drawing_film_unsaved: RESULT_UNSAVED,
  transcript_unsaved: RESULT_UNSAVED,
  pictures_kept: RESULT_KEPT,
  subtitles_kept: RESULT_KEPT,
  media_operation_backend_unavailable: [
    '所选处理方式当前不可用，请安装后重试或选择其他方式。',
    'The chosen tool can’t do this now. Install it, or choose another.',
  ],
  image_operation_backend_required: [
    '没有能自动选用的模型或程序。请选择处理方式，或先安装。',
    'Nothing here suits every picture. Choose a method, or install a model for it first.',
  ],
  image_operation_backend_authority_required: [
    '没有可用的抠图模型或程序，请先安装。',
    'Nothing here can find the subject of a picture. Install a model for it first.',
  ],
  image_layer_no_match: [
    '没有找到要拆分的元素，请换一种描述。',
    'Nothing like that was found in the picture. Describe it in other words.',
  ],
  image_layer_output_invalid: LAYERS_UNREADABLE,
  image_layer_output_contract_mismatch: LAYERS_UNREADABLE,
  foreground_correction_source_changed: [
    '原图已更换，结果未保存，请重新操作。',
    'The picture has been replaced meanwhile. Start again.',
  ],
  foreground_correction_mask_required: MASK_CHANGED,
  foreground_correction_mask_changed: MASK_CHANGED,
  foreground_correction_mask_kind_changed: MASK_CHANGED,
  foreground_correction_mask_source_mismatch: MASK_CHANGED,
  object_matte_native_state_changed: SELECTION_CHANGED,
  object_matte_continuation_mismatch: SELECTION_CHANGED,
  object_matte_continuation_changed: SELECTION_CHANGED,
  object_matte_continuation_source_changed: SELECTION_CHANGED,
  object_matte_continuation_bytes_changed: SELECTION_CHANGED,
  object_matte_continuation_geometry_changed: SELECTION_CHANGED,
  object_matte_edge_selection_changed: SELECTION_CHANGED,
  object_matte_edge_certificate_changed: SELECTION_CHANGED,
  object_matte_edge_certificate_bytes_changed: SELECTION_CHANGED,
  object_matte_edge_certificate_invalid: SELECTION_CHANGED,
  object_matte_edge_certificate_required: SELECTION_CHANGED,
  object_matte_output_invalid: SELECTION_FAILED,
  object_matte_native_state_invalid: SELECTION_FAILED,
  object_matte_native_state_identity_invalid: SELECTION_CHANGED,
  object_matte_native_state_shape_invalid: SELECTION_FAILED,
  object_matte_native_state_values_invalid: SELECTION_FAILED,
  image_foreground_selection_incomplete: [
    '提示没有把主体与背景分开，未产出新图片。请调整提示点或选框。',
    'The hints did not part the subject from its background, so there is no new picture. Change the points or the box.',
  ],
  photoshop_mask_runtime_unavailable: PHOTOSHOP_FAILED,
  photoshop_mask_receipt_invalid: PHOTOSHOP_FAILED,
  photoshop_mask_output_missing: PHOTOSHOP_FAILED,
  photoshop_device_processing_required: [
    '请在 Photoshop 的“图像处理”首选项中，将“选择主体”设为“设备”。',
    'Set “Select Subject” to “Device” in Photoshop’s preferences for image processing.',
  ],
  see_through_whole_image_required: [
    '角色分层会拆分整张图。要拆分指定元素，请选择逐元素图层。',
    'This takes a whole character apart. To split off single things, choose the layers of elements.',
  ],
  see_through_character_not_found: [
    '没有找到角色的头部。请使用单个动漫角色的图片。',
    'No character was found. This needs the picture of a single anime character.',
  ],
  see_through_execution_failed: [
    '角色分层失败，原图未改变。',
    'The character could not be taken apart. The picture is unchanged.',
  ],
  see_through_output_invalid: LAYERS_UNREADABLE,
  IMAGE_GRID_SPLIT_DIMENSIONS_INVALID: [
    '图片太小，无法切成这么多份，请减少行数或列数。',
    'The picture is too small for so many parts. Choose fewer rows or columns.',
  ],
  region_words_missing: ['请写下标记的部分要改成什么。', 'Write what should change in the marked part.'],
  IMAGE_PROCESSING_SETTINGS_INVALID: SETTINGS_INVALID,
  NATIVE_IMAGE_ACTION_SETTINGS_INVALID: SETTINGS_INVALID,
};
