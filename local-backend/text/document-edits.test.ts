/*
 * Checks both directions of the exchange with an agent: payloads built from a document and its
 * marked places, and annotations read back out of payloads or of a message's task block. The
 * shared document is small enough to be shown whole as context, while the test of shortening
 * brings forty wide lines of its own. The comparisons are strict, so a field that ought to be
 * absent fails them even when it is there as `undefined`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  buildDocumentEditAgentPayload,
  buildTargetContext,
  buildTextEditAgentPayload,
} from './document-edits.ts';
import {
  annotationFromAgentPayload,
  parseDocumentEditTaskContext,
  stripEditingContextWrapper,
} from './edit-messages.ts';

/**
 * The closing line feed makes a fifth, empty line, hence `totalLines: 5` and the bare `5: ` in the
 * context.
 */
const content = '# Night\n\nShe *left* the house.\nShe came back.\n';
const outline = [{ line: 1, text: '# Night' }];
const document = { nodeId: 'n', contentHash: 'h', totalLines: 5, totalChars: content.length, outline };

test('an agent is told what was marked, in terms of the source', () => {
  const context = '1: # Night\n2: \n3: She *left* the house.\n4: She came back.\n5: ';
  // The marked words cross the closing asterisk, so the source passage holds a character that the
  // rendered text lacks.
  const left = { sourceExact: 'left* the', occurrence: 0, startLine: 3, endLine: 3, context };
  const target = { editSessionId: 's', document: { nodeId: 'n' } };
  const selected = (exact: string) =>
    buildTextEditAgentPayload({ ...target, selection: { exact, suffix: 'x' } }, content, 'h');
  assert.deepEqual(selected('left the'), { editSessionId: 's', document, selection: left });
  assert.deepEqual(selected(' '), { editSessionId: 's', document });
  // `She` begins both sentences and the suffix `x` follows neither, so no place can be chosen.
  const unresolvedSelection = { reason: 'ambiguous', renderedExact: 'She', renderedSuffix: 'x' };
  assert.deepEqual(selected('She'), { editSessionId: 's', document, unresolvedSelection });

  // With the missing target first, the found one must still carry index 1, its place in the
  // original list.
  const annotation = {
    id: 'a',
    seq: 1,
    comment: 'why?',
    targets: [{ exact: 'gone' }, { exact: 'left the' }],
  };
  const request = { requestId: 'r', ...target, annotations: [annotation], instruction: ' shorter ' };
  const payload = buildDocumentEditAgentPayload(request, content, 'h');
  assert.deepEqual(payload, {
    requestId: 'r',
    editSessionId: 's',
    document,
    annotations: [
      {
        id: 'a',
        seq: 1,
        comment: 'why?',
        resolved: [{ targetIndex: 1, ...left }],
        unresolved: [{ targetIndex: 0, reason: 'not_found', renderedExact: 'gone' }],
      },
    ],
    instruction: 'shorter',
  });
  // What an agent was told can be read back out of the message.
  assert.deepEqual(annotationFromAgentPayload(payload.annotations[0]!, 0), {
    id: 'a',
    seq: 1,
    quote: 'left* the',
    comment: 'why?',
    targets: [{ exact: 'left* the', occurrence: 0 }],
  });
});

test('long context keeps its head and its tail', () => {
  const lines = Array.from({ length: 40 }, (_, index) => `${index + 1}`.padEnd(120, '.'));
  // Eight lines on each side make the window 4 to 28, which is 25 lines. Less ten and six, nine
  // are left out, and the tail resumes at 23.
  const shown = buildTargetContext(lines, 12, 20).split('\n');
  assert.deepEqual(
    shown.map((line) => line.slice(0, 20)),
    [...lines.slice(3, 13), '', ...lines.slice(22, 28)].map((line) =>
      line ? `${Number.parseInt(line, 10)}: ${line}`.slice(0, 20) : '… (9 lines omitted) …'.slice(0, 20),
    ),
  );
  // Sixteen lines are just the head and the tail with none to leave out, so the text is cut at
  // 1600 characters instead.
  assert.equal(buildTargetContext(lines.slice(0, 16), 8, 8).length, 1600);
});

test('a task is read out of the message that carries it', () => {
  const message = (...lines: string[]) =>
    `<document_edit_task>\n\n${lines.join('\n')}\n\n</document_edit_task>`;
  const task = '  {"annotations": [null, {"targets": [{"exact": "x"}, {}], "comment": 5}]}';
  const annotation = { id: 'annotation-1', seq: 1, quote: 'x', comment: '', targets: [{ exact: 'x' }] };
  // The last line that starts with a brace counts: `{}` before the task is passed over, while
  // `{broken` after it leaves no annotations.
  const cases: [string, unknown][] = [
    [message('Edit this.', task), { annotations: [annotation], content: '' }],
    [`${message('{}', task)}\n\n do it `, { annotations: [annotation], content: 'do it' }],
    [`${message(task, '{broken')}\n\nrest`, { annotations: [], content: 'rest' }],
    // A closing tag inside the body ends no block.
    [message('\n</document_edit_task> is a tag', task), { annotations: [annotation], content: '' }],
    [`Hi ${message(task)}`, undefined],
    [`${message(task)} trailing`, undefined],
  ];
  for (const [text, expected] of cases) assert.deepEqual(parseDocumentEditTaskContext(text), expected, text);

  const wrapped = (tag: string) => `<${tag}>\n\nx\n\n</${tag}>\n\nhello`;
  assert.equal(stripEditingContextWrapper(wrapped('plugin_editing_context')), 'hello');
  assert.equal(stripEditingContextWrapper(wrapped('other')), undefined);
});
