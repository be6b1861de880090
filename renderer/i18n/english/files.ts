/** Files, tables and archives as cards, and kinds of node that users declare. */
export const FILES_ENGLISH: Readonly<Record<string, string>> = {
  绘图动画: 'Drawing animation',
  '手绘分镜与关键帧动画，可编辑真实笔画':
    'Storyboards drawn by hand and keyframe animation, editable stroke by stroke',
  '使用绘图场景制作动画，可编辑每一笔。': 'Animate a drawn scene, editable stroke by stroke.',
  '3D 模型': '3D model',
  '连接参考图片，生成可预览的 3D 文件': 'Connect reference pictures to make a 3D file that can be previewed',
  '使用已连接的图片资产生成 3D 模型，不创建占位资产。':
    'Make a 3D model from the connected pictures, without placeholder assets.',
};
