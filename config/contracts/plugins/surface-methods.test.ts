/*
 * Checks the parameter schemas of the stage and clip editor methods against a table of sample
 * calls. Both method lists go into one map by name, and each sample is validated against the
 * inputSchema of its method, the form that is told to others. No editor runs and no scene is
 * changed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateArguments } from '../agents/tool-arguments.ts';
import { CLIP_STUDIO_METHODS } from './clip-studio-methods.ts';
import { DIRECTOR_STAGE_METHODS } from './director-stage-methods.ts';
import type { PluginMethod } from './method-table.ts';

test('methods of editors take what they say, and nothing else', () => {
  // Keyed by name, so a name found in both lists would keep only the later method.
  const methods = new Map<string, PluginMethod>(
    [...DIRECTOR_STAGE_METHODS, ...CLIP_STUDIO_METHODS].map((one) => [one.name, one]),
  );
  const operation = { type: 'set_camera', fov: 40 };
  const times = (count: number) => Array(count).fill(1);
  // Each row holds a method, its parameters and whether they must be accepted. Several sit just
  // past a limit, such as 51 operations where a batch may hold 50.
  const cases: [string, object, boolean][] = [
    ['model.capture', { views: ['bottom'] }, false],
    ['model.capture', { ids: ['a', 'b', 'c', 'd', 'e'] }, false],
    ['model.capture', { size: 1280 }, true],
    // What a call does is told to its user anyway.
    ['scene.edit', { operations: [operation] }, true],
    ['project.edit', { operations: [{ type: 'add_marker', atSec: 1 }] }, true],
    ['scene.edit', { description: 'Look', operations: [] }, false],
    ['scene.edit', { description: 'Look', operations: Array(51).fill(operation) }, false],
    ['scene.snapshot', { aspect: 0 }, false],
    ['scene.snapshot', { aspect: '21:9' }, false],
    ['scene.snapshot', { aspect: 1.5 }, true],
    ['project.view', { action: 'seek' }, false],
    ['project.view', { action: 'loop', enabled: false }, true],
    ['project.snapshot', { times: times(13) }, false],
    ['project.snapshot', { count: 12 }, true],
    ['project.diagnostics', { surfaceNodeId: 'a' }, false],
    ['project.export', { fps: 61 }, false],
    ['project.export', {}, true],
    ['project.edit', { description: 'Cut', operations: [{ op: 'trim', startSec: 1 }] }, false],
  ];
  for (const [name, params, isTaken] of cases) {
    const check = () => validateArguments(methods.get(name)!.inputSchema, params);
    // Called directly, so a wrong refusal fails the test with the validator's own message.
    if (isTaken) check();
    else assert.throws(check, `${name} ${JSON.stringify(params)}`);
  }
});
