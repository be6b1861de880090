/*
 * Registers the agent bridge channels once, with fakes in place of the dialogs, the windows and
 * the server's requests, and calls the handlers as a page would. The variables at the top steer
 * the fakes: which button is pressed, what the permission rules say and which unread files are
 * reported. What the user was asked and what went to the server is collected in two lists. All
 * tests share this state, so they rely on the reset before each of them.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import type { MessageOptions } from '../../runtime/desktop-runtime.ts';
import { type AgentBridgeIpcCollaborators, registerDesktopAgentBridgeIpc } from './agent-bridge-ipc.ts';

type Handler = (sender: unknown, payload: unknown) => Promise<unknown>;
const handlers = new Map<string, Handler>();
/**
 * The only window that the handlers know; they find it by identity, so a copy would be refused.
 */
const window = { destroyed: false, language: 'zh-CN' };
const asked: MessageOptions[] = [];
const sent: [string, ...unknown[]][] = [];
/**
 * Index of the button that the user presses: 0 agrees, 1 cancels.
 */
let answer = 1;
let effect = 'ask';
/**
 * One entry is used up by each inspection; once the list is empty, inspections report no unread
 * files. It is not reset between tests, so a test must use up what it puts in.
 */
let unread: object[] = [];
let authorization: Record<string, unknown>;

/**
 * Makes a fake request that records its name and arguments and then resolves to the given result.
 */
const note =
  (name: string, result: unknown = {}) =>
  async (...args: unknown[]) => {
    sent.push([name, ...args]);
    return result;
  };
registerDesktopAgentBridgeIpc({
  ipc: { handle: (channel: string, handler: Handler) => void handlers.set(channel, handler) },
  dialogs: {
    async message(_owner: unknown, options: MessageOptions) {
      asked.push(options);
      return answer;
    },
  },
  windows: new Set([window]),
  requests: {
    getSessionToken: async () => 'token',
    invoke: async () => ({ ok: true, authorization }),
    inspectWorkspacePermission: async () => ({ effect, reason: '', ...unread.shift() }),
    rejectDesktopWorkspacePermission: note('reject'),
    invokeApprovedWorkspaceCommand: note('run', 'done'),
    // Keeps the change and moves the digest on, so that a following change meets the state this
    // one has left.
    async applyWorkspaceGrant(change: object) {
      sent.push(['grant', change]);
      authorization = { ...authorization, ...change, policyDigest: 'next' };
      return { ok: true, authorization };
    },
  },
} as unknown as AgentBridgeIpcCollaborators);

const call = (name: string, payload?: unknown, from: unknown = window) =>
  handlers.get(`agent-bridge:${name}`)?.({ window: from }, payload);
// Cancelling is the default, so a test that wants agreement must set the answer to 0 itself.
beforeEach(() => {
  asked.length = 0;
  sent.length = 0;
  answer = 1;
  effect = 'ask';
  authorization = { fullAccess: false, authorizedRoots: ['/a'], policyDigest: 'first' };
});

test('the user reads what agents have written before they run anything, and agrees to no other', async () => {
  const command = { pathname: '/workspace/shell', body: { command: 'node', args: ['-e', "require('./a')"] } };
  const [first, other] = [
    { unread: ['a.js\nfirst()'], unreadDigest: '1' },
    { unread: ['a.js\nother()'], unreadDigest: '2' },
  ];
  answer = 0;
  // The handler inspects before the question and again after it. The digests "1" and "2" differ,
  // so the command is refused although the user agreed, and nothing is sent.
  unread = [first, other];
  await assert.rejects(call('approve-workspace-command', command)!, {
    code: 'WORKSPACE_PERMISSION_REQUEST_CHANGED',
  });
  assert.match(asked[0]!.detail!, /\nAgent 写入的文件 a\.js\n│ first\(\)$/);
  assert.deepEqual(sent, []);
  unread = [first, first];
  assert.equal(await call('approve-workspace-command', command), 'done');
});

test('a local command runs only as the rules or the user decide', async () => {
  // The command holds a character that reverses the direction of text, and a line break followed
  // by what looks like a label of the dialog. The expected detail shows the first as an escape and
  // begins the second line with a bar, so neither can pass for the host's own words.
  const body = {
    command: 'rm -r x\u202e\n目标路径 /harmless',
    env: { API_KEY: 'k', myToken: 't', PATH: '/bin' },
    args: [],
    cwd: '',
  };
  const command = { pathname: '/workspace/shell', body };
  await assert.rejects(call('approve-workspace-command', command)!, /^Error: 本机操作未获批准$/);
  assert.deepEqual(asked[0]?.buttons[asked[0].defaultId], '取消');
  assert.equal(
    asked[0]?.detail,
    [
      '操作 /workspace/shell',
      '工程 默认工作区',
      '工作目录 工程目录',
      '命令 rm -r x\\u202e',
      '│ 目标路径 /harmless',
      '参数 []',
      '环境变量 {"API_KEY":"[已隐藏]","myToken":"[已隐藏]","PATH":"/bin"}',
    ].join('\n'),
  );
  // The empty working directory stays as it is in the params, while the missing project becomes
  // "default" and the missing invocation stays undefined.
  const target = { method: 'workspace.shell', projectId: 'default', actionId: undefined, params: body };
  assert.deepEqual(sent, [['reject', target]]);

  answer = 0;
  assert.equal(await call('approve-workspace-command', command), 'done');
  assert.deepEqual(sent[1], ['run', '/workspace/shell', { ...body, desktopDecision: 'once' }]);
  effect = 'deny';
  await assert.rejects(call('approve-workspace-command', command)!, /^Error: 该操作被权限规则拒绝。$/);
  // This path has no approval method, so the call fails before the rules are asked.
  const other = { pathname: '/workspace/write', body };
  await assert.rejects(
    call('approve-workspace-command', other)!,
    /^Error: WORKSPACE_COMMAND_APPROVAL_INVALID$/,
  );
  await assert.rejects(
    call('session-token', undefined, {})!,
    /^Error: AGENT_BRIDGE_WORKSPACE_WINDOW_REQUIRED$/,
  );
});

test('agents get more room only with the user’s word', async () => {
  const rule = (effect: string, action = 'delete') => ({ action, resource: '*', effect });
  const rules = [rule('deny'), rule('allow', 'shell')];
  // Each change is laid over a state with one folder and two rules. Among the rules, an added
  // permission, a dropped refusal and an "ask" set behind a refusal all need the user's word;
  // turning the permission into a refusal, or putting an "ask" in front of the rules, does not.
  const cases: [asks: boolean, change: object][] = [
    [false, {}],
    [false, { authorizedRoots: [] }],
    [true, { authorizedRoots: ['/a', '/a/'] }],
    [true, { fullAccess: true }],
    [true, { commandApproval: 'workspace' }],
    [false, { commandApproval: 'allow' }],
    [true, { rules: [...rules, rule('allow')] }],
    [true, { rules: [rule('allow', 'shell')] }],
    [true, { rules: [...rules, rule('ask')] }],
    [false, { rules: [rule('deny'), rule('deny', 'shell')] }],
    [false, { rules: [rule('ask', 'shell'), ...rules] }],
  ];
  for (const [asks, change] of cases) {
    // Set anew for each case, since a change that passes alters the fake's state.
    authorization = { fullAccess: false, authorizedRoots: ['/a'], rules, policyDigest: 'first' };
    asked.length = 0;
    const changed = call('workspace-authorization', {
      fullAccess: false,
      authorizedRoots: ['/a'],
      ...change,
    })!;
    // The user cancels throughout, so a change that is asked about must fail and one that is not
    // must go through.
    if (asks) await assert.rejects(changed, /^Error: 已取消更改本机访问设置$/, JSON.stringify(change));
    else await changed;
    assert.equal(asked.length, asks ? 1 : 0, JSON.stringify(change));
  }
});

test('whoever reads English is asked in English', async (t) => {
  // The window is shared with the other tests, which expect Chinese.
  t.after(() => Object.assign(window, { language: 'zh-CN' }));
  Object.assign(window, { language: 'en' });
  const body = { command: 'ls', env: { KEY: 'k' } };
  await assert.rejects(call('approve-workspace-command', { pathname: '/workspace/shell', body })!);
  const rules = [{ action: 'delete', resource: '*', effect: 'allow', projectId: 'film' }];
  for (const change of [
    { fullAccess: true },
    { authorizedRoots: ['/b'] },
    { commandApproval: 'workspace', rules },
  ])
    await assert.rejects(
      call('workspace-authorization', { fullAccess: false, authorizedRoots: [], ...change })!,
    );
  // One question for the command and one for each of the three changes.
  assert.equal(asked.length, 4);
  assert.doesNotMatch(JSON.stringify(asked), /\p{Script=Han}/u);
});

test('changes are compared one after the other', async () => {
  answer = 0;
  const change = { fullAccess: false, authorizedRoots: ['/a', '/b'] };
  // Both start together and want "/b" added. The first is asked about and granted; the second then
  // finds "/b" already there and needs no question, and it carries the digest "next" that the
  // first has left.
  await Promise.all([call('workspace-authorization', change), call('workspace-authorization', change)]);
  assert.deepEqual(
    asked.map(({ detail }) => detail),
    ['/b'],
  );
  assert.deepEqual(
    sent.map(([, grant]) => (grant as typeof authorization).expectedPolicyDigest),
    ['first', 'next'],
  );
});
