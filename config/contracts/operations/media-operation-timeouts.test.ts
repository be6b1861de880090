/*
 * Pins the time limits around long media work: the budget itself, then the limits for agent tools,
 * adapter actions and bridge requests that build on it or stand beside it. Settings are handed in
 * as an object, so the environment of the process plays no part. Bridge limits are looked up in
 * the real route table, so changing the timeout of a listed route shows up here too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  adapterOperationTimeoutMs as adapter,
  agentMediaToolTimeoutMs,
  bridgeRequestTimeoutMs as bridge,
  longMediaTimeoutMs,
} from './media-operation-timeouts.ts';

/**
 * The default budget, which applies wherever no environment is given.
 */
const HOUR = 3_600_000;
/**
 * 36 characters in the form of a run id, to match the route that waits for a run.
 */
const RUN = '01234567-89ab-cdef-0123-456789abcdef';
const allowing = (value: string) => ({ FABRIO_LONG_MEDIA_TIMEOUT_MS: value });

test('one budget bounds a long operation at every level', () => {
  // An empty text becomes 0 and so counts as absent, like 'x' and '-5'. But '0.5' is above 0, so
  // it is cut to 0 and then raised to the minimum of 300_000. At the other end 99999999 is lowered
  // to four hours, 14_400_000.
  const budgets: [value: string, budget: number][] = [
    ...(['', 'x', '0', '-5'].map((value) => [value, HOUR]) as [string, number][]),
    ...([
      ['0.5', 300_000],
      ['100', 300_000],
      ['1800000.9', 1_800_000],
      ['99999999', 4 * HOUR],
    ] as [string, number][]),
  ];
  for (const [value, budget] of budgets) assert.equal(longMediaTimeoutMs(allowing(value)), budget, value);
  assert.equal(agentMediaToolTimeoutMs(), HOUR + 300_000);
  // A probe keeps its own limits even for an `llm` adapter, so 120_000 is lowered to 60_000, and
  // 500 is raised to 1000. 'describe' is no generation and falls under the same limits as a probe.
  // Asking for 10_000_000 can't lengthen a generation beyond the budget.
  const actions: [args: Parameters<typeof adapter>, limit: number][] = [
    [['probe'], 30_000],
    [['probe', 500], 1000],
    [['probe', 120_000, {}, 'llm'], 60_000],
    [['generate'], HOUR],
    [['generate', 10_000_000], HOUR],
    [['generate', undefined, {}, 'llm'], 900_000],
    [['describe', 90_000], 60_000],
  ];
  for (const [args, limit] of actions) assert.equal(adapter(...args), limit, args.join());
  // Without a method GET is meant, which misses the POST route of the export and gets the ordinary
  // 900_000. With 'post' and a query the route is found, since the method is upper-cased and the
  // query cut off: 3_600_000 + 120_000 = 3_720_000. One more segment in the path of a run misses
  // its route too. An undefined limit means that none is set.
  const requests: [path: string, method: string | undefined, limit: number | undefined][] = [
    ['/api/clip/export', undefined, 900_000],
    ['/api/clip/export?x=1', 'post', HOUR + 120_000],
    [`/api/comfyui/runs/${RUN}/wait`, 'POST', HOUR + 120_000],
    [`/api/comfyui/runs/${RUN}/b/wait`, 'POST', 900_000],
    ['/api/model-adapters/preflight', 'POST', 180_000],
    ['/api/model-adapters/generate', 'POST', HOUR + 120_000],
    ['/api/models/products/inspect', 'POST', HOUR + 120_000],
    ['/api/models/download', 'POST', undefined],
    ['/api/media/vexlo-video', 'POST', undefined],
  ];
  for (const [path, method, limit] of requests) assert.equal(bridge(path, method), limit, path);
});
