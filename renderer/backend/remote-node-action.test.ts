/*
 * Plays a desktop that answers from a script, and checks how a job is submitted, watched and given
 * up. The clock moves only when the code under test rests, so long waits take no real time. One
 * test follows a job through breaks to its value; the other checks which failures keep their own
 * words and which become unknown.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RemoteNodeActionCommand } from '../../config/contracts/remote/remote-node-actions.ts';
import { remoteDesktopNodeAction } from './remote-node-action.ts';

type Answer = [status: number, body: unknown] | Error;

/** Plays the server: the first answer is for the job, the others for the looks at it. */
function desktop(...answers: Answer[]) {
  const rests: number[] = [];
  const asked: string[] = [];
  let time = 0;
  const send = async (path: string, { method = 'GET' }: RequestInit = {}) => {
    asked.push(`${method} ${path}`);
    // The DELETE after a verdict isn't part of the script, so it gets its own answer and takes
    // none from the list.
    const answer = method === 'DELETE' ? ([200, {}] as const) : answers.shift();
    if (!answer || answer instanceof Error) throw answer ?? new TypeError('fetch failed');
    const [status, body] = answer;
    return new Response(typeof body === 'string' ? body : JSON.stringify(body), { status });
  };
  const pause = async (ms: number) => {
    rests.push(ms);
    time += ms;
  };
  return { send, pause, now: () => time, rests, asked };
}

const COMMAND: RemoteNodeActionCommand = { projectId: 'a', nodeId: 'n', action: 'generate' };
const TAKEN: Answer = [202, { ok: true, requestId: 'job/1' }];
const BROKEN = new TypeError('fetch failed');

test('a job is followed through every break until the desktop has said how it went', async () => {
  let began = 0;
  const line = desktop(
    TAKEN,
    [200, { status: 'waiting' }],
    BROKEN,
    [503, { ok: false, error: 'no server' }],
    [200, { status: 'running' }],
    [502, '<html>'],
    [200, { status: 'running' }],
    [200, { status: 'succeeded', value: 7 }],
  );
  const onRunning = () => {
    began += 1;
  };
  assert.equal(await remoteDesktopNodeAction(COMMAND, { ...line, onRunning }), 7);
  assert.equal(began, 1);
  // The fourth look is the first to see running, so four rests are short; the three after it stay
  // at 1500 ms, even across the 502.
  assert.deepEqual(line.rests, [350, 350, 350, 350, 1500, 1500, 1500]);
  assert.equal(line.asked.at(-1), 'DELETE /api/remote-mobile/node-action-result?id=job%2F1');
});

test('a failure is told as the desktop put it, and what nobody knows as unknown', async () => {
  const unknown = /桌面端操作状态未知。请先核对画布和运行记录。/;
  const cases: [answers: Answer[], reason: RegExp][] = [
    [[BROKEN], unknown],
    [[[502, { ok: false, error: '上游连接失败: x' }]], unknown],
    [[[400, { ok: false, error: '桌面端正在处理其他操作，请稍后再试。' }]], /正在处理其他操作/],
    [[TAKEN, [200, { status: 'failed', error: '显存不足' }]], /显存不足/],
    [[TAKEN, [404, { status: 'failed', error: '记录已失效' }]], /记录已失效/],
    [[TAKEN, [401, { ok: false, error: '令牌无效' }]], /令牌无效/],
    [[TAKEN], unknown],
  ];
  // The last case has no answers left once the job is taken, so each look fails until the 46
  // minutes are over: 7886 rests of 350 ms on the pretended clock.
  for (const [answers, reason] of cases) {
    await assert.rejects(remoteDesktopNodeAction(COMMAND, desktop(...answers)), reason);
  }
});
