/**
 * Words and messages of the shared pieces. Where a text is put together from parts, its English part
 * carries the blank that the Chinese one does without.
 */
export const UI_ENGLISH: Readonly<Record<string, string>> = {
  '{label}预览暂不可用，原素材与设置已保留。':
    '{label}: no preview right now. The media and your settings are untouched.',
  '{label}参数无效，请检查当前设置。': '{label}: check the settings, they can’t be used as they are.',
  请选择: 'Choose',
  取消: 'Cancel',
  确定: 'OK',
  知道了: 'OK',
  关闭: 'Close',
  提示: 'Notice',
  保存: 'Save',
  删除: 'Delete ',
  复制: 'Copy',
  下载: 'Download',
  重试: 'Try again',
  这部分暂时无法显示: 'This part can’t be shown',
  这张卡片暂时无法显示: 'This card can’t be shown',
  这个创作页暂时无法显示: 'This canvas can’t be shown',
  '内容没有改动。': 'What it holds is unchanged.',
  更多: 'More',
  名称: 'Name',
  重命名: 'Rename',
  编辑: 'Edit ',
  自动: 'Automatic',
  已保存: 'Saved',
  已复制: 'Copied',
  复制失败: 'Not copied',
  '正在加载…': 'Loading',
  '正在保存…': 'Saving',
  '正在删除…': 'Deleting',
  '？': '?',

  确认删除: 'Delete',
  确认彻底删除: 'Permanently delete ',
  已选择的: 'the selected',
  项资产: 'assets',
  '删除 1 项资产': 'Delete 1 asset',

  上一页: 'Previous',
  下一页: 'Next',
  分页: ' pages',
  第: 'Page',
  // English has no word here, and an empty entry would show the Chinese one.
  页: ' ',

  减小: 'Decrease ',
  增大: 'Increase ',
  增加: ' up',
  减少: ' down',
  数值: ' value',

  已连接的节点输入: 'Connected inputs',
  '名称未保存，请点击名称重试。': 'The name was not saved. Click it to try again.',

  已停用: 'Disabled',
  运行驱动不可用: 'Driver not available',
  尚未配置: 'Not set up yet',
  缺少密钥: 'Key missing',
  运行环境不可用: 'Runtime not available',
  当前不可用: 'Not available now',
};
