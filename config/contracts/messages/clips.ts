import type { MessageTable } from './message-table.ts';

/** Films that are made shot by shot. */
export const CLIP_MESSAGES: MessageTable = {
  clip_continuation_cycle: [
    '镜头「{title}」与其他镜头互相承接，无法确定先后。请断开其中一条尾帧连接。',
    'The shot “{title}” goes on from shots that go on from it. Remove one of these links.',
  ],
  clip_length_fitted: [
    '「{name}」的模型不能生成 {wished} 秒，已改为最接近的 {seconds} 秒。',
    'The model of “{name}” can’t make {wished} s. The shot is now {seconds} s long, the nearest that it can.',
  ],
  clip_order_length: ['{model} · {seconds} 秒', '{model} · {seconds} s'],
  clip_order_other_length: [
    '{model} · {seconds} 秒（不是 {wished} 秒；可选 {lengths}）',
    '{model} · {seconds} s (not {wished} s; it makes {lengths})',
  ],
  clip_predecessor_unclear: [
    '镜头「{title}」只能承接一个镜头的尾帧。',
    'The shot “{title}” can go on from the last frame of one shot only.',
  ],
  comfy_output_clip_video_missing: [
    '此工作流没有产生视频，请为镜头选择视频工作流。',
    'This workflow made no video. Choose one that does for the shot.',
  ],
  comfy_output_clip_binding_target_missing: [
    '镜头已不在画布上，视频未放入。',
    'The shot is no longer on the canvas, so its video has no place there.',
  ],
  comfy_clip_task_id_invalid: [
    '这个镜头的编号过长，无法生成。请新建一个镜头并移入内容。',
    'This shot has too long an id to be generated. Put its content into a new shot.',
  ],
};
