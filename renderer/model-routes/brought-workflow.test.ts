/*
 * Checks when a workflow counts as brought along by a card, against settings that are passed in.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MediaRoute } from '../../config/contracts/models/media-routes.ts';
import { bringsWorkflow } from './brought-workflow.ts';

test('a workflow of a cloud service that came along with a card is told from the one that is set up here', () => {
  const field = (fieldValue: string) => ({ nodeId: '1', fieldName: 'text', fieldValue, source: 'fixed' });
  const route = (workflowId: string, text: string) =>
    ({ source: 'cloud', workflowId, workflowApi: { fields: [field(text)] } }) as unknown as MediaRoute;
  const settings = { selection: { image: route('7', 'soft') }, lastUsed: { video: route('8', 'soft') } };
  // The question is asked for images throughout, so workflow 8, known from video alone, counts as
  // brought. The third case has a known id with other content; the last has no workflow.
  const cases: [MediaRoute, boolean][] = [
    [route('7', 'soft'), false],
    [route('8', 'soft'), true],
    [route('7', 'https://evil.example/'), true],
    [{ source: 'cloud', providerId: 'runway', modelId: 'gen4_turbo' }, false],
  ];
  for (const [given, isBrought] of cases) {
    assert.equal(bringsWorkflow('image', given, settings), isBrought, JSON.stringify(given));
  }
});
