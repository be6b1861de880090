// The folders in which the system looks for programs.
import { delimiter, isAbsolute, join } from 'node:path';
import { isFile } from '../files/path-facts.ts';

/** Windows finds a variable in any letter case; a copy may hold the search path twice. */
const isSearchPath = (variable: string): boolean => variable.toLowerCase() === 'path';

const foldersOf = (env: NodeJS.ProcessEnv): string[] =>
  Object.entries(env)
    .filter(([variable]) => isSearchPath(variable))
    .flatMap(([, value]) => value?.split(delimiter) ?? []);

/** The environment for a program that finds what lies in the folder before anything else. */
export function withProgramsOf(folder: string, env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const variable = Object.keys(env).find(isSearchPath) ?? 'PATH';
  const comparable = (path: string) => path.toLowerCase().replace(/[\\/]+$/, '');
  const others = foldersOf(env).filter((path) => comparable(path) !== comparable(folder));
  return {
    ...Object.fromEntries(Object.entries(env).filter(([name]) => !isSearchPath(name))),
    [variable]: [folder, ...others].join(delimiter),
  };
}

/** Where a program lies that is named by its path, or by its name alone. */
export function placeOfProgram(program: string, env: NodeJS.ProcessEnv = process.env): string | undefined {
  if (isAbsolute(program)) return isFile(program) ? program : undefined;
  return programsNamed(program, env)[0];
}

/**
 * Windows takes a program out of the working folder before any on the path, other systems do where the path says so, and what lies
 * there may come from anybody. Where there is one, the other is meant.
 */
export function programToStart(
  command: string,
  { cwd = process.cwd(), env = process.env }: { cwd?: string; env?: NodeJS.ProcessEnv },
  platform: string = process.platform,
): string {
  if (/[\\/]/.test(command)) return command;
  const onWindows = [command, `${command}.com`, `${command}.exe`].filter((name) =>
    /\.(?:com|exe)$/i.test(name),
  );
  const names = platform === 'win32' ? onWindows : [command];
  if (!names.some((name) => isFile(join(cwd, name)))) return command;
  const [meant] = names.flatMap((name) => programsNamed(name, env));
  // Nothing is called so here: it fails as one that is missing.
  return meant ?? join(import.meta.dirname, command);
}

/** All of that name, in the order in which the system looks. */
export const programsNamed = (name: string, env: NodeJS.ProcessEnv): string[] =>
  foldersOf(env)
    .filter((folder) => isAbsolute(folder))
    .map((folder) => join(folder, name))
    .filter(isFile);
