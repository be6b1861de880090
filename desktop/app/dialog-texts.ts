// The words on the host's message boxes and file dialogs.
import type { DialogTexts } from '../runtime/desktop-runtime.ts';

export const DIALOG_TEXTS: DialogTexts = {
  cancel: '取消',
  open: '打开',
  save: '保存',
  choose: '选择此文件夹',
  fileName: '文件名',
  allFiles: '所有文件',
  up: '上一级',
  newFolder: '新建文件夹',
  newFolderName: '新建文件夹',
  create: '创建',
  replace: '替换',
  replaceQuestion: '“{name}”已存在，要替换它吗？',
  emptyFolder: '没有可选择的内容',
  columns: { name: '名称', modified: '修改时间', size: '大小' },
  places: {
    home: '主目录',
    desktop: '桌面',
    documents: '文档',
    downloads: '下载',
    music: '音乐',
    pictures: '图片',
    videos: '视频',
    computer: '计算机',
  },
};
