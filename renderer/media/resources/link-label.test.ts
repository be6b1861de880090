/*
 * Holds labels against the addresses behind them and checks when `namesAnother` calls the two
 * different sites. The first rows disguise or misname the host, the later ones are honest links or
 * names that merely look like hosts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { namesAnother } from './link-label.ts';

test('a link that calls itself another site is told apart from one with a name', () => {
  const rows: [label: string, address: string, isAnother: boolean][] = [
    ['https://bank.example/login', 'https://evil.example/login', true],
    ['www.bank.example', 'https://bank.example.evil.example/', true],
    ['Log in at bank.com', 'https://evil.example/', true],
    ['icbc.com.cn', 'https://evil.com.cn/', true],
    ['https://bank.com', 'https://bank.com@evil.example/', true],
    ['sparkasse.de', 'https://evil.example/', true],
    ['my.tax.gov.uk', 'https://evil.example/', true],
    ['www\u200b.bank.com', 'https://evil.example/', true],
    ['www。bank。com', 'https://evil.example/', true],
    ['https://www.bank.example/login', 'https://bank.example/login?from=chat', false],
    ['shop.com', 'https://de.shop.com/', false],
    ['Log in (https://bank.example)', 'https://bank.example/', false],
    ['官网：https://bank.example。', 'https://bank.example/', false],
    ['Sources', 'https://evil.example/', false],
    ['report.pdf', 'https://files.example/a8', false],
    ['Node.js', 'https://nodejs.org/', false],
    ['anna@bank.com', 'https://mail.example/', false],
  ];
  // The label is the message, so that a failure tells which row it was.
  for (const [label, address, isAnother] of rows)
    assert.equal(namesAnother(label, address), isAnother, label);
});
