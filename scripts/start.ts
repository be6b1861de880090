// Starts the desktop application, after building its page when the sources changed.
import { spawn } from 'node:child_process';
import { buildPage } from './build-page.ts';

await buildPage();
const host = spawn(process.execPath, ['desktop/main.ts', ...process.argv.slice(2)], { stdio: 'inherit' });
// The host decides what a signal means: it may have to save first.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => host.kill(signal));
host.once('exit', (code) => process.exit(code ?? 1));
