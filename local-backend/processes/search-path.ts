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

/** All of that name, in the order in which the system looks. */
export const programsNamed = (name: string, env: NodeJS.ProcessEnv): string[] =>
  foldersOf(env)
    .filter((folder) => isAbsolute(folder))
    .map((folder) => join(folder, name))
    .filter(isFile);
