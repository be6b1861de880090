/*
 * Runs isPrivateAddress over lists of open and closed addresses, then holds addressClass to its
 * three classes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { addressClass, isPrivateAddress } from './address-class.ts';

test('only addresses on the open internet are public, in whatever clothes they come', () => {
  const open = '8.8.8.8 192.0.66.2 192.0.200.1 203.1.0.1 2606:4700::1111 ::ffff:8.8.8.8 64:ff9b::808:808';
  for (const address of open.split(' ')) assert.ok(!isPrivateAddress(address), address);
  // In 2002:7f00:1::1 the second and third groups, 7f00 and 1, are 127.0.0.1. The last two entries
  // are no addresses at all, which counts as closed.
  const closed = `0.0.0.0 10.0.0.5 100.64.0.1 127.0.0.1 169.254.169.254 172.31.9.9 192.0.0.1 192.168.1.1 198.19.0.1 224.0.0.1
    255.255.255.255 :: ::1 fd00::1 fe80::1%eth0 febf::1 fec0::1 ff02::1 2001:db8::1 ::ffff:127.0.0.1 ::ffff:7f00:1
    0:0:0:0:0:ffff:10.0.0.1 64:ff9b::7f00:1 2002:7f00:1::1 1.2.3 printer.test`;
  for (const address of closed.split(/\s+/)) assert.ok(isPrivateAddress(address), address);
});

test('a network of one’s own is told from what leads nowhere', () => {
  const classes = ['192.168.1.1', 'fd00::1', '127.0.0.1', '::ffff:8.8.8.8', '8.8.8.8'].map(addressClass);
  assert.deepEqual(classes, ['private', 'private', 'special', 'special', 'public']);
});
