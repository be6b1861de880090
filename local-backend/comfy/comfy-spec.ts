/*
 * With what the managed ComfyUI is started, and when it counts as ready. It runs without the switch that opens it to
 * other pages: any website could otherwise use it. Our own page reaches it through the server.
 */
import { realpathSync } from 'node:fs';
import { userInfo } from 'node:os';
import { delimiter, dirname, isAbsolute, relative } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { failure } from '../../config/contracts/failure.ts';
import { isNonEmptyText } from '../../config/contracts/json-values.ts';
import { realPathOf } from '../files/path-facts.ts';
import { withProgramsOf } from '../processes/search-path.ts';
import type { RuntimeReadiness, RuntimeSpec, StartedChild } from '../runtime/runtime-start.ts';
import { inspectComfyPythonAccelerator } from './accelerator-probe.ts';
import { COMFY_MANAGED_PORT, type ComfyAccess, type DetectAccelerator } from './comfy-access.ts';
import { parseComfyLaunchArgs, readComfyLaunchFlagDeclarations } from './comfy-arguments.ts';
import { comfyCore, comfyEntry, embeddedPython, isManagedRootReady } from './comfy-folders.ts';
import { probeComfy } from './comfy-health.ts';
import { type PreparedRuntime, verifyManagedRuntimeProfile } from './runtime-profile.ts';

export const COMFY_PROTOCOL = 'comfyui-http.v1';

const STARTUP_MS = 120_000;
/**
 * Ends 5 seconds before the startup limit, which leaves room for untilReady to fail with its own
 * code first.
 */
const READINESS_MS = 115_000;
const POLL_MS = 500;

/**
 * Settles everything that can be refused before a process exists: the folder, the prepared
 * profile, then the arguments. The accelerator is asked for only after that, since the probe runs
 * Python. The result is only a description; the caller starts it and then calls readiness with the
 * child.
 */
export const resolveComfySpec: ComfyAccess['comfySpec'] = async (
  root,
  hostPid,
  launchArgs,
  detectAccelerator = (python, signal) => inspectComfyPythonAccelerator(python, undefined, { signal }),
  { disablePinnedMemoryOnWindowsRocm = false, signal, platform = process.platform } = {},
): Promise<RuntimeSpec> => {
  if (!isNonEmptyText(root) || !isAbsolute(root)) throw failure('COMFY_MANAGED_ROOT_REQUIRED');
  // Links are resolved once here, so that the working directory, the entry and the search path
  // below name the same real folder.
  const managedRoot = realPathOf(root);
  if (!managedRoot || !isManagedRootReady(managedRoot)) throw failure('COMFY_MANAGED_ROOT_INVALID');
  const profile = await verifyManagedRuntimeProfile(managedRoot, { requirePrepared: true });
  // The flags are read from the core that will really run: that of the prepared profile if there
  // is one, else the one in the folder.
  const declared = readComfyLaunchFlagDeclarations(profile?.core ?? comfyCore(managedRoot));
  const given = parseComfyLaunchArgs(launchArgs, declared);
  const python = embeddedPython(managedRoot);
  // A device fixed by the user's arguments wins, and the probe isn't run at all then.
  const accelerator =
    chosenAccelerator(given) ?? (await detectedAccelerator(() => detectAccelerator(python, signal)));
  const isWindowsRocm = platform === 'win32' && accelerator === 'amd-rocm';
  // A flag is added only if the installed ComfyUI declares it, as an unknown one would end its
  // start, and only if the user gave none of those in unless. With --enable-comfy-compiler given,
  // --disable-comfy-compiler is therefore left out.
  const adds = (flag: string, unless: string[] = [flag]) =>
    declared.has(flag) && !unless.some((each) => given.includes(each));
  // What the user gave stays in front and unchanged. --directml is added only for a detected
  // device; if he gave it himself, also as --directml= with a value, it isn't doubled.
  const args = [
    ...given,
    ...(accelerator === 'directml' && !chosenAccelerator(given) ? ['--directml'] : []),
    ...(isWindowsRocm && disablePinnedMemoryOnWindowsRocm && adds('--disable-pinned-memory')
      ? ['--disable-pinned-memory']
      : []),
    ...(isWindowsRocm &&
    adds('--disable-comfy-compiler', ['--disable-comfy-compiler', '--enable-comfy-compiler'])
      ? ['--disable-comfy-compiler']
      : []),
  ];
  const memoryStrategy = memoryStrategyOf(args);
  // In env the later entries win, so the values set here replace inherited ones of the same name.
  // The profile's two are set only with a prepared profile.
  return {
    command: python,
    args: [
      '-s',
      ...entryOf(managedRoot, profile),
      '--windows-standalone-build',
      ...args,
      '--disable-auto-launch',
      '--port',
      String(COMFY_MANAGED_PORT),
    ],
    cwd: managedRoot,
    windowsHide: true,
    env: {
      ...childEnvironment(process.env, managedRoot),
      ...(profile && {
        FABRIO_COMFY_PROFILE: profile.profile.id,
        FABRIO_COMFY_PROFILE_DIGEST: profile.manifestSha256,
      }),
      VESK_COMFYUI_HOST_PID: String(hostPid),
      FABRIO_COMFY_ACCELERATOR: accelerator,
      FABRIO_COMFY_MEMORY_STRATEGY: memoryStrategy,
    },
    port: COMFY_MANAGED_PORT,
    startupTimeoutMs: STARTUP_MS,
    protocolVersion: COMFY_PROTOCOL,
    readiness: (started) => untilReady(started, memoryStrategy, profile),
  };
};

/** What the arguments fix by themselves. */
function chosenAccelerator(args: string[]): string | undefined {
  // Asked first, so --cpu wins if a --directml stands beside it.
  if (args.includes('--cpu')) return 'cpu';
  return args.some((arg) => arg === '--directml' || arg.startsWith('--directml=')) ? 'directml' : undefined;
}

/** ComfyUI finds its device by itself when the probe can't tell. */
async function detectedAccelerator(detect: () => ReturnType<DetectAccelerator>): Promise<string> {
  try {
    const { available, backend } = await detect();
    // A backend that is known but not usable is given up as well, so ComfyUI chooses instead of
    // being held to it.
    return available ? backend : 'auto';
  } catch {
    return 'auto';
  }
}

function memoryStrategyOf(args: string[]): string {
  // The first match decides: --lowvram with --disable-smart-memory gives
  // manual-disable-smart-memory, not manual-vram.
  if (args.includes('--disable-smart-memory')) return 'manual-disable-smart-memory';
  if (args.includes('--fast-disk')) return 'fast-disk';
  const isManual = ['--lowvram', '--normalvram', '--highvram'].some((flag) => args.includes(flag));
  return isManual ? 'manual-vram' : 'comfy-default';
}

function entryOf(managedRoot: string, prepared: PreparedRuntime | undefined): string[] {
  // Relative to the managed root, which is the working directory of the child, and with forward
  // slashes on Windows too: ComfyUI/main.py. With a prepared profile its bootstrap is run instead,
  // and the closing -- parts its own options from the ComfyUI arguments that follow.
  if (!prepared) return [relative(managedRoot, comfyEntry(managedRoot)).replaceAll('\\', '/')];
  const { bootstrapPath, manifestPath, profile } = prepared;
  return [
    bootstrapPath,
    '--manifest',
    manifestPath,
    '--profile',
    profile.id,
    '--root',
    managedRoot,
    '--launch',
    '--',
  ];
}

/**
 * Needs a folder whose Python exists, because realpathSync throws otherwise. The folder of that
 * Python goes to the front of the search path and the core to the front of PYTHONPATH; an
 * inherited PYTHONPATH is kept behind it, and an empty one leaves no stray separator.
 */
export function childEnvironment(inherited: NodeJS.ProcessEnv, managedRoot: string): NodeJS.ProcessEnv {
  return {
    ...withProgramsOf(dirname(realpathSync(embeddedPython(managedRoot))), inherited),
    ...userName(inherited),
    PYTHONPATH: [comfyCore(managedRoot), inherited.PYTHONPATH].filter(Boolean).join(delimiter),
    PYTHONUTF8: '1',
    PYTHONIOENCODING: 'utf-8',
  };
}

/** PyTorch wants to know who it runs for. */
function userName(inherited: NodeJS.ProcessEnv): { USERNAME?: string } {
  // Python's getpass looks at these same four names. One with a value is enough, and an empty one
  // counts as missing.
  if (['LOGNAME', 'USER', 'LNAME', 'USERNAME'].some((name) => inherited[name])) return {};
  try {
    const USERNAME = userInfo().username;
    // An empty name and a failing lookup both end in the failure below, so the start is refused
    // here and not later inside PyTorch.
    if (USERNAME) return { USERNAME };
  } catch {}
  throw failure('COMFY_RUNTIME_USER_IDENTITY_UNAVAILABLE');
}

async function untilReady(
  { child, pid }: StartedChild,
  memoryStrategy: string,
  prepared: PreparedRuntime | undefined,
): Promise<RuntimeReadiness> {
  // Measured with a clock that only runs forward, so a change of the system time neither shortens
  // nor extends the wait.
  const deadline = performance.now() + READINESS_MS;
  // Node sets exitCode for a normal end and signalCode for a killed process, so both must be null.
  // A child that has ended stops the wait at once, with the same code as a timeout.
  const isRunning = () => child.exitCode === null && child.signalCode === null;
  while (performance.now() < deadline && isRunning()) {
    const health = await probeComfy(COMFY_MANAGED_PORT);
    if (health.ready) {
      // A ComfyUI that answers with another version than its profile is not the prepared one, so
      // it is refused although it is ready.
      if (prepared && prepared.profile.version !== health.version) {
        throw failure('COMFY_RUNTIME_PROFILE_VERSION_MISMATCH');
      }
      const { accelerator } = health;
      return {
        ready: true,
        pid,
        protocolVersion: COMFY_PROTOCOL,
        providers: {
          accelerator,
          memoryStrategy,
          ...(prepared && { runtimeProfile: profileRecord(prepared) }),
        },
        models: {},
      };
    }
    // Waiting doesn't make it newer, so this fails at once instead of using up the 115 seconds.
    if (health.isTooOld) throw failure('COMFY_RUNTIME_TOO_OLD');
    await sleep(POLL_MS);
  }
  throw failure('COMFY_READINESS_TIMEOUT');
}

function profileRecord({ profile, manifestSha256, core, overlay }: PreparedRuntime) {
  return { id: profile.id, manifestSha256, sourceCommit: profile.commit, coreRoot: core, overlay };
}
