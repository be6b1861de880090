import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeMarketConfig, readMarketSource } from './market-source.ts';
import { compareVersions } from './skill-market.ts';

test('sources are kept once each, in one form, and within limits', () => {
  const twice = ['https://GitHub.com/Ada/Tools/', ' https://github.com/ada/tools', 'https://A.test:443'];
  assert.deepEqual(normalizeMarketConfig({ enabled: true, indexUrls: twice, timeoutMs: 500 }), {
    enabled: true,
    indexUrl: 'https://github.com/ada/tools',
    timeoutMs: 1000,
    indexUrls: ['https://github.com/ada/tools', 'https://a.test/'],
  });
  assert.equal(normalizeMarketConfig({ enabled: true, indexUrls: [] }).enabled, false);
  const single = normalizeMarketConfig({ enabled: true, indexUrl: 'https://a.test', timeoutMs: 60_000 });
  assert.deepEqual(single, { enabled: true, indexUrl: 'https://a.test/', timeoutMs: 30_000 });
  assert.equal(normalizeMarketConfig({ timeoutMs: 0 }).timeoutMs, 8000);
  const many = (count: number) => ({
    indexUrls: Array.from({ length: count }, (_, at) => `https://a${at}.test`),
  });
  assert.equal(normalizeMarketConfig(many(16)).indexUrls?.length, 16);
  assert.throws(() => normalizeMarketConfig(many(17)), { message: 'skill_market_source_limit' });
  for (const url of ['http://a.test', 'https://me:pass@a.test', 'a.test', 7]) {
    assert.throws(() => normalizeMarketConfig({ indexUrls: [url] }), { message: 'skill_market_url_invalid' });
  }
});

test('what an index lists wrongly is left out; a package in the clear spoils it', async () => {
  const item = { name: 'draw', sha256: 'A'.repeat(64), packageUrl: 'https://a.test/draw' };
  const read = (index: unknown) =>
    readMarketSource('https://a.test/', 1000, async () => Buffer.from(JSON.stringify(index)));
  const listed = await read({
    skills: [{ ...item, sha256: 'a'.repeat(63) }, { ...item, name: 'Draw' }, item, 7],
  });
  assert.deepEqual(
    listed.map(({ name, sha256, sourceLabel }) => [name, sha256, sourceLabel]),
    [['draw', 'a'.repeat(64), 'a.test']],
  );
  await assert.rejects(read({}), { message: 'skill_market_index_invalid' });
  const plain = read([{ ...item, packageUrl: 'http://a.test/draw' }]);
  await assert.rejects(plain, { message: 'skill_market_url_invalid' });
});

test('versions count by their numbers', () => {
  const newer = [
    ['1.10', '1.9'],
    ['v1.10', '1.2.0'],
    ['1.0-beta', '1.0'],
    ['2', '1.9.9'],
  ] as const;
  for (const [one, other] of newer) {
    assert.ok(compareVersions(one, other) > 0 && compareVersions(other, one) < 0, one);
  }
  assert.equal(compareVersions('1.0', 'V1.0.0'), 0);
});
