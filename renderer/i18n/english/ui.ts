/** The shared pieces of the page. */
export const UI_ENGLISH: Readonly<Record<string, string>> = {
  请选择: 'Choose',
  取消: 'Cancel',
  确定: 'OK',
  关闭: 'Close',
  提示: 'Notice',
};
