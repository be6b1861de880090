// What the program of an installed application loads: the application, or the script that it is told to run.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { SCRIPT_SWITCH } from '../release/runtime-layout.ts';

const resources = import.meta.dirname;
const { argv, env } = process;

function application(): string {
  const node = join(resources, 'node', process.platform === 'win32' ? 'node.exe' : 'node');
  // Whoever starts a script needs a Node that runs scripts.
  if (existsSync(node)) process.execPath = node;
  const script = join(resources, 'dist/programs/desktop.js');
  argv[1] = script;
  return script;
}

const script = env[SCRIPT_SWITCH] ? argv.splice(2, 1)[0] : application();
import(pathToFileURL(script ?? '').href);
