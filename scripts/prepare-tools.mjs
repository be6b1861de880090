// Sees to the programs of the system that Fabrio or its tests call.
// Runs on whatever Node.js the system has, so it stays plain JavaScript without newer features.
import { spawnSync } from 'node:child_process';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { installedBrowser, programOnPath } from '../desktop/runtime/installed-browser.mjs';
import { modules, projectNode } from './prepare-packages.mjs';

function lacksLibrary(name) {
  const { status, stdout } = spawnSync('/sbin/ldconfig', ['-p'], { encoding: 'utf8' });
  return status === 0 && !stdout.includes(name);
}

const pythonHas = (name) => spawnSync('/usr/bin/python3', ['-c', `import ${name}`]).status === 0;

/** A system tool: how to see that it is there, and the Debian package that brings it. */
const TOOLS = [
  { label: 'Chromium', found: () => installedBrowser(), apt: 'chromium' },
  { label: 'ffmpeg', found: () => programOnPath('ffmpeg') && programOnPath('ffprobe'), apt: 'ffmpeg' },
];
const LINUX_TOOLS = [
  // Without it the project's own Node.js doesn't start. Some systems don't say what they have: then that shows once it is there.
  { label: 'libatomic', found: () => projectNode() || !lacksLibrary('libatomic.so.1'), apt: 'libatomic1' },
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
  { label: 'Pillow', found: () => pythonHas('PIL'), apt: 'python3-pil' },
  { label: 'pip', found: () => pythonHas('pip'), apt: 'python3-pip' },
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
  { label: '7-Zip', found: () => programOnPath('7zz') || programOnPath('7z'), apt: '7zip' },
  { label: 'a network for tests alone', found: () => programOnPath('ip'), apt: 'iproute2' },
  { label: 'a maker of certificates', found: () => programOnPath('openssl'), apt: 'openssl' },
  { label: 'xdotool', found: () => programOnPath('xdotool'), apt: 'xdotool' },
  {
    label: 'Chinese fonts',
    found: () => spawnSync('fc-list', [':lang=zh', 'family'], { encoding: 'utf8' }).stdout,
    apt: 'fonts-noto-cjk',
  },
];

/** Tests take the whole browser without it, which is slower. Not every system has a package of it, so it is asked for once. */
const QUICK_BROWSER = 'chromium-headless-shell';

export function prepareQuickBrowser() {
  const asked = join(modules, '.fabrio-quick-browser');
  if (process.platform !== 'linux' || existsSync(asked)) return;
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

/** Debian puts sudo on every desktop, also where it then refuses its user: whoever gave root a password when installing. */
function maySudo() {
  const groups = spawnSync('id', ['-nG'], { encoding: 'utf8' }).stdout.trim().split(' ');
  return programOnPath('sudo') && ['sudo', 'admin', 'root'].some((group) => groups.includes(group));
}

/** Whoever isn't allowed to use sudo, or hasn't got it, knows the password of root. */
function aptCommand(tools) {
  const install = `apt-get install -y ${tools.map((tool) => tool.apt).join(' ')}`;
  return maySudo() ? `sudo ${install}` : `su - -c "${install}"`;
}

function howToInstall(tools) {
  const isWindows = process.platform === 'win32';
  if (!isWindows && !programOnPath('apt-get')) {
    return 'Install it with the program that your system has for that, then run this again.';
  }
  const command = isWindows ? 'winget install Google.Chrome Gyan.FFmpeg' : aptCommand(tools);
  return `Install it with this command, then run this again:\n\n  ${command}\n`;
}

export function prepareTools(isForTests) {
  const tools = TOOLS.concat(
    process.platform === 'linux' ? LINUX_TOOLS : [],
    process.platform === 'linux' && isForTests ? TEST_TOOLS : [],
  );
  const missing = () => tools.filter((tool) => !tool.found());
  const first = missing();
  if (!first.length) return;
  installTools(
    first.map((tool) => tool.apt),
    'inherit',
  );
  const still = missing();
  if (!still.length) return;
  const names = still.map((tool) => tool.label).join(', ');
  throw new Error(
    `${isForTests ? 'The tests of Fabrio need' : 'Fabrio needs'} what this computer doesn't have yet: ${names}.\n` +
      howToInstall(still),
  );
}
