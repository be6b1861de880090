// Installs an update as the real process does, on a machine that isn't Windows.
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { dirname, join } from 'node:path';
import { readProcesses, readScenario, trustOf, userDataOf } from './system.ts';

const [planFile = '', digest = ''] = process.argv.slice(2);
const userData = userDataOf(dirname(planFile));
const scenario = readScenario(userData);
if (scenario.stopsInSwap) {
  const { renameSync } = fs;
  fs.renameSync = (from, to) => {
    renameSync(from, to);
    if (!String(to).endsWith('previous-current')) return;
    fs.writeFileSync(join(userData, 'stopped'), String(process.pid));
    // Nobody ever wakes this wait, so the whole thread stands still.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);
  };
  // Named imports of `node:fs` see the replaced rename only after this, so the worker is imported
  // later.
  syncBuiltinESMExports();
}
const { runWindowsRuntimeUpdate } = await import('../../desktop/release/updates/update-worker.ts');
await runWindowsRuntimeUpdate(planFile, digest, {
  platform: 'win32',
  executable: join(dirname(planFile), 'candidate-runtime/Fabrio.exe'),
  processes: readProcesses,
  createTrust: ({ installedExecutable }) => trustOf(scenario, installedExecutable),
});
