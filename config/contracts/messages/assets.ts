/*
 * Holds the sentences for files that enter a project and for the assets made of them: notices of
 * success, progress lines and refusals, each in Chinese and then English. Some entries are frames
 * with a {reason}, into which a caller can put a further sentence; others are complete and stand
 * under an error code. Sizes and counts are written into the words and enforce nothing, so a limit
 * changed where it is checked must be changed here as well, in both languages. Limits differ by
 * route: 100 files for one import but 30 for one upload, and 4 GB for an import but 32 MB through
 * a browser.
 */
import type { MessageTable, Sentence } from './message-table.ts';

/**
 * Used for four codes, among them file_path_outside_project and file_reparse_point_denied. Those
 * two are refusals of a path and not proof that a file is absent, yet the reader learns only that
 * the file can't be had and should be linked anew; the code keeps the difference. Entries with
 * other advice stay apart: asset_file_unavailable says to delete the asset and import it again,
 * and asset_trash_file_unavailable concerns an asset that was already deleted, where there is
 * nothing left to link.
 */
const FILE_GONE: Sentence = [
  '找不到素材文件，请重新链接。',
  'The file of this asset is gone. Link it to another one.',
];
/**
 * Serves asset_import_identity_exists and EMPTY_MEDIA_REPLACEMENT_TARGET_INVALID, which both end
 * in the advice to choose an empty card. A card that has vanished is another case:
 * asset_import_replace_target_missing says so, since looking for an empty card in its place would
 * not explain what happened to the first.
 */
const NODE_TAKEN: Sentence = [
  '目标节点已有内容，请选择空节点。',
  'That card shows something already. Choose an empty one.',
];
/**
 * Means that the asset itself is gone, not merely its file. That is why it offers no linking,
 * unlike FILE_GONE: without an asset there is nothing that a new file could be linked to. Only
 * asset_not_found uses it.
 */
const ASSET_GONE: Sentence = ['素材不存在或已删除。', 'This asset is gone.'];
/**
 * For a model file that isn't recognised, under asset_owned_import_model_invalid. A model that is
 * readable but points to further files gets asset_owned_import_model_external instead, because
 * exporting it as a single file helps there and would not help here.
 */
const MODEL_UNREADABLE: Sentence = ['无法识别这个 3D 模型文件。', 'This is no 3D model that can be shown.'];

/**
 * Joins five codes: three for a probe that fails or finds no valid stream, and two for generated
 * media of the wrong kind or format. Trying again with the same file isn't suggested, only another
 * file. It is a whole sentence with its own full stop, so it also fits a frame:
 * asset_import_failed with this as its {reason} would read “Nothing was imported. This file can’t
 * be read as a picture, video or sound. Choose another one.” Keep that form when rewording. A
 * relink that can't read the length has asset_relink_probe_unavailable, which points to FFmpeg as
 * well.
 */
const NO_MEDIUM: Sentence = [
  '文件无法作为媒体读取。请换一个文件。',
  'This file can’t be read as a picture, video or sound. Choose another one.',
];

/** Files on their way into a project, and the assets that they become. */
export const ASSET_MESSAGES: MessageTable = {
  card_deleted: ['已删除节点', 'Card deleted'],
  cards_deleted: ['已删除 {count} 个节点', '{count} cards deleted'],
  asset_placed: ['文件已放到画布上', 'The file is on the canvas'],
  assets_placed: ['{count} 个文件已放到画布上', '{count} files are on the canvas'],
  pictures_damaged: [
    '图片已损坏，只能显示可以读取的部分：{names}',
    'Damaged, and shown only as far as it can be read: {names}',
  ],
  assets_importing: ['正在导入 {count} 个文件…', 'Importing files: {count}…'],
  asset_catalog_unavailable: ['无法读取项目资产，请重试', 'The assets can’t be read. Try again.'],
  cards_exported_in_part: [
    '已导出到下载文件夹：{name}。{count} 个节点没有文件，未包含。',
    'In your downloads now: {name}. Cards without a file stay here: {count}.',
  ],
  card_file_unreadable: [
    '“{name}”无法读取，没有下载任何文件。{reason}',
    '“{name}” can’t be read, so nothing was downloaded. {reason}',
  ],
  asset_import_failed: ['素材导入失败：{reason}', 'Nothing was imported. {reason}'],
  sound_not_saved: ['音频尚未写入项目。{reason}', 'The sound was not saved. {reason}'],
  assets_refused: ['{count} 个文件没有导入：{names}。{reason}', 'Not imported: {count} ({names}). {reason}'],
  asset_not_deleted: ['“{label}”未删除，请重试', '“{label}” was not deleted. Try again.'],
  media_upload_failed: ['媒体上传失败：{reason}', 'The file was not taken in. {reason}'],
  assets_partly_deleted: ['已删除 {count} 项；{reason}', 'Deleted {count}; {reason}'],
  asset_visibility_failed: ['素材可见性修改失败：{reason}', 'This could not be hidden or shown. {reason}'],
  asset_visibility_unavailable: [
    '项目权威服务不可用，未修改素材可见性。',
    'The project can’t be reached now.',
  ],
  asset_hiding_failed: ['素材隐藏失败，请稍后重试。', 'Not everything was hidden. Try again later.'],
  asset_reveal_failed: ['定位文件失败：{reason}', 'The file can’t be shown. {reason}'],
  asset_relinked: ['“{label}”现在使用文件“{name}”。', '“{label}” now uses the file “{name}”.'],
  asset_relink_failed: ['重链失败：{reason}', 'The file was not taken. {reason}'],
  asset_metadata_failed: ['素材信息保存失败：{reason}', 'What you wrote was not saved. {reason}'],
  asset_metadata_invalid: [
    '名称不能为空，标签最多 30 个，每个不超过 80 字。',
    'It needs a name, and at most 30 tags of up to 80 characters.',
  ],
  asset_promotion_failed: ['素材晋升失败：{reason}', 'This could not be put on the canvas. {reason}'],
  asset_promotion_unavailable: [
    '素材不可晋升：权威服务或素材记录不可用。',
    'The project or the record of this asset can’t be reached.',
  ],
  asset_copied_to_project: ['已将“{label}”复制到“{project}”。', 'Copied “{label}” to “{project}”.'],
  asset_project_copy_unavailable: ['跨项目复制服务不可用', 'Assets can’t be copied to other projects here.'],
  ASSET_PROJECT_COPY_TARGET_INVALID: ['跨项目复制目标无效', 'Choose another project and a name.'],
  ASSET_PROJECT_COPY_SOURCE_MISSING: FILE_GONE,
  ASSET_PROJECT_OVERWRITE_UNAVAILABLE: [
    '当前环境不能替换已有素材，请选择两个都保留。',
    'The other one can’t be replaced from here. Keep both.',
  ],
  ASSET_COPY_NAME_EXHAUSTED: [
    '同名素材过多，请换一个名称。',
    'Too many share this name. Choose another one.',
  ],
  import_outcome_unknown: [
    '服务没有回应，文件可能已经导入。请重新连接并查看画布，再决定是否重新导入。',
    'No answer came, but the files may be in. Reconnect and look at the canvas before you import them again.',
  ],
  asset_import_source_missing: ['找不到要导入的文件。', 'The file to import is gone.'],
  asset_import_size_invalid: [
    '文件为空或超过 4 GB，无法导入。',
    'The file is empty or larger than 4 GB and can’t be imported.',
  ],
  asset_import_extension_invalid: ['不支持这种文件格式。', 'This kind of file can’t be imported here.'],
  asset_import_photo_unreadable: [
    '照片无法打开，可能已损坏。如果在别处能看到它，请存为 JPEG 后再添加。',
    'This photo can’t be opened and may be damaged. If you can see it elsewhere, save it as JPEG and add that.',
  ],
  asset_import_drawing_endless: [
    '这个 SVG 图形无法显示：它不断重复自身的内容，会让窗口停止响应。',
    'This SVG drawing can’t be shown: it repeats its own parts without end, and the window would stand still.',
  ],
  asset_import_batch_invalid: ['一次最多导入 100 个文件。', 'Import up to 100 files at once.'],
  asset_import_identity_exists: NODE_TAKEN,
  EMPTY_MEDIA_REPLACEMENT_TARGET_INVALID: NODE_TAKEN,
  asset_import_replace_target_missing: ['目标节点已不在画布上。', 'That card is no longer on the canvas.'],
  upload_size_invalid: ['文件为空或过大，无法上传。', 'The file is empty or too large to upload.'],
  upload_too_large_for_browser: [
    '浏览器中每个文件最多 32 MB。更大的文件请在桌面应用中导入。',
    'A browser uploads files of up to 32 MB. Import larger ones in the desktop application.',
  ],
  upload_commit_items_invalid: ['一次最多上传 30 个文件。', 'Upload up to 30 files at once.'],
  upload_staging_file_invalid: [
    '上传的文件已失效，请重新上传。',
    'The upload is no longer there. Upload it again.',
  ],
  file_name_invalid: ['文件名无效，请换一个名称。', 'This can’t be a file name. Choose another one.'],
  file_target_exists: ['已有同名文件，无法恢复。', 'Another file has this name now, so it can’t come back.'],
  file_content_changed: [
    '文件已被修改，请重新打开后再编辑。',
    'The file has changed. Open it again before you edit it.',
  ],
  file_text_size_invalid: ['文本文件超过 2 MB，无法打开。', 'Texts of more than 2 MB can’t be opened.'],
  file_text_encoding_invalid: [
    '文件不是 UTF-8 编码，在此编辑会损坏文字。请另存为 UTF-8 后重新导入。',
    'This file isn’t written in UTF-8, and editing it here would damage its letters. Save it as UTF-8 and import it again.',
  ],
  file_path_outside_project: FILE_GONE,
  file_reparse_point_denied: FILE_GONE,
  asset_file_unavailable: [
    '该素材的文件已不在本地磁盘上，可以删除这条记录后重新导入。',
    'The file of this asset is no longer on this computer. Delete the asset and import it again.',
  ],
  PROJECT_ASSET_NOT_AVAILABLE: [
    '找不到该素材文件，它可能已被移动或删除。',
    'The file of this asset can’t be found. It may have been moved or deleted.',
  ],
  asset_artifact_unavailable: FILE_GONE,
  asset_trash_file_unavailable: [
    '已删除素材的文件已被清理，无法恢复，请重新导入。',
    'The file of this deleted asset was cleared away. Import it again.',
  ],
  model_camera_invalid: [
    '三维预览机位无效，请复位视角后再生成。',
    'The camera of the 3D preview is not valid. Reset the view, then try again.',
  ],
  asset_not_found: ASSET_GONE,
  asset_not_promotable: ['素材尚未就绪。', 'This asset is not ready yet.'],
  asset_hidden: ['素材已隐藏，请先恢复显示。', 'This asset is hidden. Show it first.'],
  asset_already_promoted: ['素材已在画布上。', 'This asset is on the canvas already.'],
  asset_relink_probe_unavailable: [
    '无法读取音视频信息，请检查 FFmpeg 与文件。',
    'The length of the file can’t be read. Check FFmpeg and the file.',
  ],
  asset_folder_name_invalid: ['请输入 1 到 80 个字的名称。', 'Give a name of 1 to 80 characters.'],
  asset_folder_not_found: ['素材文件夹已不存在。', 'This folder is gone.'],
  asset_owned_import_file_unavailable: ['找不到要导入的文件。', 'The file to import is gone.'],
  asset_owned_import_file_changed: [
    '文件正在被修改，请稍后重试。',
    'The file is being changed. Try again in a moment.',
  ],
  asset_owned_import_size_invalid: ['文件为空或超过 100 MB。', 'The file is empty or larger than 100 MB.'],
  asset_owned_import_model_invalid: MODEL_UNREADABLE,
  asset_owned_import_model_external: [
    '模型引用了外部文件，请导出为单个文件。',
    'The model needs other files. Export it as a single one.',
  ],
  asset_owned_import_canvas_locked: ['画布已锁定。', 'The canvas is locked.'],
  PROJECT_ASSET_SIZE_INVALID: [
    '文件的大小与记录不符。请重新导入。',
    'The size of this file is not the one on record. Import it again.',
  ],
  PROJECT_ASSET_SIZE_LIMIT: [
    '文件太大，无法在此处读取。请使用桌面应用。',
    'The file is too large to be read here. Use the desktop application.',
  ],
  PROJECT_ASSET_STREAM_UNAVAILABLE: [
    '当前环境无法读取文件，请使用桌面应用。',
    'Files can’t be read here. Use the desktop application.',
  ],
  asset_join_problem: [
    '素材没有全部归入。请检查后重试。',
    'Not all assets could be joined. Look at them and try again.',
  ],
  asset_owned_import_media_probe_failed: NO_MEDIUM,
  media_probe_failed: NO_MEDIUM,
  media_probe_stream_invalid: NO_MEDIUM,
  generated_media_kind_mismatch: NO_MEDIUM,
  generated_media_format_unsupported: NO_MEDIUM,
};
