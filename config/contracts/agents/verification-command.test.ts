/*
 * Feeds whole command lines to readWorkspaceVerificationCommand and looks at what comes back or is
 * thrown. Lines that must pass are checked by the values read from them, or just by not throwing;
 * lines that must fail are checked by the words of the message. A small helper turns a line into
 * the object that the reader expects, with room for a directory or a timeout.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readWorkspaceVerificationCommand } from './verification-command.ts';

/**
 * Splits at single spaces and knows no quotes, so an argument here can't hold a space. Fields in
 * more are spread last and would replace command or args.
 */
const read = (line: string, more: object = {}) => {
  const [command, ...args] = line.split(' ');
  return readWorkspaceVerificationCommand({ command, args, ...more });
};

test('a project is checked by its own scripts and programs, and by reading its history', () => {
  const script = { base: 'node', script: 'tests/check', timeoutMs: 60_000 };
  // "NODE.EXE" comes out as "node", and "-x" stands after the script, so it isn't judged as an
  // interpreter flag.
  const { base, script: named, timeoutMs } = read('NODE.EXE --no-warnings tests/check -x');
  assert.deepEqual({ base, script: named, timeoutMs }, script);
  assert.equal(read('pnpm exec tool run', { timeoutMs: 500 }).localBinary, 'tool');
  assert.equal(read('git log -5', { timeoutMs: 600_000 }).timeoutMs, 120_000);
  const allowed = [
    ...['npm run build', 'npm run build -- --silent', 'npm test -- --watch', 'pnpm test --silent'],
    ...[
      'git status --porcelain=v2 -uno',
      'git log --max-count=5 --format=%H',
      'git diff main..next -- a.txt',
    ],
  ];
  for (const line of allowed) assert.ok(read(line), line);
});

test('what could run or read anything else is refused, and says why', () => {
  // The repeated x makes 65 arguments, one above the limit of 64.
  const refusals: [line: string, reason: RegExp, more?: object][] = [
    ['bash x', /受控验证命令范围/],
    ['python3.exe x', /受控验证命令范围/],
    [`node ${'x '.repeat(64)}x`, /受控验证命令范围/],
    ['node x', /项目相对路径/, { cwd: 'sub/../x' }],
    ['node x', /项目相对路径/, { cwd: 'C:\\x' }],
    ['node -e 1', /不支持 python -c/],
    ['python -B -u', /必须指定项目内脚本/],
    ['python /abs/check', /相对于 cwd/],
    ['pnpm install', /run、test/],
    ['pnpm run', /脚本名称/],
    ['pnpm run -C ../other build', /脚本名称/],
    ['npm run --prefix ../other build', /脚本名称/],
    ['pnpm exec -C ../other tool', /已经安装/],
    ['npm run build --silent', /npm 选项/],
    ['npm exec tool', /npm exec/],
    ['pnpm exec ../tool', /已经安装/],
    ['git commit', /只读检查命令/],
    ['git log -n 5', /只读检查范围/],
    ['git diff /dev/null /etc/passwd', /只读检查范围/],
    ['git diff -- ../other/a.txt', /只读检查范围/],
  ];
  for (const [line, reason, more] of refusals)
    assert.throws(() => read(line, more), { message: reason }, line);
});
