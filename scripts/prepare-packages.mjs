// Installs the packages of a fresh clone, the project's own Node.js among them, and says meanwhile how far that is.
// Runs on whatever Node.js the system has, so it stays plain JavaScript without newer features.
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import fs, { existsSync, readFileSync, unlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = join(dirname(fileURLToPath(import.meta.url)), '..');
export const modules = join(root, 'node_modules');
/** Holds which packages are installed, whole. */
export const packagesStamp = join(modules, '.fabrio-packages');
const lock = join(root, 'package-lock.json');
const AS_PROJECT_NODE = join(root, 'scripts', 'as-project-node.cjs');

export const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'];

/** What the packages take, and what npm keeps of them for the next time. */
const GIGABYTES = { packages: 1.1, kept: 0.6 };

function runProjectNode() {
  const isWindows = process.platform === 'win32';
  const folder = `node-${isWindows ? 'win' : process.platform}-${process.arch}`;
  const file = join(modules, folder, 'bin', isWindows ? 'node.exe' : 'node');
  const { status, stdout, stderr } = spawnSync(file, ['--version'], { encoding: 'utf8' });
  return { file: status === 0 && /^v26\./.test(stdout) ? file : null, said: (stderr || '').trim() };
}

export const projectNode = () => runProjectNode().file;

function remove(file) {
  if (existsSync(file)) unlinkSync(file);
}

/** The folders of all packages that this machine gets. */
function wantedFolders() {
  const { packages } = JSON.parse(readFileSync(lock, 'utf8'));
  const fits = (allowed, own) => !allowed || allowed.includes(own);
  return Object.keys(packages).filter((folder) => {
    const { os, cpu, libc } = packages[folder];
    return folder && fits(os, process.platform) && fits(cpu, process.arch) && fits(libc, 'glibc');
  });
}

/** Keeps one line of the terminal up to date, and answers how to end that. */
function showProgress() {
  if (!process.stdout.isTTY) return () => {};
  const folders = wantedFolders();
  const show = () => {
    const there = folders.filter((folder) => existsSync(join(root, folder, 'package.json'))).length;
    process.stdout.write(`\r  ${there} of ${folders.length} packages`);
  };
  const timer = setInterval(show, 1000);
  return () => {
    clearInterval(timer);
    process.stdout.write('\r\x1b[K');
  };
}

/** Answers with what npm said when it failed, or with nothing. */
function runNpm(args) {
  const NODE_OPTIONS = `${process.env.NODE_OPTIONS || ''} --require ${JSON.stringify(AS_PROJECT_NODE)}`;
  const env = Object.assign({}, process.env, { NODE_OPTIONS });
  const options = { cwd: root, env, stdio: ['ignore', 'ignore', 'pipe'] };
  const npm = process.env.npm_execpath;
  const run = npm
    ? spawn(process.execPath, [npm].concat(args), options)
    : spawn('npm', args, Object.assign({ shell: process.platform === 'win32' }, options));
  let said = '';
  let isBrokenOff = false;
  for (const signal of SIGNALS) {
    process.once(signal, () => {
      isBrokenOff = true;
      // It would first take away for a minute what it has put there, which the next time does anyway.
      run.kill('SIGKILL');
    });
  }
  const endProgress = showProgress();
  return new Promise((resolve) => {
    run.stderr.setEncoding('utf8').on('data', (text) => {
      said += text;
    });
    run.on('error', (error) => resolve(String(error)));
    run.on('close', (code) => {
      endProgress();
      if (isBrokenOff) {
        console.log('Broken off. The same command goes on with it.');
        process.exit(130);
      }
      for (const signal of SIGNALS) process.removeAllListeners(signal);
      resolve(code === 0 ? '' : said || `npm ended with ${code}`);
    });
  });
}

const FULL = `The disk is too full: the packages take ${GIGABYTES.packages} GB, and npm keeps ${GIGABYTES.kept} GB beside them. Make room, then run this again.`;

/** Older versions of Node.js don't know. */
function freeGigabytes() {
  if (!fs.statfsSync) return Infinity;
  const { bavail, bsize } = fs.statfsSync(root);
  return (bavail * bsize) / 1e9;
}

/** @param {string} said */
function whyNot(said) {
  // On a full disk npm can't even say so.
  if (/ENOSPC/.test(said) || freeGigabytes() < 0.1) {
    // Nothing else on this computer could be saved until then.
    if (fs.rmSync) fs.rmSync(modules, { recursive: true, force: true });
    return FULL;
  }
  if (/EAI_AGAIN|ENOTFOUND|ECONN|ENETUNREACH|EHOSTUNREACH|ETIMEDOUT|SOCKET_TIMEOUT/.test(said)) {
    return 'The packages could not be fetched: registry.npmjs.org did not answer. Check the connection to the internet, then run this again. What has arrived stays.';
  }
  return `${said.trim()}\n\nThe packages could not be installed. npm says why, above.`;
}

export async function preparePackages() {
  const wanted = createHash('sha256').update(readFileSync(lock)).digest('hex');
  const installed = existsSync(packagesStamp) ? readFileSync(packagesStamp, 'utf8') : '';
  if (installed === wanted && projectNode()) return;
  if (!existsSync(modules) && freeGigabytes() < GIGABYTES.packages) throw new Error(FULL);
  console.log(
    installed
      ? 'Installing packages…'
      : `Installing packages. This is done once: ${GIGABYTES.kept * 1000} MB are fetched, which takes some minutes…`,
  );
  remove(packagesStamp);
  // npm's own record of them may be of another clone that shares the files.
  remove(join(modules, '.package-lock.json'));
  // Packages that are there already stay: only what the list has more or less changes.
  const said = await runNpm(
    (installed ? ['install', '--no-save'] : ['ci']).concat(
      ['--include=optional', '--include=dev', '--no-audit', '--no-fund', '--no-update-notifier'],
      ['--loglevel=error', '--no-progress'],
      // A line that comes and goes is tried more often, and one that isn't there is told of within half a minute.
      ['--fetch-retries=5', '--fetch-retry-factor=2', '--fetch-retry-mintimeout=1000'],
      // For as long as nothing at all arrives.
      ['--fetch-timeout=60000'],
    ),
  );
  if (said) throw new Error(whyNot(said));
  const node = runProjectNode();
  if (!node.file) throw new Error(`Fabrio's own Node.js doesn't run on this computer. ${node.said}`);
  writeFileSync(packagesStamp, wanted);
}
