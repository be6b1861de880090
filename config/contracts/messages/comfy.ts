import type { MessageTable } from './message-table.ts';

/** ComfyUI and its workflows. */
export const COMFY_MESSAGES: MessageTable = {
  comfy_service_not_authorized: ['请先允许连接 ComfyUI 服务。', 'Allow the connection to ComfyUI first.'],
  comfy_runtime_not_ready: [
    'ComfyUI 尚未就绪，请稍后重试。',
    'ComfyUI is not ready yet. Try again in a moment.',
  ],
  comfy_output_missing: ['ComfyUI 没有产生结果，请检查工作流。', 'ComfyUI made nothing. Check the workflow.'],
  comfy_source_asset_missing: [
    '工作流所需的素材已丢失，请重新选择。',
    'Media of this workflow is missing. Choose it again.',
  ],
};
