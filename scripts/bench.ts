// Runs every benchmark in bench/, one after the other, or those named on the command line.
import { spawnSync } from 'node:child_process';
import { globSync } from 'node:fs';
import { buildApplication } from './build-application.ts';
import { openVirtualDisplay } from './virtual-display.ts';

await buildApplication();
const display = await openVirtualDisplay();
const wanted = process.argv.slice(2);
for (const file of globSync('bench/**/*.bench.ts').sort()) {
  if (wanted.length && !wanted.some((name) => file.includes(name))) continue;
  console.log(`\n# ${file}`);
  spawnSync(process.execPath, [file], { stdio: 'inherit', env: { ...process.env, ...display.env } });
}
display.close();
