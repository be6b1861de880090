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

  文件: 'File',
  下载文件: 'Download file',
  转为表格: 'Turn into a table',
  选择文件: 'Choose a file',
  '仅显示开头部分，可下载后查看全文。': 'Only the beginning is shown. Download the file to read all of it.',

  压缩包目录: 'archive',
  '等待项目文件就绪…': 'Waiting for the file…',
  '正在读取压缩包目录…': 'Reading the archive…',
  '压缩包过大，未在画布内展开目录，可下载后查看。':
    'This archive is too large to be listed here. Download it to look inside.',
  '无法读取压缩包目录。': 'This archive can’t be read.',
  '压缩包为空。': 'This archive is empty.',
  '名称（{count} 项）': 'Name ({count} items)',
  大小: 'Size',

  表格: 'Table',
  单元格: 'Cell',
  添加行: 'Add row',
  添加列: 'Add column',
  删除行: 'Delete row',
  删除列: 'Delete column',
  '列 {number}': 'Column {number}',
  从文件读取表格: 'Read table from a file',

  生成占位: 'Result to come',
  '生成中…': 'Generating…',
  生成结果已就绪: 'The result is ready',
  生成结果无效: 'There is no usable result',
  '目标：{type} · 保留 node ID / 位置 / 尺寸': 'Becomes: {type}, in the same place and size',
  原位替换为真实节点: 'Put the result here',
  '物化中…': 'Putting it here…',
  '占位节点已保留，可安全重试': 'Nothing is lost. You can try again.',
  '交给 Agent 重试': 'Let the agent try again',

  '请选择图片文件。': 'Choose a picture.',
  '请选择视频文件。': 'Choose a film.',
  '请选择音频文件。': 'Choose a sound.',
  '请选择 GLB 或 GLTF 模型文件。': 'Choose a GLB or GLTF model.',
};
