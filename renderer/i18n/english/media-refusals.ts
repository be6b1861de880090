/** What the tools for films, sounds, drawings and pictures say when they can't do what was asked. */
export const MEDIA_REFUSALS_ENGLISH: Readonly<Record<string, string>> = {
  '绘图动画：导出格式应为 MP4 或透明 MOV。': 'Drawing: its film is an MP4, or a transparent MOV.',
};
