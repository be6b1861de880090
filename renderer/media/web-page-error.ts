// Why something could not be done with a web page, in words that tell what to do next.
import { callerText, failureOf } from '../../config/contracts/failure.ts';

/** The first that matches counts. */
const TEXTS: readonly [RegExp, string][] = [
  [/项目尚未准备好/, '项目正在准备，请稍后重试。'],
  [/(?:WEB_PAGE|CANVAS|PROJECT)_LOCKED(?![a-z\d_])/i, '画布编辑已锁定，请解锁后再调整或提取。'],
  [/revision_conflict|SOURCE_CHANGED|STALE/i, '网页或项目刚刚发生变化，请重新选择后再确认。'],
  [/URL_INVALID/i, '请输入有效的网页地址，例如 example.com 或 https://example.com/article。'],
  [/PRIVATE_ADDRESS|PROXY_DNS/i, '网页地址无法安全访问。请检查代理的虚拟 DNS 设置，或上传 HTML 文件。'],
  [/DNS_UNAVAILABLE|ENOTFOUND|EAI_AGAIN/i, '无法解析网页地址，请检查网络连接后重试。'],
  [
    /(?:HTTP|UPSTREAM)_(?:401|403|412|429)/i,
    '网站限制了直接读取。请在浏览器打开该网页，或上传已保存的 HTML 文件。',
  ],
  [/HTTP_|UPSTREAM_/i, '网站暂时无法读取，请检查地址后重试，或上传 HTML 文件。'],
  [/CONTENT_TYPE|html_type_invalid/i, '该地址返回的不是网页，请输入网页地址，或上传 HTML 文件。'],
  [/ECONNRESET|ECONNREFUSED|ETIMEDOUT|CERT_|TLS|fetch failed/i, '网页连接失败，请检查网络或代理后重试。'],
  [/HTML|UTF8|TEXT_SIZE|TOO_LARGE|size_invalid/i, '网页内容无效或超过大小限制，请选择较小的 HTML 文件。'],
  [/BYTES|TYPE|MEDIA/i, '所选元素没有可读取的媒体文件，未创建节点。'],
  [/UNAVAILABLE|NOT_FOUND|asset_not_found/i, '网页源文件暂时无法读取，请重新加载或重新导入。'],
  [/TIMEOUT|AbortError/i, '读取网页超时，请重试。'],
  [/ELEMENT|SELECTION|QUEUE/i, '所选内容已失效或暂时无法读取，请重新选择。'],
];
const OTHERWISE = '操作未完成，请重新加载网页后再试。';

/** Translate it where it is shown. */
export function webPageErrorMessage(error: unknown): string {
  const failed = failureOf(error);
  const said = `${failed.code} ${callerText(failed)}`;
  return TEXTS.find(([pattern]) => pattern.test(said))?.[1] ?? OTHERWISE;
}
