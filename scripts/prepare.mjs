// Makes a fresh clone able to run: sees to the tools that Fabrio calls, installs the packages (the project's own Node.js among
// them), then hands over to the script named on the command line.
// Runs on whatever Node.js the system has, so it stays plain JavaScript without newer features.
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { modules, packagesStamp, preparePackages, projectNode, root, SIGNALS } from './prepare-packages.mjs';
import { prepareQuickBrowser, prepareTools } from './prepare-tools.mjs';

const [command, ...rest] = process.argv.slice(2);

/** Films draw their captions with faces that come as packages. */
function prepareCaptionFonts() {
  const catalog = join(root, 'public', 'fonts', 'fabrio', 'font-catalog.json');
  if (existsSync(catalog) && statSync(catalog).mtimeMs > statSync(packagesStamp).mtimeMs) return;
  const run = spawnSync(projectNode(), [join(root, 'scripts', 'caption-fonts.ts')], { stdio: 'inherit' });
  if (run.status !== 0) throw new Error('The fonts of captions could not be put in place.');
}

async function prepare() {
  if (process.arch !== 'x64' || !['linux', 'win32'].includes(process.platform)) {
    throw new Error(`Fabrio runs on 64-bit Linux and Windows, not on ${process.platform}-${process.arch}.`);
  }
  // First what the person has to do, then what takes long.
  prepareTools(command !== 'start');
  await preparePackages();
  prepareCaptionFonts();
  if (command === 'test') prepareQuickBrowser();
}

function handOver() {
  const node = projectNode();
  // Some versions of npm don't put it where the programs of the other packages are, and these would run on the system's own.
  const path = [dirname(node), join(modules, '.bin'), process.env.PATH].join(delimiter);
  const run = spawn(node, [join(root, 'scripts', `${command}.ts`), ...rest], {
    cwd: root,
    stdio: 'inherit',
    env: Object.assign({}, process.env, { PATH: path }),
  });
  // The script decides what a signal means, and this process ends after it.
  for (const signal of SIGNALS) process.on(signal, () => run.kill(signal));
  run.on('exit', (code) => process.exit(code === null ? 1 : code));
}

prepare().then(handOver, (error) => {
  console.error(`\n${error.message}`);
  process.exit(1);
});
