import type { MessageTable } from './message-table.ts';

/** Drawn animations, and the pictures in them. */
export const DRAWING_MESSAGES: MessageTable = {
  DRAWING_SCENE_INVALID: ['绘图动画：{reason}', 'Drawing: {reason}'],
  drawing_picture_too_large: [
    '动画图片不能超过 32 MB。',
    'A picture in an animation can have 32 MB at most.',
  ],
  drawing_pictures_too_many_pixels: [
    '动画图片超过 1600 万像素。',
    'The pictures of this animation have more than 16 million pixels together.',
  ],
  drawing_pictures_unreadable: ['图片读取失败。', 'The pictures can’t be read.'],
};
