import assert from 'node:assert/strict';
import { test } from 'node:test';
import { firstProject, rememberProject } from './last-project.ts';

function openWindow() {
  const frames: (() => void)[] = [];
  const storage = () => {
    const texts = new Map<string, string>();
    const getItem = (key: string) => texts.get(key) ?? null;
    return { getItem, setItem: (key: string, text: string) => void texts.set(key, text) };
  };
  const page = {
    location: { search: '' },
    sessionStorage: storage(),
    localStorage: storage(),
    requestAnimationFrame: (draw: () => void) => frames.push(draw),
  };
  const drawFrame = () => {
    for (const draw of frames.splice(0)) draw();
  };
  return { page: page as unknown as Window, drawFrame };
}

test('a start begins with the last project that could be drawn', (context) => {
  context.mock.timers.enable({ apis: ['setTimeout'] });
  let now = 0;
  context.mock.method(performance, 'now', () => now);
  const { page, drawFrame } = openWindow();
  const open = (projectId: string, isShown: boolean, drawnAfter?: number) => {
    rememberProject(page, projectId, () => isShown);
    if (drawnAfter === undefined) return firstProject(page);
    drawFrame();
    drawFrame();
    now += drawnAfter;
    context.mock.timers.tick(0);
    return firstProject(page);
  };
  assert.equal(open('own', true, 100), 'own');
  assert.equal(open('left-at-once', false, 100), 'own');
  assert.equal(open('held-up-for-minutes', true, 60_000), 'own');
  assert.equal(open('never-drawn', true), 'own');
});
