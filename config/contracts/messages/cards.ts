import type { MessageTable } from './message-table.ts';

/** What a card can't take in: tables, subtitles, and kinds of node that a user declares. */
export const CARD_MESSAGES: MessageTable = {
  CUSTOM_NODE_DISABLED: [
    '已有一个功能相同但已停用的节点类型。请启用它，或修改说明。',
    'A type that does the same exists, but is switched off. Switch it on, or describe another function.',
  ],
  CUSTOM_NODE_FORMATS_REQUIRED: [
    '必须明确声明支持的文件扩展名，例如 glb、png；不能省略或使用任意格式。',
    'Name the file extensions that it works with, for example glb, png.',
  ],
  CUSTOM_NODE_FUNCTION_REQUIRED: [
    '新节点必须通过说明文本或约束说明明确声明功能。',
    'Describe what the new type does.',
  ],
  CUSTOM_NODE_IMPORT_INVALID: ['文件中没有节点类型定义', 'This file holds no kinds of card'],
  CUSTOM_NODE_NAME_REQUIRED: ['请填写节点类型名称', 'Give the type a name'],
  CUSTOM_NODE_PORT_TYPES_INVALID: [
    '端口类型无效或超过 40 个',
    'There is an unknown port type, or over 40 ports',
  ],
  subtitle_file_invalid: [
    '字幕文件无法解析，请检查其格式。',
    'These subtitles can’t be read. Check the file.',
  ],
  subtitle_text_invalid: [
    '字幕文字不能为空；分行请使用单次换行。',
    'A subtitle needs text, and no empty line within it.',
  ],
  subtitle_time_invalid: [
    '字幕结束时间须晚于开始时间，且时间不能为负数。',
    'A subtitle has to end after it begins, and can’t begin before 0.',
  ],
  table_file_header_invalid: [
    '表头无效或超过 100 列',
    'The header has an empty or too long name, or over 100 columns',
  ],
  table_file_header_missing: ['表格文件没有表头', 'This table has no header'],
  table_file_rows_invalid: [
    '行列数量不一致或内容超限',
    'A row has another number of cells than the header, or there is too much in the table',
  ],
  PLACEHOLDER_IDENTITY_REQUIRED: ['这个节点已经是成品。', 'This card holds its result already.'],
  PLACEHOLDER_NOT_FOUND: ['占位节点已被删除。', 'The placeholder was deleted.'],
  PLACEHOLDER_REPLACEMENT_NOT_READY: [
    '结果还没有完成，请稍候。',
    'The result isn’t finished yet. Wait a moment.',
  ],
  PLACEHOLDER_TARGET_UNSUPPORTED: [
    '没有能显示这个结果的节点。请更新 Fabrio 后重试。',
    'No card can show this result. Update Fabrio and try again.',
  ],
  REFERENCE_CHANGED: ['参考图片已变化。请重新选择。', 'The reference picture has changed. Choose it again.'],
  REFERENCE_UNAVAILABLE: [
    '参考图片无法读取。请重新选择。',
    'The reference picture can’t be read. Choose another one.',
  ],
  WEB_PAGE_HTML_INVALID: [
    '这个文件不是网页。请选择 HTML 文件。',
    'This file is no web page. Choose an HTML file.',
  ],
  WEB_PAGE_HTML_SIZE_INVALID: [
    '网页文件是空的或太大。请选择另一个。',
    'The web page is empty or too large. Choose another one.',
  ],
};
