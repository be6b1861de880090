/*
 * Checks how stored shares are read, and that the order of the panes outlives a time with only one
 * of them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  layoutAfterToggle,
  layoutOfState,
  readConversationShare,
  reduceWorkspaceLayout,
  stateOfLayout,
} from './workspace-layout.ts';

test('a stored share is taken as far as both panes have room', () => {
  // 0.9 is cut to 0.72 and 0.4 stays. 'wide' and null give NaN, and 0 and -1 aren't above zero, so
  // these fall to the default of 0.3.
  const stored = ['0.9', '0.4', 'wide', '0', '-1', '', null];
  assert.deepEqual(stored.map(readConversationShare), [0.72, 0.4, 0.3, 0.3, 0.3, 0.3, 0.3]);
});

test('one pane alone remembers the order of the two', () => {
  const start = stateOfLayout('conversation-board');
  const alone = reduceWorkspaceLayout(start, { type: 'layout/set', layout: 'board-only' });
  // 'board-only' is listed as board-first; the order here comes from start.
  assert.deepEqual(alone, { order: 'conversation-first', focus: 'board' });
  assert.equal(layoutOfState(alone), 'board-only');
  assert.equal(layoutAfterToggle(alone, 'conversation', false), 'conversation-board');
  assert.equal(layoutAfterToggle(alone, 'conversation', true), 'conversation-only');
  assert.equal(layoutAfterToggle(start, 'board', false), 'conversation-only');
  const split = reduceWorkspaceLayout(alone, { type: 'layout/set', layout: 'board-conversation' });
  assert.deepEqual(split, { order: 'board-first', focus: 'both' });
});
