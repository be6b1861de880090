// Agents edit a canvas over HTTP while a person has it open, and leave out what they don't care about.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../config/contracts/canvas-document.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { openBrowserSetup } from './browser-setup.ts';
import { until } from './until.ts';

const text = (id: string) => ({ id, type: 'text', data: { title: id, text: id } });

test('what an agent adds, links and moves can be seen, dragged, copied and deleted', async (context) => {
  const setup = await openBrowserSetup();
  context.after(() => setup.close());
  const stored = async () => (await setup.request('/api/projects/default')) as ProjectSnapshot;
  const agent = (operation: string, request: object) => setup.edit(`/api/canvas${operation}`, request);
  await (await setup.open()).close();
  assert.equal((await agent('/add-node', { node: text('a') })).ok, true);
  assert.equal((await agent('/add-node', { node: text('b') })).ok, true);
  const link = { id: 'ab', sourceNodeId: 'a', targetNodeId: 'b' };
  assert.equal((await agent('/add-edge', { edge: link })).ok, true);
  assert.equal((await agent('/add-edge', { edge: { ...link, id: 'bb', sourceNodeId: 'b' } })).ok, false);
  // A link that earlier versions took: it must stop no edit.
  const { document } = await stored();
  const damaged: CanvasDocument = {
    ...document,
    edges: [...document.edges, { id: 'old', sourceNodeId: 'b', targetNodeId: 'b' }],
  };
  assert.equal((await agent('', { document: damaged })).ok, true);

  const page = await setup.open();
  const boxOf = async (id: string) =>
    (await (await page.waitForSelector(`[data-node-id="${id}"]`))!.boundingBox())!;
  const count = (expected: number) =>
    until(async () => (await stored()).document.nodes.length === expected, `${expected} nodes`);
  const [a, b] = [await boxOf('a'), await boxOf('b')];
  assert.ok(a.x + a.width <= b.x || a.y + a.height <= b.y, 'side by side');

  await page.mouse.move(a.x + 40, a.y + 40);
  await page.mouse.down();
  await page.mouse.move(a.x + 90, a.y + 100, { steps: 4 });
  await page.mouse.up();
  // Its first size alone stores the old place.
  const storedY = async () => (await stored()).document.nodes[0]!.positionsByMode?.freeform?.y ?? 0;
  await until(async () => (await storedY()) > 0, 'the dragged place');
  const dragged = await boxOf('a');
  const { position } = (await stored()).document.nodes[0]!;
  const patch = { position: { x: position.x + 30, y: position.y + 200 } };
  assert.equal((await agent('/update-node', { nodeId: 'a', patch })).ok, true);
  await until(async () => (await boxOf('a')).y > dragged.y + 50, 'the place that the agent gave');

  await page.keyboard.down('Control');
  await page.keyboard.press('d');
  await page.keyboard.up('Control');
  await count(3);
  await page.keyboard.press('Delete');
  await count(2);

  // Deleted under the hands of its writer, it comes back with the words.
  const { x, y, width, height } = await boxOf('b');
  await page.mouse.click(x + width / 2, y + height / 2, { count: 2 });
  await page.waitForSelector('[data-node-id="b"] textarea:focus');
  await page.keyboard.type(' and mine');
  assert.equal((await agent('/delete-nodes', { nodeIds: ['b'] })).ok, true);
  await page.waitForSelector('::-p-text(“b”在编写时被删除)');
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  await page.waitForSelector('[data-node-id="b"] ::-p-text(b and mine)');
});
