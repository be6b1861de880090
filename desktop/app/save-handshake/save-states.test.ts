/*
 * Replays roads, which are strings of event names, from `idle` through `nextState` and checks
 * where they lead. The same replay serves three views of a state: the state itself, the calls that
 * `refusalOf` turns away in it, and the flags shown outside. States are plain values and no step
 * waits for anything, so there are no windows, timers or promises here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SavingPage } from './save-handshake-types.ts';
import { flagsOf, nextState, refusalOf, type SaveEvent, type SaveState } from './save-states.ts';

/**
 * Two separate objects, told apart by identity: `pages` holds the first, so `other` lies outside
 * an attempt that covers only `pages`.
 */
const [page, other] = [{}, {}] as [SavingPage, SavingPage];
const pages = new Set([page]);
const clean = { forUpdate: false, isComplete: true };
const unsaved = { forUpdate: false, isComplete: false };

const EVENTS: Record<string, SaveEvent> = {
  ask: { type: 'ask' },
  prepare: { type: 'prepare', pages },
  prepareAll: { type: 'prepare', pages: 'all' },
  seal: { type: 'seal' },
  commit: { type: 'commit', exit: clean },
  commitUnsaved: { type: 'commit', exit: unsaved },
  finalise: { type: 'finalise' },
  fail: { type: 'fail' },
  leave: { type: 'leave', pages: 'all' },
  end: { type: 'end' },
  takeBack: { type: 'take-back' },
  reopened: { type: 'reopened' },
  crash: { type: 'crash' },
};

/**
 * `ask prepare fail` goes from `idle` over `asking` and `preparing` to `failed`. A name missing
 * from `EVENTS` throws inside `nextState`, whereas a known event that the state has no step for
 * changes nothing.
 */
const after = (road: string): SaveState =>
  road
    .split(' ')
    .filter(Boolean)
    .reduce<SaveState>((state, name) => nextState(state, EVENTS[name]!), { name: 'idle' });

test('each road ends in the state that it should', () => {
  // Some roads go on past their last effective event on purpose: `end` after `commit` leaves the
  // exit committed, because that state has no step for it.
  const roads: [road: string, state: SaveState][] = [
    ['ask end', { name: 'idle' }],
    ['ask prepare', { name: 'preparing', pages }],
    ['ask prepare seal end', { name: 'idle' }],
    ['ask prepareAll seal commit end', { name: 'committed', exit: clean }],
    ['ask prepareAll seal commit finalise', { name: 'finalised', exit: clean }],
    ['ask prepare fail', { name: 'failed', during: { name: 'preparing', pages } }],
    ['ask prepare fail end', { name: 'idle' }],
    ['ask prepareAll seal fail leave commitUnsaved end', { name: 'committed', exit: unsaved }],
    ['ask leave commitUnsaved', { name: 'committed', exit: unsaved }],
    ['ask prepareAll seal commit takeBack', { name: 'taking-back', pages: 'all' }],
    ['ask prepareAll seal commit takeBack reopened end', { name: 'idle' }],
    // Nothing is committed that was not sealed, and nothing is finalised that was not committed.
    ['ask prepareAll commit', { name: 'preparing', pages: 'all' }],
    ['ask finalise', { name: 'asking' }],
    // A crash overrides what was under way, and what that still tries.
    ['ask prepare crash seal fail end', { name: 'crashed', exit: 'under way' }],
    ['ask prepare crash finalise commit', { name: 'crashed', exit: 'committed' }],
    ['ask prepareAll seal commit crash finalise', { name: 'crashed', exit: 'finalised' }],
    ['ask prepareAll seal commit finalise crash commit', { name: 'crashed', exit: 'finalised' }],
  ];
  for (const [road, state] of roads) assert.deepEqual(after(road), state, road);
});

test('each state refuses the calls that its save would not hold', () => {
  const calls: [channel: string, from: SavingPage][] = [
    ['window:close', page],
    ['project:transact', page],
    ['comfy-run:queue', page],
    ['project:transact', other],
  ];
  // Each mark stands for the call at the same place in `calls`, `x` for refused. With `..x.` the
  // saving page may close and transact but not queue, and the other page is free; sealing turns
  // the second mark to `x`, and `prepareAll` the fourth.
  const refused: [road: string, calls: string][] = [
    ['ask', '....'],
    ['ask prepare', '..x.'],
    ['ask prepare fail', '..x.'],
    ['ask prepare seal', '.xx.'],
    ['ask prepare seal fail', '.xx.'],
    ['ask prepareAll seal', '.xxx'],
    ['ask prepareAll seal commit', '.xxx'],
    ['ask prepareAll seal commit takeBack', '.xxx'],
    ['ask prepareAll seal commit takeBack reopened', '....'],
    ['crash', 'xxxx'],
  ];
  for (const [road, expected] of refused) {
    const marks = calls.map(([channel, from]) => (refusalOf(after(road), channel, from) ? 'x' : '.'));
    assert.equal(marks.join(''), expected, road);
  }
});

test('a committed exit counts as sealed, a question to the user as nothing', () => {
  assert.deepEqual(flagsOf(after('ask')), { preparing: false, sealed: false, committed: false });
  // `sealed` is true here although the state is no longer named so, because `flagsOf` derives it
  // from `committed` too.
  const { sealed, committed } = flagsOf(after('ask prepareAll seal commit'));
  assert.deepEqual([sealed, committed], [true, true]);
});
