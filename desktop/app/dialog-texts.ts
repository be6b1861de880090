// What the host says to people, in the language of the window that it stands over, or else in that of the user
// (user-language.ts); in Chinese while none is known.
import type { Language, Sentence } from '../../config/contracts/messages/message-table.ts';
import type { DialogTexts } from '../runtime/desktop-runtime.ts';

/**
 * Only the language matters, so a window fits as well as the user's own language setting, and so
 * does nothing at all.
 */
export type Speaking = { readonly language?: string } | null | undefined;

/**
 * Compares the beginning, in lower case only: "en" and "en-GB" give English, while "zh-CN", "fr",
 * "EN" and a missing language all give Chinese.
 */
export const languageOf = (window: Speaking): Language => (window?.language?.startsWith('en') ? 'en' : 'zh');

/**
 * The pair holds Chinese first, then English; swapping them would turn every text around. With
 * ['退出', 'Quit'], a window of "en-US" gets "Quit" and null gets "退出".
 */
export const saidOver = (window: Speaking, [zh, en]: Sentence): string =>
  languageOf(window) === 'en' ? en : zh;

/** The words on file dialogs. */
export const DIALOG_TEXTS: Readonly<Record<Language, DialogTexts>> = {
  zh: {
    language: 'zh-CN',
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
  },
  en: {
    language: 'en',
    cancel: 'Cancel',
    open: 'Open',
    save: 'Save',
    choose: 'Choose this folder',
    fileName: 'File name',
    allFiles: 'All files',
    up: 'Up one folder',
    newFolder: 'New folder',
    newFolderName: 'New folder',
    create: 'Create',
    replace: 'Replace',
    replaceQuestion: '“{name}” is there already. Replace it?',
    emptyFolder: 'Nothing to choose here',
    columns: { name: 'Name', modified: 'Modified', size: 'Size' },
    places: {
      home: 'Home',
      desktop: 'Desktop',
      documents: 'Documents',
      downloads: 'Downloads',
      music: 'Music',
      pictures: 'Pictures',
      videos: 'Videos',
      computer: 'Computer',
    },
  },
};
