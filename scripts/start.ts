// Starts the desktop application, after building it when the sources changed.
import { spawn } from 'node:child_process';
import { buildApplication } from './build-application.ts';

console.log('Starting Fabrio…');
await buildApplication();
const host = spawn(process.execPath, ['dist/programs/desktop.js', ...process.argv.slice(2)], {
  stdio: 'inherit',
});
// The host decides what a signal means: it may have to save first.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => host.kill(signal));
host.once('exit', (code) => process.exit(code ?? 1));
