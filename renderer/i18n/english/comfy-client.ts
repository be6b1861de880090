/** What the page says when a ComfyUI doesn't do what it is asked. */
export const COMFY_CLIENT_ENGLISH: Readonly<Record<string, string>> = {
  'ComfyUI prompt ID 无效': 'This is no task of ComfyUI.',
  'ComfyUI 全局 interrupt 无法安全定位当前任务':
    'ComfyUI works on several tasks, and would stop another one as well.',
  'ComfyUI 目标任务已不在可取消队列中，请通过 history 重新同步':
    'The task is in ComfyUI’s queue no more. Look for its result.',
  '连续镜头只能承接 ComfyUI history 返回的真实图片尾帧':
    'A shot can go on only from a last frame that ComfyUI has saved as a picture.',
  '上一镜尾帧文件无效或超过 128MB 限制': 'The last frame of the shot before is empty, or larger than 128 MB.',
  'ComfyUI API prompt 必须是对象': 'This is no workflow of ComfyUI.',
  'ComfyUI 返回了不安全的尾帧文件名': 'ComfyUI has stored the last frame under an unsafe name.',
  'ComfyUI 返回了不安全的尾帧目录': 'ComfyUI has stored the last frame in an unsafe folder.',
  '请选择 Fabrio生成模型；适配器不能执行 ComfyUI 工作流。':
    'Choose a model of Fabrio. Adapters can’t run workflows of ComfyUI.',
  'ComfyUI 上传图片无效': 'This is no picture that ComfyUI could take.',
  '远程 ComfyUI 上传图片超过 12MB': 'A ComfyUI on another machine takes pictures of at most 12 MB.',
};
