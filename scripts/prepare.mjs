// Makes a fresh clone able to run: installs the packages, makes sure that the project's own Node.js is there,
// finds the tools that Fabrio calls, then hands over to the script named on the command line.
// Runs on whatever Node.js the system has, so it stays plain JavaScript without newer features.
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { installedBrowser, programOnPath } from '../desktop/runtime/installed-browser.mjs';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');
const modules = join(root, 'node_modules');
const stamp = join(modules, '.fabrio-packages');
const [command, ...rest] = process.argv.slice(2);

function fail(text) {
  console.error(text);
  process.exit(1);
}

function projectNode() {
  const name = process.platform === 'win32' ? 'node.exe' : 'node';
  const file = join(
    modules,
    `node-${process.platform === 'win32' ? 'win' : process.platform}-${process.arch}`,
    'bin',
    name,
  );
  if (!existsSync(file)) return null;
  const run = spawnSync(file, ['--version'], { encoding: 'utf8' });
  return run.status === 0 && /^v26\./.test(run.stdout) ? file : null;
}

function installPackages() {
  console.log('Installing packages…');
  const npm = process.env.npm_execpath;
  // Packages that are there already stay: only what the list has more or less changes.
  const way = existsSync(stamp) ? ['install', '--no-save'] : ['ci'];
  rmSync(stamp, { force: true });
  // npm's own record of them may be of another clone that shares the files.
  rmSync(join(modules, '.package-lock.json'), { force: true });
  const args = way.concat(['--include=optional', '--include=dev', '--no-audit', '--no-fund']);
  const run = npm
    ? spawnSync(process.execPath, [npm, ...args], { cwd: root, stdio: 'inherit' })
    : spawnSync('npm', args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' });
  if (run.status !== 0) fail('The packages could not be installed. Run "npm ci" to see why.');
}

function preparePackages() {
  const wanted = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  const installed = existsSync(stamp) ? readFileSync(stamp, 'utf8') : '';
  if (installed === wanted && projectNode()) return;
  installPackages();
  if (!projectNode()) {
    fail(
      `Node.js 26 did not arrive with the packages for ${process.platform}-${process.arch}. ` +
        'Fabrio runs on 64-bit Linux and Windows; there, remove node_modules and run this again.',
    );
  }
  writeFileSync(stamp, wanted);
}

/** Films draw their captions with faces that come as packages. */
function prepareCaptionFonts() {
  const catalog = join(root, 'public', 'fonts', 'fabrio', 'font-catalog.json');
  if (existsSync(catalog) && statSync(catalog).mtimeMs > statSync(stamp).mtimeMs) return;
  const run = spawnSync(projectNode(), [join(root, 'scripts', 'caption-fonts.ts')], { stdio: 'inherit' });
  if (run.status !== 0) fail('The fonts of captions could not be put in place.');
}

/** A system tool: how to see that it is there, and the Debian package that brings it. */
const TOOLS = [
  { label: 'Chromium', found: () => installedBrowser(), apt: 'chromium' },
  { label: 'ffmpeg', found: () => programOnPath('ffmpeg') && programOnPath('ffprobe'), apt: 'ffmpeg' },
];
const TEST_TOOLS = [
  { label: 'Python 3', found: () => programOnPath('python3'), apt: 'python3' },
  { label: 'a virtual display', found: () => programOnPath('Xvfb'), apt: 'xvfb' },
  { label: 'a window manager', found: () => programOnPath('openbox'), apt: 'openbox' },
  {
    label: 'a keyring',
    found: () => programOnPath('gnome-keyring-daemon') && programOnPath('dbus-run-session'),
    apt: 'gnome-keyring',
  },
  {
    label: 'a recogniser of speech',
    found: () => existsSync('/usr/share/pocketsphinx/model/en-us/en-us.lm.bin'),
    apt: 'pocketsphinx-en-us',
  },
  {
    label: 'Pillow',
    found: () => spawnSync('/usr/bin/python3', ['-c', 'import PIL']).status === 0,
    apt: 'python3-pil',
  },
  {
    label: 'OpenCV',
    found: () => existsSync('/usr/share/doc/python3-opencv'),
    apt: 'python3-opencv',
  },
  {
    label: 'a stand-in for services of the system',
    found: () => existsSync('/usr/share/doc/python3-dbusmock'),
    apt: 'python3-dbusmock',
  },
  { label: 'a maker of installers', found: () => programOnPath('makensis'), apt: 'nsis' },
  { label: 'a signer of programs', found: () => programOnPath('osslsigncode'), apt: 'osslsigncode' },
  { label: '7-Zip', found: () => programOnPath('7zz'), apt: '7zip' },
  { label: 'xdotool', found: () => programOnPath('xdotool'), apt: 'xdotool' },
  {
    label: 'Chinese fonts',
    found: () => spawnSync('fc-list', [':lang=zh', 'family'], { encoding: 'utf8' }).stdout,
    apt: 'fonts-noto-cjk',
  },
];

/** Tests take the whole browser without it, which is slower. Not every system has a package of it, so it is asked for once. */
const QUICK_BROWSER = 'chromium-headless-shell';

function prepareQuickBrowser() {
  const asked = join(modules, '.fabrio-quick-browser');
  if (process.platform !== 'linux' || command !== 'test' || existsSync(asked)) return;
  if (!programOnPath(QUICK_BROWSER)) installTools([QUICK_BROWSER], 'ignore');
  writeFileSync(asked, '');
}

/** Where this user may. */
function installTools(packages, errors) {
  const apt = programOnPath('apt-get');
  if (!apt || !process.getuid || process.getuid() !== 0) return;
  console.log(`Installing ${packages.join(', ')}…`);
  const env = Object.assign({}, process.env, { DEBIAN_FRONTEND: 'noninteractive' });
  const options = { stdio: ['ignore', 'ignore', errors], env };
  spawnSync(apt, ['update', '-q'], options);
  spawnSync(apt, ['install', '-y', '-q', ...packages], options);
}

function prepareTools() {
  const tools = process.platform === 'linux' && command !== 'start' ? TOOLS.concat(TEST_TOOLS) : TOOLS;
  const missing = () => tools.filter((tool) => !tool.found());
  const first = missing();
  if (!first.length) return;
  if (process.platform === 'win32') {
    fail(
      `Missing: ${first.map((tool) => tool.label).join(', ')}. Install with: winget install Google.Chrome Gyan.FFmpeg`,
    );
  }
  const packages = first.map((tool) => tool.apt);
  installTools(packages, 'inherit');
  const still = missing();
  if (still.length) {
    fail(
      `Missing: ${still.map((tool) => tool.label).join(', ')}. ` +
        `Install with: sudo apt-get install -y ${still.map((tool) => tool.apt).join(' ')}`,
    );
  }
}

preparePackages();
prepareCaptionFonts();
prepareTools();
prepareQuickBrowser();
const path = join(modules, '.bin') + delimiter + process.env.PATH;
const run = spawn(projectNode(), [join(root, 'scripts', `${command}.ts`), ...rest], {
  cwd: root,
  stdio: 'inherit',
  env: Object.assign({}, process.env, { PATH: path }),
});
// The script decides what a signal means, and this process ends after it.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => run.kill(signal));
run.on('exit', (code) => process.exit(code === null ? 1 : code));
