/*
 * The launch arguments of the managed ComfyUI that a user may give: the switches known here, and what the installed
 * ComfyUI declares by itself. Where it listens, what it opens to others and where it keeps its files is up to the
 * application.
 */
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { failure } from '../../config/contracts/failure.ts';
import { errorCode } from '../files/error-code.ts';
import { isFile } from '../files/path-facts.ts';
import { runCaptured } from '../processes/captured-run.ts';
import { comfyCore, embeddedPython } from './comfy-folders.ts';

const MAX_TOKENS = 64;
const MAX_DECLARATION_BYTES = 256 * 1024;
const PARSER_MS = 5000;
const PARSER_OUTPUT_BYTES = 1024 * 1024;

/** Switches without a value. */
export const COMFY_FLAG_ALLOWLIST: ReadonlySet<string> = new Set([
  '--lowvram',
  '--normalvram',
  '--highvram',
  '--novram',
  '--gpu-only',
  '--cpu',
  '--fast-disk',
  '--force-fp16',
  '--force-fp32',
  '--use-pytorch-cross-attention',
  '--use-sage-attention',
  '--disable-xformers',
  '--disable-smart-memory',
  '--enable-dynamic-vram',
  '--disable-dynamic-vram',
  '--disable-pinned-memory',
  '--disable-async-offload',
]);

const HOST_OWNED: ReadonlySet<string> = new Set([
  '--listen',
  '--port',
  '--enable-cors-header',
  '--tls-keyfile',
  '--tls-certfile',
  '--base-directory',
  '--extra-model-paths-config',
  '--input-directory',
  '--output-directory',
  '--temp-directory',
  '--user-directory',
  '--front-end-root',
  '--front-end-version',
  '--database-url',
  '--enable-manager',
  '--enable-manager-legacy-ui',
  '--multi-user',
]);

/** At most one of each. */
const CONFLICTS = [
  ['--lowvram', '--normalvram', '--highvram', '--novram', '--gpu-only', '--cpu'],
  ['--enable-dynamic-vram', '--disable-dynamic-vram'],
  ['--async-offload', '--disable-async-offload'],
];

const PREVIEWS = ['none', 'auto', 'latent2rgb', 'taesd'];

const CHECK_PROGRAM =
  'import sys; sys.path.insert(0, sys.argv[1]); from comfy.cli_args import parser; parser.parse_args(sys.argv[2:])';

export function splitLaunchTokens(text = ''): string[] {
  return text.split(/\s+/).filter(Boolean);
}

/** The tokens of a launch-argument text, or a failure that names the first one that may not be given. */
export function parseComfyLaunchArgs(
  value?: string,
  installedFlags: ReadonlySet<string> = new Set(),
): string[] {
  const tokens = splitLaunchTokens(value);
  if (tokens.length > MAX_TOKENS) throw failure('COMFY_LAUNCH_ARGS_TOO_MANY');
  const kept: string[] = [];
  while (tokens.length > 0) kept.push(...takeArgument(tokens, installedFlags));
  if (CONFLICTS.some((group) => group.filter((flag) => kept.includes(flag)).length > 1)) {
    throw failure('COMFY_LAUNCH_ARGS_CONFLICT');
  }
  return kept;
}

/** Takes one argument with its values off the front. */
function takeArgument(tokens: string[], installedFlags: ReadonlySet<string>): string[] {
  const token = tokens.shift() as string;
  const next = tokens[0] ?? '';
  const invalid = () => failure('COMFY_LAUNCH_ARG_VALUE_INVALID', { detail: token });
  if (token === '--preview-method' && PREVIEWS.includes(next)) return [token, tokens.shift() as string];
  if (token === '--async-offload') {
    if (!/^\d+$/.test(next)) return [token];
    const streams = Number(tokens.shift());
    if (streams < 1 || streams > 16) throw invalid();
    return [token, String(streams)];
  }
  if (token === '--reserve-vram' || token === '--vram-headroom') {
    if (!/^\d+(\.\d+)?$/.test(next) || Number(next) > 1024) throw invalid();
    return [token, tokens.shift() as string];
  }
  if (COMFY_FLAG_ALLOWLIST.has(token)) return [token];
  const name = token.split('=', 1)[0] as string;
  if (!installedFlags.has(name) || HOST_OWNED.has(name)) {
    throw failure('COMFY_LAUNCH_ARG_NOT_ALLOWED', { argument: token });
  }
  const end = token.includes('=') ? 0 : tokens.findIndex((value) => value.startsWith('--'));
  return [token, ...tokens.splice(0, end < 0 ? tokens.length : end)];
}

/** The options that a ComfyUI core declares, except those that are the application's. */
export function readComfyLaunchFlagDeclarations(core: string | undefined): Set<string> {
  const text = core ? readDeclarations(join(core, 'comfy', 'cli_args.py')) : '';
  const names = [...text.matchAll(/\.add_argument\(\s*(["'])(--[\w-]+)\1/g)].map(
    (found) => found[2] as string,
  );
  return new Set(names.filter((name) => !HOST_OWNED.has(name)));
}

function readDeclarations(file: string): string {
  try {
    const found = statSync(file);
    return found.isFile() && found.size <= MAX_DECLARATION_BYTES ? readFileSync(file, 'utf8') : '';
  } catch (error) {
    if (errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR') return '';
    throw error;
  }
}

/** Has the installed ComfyUI read the arguments, which knows their values best. */
export async function validateInstalledComfyLaunchArgs(
  root: string | undefined,
  args: readonly string[],
): Promise<void> {
  if (!root || args.length === 0) return;
  const python = embeddedPython(root);
  const core = comfyCore(root);
  if (!isFile(python) || !isFile(join(core, 'comfy', 'cli_args.py'))) return;
  const run = await runCaptured(python, ['-B', '-s', '-c', CHECK_PROGRAM, core, ...args], {
    cwd: core,
    env: { ...process.env, PYTHONUTF8: '1', PYTHONIOENCODING: 'utf-8' },
    timeout: PARSER_MS,
    maxBytes: PARSER_OUTPUT_BYTES,
  });
  if (run.exit.code === 0 && !run.endedBy) return;
  const text = run.exit.error?.message ?? (run.endedBy ? `ended by ${run.endedBy}` : run.stderr);
  const detail = text.trim().split(/\r?\n/).at(-1) || String(run.exit.code);
  throw failure('COMFY_LAUNCH_ARG_VALUE_INVALID', { detail });
}
