/*
 * Builds the table of sentences for every stage of an update, from reading the feed through
 * download and signature check to installation and rollback. Single codes are written out as
 * entries; groups with one remedy are spread in through the helper below. The table is one object
 * literal evaluated from top to bottom, so a code listed twice keeps the later sentence and drops
 * the earlier without a word. Placeholders such as {status} are plain text at this point and have
 * to stand in both languages under the same name.
 */
import type { MessageTable, Sentence } from './message-table.ts';

/**
 * Gives every code in the list the same sentence, by turning each into a [code, sentence] pair and
 * the pairs into an object. For example, all(['A', 'B'], s) yields { A: s, B: s }, which the
 * spread then copies into the table. An empty list yields an empty object and adds nothing; a code
 * repeated in the list ends up as one key. Since codes are plain strings, a misspelt one still
 * compiles and leaves the real code without its sentence. The pair is shared by reference, not
 * copied, so altering it through one code would alter it for the whole group. Being a const arrow
 * function, it has to stand above the table that calls it while loading.
 */
const all = (codes: readonly string[], sentence: Sentence): MessageTable =>
  Object.fromEntries(codes.map((code) => [code, sentence]));

/** How looking for a newer version, fetching it and installing it can end. Whoever asks for help names the code. */
export const UPDATE_MESSAGES: MessageTable = {
  UPDATE_FEED_NOT_CONFIGURED: [
    '此版本没有设置更新地址。',
    'This version doesn’t know where newer ones are announced.',
  ],
  UPDATE_FEED_URL_INVALID: [
    '更新地址无效，它必须以 https:// 开头（UPDATE_FEED_URL_INVALID）。',
    'The address for updates must begin with https:// (UPDATE_FEED_URL_INVALID).',
  ],
  /** The status is part of the code that callers get. */
  UPDATE_HTTP: [
    '更新服务返回了 HTTP {status}，请稍后再试。',
    'The update service answered with HTTP {status}. Try again later.',
  ],
  DESKTOP_NETWORK_REDIRECTED: [
    '更新地址转向了别处，已拒绝。',
    'The address for updates leads elsewhere, which is refused.',
  ],
  ...all(
    ['DESKTOP_NETWORK_TIMEOUT', 'DESKTOP_NETWORK_ABORTED', 'DESKTOP_NETWORK_RESPONSE_ABORTED'],
    ['更新服务没有及时回应，请稍后再试。', 'The update service didn’t answer in time. Try again later.'],
  ),
  ...all(
    [
      'RELEASE_MANIFEST_FIELDS_INVALID',
      'RELEASE_IDENTITY_MISMATCH',
      'RELEASE_VERSION_INVALID',
      'RELEASE_CHANNEL_MISMATCH',
      'RELEASE_ARTIFACT_MANIFEST_INVALID',
      'RELEASE_SIGNATURE_METADATA_INVALID',
      'UPDATE_FEED_JSON_INVALID',
    ],
    [
      '更新信息无法识别，请稍后再试。',
      'What the update service announces can’t be understood. Try again later.',
    ],
  ),
  RELEASE_ARCH_MISMATCH: [
    '此更新不适用于这台电脑的处理器。',
    'This update is for another kind of processor.',
  ],
  UPDATE_ARTIFACT_DOWNLOAD_UNAVAILABLE: [
    '此系统上不能由 Fabrio 下载更新，请自行安装新版本。',
    'Fabrio can’t update itself on this system. Install the new version yourself.',
  ],
  UPDATE_ARTIFACT_DOWNLOAD_CANCELLED: ['下载已取消。', 'The download was cancelled.'],
  ...all(
    ['UPDATE_ARTIFACT_TRANSFER_STALLED', 'UPDATE_ARTIFACT_TRANSFER_TIME_LIMIT'],
    ['下载中断，请检查网络后重试。', 'The download broke off. Check the network and try again.'],
  ),
  ...all(
    ['RELEASE_ARTIFACT_HASH_MISMATCH', 'UPDATE_ARTIFACT_TOO_LARGE', 'UPDATE_ARTIFACT_NOT_VERIFIED'],
    [
      '下载的文件与发布的安装包不一致，已删除。请重试。',
      'The file is not the announced installer, so it was removed. Try again.',
    ],
  ),
  ...all(
    ['RELEASE_SIGNATURE_INVALID', 'UPDATE_RUNTIME_SIGNATURE_INVALID'],
    [
      '更新没有此应用发布者的有效签名，已删除。',
      'The update is not signed by the maker of this application, so it was removed.',
    ],
  ),
  UPDATE_INSTALLED_PUBLISHER_UNVERIFIED: [
    '当前安装没有可信的签名，因此不能更新自身。',
    'This installation has no trusted signature, so it can’t update itself.',
  ],
  UPDATE_WINDOWS_SIGNATURE_CHECK_FAILED: [
    'Windows 未能检查签名，请重试。',
    'Windows could not check the signature. Try again.',
  ],
  ...all(
    ['UPDATE_EXTRACTOR_INTEGRITY_FAILED', 'UPDATE_INSTALLATION_LAYOUT_UNSUPPORTED'],
    [
      '当前安装不完整，请用完整安装包重新安装。',
      'Parts of this installation are missing or changed. Install the application anew.',
    ],
  ),
  UPDATE_INSTALL_CANCELLED: ['已取消安装更新。', 'The update was not installed.'],
  INSTALLED_APP_RUNNING: [
    '仍有 Fabrio 的程序在运行，更新未安装。',
    'A program of Fabrio was still running, so the update was not installed.',
  ],
  INSTALLATION_DEPLOYMENT_BUSY: ['另一个更新正在安装。', 'Another update is being installed.'],
  UPDATE_EXIT_NOT_COMPLETED: [
    'Fabrio 没有及时退出，更新未安装。',
    'Fabrio did not quit in time, so the update was not installed.',
  ],
  ...all(
    ['UPDATE_NEW_RUNTIME_EXITED_BEFORE_READY', 'UPDATE_RESTART_FAILED'],
    ['新版本未能启动，已恢复原来的版本。', 'The new version did not start, so the old one is back.'],
  ),
  UPDATE_ROLLBACK_FAILED: [
    '新版本未能启动，原来的版本也未能恢复，请重新安装。',
    'The new version did not start, and the old one could not be brought back. Install the application anew.',
  ],
  UPDATE_EXTRACTOR_FAILED: [
    '更新包无法解压。请检查磁盘空间后重试。',
    'The update could not be unpacked. Check that there is room on the disk, then try again.',
  ],
};
