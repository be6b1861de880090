/** What the tools for films, sounds, drawings and pictures say when they can't do what was asked. */
export const MEDIA_REFUSALS_ENGLISH: Readonly<Record<string, string>> = {
  '绘图动画：导出格式应为 MP4 或透明 MOV。': 'Drawing: its film is an MP4, or a transparent MOV.',
  '该动画正在导出，请等待原任务结束。': 'This film is being made already. Wait until it is done.',

  '极区配方记录无效，禁止重新推理。':
    'The record of the earlier repair is damaged. Nothing is written over it.',
  '历史极区几何记录无效，禁止重新推理。':
    'The record of the earlier repair is damaged. Nothing is written over it.',
  '历史极区记录无效。': 'The record of the earlier repair is damaged.',
  '水印源素材尺寸无效。': 'The size of this picture or film can’t be read.',
  '请同时设置 0 至 100 范围内的水印水平和垂直位置。':
    'Give the watermark both places, each between 0 and 100.',

  '此清晰度没有可执行的像素尺寸，请选择 1K、2K、4K 或 8K，并以当前模型的尺寸预检为准。':
    'The model doesn’t know this resolution. Choose 1K, 2K, 4K or 8K.',
  '图片局部编辑需要一个明确的最终图片输出。': 'The workflow has to return exactly one picture.',
  '图片蒙版动作无效。': 'This picture tool takes no marked area.',
  '图片区域蒙版输入无效。': 'The marked area can’t be read. Mark it again.',
  '转换后的图片超过当前模型输入上限。': 'The picture is too large for this model.',
  '标记参考图超过当前模型输入上限。': 'The marked picture is too large for this model.',
  '图片标记来源已变化，请重新选择原图。': 'The marked picture has changed. Choose it again.',
  '图片编辑动作与蒙版配方不匹配，尚未开始生成。':
    'The area was marked for another tool. Mark it again; nothing has been started.',
};
