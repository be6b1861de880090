// A program that somebody has had written for him often lies among his projects. It comes back with these from whoever had them, and may be
// another one under the same name: it is known by its code, wherever that lies by now.
import { hash } from 'node:crypto';
import { type Dirent, readdirSync, readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { isInside } from './contained-path.ts';
import { errorCode } from './error-code.ts';
import { machineFolder } from './machine-folder.ts';
import { isFile, isFolder, isProgram } from './path-facts.ts';

const PATHS = /(?:[A-Za-z]:)?[\\/][^\s'"`;|&<>=]+/g;
/** What may be one in the words of a command, also of one for a shell. */
export const pathsIn = (words: readonly string[]): string[] =>
  words.flatMap((word) => [word, ...(word.match(PATHS) ?? [])]);

const ROOT = `\${PROJECT_ROOT}`;
/** By its place among them, which stays the same when the projects move. */
export const placeAmong = (root: string, word: string): string =>
  isAbsolute(word) && isInside(root, word) ? `${ROOT}${resolve(word).slice(resolve(root).length)}` : word;
/** Where that is now. */
export const placeNow = (root: string, word: string): string => word.replaceAll(ROOT, () => resolve(root));

/** Interpreters also take a folder, or a name without its ending. */
const MEANT = ['', '.js', '/index.js', '/__main__.py'];

/** The files below `root` that a program is started with. */
export function programsAmong(root: string, words: readonly string[], cwd = root): string[] {
  const paths = new Set(pathsIn(words).map((word) => resolve(cwd, word)));
  return [...paths]
    .filter((path) => isInside(root, path))
    .flatMap((path) => MEANT.map((end) => path + end).filter(isFile));
}

/** Also what tells a program which code it loads. */
const CODE =
  /\.(?:py[cdwz]?|[cm]?[jt]sx?|node|wasm|rb|pl|lua|sh|bat|cmd|ps1|exe|so[.\d]*|dll|jar|_?pth)$|^\.\w+rc(?:\.\w+)?$|^(?:package\.json|tsconfig.*\.json|pyvenv\.cfg|pyproject\.toml|setup\.cfg|(?:pytest|tox)\.ini|makefile)$/i;
/** Python's copies of what it has loaded. `withoutCopies` has it neither read them there nor write them. */
const COPIES = '__pycache__';
/** For such a program: whoever had the folder could have left another one in the place of what stands in the source. */
export const withoutCopies = () => ({ PYTHONPYCACHEPREFIX: join(machineFolder(), 'python-copies') });

/** A server of tools brings some 3000 with its packages, an interpreter many more: each look at a list of tools goes through them. */
const MOST = 5000;
const MOST_FOLDERS = 5000;

/** What no program loads: those copies, what the application keeps, and a project's media. Films of some cameras end like code. */
const KEPT = '.quillion';
const PASSED_OVER = [COPIES, KEPT];
const [PROJECT, MEDIA] = ['project.sqlite', 'assets'];
const PACKAGES = 'node_modules';
/** A tool that lies elsewhere has one of these beside its own folders. */
const OF_TOOL = ['package.json', 'pyproject.toml', 'pyvenv.cfg'];

/** The folder and all above it, up to `last` or the root of the disk. */
function upwards(folder: string, last?: string): string[] {
  const above = dirname(folder);
  return folder === last || above === folder ? [folder] : [folder, ...upwards(above, last)];
}

/**
 * From which folders a program in this one loads its code: mostly it lies in "dist" or "src", and the rest of it beside that. Among the
 * projects a tool has the whole folder that lies directly in them, or in one of them; its packages may also lie above.
 */
export function loadedFolders(root: string, folder: string): string[] {
  if (!isInside(root, folder)) {
    // All that its user has is no tool.
    const above = upwards(folder, homedir()).filter((each) => each !== homedir());
    return [above.find((each) => OF_TOOL.some((name) => isFile(join(each, name)))) ?? folder];
  }
  const all = upwards(folder, resolve(root));
  const within = all.findIndex((each) => isFile(join(each, PROJECT)));
  const end = within < 0 ? all.length - 1 : within;
  const own = all.slice(0, end).some((each) => basename(each) === KEPT) ? folder : all[Math.max(end - 1, 0)]!;
  const packages = all.slice(end).map((each) => join(each, PACKAGES));
  return [own, ...packages.filter((each) => !isInside(own, each) && isFolder(each))];
}

/** What these programs are: all code that they may load, also in the folder where they start. */
export function contentOfPrograms(root: string, words: readonly string[], cwd?: string): string[] {
  const programs = programsAmong(root, words, cwd);
  const start = cwd !== undefined && isInside(root, cwd) && isFolder(cwd) ? [cwd] : [];
  const places = [...programs.map((path) => dirname(path)), ...start];
  const folders = [...new Set(places.flatMap((place) => loadedFolders(root, place)))].sort();
  return folders.flatMap((folder) => {
    const own = programs.filter((path) => isInside(folder, path));
    const files = [...new Set([...own, ...atOnce(codeBelow(folder))])].sort();
    return atOnce(told(files, digestOf)).map(
      ([path, digest]) => `${path.slice(folder.length + 1)} ${digest}`,
    );
  });
}

/** There may be many thousands of files: whoever can wait lets others go on between them. */
type Steps<Answer> = Generator<undefined, Answer>;

export function atOnce<Answer>(steps: Steps<Answer>): Answer {
  for (;;) {
    const { done, value } = steps.next();
    if (done) return value;
  }
}

const LONGEST_MS = 10;

export async function inSteps<Answer>(steps: Steps<Answer>): Promise<Answer> {
  for (let last = performance.now(); ; ) {
    const { done, value } = steps.next();
    if (done) return value;
    if (performance.now() - last < LONGEST_MS) continue;
    await new Promise(setImmediate);
    last = performance.now();
  }
}

/** Shorter ones are code, and hardly any film is. */
const LEAST_FILM = 2 * 1024 ** 2;

/**
 * All code that a command in the folder of a project may load, or a tool in its own, also from packages beside it, each with what tells
 * another one from it.
 */
export function* codeOfFolder(root: string): Steps<Map<string, string>> {
  const isFilm = (path: string) =>
    /\.m?ts$/i.test(path) && Number(statSync(path, { throwIfNoEntry: false })?.size) >= LEAST_FILM;
  const ofMedia = (yield* codeBelow(join(root, MEDIA), Infinity)).filter((path) => !isFilm(path));
  const own = [...(yield* codeBelow(root, Infinity)), ...ofMedia];
  const beside = yield* codeBelow(join(dirname(root), PACKAGES), Infinity);
  // Of packages there may be thousands: they aren't read.
  const tell = (path: string) => (path.includes(PACKAGES) ? stampOf(path) : digestOf(path));
  return new Map(yield* told([...own, ...beside], tell));
}

/** Without what has gone since it was listed: programs write and delete while others are looked at. */
function* told(paths: readonly string[], tell: (path: string) => string): Steps<[string, string][]> {
  const all: [string, string][] = [];
  for (const path of paths) {
    yield;
    try {
      all.push([path, tell(path)]);
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error;
    }
  }
  return all;
}

/** The nearest first. A program that lies above projects has nothing to do with what is in them. */
function* codeBelow(
  folder: string,
  most = MOST,
  mostFolders = Math.max(most, MOST_FOLDERS),
): Steps<string[]> {
  const folders = [folder];
  const code: string[] = [];
  for (const each of folders) {
    yield;
    const entries = entriesOf(each);
    const isProject = entries.some(({ name }) => name === PROJECT);
    if (isProject && each !== folder) continue;
    for (const entry of entries) {
      const path = join(each, entry.name);
      if (entry.isDirectory()) {
        if (!PASSED_OVER.includes(entry.name) && !(isProject && entry.name === MEDIA)) folders.push(path);
      } else if (isCode(entry, path)) code.push(path);
    }
    if (code.length > most || folders.length > mostFolders) break;
  }
  return code.slice(0, most);
}

function isCode(entry: Dirent, path: string): boolean {
  if (CODE.test(entry.name)) return entry.isFile() || isFile(path);
  return !entry.name.includes('.') && isProgram(path);
}

/** In one order, so that the same are always the nearest. */
function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).sort((one, other) =>
      one.name < other.name ? -1 : 1,
    );
  } catch {
    // What can't be read can't be loaded either.
    return [];
  }
}

/** They are asked for at each look at a list, and an interpreter may be among them. */
const digests = new Map<string, { stamp: string; digest: string }>();
/** Reading a larger one, such as what speaks to a graphics card, would hold up the whole server. */
const MOST_READ = 32 * 1024 ** 2;

/** Nobody can set when a file was last changed in any way. */
const stampOf = (path: string, { size, mtimeMs, ctimeMs } = statSync(path)): string =>
  `${size} ${mtimeMs} ${ctimeMs}`;

function digestOf(path: string): string {
  const found = statSync(path);
  const { size, mtimeMs } = found;
  const stamp = stampOf(path, found);
  const known = digests.get(path);
  if (known?.stamp === stamp) return known.digest;
  const digest = (size <= MOST_READ && readDigest(path)) || `${size} ${Math.trunc(mtimeMs / 1000)}`;
  digests.set(path, { stamp, digest });
  return digest;
}

/** Nothing for one that can't be read: the others count all the same. */
function readDigest(path: string): string | undefined {
  try {
    return hash('sha256', readFileSync(path));
  } catch {
    return undefined;
  }
}
