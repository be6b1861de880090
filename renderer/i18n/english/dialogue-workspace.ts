/** The workspace in which a dialogue of several voices is written, cast and cut. */
export const DIALOGUE_WORKSPACE_ENGLISH: Readonly<Record<string, string>> = {
  角色一: 'Role 1',
  项目音频: 'Project sound',
  '角色或台词数量超出范围。': 'A dialogue holds 16 roles and 80 lines at most.',
  '剧本文件过大，请分场导入。': 'The file is too large. Import the script scene by scene.',
  'Word 正文过大或格式无效，请分场导入。':
    'The Word file is damaged, or its text is too large. Import the script scene by scene.',
  'Word 文件中没有可读取的正文。': 'There is no text in the Word file.',
  '无法读取 Word 正文。': 'The text of the Word file can’t be read.',
  '正文过长，请分场导入。': 'The text is too long. Import the script scene by scene.',
  '画布编排超出多人配音支持的时间范围。':
    'The group is too wide: its last parts would begin after more than 10 minutes.',
  '分组内容超出多人配音支持的剧本、素材或轨道范围。': 'The group holds more than a dialogue can take.',
};
