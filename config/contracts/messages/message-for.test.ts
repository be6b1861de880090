/*
 * Runs messageFor over errors, answers, bare strings and nested failures, then checks the tables
 * it reads from. The second test guards what the lookup can't notice: a map built from tables with
 * a repeated code keeps the last entry without complaint.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failure, refusal } from '../failure.ts';
import { MESSAGE_TABLES, messageFor } from './message-for.ts';

test('a failure is told in either language, however it came, and codes never reach the screen', () => {
  const system = Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
  const notMade = '操作未能完成，请重试。';
  // The English text is optional; a row without it checks the Chinese only.
  const cases: [given: unknown, zh: string, en?: string][] = [
    [new Error('project_not_found'), '项目已不存在。', 'The project is gone.'],
    [{ ok: false, error: 'MEDIA_PROVIDER_HTTP_401' }, '密钥无效或已过期，请在设置中更新。'],
    [Object.assign(new Error('incorrect header check'), { code: 'Z_DATA_ERROR' }), '数据已损坏，无法读取。'],
    ['CHILD_EXIT', 'ComfyUI 启动后退出了，请检查它的安装和启动参数。'],
    [new Error('audio_clone_path_must_be_absolute:python'), '请填写 Python 和模型目录的完整路径。'],
    [
      new Error('EXTERNAL_COMFY_UNAVAILABLE'),
      'ComfyUI 没有运行，请先启动它。',
      'ComfyUI isn’t running. Start it first.',
    ],
    [
      failure('COMFY_ACCELERATOR_INSPECTION_FAILED', { detail: 103 }),
      'ComfyUI 无法启动，请检查它的文件夹和 Python。',
    ],
    [new Error('comfy_http_401'), 'ComfyUI 拒绝了访问，请检查设置中的反向代理凭据。'],
    [refusal(system), '磁盘空间不足，请释放空间后重试。', 'The disk is full. Make room and try again.'],
    [
      new DOMException('The operation was aborted due to timeout', 'TimeoutError'),
      '服务没有及时响应，请稍后重试。',
      'The service did not answer in time. Try again in a moment.',
    ],
    ["Error invoking remote method 'x': Error: comfy_output_missing", 'ComfyUI 没有产生结果，请检查工作流。'],
    [
      failure('canvas_write_failed_because', { reason: failure('project_not_found') }),
      '当前画布写入失败，修改仍保留。原因：项目已不存在。',
      'The canvas could not be saved. Your changes are kept. The reason: The project is gone.',
    ],
    [
      failure('MODEL_PRODUCT_PREPARATION_REQUIRED', { reason: failure('clip_model_required') }),
      '请先为这个镜头选择视频模型。',
    ],
    // What a service said itself is shown, unless it holds a code.
    [{ ok: false, error: '素材 my_clip.mp4 无法读取', code: 'X_1' }, '素材 my_clip.mp4 无法读取'],
    ['UNHEARD_OF_CODE', notMade, 'That did not work. Try again.'],
    ['任务失败（unheard_of_code）', notMade],
    ['', notMade],
    [null, notMade],
  ];
  for (const [given, zh, en] of cases) {
    assert.equal(messageFor(given, 'zh'), zh);
    if (en) assert.equal(messageFor(given, 'en'), en);
  }
});

test('a code has one sentence, with the same values in both languages', () => {
  // Sorted, because word order differs between the languages: tracked_object_lost names {seconds}
  // first in Chinese and {label} first in English, yet both give ['{label}', '{seconds}']. A
  // sentence without places gives undefined on both sides, which is equal too.
  const places = (text: string) => text.match(/\{\w+\}/g)?.toSorted();
  const codes = MESSAGE_TABLES.flatMap(Object.keys);
  // The Set drops repeats, so a code that stands twice makes the second list shorter.
  assert.deepEqual(codes, [...new Set(codes)]);
  for (const [zh, en] of MESSAGE_TABLES.flatMap((table) => Object.values(table))) {
    // The Chinese sentence is passed as the message, to show which entry failed.
    assert.deepEqual(places(zh), places(en), zh);
    assert.doesNotMatch(en, /[\u4e00-\u9fff]/);
  }
});
