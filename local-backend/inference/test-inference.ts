// A program that is killed while its model is at work, for tests of what the next one makes of that.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';

const PROGRAM = `
const { localInferenceActivity: activity } = await import(process.argv[1]);
const { startChild } = await import(process.argv[2]);
activity.configure(process.argv[3], process.argv[4]);
activity.run({ label: 'forsaken', kind: 'image', route: 'native-local-inference' }, async () => {
  // Without somebody who might take it up, it would end with this program.
  const ways = { heir: process.ppid, stdio: ['ignore', 'pipe', 'ignore'] };
  const worker = startChild('sh', ['-c', 'sleep 600 & echo $!; wait'], ways);
  activity.bindProcess(worker.process);
  worker.process.stdout.once('data', (helper) => {
    const isKnown = () => activity.snapshot().tasks[0].processes[0].creation !== undefined;
    const tell = () => (isKnown() ? console.log(worker.process.pid, String(helper).trim()) : setTimeout(tell, 5));
    tell();
  });
  await new Promise(() => {});
});`;

/** Answers the processes that go on without it: the worker, and what that started. */
export async function startForsakenInference(root: string, owner: string): Promise<number[]> {
  const modules = ['local-inference.ts', '../processes/child-process.ts'].map((file) =>
    join(import.meta.dirname, file),
  );
  const program = spawn(process.execPath, ['--input-type=module', '-e', PROGRAM, ...modules, root, owner], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const [told] = await once(program.stdout, 'data');
  program.kill('SIGKILL');
  await once(program, 'exit');
  return String(told).trim().split(' ').map(Number);
}
