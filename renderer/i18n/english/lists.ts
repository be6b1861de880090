/** Words that name one thing on a card, and many where they stand over a list. */
export const LISTS_ENGLISH: ReadonlyMap<string, string> = new Map(
  Object.entries({
    图像: 'Pictures',
    图片: 'Pictures',
    视频: 'Videos',
    音频: 'Sounds',
    文件: 'Files',
    主体: 'Subjects',
    输出: 'Outputs',
    连接器: 'Connectors',
    'ComfyUI 工作流': 'ComfyUI workflows',
  }),
);
