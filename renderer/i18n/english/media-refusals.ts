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
};
