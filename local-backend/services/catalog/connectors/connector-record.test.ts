/*
 * Feeds raw connector records to validateRecord and checks what comes back or which error code is
 * thrown. The cases spread a small valid program or service and override some of its fields, so
 * the rest of the record is known to be good. One test covers values that are quietly repaired or
 * dropped, the other covers records that are refused as a whole.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateRecord } from './connector-record.ts';

const expand = (text: string) => text.replace('$' + '{NODE_EXECUTABLE}', '/usr/bin/node');
const program = { id: 'tools', command: '/bin/true', methods: [{ name: 'echo' }] };
const service = { ...program, transport: 'sse', url: ' HTTPS://a.test/ ' };

test('a connector is brought into one form', () => {
  // Values out of range are clamped: 10 becomes 5000 and 999_999 becomes 300_000. null counts as 0
  // and so rises to 5000, while 'soon' is no number and leaves the field out.
  const timeouts = [10, 999_999, '7000', null, 'soon'].map((timeoutMs, at) => ({
    name: `m${at}`,
    timeoutMs,
  }));
  const { methods, label, transport } = validateRecord({ ...program, methods: timeouts }, expand);
  assert.deepEqual([label, transport], ['tools', 'stdio']);
  assert.equal(validateRecord({ ...program, label: ' ' }, expand).label, 'tools');
  assert.deepEqual(
    methods.map(({ timeoutMs }) => timeoutMs),
    [5000, 300_000, 7000, 5000, undefined],
  );
  // The false given here is ignored, since approval is worked out from the name. The space is
  // trimmed before the cut, so 500 of the 600 letters remain.
  const [batch] = validateRecord(
    {
      ...program,
      methods: [{ name: 'batch.run', requiresApproval: false, description: ` ${'x'.repeat(600)}` }],
    },
    expand,
  ).methods;
  assert.deepEqual([batch?.requiresApproval, batch?.description?.length, batch?.mutates], [true, 500, false]);
  assert.equal(validateRecord(service, expand).url, 'HTTPS://a.test/');
  const icons = { 'https://a.test/a.png': true, 'data:image/png;base64,cG5n': true, 'file:///a.png': false };
  for (const [iconUrl, isKept] of Object.entries(icons)) {
    assert.equal('iconUrl' in validateRecord({ ...program, iconUrl }, expand), isKept, iconUrl);
  }
});

test('a connector that could not be called is refused', () => {
  const invalid = 'connector_config_invalid';
  // The first record is wrong twice, which pins that the transport is checked before the id.
  const cases: [object, string][] = [
    [{ ...program, transport: 'pipe', id: '' }, 'connector_transport_unsupported'],
    ...['a', '-ab', 'Ab', 'a_b', 'a.b', 'a'.repeat(65), 7].map((id): [object, string] => [
      { ...program, id },
      invalid,
    ]),
    [{ ...program, label: 'x'.repeat(101) }, invalid],
    [{ ...program, methods: [] }, invalid],
    [{ ...program, methods: [{ name: 'a/b' }] }, invalid],
    [{ ...program, methods: [{ name: 'a' }, { name: 'a' }] }, invalid],
    [{ ...program, command: 'bin/true' }, invalid],
    [{ ...program, args: Array(65).fill('') }, invalid],
    [{ ...service, url: 'ftp://a.test' }, 'connector_transport_url_invalid'],
    [{ ...service, url: `http://${'a'.repeat(2048)}` }, 'connector_transport_url_invalid'],
  ];
  for (const [record, message] of cases) {
    assert.throws(() => validateRecord(record, expand), { message }, JSON.stringify(record).slice(0, 200));
  }
  // When methods aren't required an empty list passes, and the placeholder counts as an absolute
  // path once expanded.
  validateRecord({ ...program, command: '$' + '{NODE_EXECUTABLE}', methods: [] }, expand, false);
});
