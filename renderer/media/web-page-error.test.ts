/*
 * Feeds errors of several shapes, such as Error objects, plain strings and failures, to the
 * translation and checks how each sentence begins.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failure } from '../../config/contracts/failure.ts';
import { webPageErrorMessage } from './web-page-error.ts';

test('what went wrong with a page says what to do next', () => {
  // Several cases depend on the order of the patterns. The one ending in HTTP_403 also fits the
  // general HTTP_ and MEDIA patterns but has to meet the one for refusals first, while HTTP_500
  // passes that and gets the general text. The last case fits no pattern.
  const cases: [unknown, RegExp][] = [
    [new Error('web_page_canvas_locked'), /^画布编辑已锁定/],
    [{ ok: false, error: 'revision_conflict' }, /^网页或项目刚刚发生变化/],
    [new Error('web_page_source_changed'), /^网页或项目刚刚发生变化/],
    ['WEB_FETCH_URL_INVALID', /^请输入有效的网页地址，例如 \S+ 或 https:\S+。$/],
    [failure('BROWSER_IMPORT_PRIVATE_ADDRESS_BLOCKED'), /^网页地址无法安全访问/],
    ['BROWSER_IMPORT_MEDIA_HTTP_403', /^网站限制了直接读取/],
    ['BROWSER_IMPORT_MEDIA_HTTP_500', /^网站暂时无法读取/],
    [new Error('web_page_html_type_invalid'), /^该地址返回的不是网页/],
    [new Error('web_page_frame_size_invalid'), /^网页内容无效或超过大小限制/],
    [new Error('web_page_selection_unavailable'), /^网页源文件暂时无法读取/],
    [new Error('web_page_selection_importing'), /^所选内容已失效/],
    [new Error('web_page_frame_queue_full'), /^所选内容已失效/],
    [new Error('file_content_changed'), /^操作未完成/],
  ];
  for (const [error, expected] of cases) assert.match(webPageErrorMessage(error), expected);
});
