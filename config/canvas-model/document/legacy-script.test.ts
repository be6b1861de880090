/*
 * Checks how old `script` nodes become `text` nodes, and when they must not. The migration takes a
 * document and answers with a document, a list of conflicts and evidence about what it converted.
 * A node in conflict stays as it was without holding up the others, and a converted one must still
 * give its body to `readScriptNodeBody`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type LegacyScriptOptions, migrateLegacyScriptNodes, readScriptNodeBody } from './legacy-script.ts';

function script(data: unknown, more: object = {}) {
  return { id: 's', type: 'script', data, ...more };
}

test('a script that would lose something is left as it is, and the reason is told', () => {
  // Answers the same for whatever it is asked, so the case alone decides whether node and text
  // fit.
  const backing = (answer: object): LegacyScriptOptions => ({ readBackingText: () => answer });
  const foreign = { generationMode: 'x', legacyScriptNodeType: 'x' };
  // Bodies are compared exactly: `a` and `a ` conflict over one space. A node id of 107 characters
  // fails without any `backingDocumentId` given, for the same reason as an empty one.
  const cases: [string, object, LegacyScriptOptions?][] = [
    ['node_data_invalid', script([])],
    ['raw_script_invalid', script({ rawScript: 5 })],
    ['dual_live_body_conflict', script({ rawScript: 'a', text: 'b' })],
    ['body_too_large', script({ text: 'abc' }), { maxTextLength: 2 }],
    ['backing_document_id_invalid', script({}, { id: 'i'.repeat(107) })],
    ['backing_document_id_invalid', script({ backingDocumentId: '' })],
    ['backing_document_node_mismatch', script({}), backing({ nodeId: 'other', text: '' })],
    ['backing_document_conflict', script({ text: 'a' }), backing({ nodeId: 's', text: 'a ' })],
    ['semantic_marker_conflict', script(foreign, { meta: { scriptContract: 'x' } })],
  ];
  for (const [reason, node, options] of cases) {
    const document = { nodes: [node] };
    const result = migrateLegacyScriptNodes(document, options);
    // Identity, not equality: with nothing converted, the caller gets its own document back.
    assert.deepEqual([result.conflicts[0]?.reason, result.document === document], [reason, true]);
  }
  const [conflict] = migrateLegacyScriptNodes({ nodes: [script({ rawScript: 'a', text: 'bc' })] }).conflicts;
  // Both bodies are handed over with their lengths, so neither is lost to whoever settles the
  // conflict.
  assert.deepEqual(conflict, {
    nodeId: 's',
    reason: 'dual_live_body_conflict',
    rawScript: 'a',
    rawScriptLength: 1,
    text: 'bc',
    textLength: 2,
  });
});

test('a clean script becomes a marked text beside one in conflict', () => {
  const broken = script([], { id: 'b' });
  const edges = [{ id: 'e', sourceNodeId: 'b', targetNodeId: 's', sourcePortId: 'out_prompt_flow' }];
  // The line break and the trailing space must survive, and `legacyNodeType` already holds a
  // foreign value that mustn't be overwritten.
  const clean = script({ rawScript: 'a\r\n ', generationMode: 'draft' }, { meta: { legacyNodeType: 'old' } });
  const result = migrateLegacyScriptNodes({ nodes: [broken, clean], edges });
  const [kept, text] = result.document.nodes;
  assert.equal(kept, broken);
  assert.equal(result.document.edges, edges);
  assert.deepEqual(text, {
    id: 's',
    type: 'text',
    data: { generationMode: 'draft', text: 'a\r\n ', title: '', legacyScriptNodeType: 'script' },
    meta: { legacyNodeType: 'old', scriptContract: 'legacy-script-text-v1' },
  });
  assert.equal(result.evidence[0]!.metaMarker, 'partial_preserved_foreign');
  assert.equal(readScriptNodeBody(text), 'a\r\n ');
  // A text without the markers is no former script, so it has no script body to read.
  assert.equal(readScriptNodeBody({ type: 'text', data: { text: 'plain' } }), undefined);
});
