/*
 * Holds `validateArguments` to a table of schemas, values and exact messages, then checks two
 * cases of their own: broken JSON inside a string, and the prefix that `validateToolArguments`
 * adds. All run in one test, so the first row that fails hides those after it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateArguments, validateToolArguments } from './tool-arguments.ts';

test('the first violation is told by its place', () => {
  // Builds a variant that is known by its constant `type` and needs one more member.
  const operation = (type: string, member: string) => ({
    type: 'object',
    properties: { type: { const: type }, [member]: { type: 'string' } },
    required: ['type', member],
  });
  // `{type: 'link'}` fails both variants, but only the second declares that type, so its message
  // alone is expected: `params.edge: required`.
  const variants = { oneOf: [operation('add', 'node'), operation('link', 'edge')] };
  // Schema, value and the whole message; undefined in the third place means that the value has to
  // be accepted.
  const cases: [object, unknown, string | undefined][] = [
    [{ required: ['q'] }, {}, 'params.q: required'],
    [{ type: 'integer' }, 2.5, 'params: expected integer'],
    [{ type: 'number' }, 2, undefined],
    [{ type: ['string', 'null'] }, 1, 'params: expected string,null'],
    [{ type: 'array' }, '[1]', 'params: expected array'],
    [{ properties: { a: { items: { minimum: 3 } } } }, { a: [3, 2] }, 'params.a[1]: must be >= 3'],
    [{ additionalProperties: false }, { a: 1 }, 'params.a: additional property is not allowed'],
    [
      { properties: { b: {}, c: {} }, additionalProperties: false },
      { a: 1 },
      'params.a: additional property is not allowed (allowed: b, c)',
    ],
    [{ enum: ['a', 1] }, 'b', 'params: value is not in enum (allowed: a, 1)'],
    // Of a server that was written for the older reading of patterns.
    [{ pattern: '^[\\w-.]+$' }, 'a-b.c', undefined],
    [{ pattern: '^[\\w-.]+$' }, 'a b', 'params: pattern mismatch (^[\\w-.]+$)'],
    [{ pattern: '(' }, 'a', undefined],
    [{ multipleOf: 0.1 }, 0.3, undefined],
    [{ uniqueItems: true }, [{ a: 1 }, { a: 1 }], 'params: items must be unique'],
    [{ minLength: 2 }, 7, undefined],
    [variants, { type: 'link' }, 'params: oneOf mismatch (params.edge: required)'],
    [{ oneOf: [{}, {}] }, 1, 'params: oneOf mismatch (no schema variant matched)'],
  ];
  for (const [schema, value, message] of cases) {
    if (message) assert.throws(() => validateArguments(schema, value), { message });
    else validateArguments(schema, value);
  }
  // Matched by a pattern because the place of the fault comes from the engine's own wording.
  assert.throws(() => validateArguments({ type: 'array' }, '[1,'), /invalid nested JSON.*No host action ran/);
  assert.throws(
    () => validateToolArguments({ required: ['q'] }, {}, 'arguments', 'connector_tool_arguments_invalid'),
    {
      message: 'connector_tool_arguments_invalid:arguments.q: required',
    },
  );
});
