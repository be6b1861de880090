// Ends what this process has started, in whatever way this process ends: also when it is killed, and also what doesn't listen when
// it is asked to end. A small shell that lives as long as this process keeps the list. Windows ends children with their parent
// by itself.
import { type ChildProcess, spawn } from 'node:child_process';
import type { Socket } from 'node:net';

/** What happens to a program when this process is gone. */
export interface Afterwards {
  /** How long it has between being asked to end and being forced. */
  graceMs: number;
  /** As long as this process lives, its next server takes the program up. */
  heir?: number | undefined;
}

/**
 * A line is "+ group tenths heir", of which the last may be missing, or "- group". At the end of the lines this process is gone:
 * whoever has no heir is asked to end, and forced when he doesn't.
 */
const GUARD = `
groups=
while read -r sign group tenths heir; do
  rest=
  for each in $groups; do [ "\${each%%:*}" = "$group" ] || rest="$rest $each"; done
  groups=$rest
  [ "$sign" = - ] || groups="$groups $group:$tenths:$heir"
done
send() { kill -s "$1" -- "-$group"; }
for each in $groups; do
  (
    group=\${each%%:*} heir=\${each##*:} tenths=\${each#*:} tenths=\${tenths%:*}
    while [ "$heir" ] && kill -s 0 "$heir" && send 0; do sleep 1; done
    send TERM
    while [ "$tenths" -gt 0 ] && send 0; do sleep 0.1; tenths=$((tenths - 1)); done
    send KILL
  ) &
done
wait`;

const held = new Map<number, Afterwards & { times: number }>();
let guard: ChildProcess | undefined;

const tell = (line: string): void => void guard?.stdin?.write(`${line}\n`);
const tellHeld = (group: number, { graceMs, heir = '' }: { graceMs: number; heir?: unknown }): void =>
  tell(`+ ${group} ${Math.ceil(graceMs / 100)} ${heir}`);

function startGuard(): void {
  // In a session of its own, it isn't ended along with this process.
  const shell = spawn('/bin/sh', ['-c', GUARD], {
    cwd: '/',
    // Some systems have `sleep` elsewhere: without it, nobody would get time to end.
    env: { PATH: `/usr/bin:/bin:${process.env.PATH ?? ''}` },
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  });
  const forget = () => {
    if (guard === shell) guard = undefined;
  };
  shell.once('error', forget).once('exit', forget).unref();
  // There is none where no more files can be opened.
  const lines = shell.stdin as Socket | undefined;
  lines?.on('error', forget).unref();
  guard = shell;
  for (const [group, afterwards] of held) tellHeld(group, afterwards);
}

/** From now on, this process group doesn't outlive this process, or its heir. */
export function holdGroup(group: number, afterwards: Afterwards): void {
  const known = held.get(group);
  if (known) {
    known.times += 1;
    return;
  }
  held.set(group, { ...afterwards, times: 1 });
  if (guard) tellHeld(group, afterwards);
  else startGuard();
}

/** Its number may soon be a stranger's. */
export function releaseGroup(group: number): void {
  const known = held.get(group);
  if (!known) return;
  known.times -= 1;
  if (known.times > 0) return;
  held.delete(group);
  tell(`- ${group}`);
}

/** Whoever ends in order leaves nothing to an heir. */
export function leaveNothing(): void {
  for (const [group, { graceMs, heir }] of held) if (heir !== undefined) tellHeld(group, { graceMs });
}
