/*
 * Goes through NODE_KINDS to check what the catalogue and the data rules expect of each kind.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ENGLISH_DICTIONARY } from '../../../renderer/i18n/english-dictionary.ts';
import { NODE_KINDS, nodeKind, requireNodeData } from './kinds.ts';

test('What a person can add has an id of its own, a name in both languages, and is stored as it is made', () => {
  for (const kind of NODE_KINDS) {
    const { id, catalog, newData } = kind;
    // The map behind nodeKind keeps the last kind of an id, so the earlier of two fails here.
    assert.equal(nodeKind(id), kind, `${id} is taken by two kinds`);
    if (catalog) assert.ok(ENGLISH_DICTIONARY.has(catalog.label), `${id} has no English name`);
    // Throws if a kind's first data breaks its own rule.
    if (newData) requireNodeData({ type: id, data: newData() });
  }
});
