// The Pythons that people have installed for themselves.
import { join } from 'node:path';
import { programsNamed } from '../../processes/search-path.ts';
import { namesIn } from './package-folders.ts';

/** All of them: packages of the system are for its own Python, which another may hide on the path. */
export function systemPythons(env: NodeJS.ProcessEnv = process.env): string[] {
  if (process.platform !== 'win32') return programsNamed('python3', env);
  const installed = env.LOCALAPPDATA && join(env.LOCALAPPDATA, 'Programs', 'Python');
  const versions = installed ? namesIn(installed).map((name) => join(installed, name, 'python.exe')) : [];
  return [...programsNamed('python.exe', env), ...versions.reverse()];
}
