/*
 * Checks which asset a conversation is recognised by, with messages given oldest first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { conversationCover } from './conversation-cover.ts';

const said = (text: string, more: object = {}): AgentChatMessage => ({
  id: text,
  role: 'assistant',
  text,
  createdAt: 1,
  ...more,
});

test('a conversation is known by the newest picture or film in it', () => {
  const sketch = {
    id: 'asset:a',
    kind: 'project-asset',
    projectId: 'film',
    label: 'sketch.png',
    assetId: 'asset:a',
  };
  const asked = said('Look at this', { role: 'user', references: [sketch] });
  const heard = said('Here: [steps.mp3](/files/id/asset%3Ab?filename=steps.mp3)');
  const seen = said('Done: [shot.mp4](/files/id/asset%3Ac?projectId=film&filename=shot.mp4&kind=video)');
  // The sound in the later message gives no cover, so the search goes back to the reference in the
  // earlier one, whose label ends in .png.
  assert.deepEqual(conversationCover([asked, heard]), { assetId: 'asset:a', kind: 'image' });
  assert.deepEqual(conversationCover([asked, seen, heard]), { assetId: 'asset:c', kind: 'video' });
  // The address lies outside the app's own files, so even a picture there doesn't count.
  assert.equal(conversationCover([heard, said('See https://example.com/a.png')]), undefined);
});
