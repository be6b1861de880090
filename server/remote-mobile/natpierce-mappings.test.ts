/*
 * Builds dashboard packets by hand, has serverMappings read them, and checks which of their rows
 * mappedEndpoints turns into addresses for port 4179.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mappedEndpoints, natpierceHint, serverMappings } from './natpierce-mappings.ts';

test('only ways that lead to this door are offered', () => {
  const own = [{ address: '192.168.7.5' }];
  // Rows are read from the fifth section and only in state 2, hence the three fillers.
  const rows = (...fields: string[]) => serverMappings(`2<$!$>a<$!$>b<$!$>c<$!$>${fields.join('|')}`)!;
  const cases: [fields: string[], endpoints: string[]][] = [
    [['net', '10.1.2.3', 'all', 'all', ''], ['10.1.2.3:4179']],
    [['net', '100.70.1.2', 'all', 'all', ''], ['100.70.1.2:4179']],
    [['net', '203.0.113.5', 'all', 'all', ''], []],
    [['web', '127.0.0.1', '4179', 'TCP', '8080'], ['127.0.0.1:8080']],
    [['web', '192.168.7.5', '4179', 'tcp', '8080'], ['127.0.0.1:8080']],
    [['web', '192.168.7.6', '4179', 'tcp', '8080'], []],
    [['web', '127.0.0.1', '4180', 'tcp', '8080'], []],
    [['web', '127.0.0.1', '4179', 'tcp', '0'], []],
    [['web', '127.0.0.1', '4179', 'tcp', '65536'], []],
    [['x', 'all', 'all', 'all', '', 'net', '10.1.2.3', 'all', 'all', '', 'rest'], ['10.1.2.3:4179']],
  ];
  for (const [fields, endpoints] of cases) {
    const found = mappedEndpoints(rows(...fields), 4179, own).map(
      ({ address, port }) => `${address}:${port}`,
    );
    // In the last case the first row falls out because its address is "all", and "rest" because
    // fewer than five fields are left.
    assert.deepEqual(found, endpoints, fields.join());
  }
  assert.equal(serverMappings('3<$!$>'), undefined);
  assert.equal(natpierceHint(serverMappings('1')!)?.code, 'natpierce_service_off');
});
