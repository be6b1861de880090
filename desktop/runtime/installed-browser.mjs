// Finds an installed Chromium, Chrome or Edge. Plain JavaScript, because the preparation script runs it on
// whatever Node the system has, before the project's own is installed.
import { accessSync, constants } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'];

/** @returns {string[]} */
function windowsPlaces() {
  const roots = [process.env.LOCALAPPDATA, process.env.ProgramFiles, process.env['ProgramFiles(x86)']];
  const tails = [
    ['Google', 'Chrome', 'Application', 'chrome.exe'],
    ['Microsoft', 'Edge', 'Application', 'msedge.exe'],
    ['Chromium', 'Application', 'chrome.exe'],
  ];
  return tails.flatMap((tail) => roots.flatMap((root) => (root ? [join(root, ...tail)] : [])));
}

/** @param {string} file */
function runnable(file) {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/**
 * The absolute path of a program on PATH, or null. Relative entries of PATH are never searched.
 * @param {string} name
 * @returns {string | null}
 */
export function programOnPath(name) {
  const endings = process.platform === 'win32' ? ['.exe', '.cmd'] : [''];
  for (const folder of (process.env.PATH || '').split(delimiter)) {
    if (!isAbsolute(folder)) continue;
    for (const ending of endings) {
      const file = join(folder, name + ending);
      if (runnable(file)) return file;
    }
  }
  return null;
}

/** @returns {string | null} */
export function installedBrowser() {
  const chosen = process.env.FABRIO_BROWSER;
  if (chosen) return runnable(chosen) ? chosen : null;
  const places =
    process.platform === 'win32'
      ? windowsPlaces()
      : process.platform === 'darwin'
        ? [
            '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
            '/Applications/Chromium.app/Contents/MacOS/Chromium',
            '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
          ]
        : [];
  return places.concat(NAMES.map(programOnPath)).find((file) => file && runnable(file)) || null;
}

const ENGINE = '/usr/lib/chromium/chromium-headless-shell';

/**
 * For pages that nobody sees: the engine of Chromium without what stands around its pages, where it is installed. They open with a
 * third of the work. The command of its name on the path starts it in a process of its own, which would outlive one that is killed.
 * @returns {string | null}
 */
export function installedEngine() {
  return !process.env.FABRIO_BROWSER && runnable(ENGINE) ? ENGINE : null;
}
