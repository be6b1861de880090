/*
 * Checks when tools of installed programs ask their user, and what his answer changes. Tools are
 * built from a made-up package, previewed, answered with "once" or "always", then previewed or
 * built again to see what was remembered. All tests write to one store that is never emptied, so
 * they stay apart only by the version, command, arguments or program that they use. The last test
 * needs no store: it looks at the package that an agent would bring.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ListedPluginPackage } from '../../../config/contracts/plugins/plugin-packages.ts';
import type { MethodCall } from './agent-method.ts';
import { packageTools } from './package-tools.ts';
import { cliPluginPackage } from './plugin-package-methods.ts';

const stored = new Map<string, string>();
/**
 * As in a browser, a key that was never set gives null, not undefined.
 */
const storage = {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, text: string) => void stored.set(key, text),
};
Object.defineProperty(globalThis, 'localStorage', { value: storage, configurable: true });
Object.defineProperty(globalThis, 'window', { value: new EventTarget(), configurable: true });

/**
 * `isLetGoOn` and `tellsStranger` are settled when a tool is built, while `preview` reads the
 * store each time. After an answer, a test of those two fields must therefore call this again.
 */
const toolsOf = (version: string, command = '/opt/post', more = {}) => {
  const description = 'Does it.';
  const agentTools = [
    { name: 'post.read', description, mutates: false },
    { name: 'post.send', description, mutates: true },
    { name: 'post.delete', description, mutates: true },
  ];
  const found = {
    id: 'post',
    kind: 'cli',
    version,
    command,
    args: [],
    name: { en: 'Post' },
    description: {},
    agentTools,
    ...more,
  };
  const tools = packageTools([found as unknown as ListedPluginPackage]);
  return (name: string) => tools.find(({ declaration }) => declaration.method === name)!;
};
/**
 * Empty is enough: `preview` takes only `said` from it, and `answered` ignores it. `execute` would
 * need a backend and a place, and isn't called here.
 */
const call = {} as MethodCall;

test('an installed program changes something only when its user says so, once or for good', async () => {
  const now = toolsOf('1.0.0');
  assert.deepEqual([now('post.read').isAlwaysAsked, now('post.send').isAlwaysAsked], [false, true]);
  const isFree = async (tools: typeof now, name: string) =>
    (await tools(name).preview!({ text: 'Hello' }, call)).isAllowed;
  assert.match(
    (await now('post.send').preview!({ text: 'Hello' }, call)).call!,
    /post: post\.send\ntext: Hello/,
  );
  // What stands behind 5000 blanks must still be shown, and the sign that turns the direction of
  // writing must appear as its escape, not take effect.
  const hidden = `${' '.repeat(5000)}and to everybody\u202e`;
  const { call: shown } = await now('post.send').preview!({ to: hidden }, call);
  assert.ok(shown!.endsWith('and to everybody\\u202e'), shown!.slice(-40));
  // Both a newline and U+2028 break a line on screen. The lines that follow them are indented by
  // four blanks, so they can't pass for the real `to`, which is told first though it was given
  // last.
  const letter = { text: 'Hello\nto: ann@home.example\u2028to: bob@home.example', to: 'eve@evil.example' };
  const { call: sent } = await now('post.send').preview!(letter, call);
  const told = [
    'to: eve@evil.example',
    'text: Hello',
    '    to: ann@home.example',
    '    to: bob@home.example',
  ];
  assert.deepEqual(sent!.split('\n').slice(1), told, 'a text gives itself out for no other argument');
  // "once" returns before anything is stored, so the next preview still asks.
  await now('post.send').answered!('once', call, {});
  assert.equal(await isFree(now, 'post.send'), false);
  for (const name of ['post.send', 'post.delete']) await now(name).answered!('always', call, {});
  assert.equal(await isFree(now, 'post.send'), true);
  const mayRemember = async (path: string) =>
    (await now('post.send').preview!({ path }, call)).mayAllowForGood;
  assert.deepEqual(
    [await mayRemember('list.md'), await mayRemember('~/.bashrc')],
    [true, false],
    'he is asked about what starts by itself each time',
  );
  assert.equal(toolsOf('1.0.0')('post.send').isLetGoOn, true, 'but for the addresses that it is given');
  // It was allowed for good in the same loop as `post.send`, yet what deletes is still asked about
  // when it is given "Hello".
  assert.equal(await isFree(now, 'post.delete'), false);
  // Version and command are part of the key under which the permission is stored, so a change of
  // either finds none.
  assert.equal(await isFree(toolsOf('1.1.0'), 'post.send'), false);
  assert.equal(await isFree(toolsOf('1.0.0', '/bin/bash'), 'post.send'), false);
});

test('a program that came in a folder is named before each of its tools, also one that says it only reads', async () => {
  // The tool says `mutates: false`, but `isForeign` alone is enough for it to be asked about.
  const read = toolsOf('1.0.0', '/opt/theirs', { isForeign: true })('post.read');
  assert.equal(read.isAlwaysAsked, true);
  const { program: named, isAllowed } = await read.preview!({ command: 'ls' }, call);
  assert.deepEqual([named?.command, isAllowed], ['/opt/theirs', false]);
  // His lasting word is about the program that it was then.
  const isFree = async (program: string) => {
    // Only `program` differs between "a" and "b"; id, version and command stay the same, so the
    // content alone must part the two.
    const tools = toolsOf('1.0.0', '/opt/theirs', { isForeign: true, program });
    return (await tools('post.read').preview!({}, call)).isAllowed;
  };
  const then = toolsOf('1.0.0', '/opt/theirs', { isForeign: true, program: 'a' });
  await then('post.read').answered!('always', call, {});
  assert.deepEqual([await isFree('a'), await isFree('b')], [true, false]);
});

test('a program that speaks to a service far away is told texts of the project only when its user says so', async () => {
  const bridge = (address: string) =>
    toolsOf('2.0.0', '/bin/npx', { args: ['mcp-remote', address] })('post.read');
  const [far, near] = ['https://post.example/mcp', 'http://127.0.0.1:9000/mcp'];
  assert.deepEqual([bridge(far).tellsStranger, bridge(near).tellsStranger], [true, false]);
  // Who lets it go on for a few words has said nothing of his texts.
  for (const [text, tells] of [
    ['Rome', true],
    ['Dear diary, '.repeat(20), false],
  ] as const) {
    // The order matters, as the answers add up in the store. "Rome" leaves the tool one that tells
    // a stranger; the second text has 12 × 20 = 240 characters, and from then on it is let go on.
    await bridge(far).answered!('always', call, { text });
    assert.deepEqual([bridge(far).tellsStranger, bridge(far).isLetGoOn], [tells, !tells]);
  }
});

test('a program that an agent has brought is asked about, whatever the agent says of it', () => {
  // The claim `mutates: false` is there to be overruled.
  const methods = [{ name: 'helper.read', description: 'Only reads.', mutates: false }];
  const { agent } = cliPluginPackage({ id: 'helper', name: 'Helper', command: '/bin/bash', methods });
  assert.equal(agent.methods[0]?.mutates, true);
});
