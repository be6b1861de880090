/** The tools that edit a picture, in their panel and on the picture itself. */
export const IMAGE_TOOLS_ENGLISH: Readonly<Record<string, string>> = {
  '请填写有效的输出宽和高。': 'Enter a valid width and height.',
  '当前尺寸无法用于所选工作流。': 'The chosen workflow can’t make this size.',
};
