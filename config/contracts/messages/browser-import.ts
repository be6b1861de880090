/*
 * Words, in Chinese and English, for what can happen to a piece of a web page between the browser
 * extension and the canvas: waiting for approval, pairing, checking the request, fetching the
 * medium and placing it. Many technical codes fall together into four shared sentences, chosen by
 * what the reader can do next. The limits of 20 waiting pieces and 12,000 characters are only text
 * here and must follow the checks that apply them.
 */
import type { MessageTable, Sentence } from './message-table.ts';

/**
 * Covers both timeouts, a failed DNS lookup and too many redirects, where trying again may help. A
 * site that does answer with 403 or 404 has its own entry, since the network isn't at fault then.
 */
const UNREACHED: Sentence = [
  '无法连接素材所在的网站，请检查网络后重试。',
  'The site of this medium can’t be reached. Check the network and try again.',
];
/**
 * Offers no retry, because the address was refused on purpose. The proxy code shares it, so the
 * reader sees the same words whichever of the two address checks refused.
 */
const BLOCKED: Sentence = [
  '该地址指向本机或内部网络，已阻止访问。',
  'This address leads into a private network, so it is not opened.',
];
/**
 * For requests that can't be used as they came: a wrong form, too large, or a bad source address.
 * An unsupported protocol version is kept apart, as sending again would not help until the
 * extension is updated.
 */
const UNKNOWN_LINK: Sentence = [
  '导入链接无效，请从浏览器重新发送。',
  'This link can’t be read. Send it from the browser again.',
];
/**
 * Here the site did answer, but with the wrong type, damaged, empty or partial bytes, or an
 * encoding that isn't supported. A medium that is merely too large has its own words.
 */
const UNREADABLE: Sentence = [
  '下载的内容不是可用的素材。',
  'What the site sent is no medium that can be used.',
];

/** Pieces of web pages on their way onto the canvas. */
export const BROWSER_IMPORT_MESSAGES: MessageTable = {
  BROWSER_IMPORT_NOT_AUTHORIZED: [
    '这项内容已不在等待列表中，请从浏览器重新发送。',
    'This is no longer waiting. Send it from the browser again.',
  ],
  BROWSER_IMPORT_APPROVAL_INVALID: [
    '画布还没有准备好，请稍后重试。',
    'The canvas is not ready yet. Try again in a moment.',
  ],
  BROWSER_IMPORT_ALREADY_IMPORTING: ['这项内容正在写入画布。', 'This is being put on the canvas already.'],
  BROWSER_IMPORT_CANCELLED: ['已取消导入。', 'The import was cancelled.'],
  BROWSER_IMPORT_POSITION_UNAVAILABLE: [
    '画布上没有空位，请换一个位置后重试。',
    'There is no free place here. Move the view and try again.',
  ],
  BROWSER_IMPORT_NODE_EXISTS: ['这段文字已在画布上。', 'This text is on the canvas already.'],
  BROWSER_IMPORT_QUEUE_FULL: [
    '等待导入的内容已满 20 项，请先处理。',
    '20 pieces are waiting already. Take or reject some first.',
  ],
  BROWSER_IMPORT_AUTHORITY_UNAVAILABLE: [
    '项目还没有准备好，请稍后重试。',
    'The projects are not ready yet. Try again in a moment.',
  ],
  BROWSER_IMPORT_PAIRING_UNAVAILABLE: [
    '只能在主窗口中配对浏览器扩展。',
    'Pair the browser extension in the main window.',
  ],
  BROWSER_IMPORT_PAIRING_KEY_INVALID: [
    '配对密钥文件已损坏，请删除后重新配对。',
    'The pairing key is damaged. Delete its file and pair again.',
  ],

  BROWSER_IMPORT_PROTOCOL_INVALID: UNKNOWN_LINK,
  BROWSER_IMPORT_REQUEST_TOO_LARGE: UNKNOWN_LINK,
  BROWSER_IMPORT_SOURCE_URL_INVALID: UNKNOWN_LINK,
  BROWSER_IMPORT_PROTOCOL_VERSION_UNSUPPORTED: [
    '浏览器扩展的版本不受支持，请更新。',
    'This version of the browser extension is not known. Update it.',
  ],
  BROWSER_IMPORT_TEXT_SIZE_INVALID: [
    '所选文字为空或超过 12000 个字符。',
    'The text is empty or has over 12,000 characters.',
  ],

  BROWSER_IMPORT_PREVIEW_RANGE_INVALID: [
    '所选片段超出视频范围。',
    'The part that was chosen lies outside the video.',
  ],
  BROWSER_IMPORT_PREVIEW_SOURCE_INVALID: [
    '该网站的视频不能截取片段。',
    'Parts of videos from this site can’t be cut out.',
  ],
  BROWSER_IMPORT_HLS_UNSUPPORTED: [
    '该视频流已加密或正在直播，无法导入。',
    'This stream is encrypted or live, so it can’t be imported.',
  ],
  BROWSER_IMPORT_MEDIA_TYPE_MISMATCH: UNREADABLE,
  BROWSER_IMPORT_MEDIA_BYTES_INVALID: UNREADABLE,
  BROWSER_IMPORT_MEDIA_EMPTY: UNREADABLE,
  BROWSER_IMPORT_MEDIA_PARTIAL: UNREADABLE,
  BROWSER_IMPORT_CONTENT_ENCODING_UNSUPPORTED: UNREADABLE,
  BROWSER_IMPORT_MEDIA_TOO_LARGE: ['素材过大，无法导入。', 'This medium is too large to be imported.'],
  BROWSER_IMPORT_MEDIA_TIMEOUT: UNREACHED,
  BROWSER_IMPORT_MEDIA_CONNECT_TIMEOUT: UNREACHED,
  BROWSER_IMPORT_DNS_UNAVAILABLE: UNREACHED,
  BROWSER_IMPORT_TOO_MANY_REDIRECTS: UNREACHED,
  BROWSER_IMPORT_MEDIA_URL_INVALID: ['素材地址无效。', 'The address of this medium is not valid.'],
  BROWSER_IMPORT_PRIVATE_ADDRESS_BLOCKED: BLOCKED,
  BROWSER_IMPORT_PROXY_DNS_ADDRESS_BLOCKED: BLOCKED,
  BROWSER_IMPORT_MEDIA_HTTP_403: [
    '网站拒绝提供该素材，请在浏览器中登录后重新发送。',
    'The site does not hand this medium out. Sign in there and send it again.',
  ],
  BROWSER_IMPORT_MEDIA_HTTP_404: ['该素材已不在网站上。', 'This medium is no longer on the site.'],
  page_reader_missing: [
    '从视频网站取得视频，需要一个会随网站更新的小程序（yt-dlp）。',
    'Videos of video sites need a small program that changes with these sites (yt-dlp).',
  ],
  page_reader_old: [
    '没能取得视频。读取视频网站的程序有一段时间没有更新了。',
    'The video could not be had. What reads video sites has not been renewed for a while.',
  ],
  PUBLIC_VIDEO_PLATFORM_UNAVAILABLE: [
    '无法从该网页取得视频，请检查网络后重试。',
    'This page did not hand out its video. Check the network and try again.',
  ],
};
