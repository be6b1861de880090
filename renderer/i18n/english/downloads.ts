/** Texts about models, tools and programs that are fetched on demand. */
export const DOWNLOADS_ENGLISH: Readonly<Record<string, string>> = {
  '下载（{size}）…': 'Get it ({size})…',
  '下载…': 'Get it…',
  等待前一个下载完成: 'Waits for the download before it',
  下载已停止: 'Stopped',
  下载未完成: 'Not finished',
  已下载: 'Downloaded',
  继续: 'Go on',
  '下载“{label}”': 'Get “{label}”',
  '同意许可并下载 {size}': 'Agree and get {size}',
  同意许可并下载: 'Agree and get it',
  '{name}：不可用于商业用途。': '{name}: not for commercial use.',
  '{name}：收入较高的公司需要另行取得许可。': '{name}: companies with large revenues need another licence.',
  '{name}：在部分国家和地区不可使用。': '{name}: may not be used in some countries.',
  '这里缺少的文件没有已知的下载地址。': 'Nobody knows where the missing files can be fetched.',
  '存放到 {folder}': 'It goes to {folder}',
  '磁盘空间不足，还需要 {room}。': 'The disk is too full: {room} more are needed.',
};
