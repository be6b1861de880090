/*
 * Checks how the managed ComfyUI is started and recognised: its arguments, launch spec,
 * environment, device, version and the evidence for a product. The tests work on one copied
 * ComfyUI folder, which is removed at the end, with detectors and probes passed in where a result
 * has to be fixed. They depend on their order, because the version test leaves 1.2.3 in the copy
 * and the last test expects to read it.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { after, test } from 'node:test';
import { copyComfyFolder } from '../../stand-ins/comfy/comfy-folder.ts';
import { inspectComfyPythonAccelerator } from './accelerator-probe.ts';
import {
  parseComfyLaunchArgs,
  readComfyLaunchFlagDeclarations,
  validateInstalledComfyLaunchArgs,
} from './comfy-arguments.ts';
import { comfyCore, embeddedPython } from './comfy-folders.ts';
import { classifyComfyStats } from './comfy-health.ts';
import { childEnvironment, resolveComfySpec } from './comfy-spec.ts';
import { readManagedComfyVersion, storageOf } from './installation-facts.ts';
import { inspectModelProductRuntime } from './product-evidence.ts';

const { root, remove } = copyComfyFolder();
after(remove);
const core = comfyCore(root);
const python = embeddedPython(root);

test('a user gives ComfyUI the arguments that are his to give', () => {
  const installed = readComfyLaunchFlagDeclarations(core);
  // An array is the list of tokens expected back, a string the exact message of the error. The
  // values show the edges: 08 comes back as 8, 17 is refused for --async-offload, and
  // --reserve-vram takes 1024 but not 1024.5. A repeated --lowvram passes, but together with --cpu
  // it is a conflict. The 65 tokens of the last case are refused for their number before their
  // names are looked at.
  const cases: [given: string, answer: string[] | string][] = [
    ['', []],
    [' --lowvram\n--preview-method taesd ', ['--lowvram', '--preview-method', 'taesd']],
    ['--preview-method fast', ['--preview-method', 'fast']],
    ['--async-offload --cpu', ['--async-offload', '--cpu']],
    ['--async-offload 08', ['--async-offload', '8']],
    ['--async-offload 17', 'COMFY_LAUNCH_ARG_VALUE_INVALID:--async-offload'],
    ['--reserve-vram 1024', ['--reserve-vram', '1024']],
    ['--reserve-vram 1024.5', 'COMFY_LAUNCH_ARG_VALUE_INVALID:--reserve-vram'],
    ['--reserve-vram --cpu', 'COMFY_LAUNCH_ARG_VALUE_INVALID:--reserve-vram'],
    ['--cache-lru 3 --cpu', ['--cache-lru', '3', '--cpu']],
    ['--cache-lru=3 4', 'COMFY_LAUNCH_ARG_NOT_ALLOWED:4'],
    ['--port 9000', 'COMFY_LAUNCH_ARG_NOT_ALLOWED:--port'],
    ['--port=9000', 'COMFY_LAUNCH_ARG_NOT_ALLOWED:--port=9000'],
    ['--lowvram --cpu', 'COMFY_LAUNCH_ARGS_CONFLICT'],
    ['--lowvram --lowvram', ['--lowvram', '--lowvram']],
    [Array(65).fill('--port').join(' '), 'COMFY_LAUNCH_ARGS_TOO_MANY'],
  ];
  for (const [given, answer] of cases) {
    const work = () => parseComfyLaunchArgs(given, installed);
    if (typeof answer === 'string') assert.throws(work, { message: answer }, given);
    else assert.deepEqual(work(), answer, given);
  }
  // The same flag passed above with the declarations of the installed ComfyUI. Without them it
  // isn't allowed, so what may be given depends on the installation.
  assert.throws(() => parseComfyLaunchArgs('--cache-lru 3'), /NOT_ALLOWED:--cache-lru/);
});

test('the installed ComfyUI has the last word on the values', async () => {
  // Resolving is the whole check here: these values are accepted. The rejection below carries the
  // text of ComfyUI's own argument parser behind our code, so the message is matched by its
  // beginning only.
  await validateInstalledComfyLaunchArgs(root, ['--lowvram', '--reserve-vram', '2']);
  await assert.rejects(validateInstalledComfyLaunchArgs(root, ['--cache-lru', 'many']), {
    message: /^COMFY_LAUNCH_ARG_VALUE_INVALID:main\.py: error: argument --cache-lru: invalid int value/,
  });
});

test('ComfyUI is started on its port, closed to other pages, as its hardware wants it', async () => {
  // Takes the place of the real probe, so the hardware of the machine that runs the tests doesn't
  // decide the result.
  const detect = (backend: string) => () => ({ backend, available: true });
  const { args = [], env = {}, cwd } = await resolveComfySpec(root, 7, '--lowvram', detect('directml'));
  assert.equal(cwd, root);
  // The user's flag comes first and --directml is added because the detector named it. The port
  // and --disable-auto-launch close the list, after what the user gave.
  assert.deepEqual(args, [
    ...['-s', 'ComfyUI/main.py', '--windows-standalone-build', '--lowvram', '--directml'],
    ...['--disable-auto-launch', '--port', '18188'],
  ]);
  assert.deepEqual(
    [env.FABRIO_COMFY_ACCELERATOR, env.FABRIO_COMFY_MEMORY_STRATEGY, env.VESK_COMFYUI_HOST_PID],
    ['directml', 'manual-vram', '7'],
  );
  // The platform is passed in, so the Windows branch is reached on other systems too. The flag
  // needs three things together: win32, amd-rocm and the wish of the caller.
  const onWindows = { platform: 'win32', disablePinnedMemoryOnWindowsRocm: true };
  const rocm = await resolveComfySpec(root, 7, '', detect('amd-rocm'), onWindows);
  assert.ok(rocm.args?.includes('--disable-pinned-memory'));
  // A failing probe must not prevent the start; the accelerator is then told as auto.
  const unknown = await resolveComfySpec(root, 7, '', () => Promise.reject(new Error('no torch')));
  assert.equal(unknown.env?.FABRIO_COMFY_ACCELERATOR, 'auto');

  // The first folder is a relative path and is refused before the disk is looked at. The second is
  // absolute and exists, but it is the core inside the managed root and not the root itself.
  for (const [folder, code] of [
    ['comfy', 'COMFY_MANAGED_ROOT_REQUIRED'],
    [core, 'COMFY_MANAGED_ROOT_INVALID'],
  ]) {
    await assert.rejects(resolveComfySpec(folder, 7, ''), { message: code });
  }
});

test('the search path keeps all its folders, with the Python of ComfyUI first', () => {
  const own = join(root, 'python_embeded');
  // Both spellings of the variable are given, as an environment copied into a plain object can
  // hold them. Their folders must end up in one entry, since a child on Windows would see only one
  // of the two. The own folder is listed with a trailing slash and must still be moved to the
  // front, not doubled. None of the user names is given either, so USERNAME has to come from the
  // system.
  const { Path, PATH, USERNAME } = childEnvironment(
    { Path: ['/a', `${own}/`].join(delimiter), PATH: ['/b', '/c'].join(delimiter) },
    root,
  );
  assert.deepEqual([Path?.split(delimiter), PATH], [[own, '/a', '/b', '/c'], undefined]);
  assert.ok(USERNAME, 'PyTorch asks for it');
});

test('the device is known by what ComfyUI and its Python say', async () => {
  // The name cpu decides even against the type privateuseone, and that type decides against a
  // +cu121 build of PyTorch. For type cuda, a name with AMD gives amd-rocm, here with two spaces
  // in it. A device that says nothing stays unknown.
  const cases: [device: object, pytorch: string, backend: string][] = [
    [{ name: 'cpu', type: 'privateuseone' }, '2.4', 'cpu'],
    [{ name: 'x', type: 'privateuseone' }, '2.4+cu121', 'directml'],
    [{ name: 'AMD  Radeon RX', type: 'cuda' }, '2.4', 'amd-rocm'],
    [{ name: 'x', type: 'cuda' }, '2.4+cu121', 'nvidia-cuda'],
    [{}, '2.4', 'unknown'],
  ];
  for (const [device, pytorch_version, backend] of cases) {
    const stats = { system: { pytorch_version }, devices: [device] };
    assert.equal(classifyComfyStats(stats).backend, backend);
  }
  // The probe runs the Python of the copied folder, and this variable steers what it reports:
  // +rocm6.4 is expected as amd-rocm, +cpu below as cpu. It stays set for the tests after this
  // one.
  process.env.TORCH_VERSION = '2.9.0+rocm6.4';
  const card = await inspectComfyPythonAccelerator(python, undefined, { metadata: true, comfyRoot: core });
  assert.deepEqual([card.backend, card.available, card.architecture], ['amd-rocm', true, 'gfx1100']);
  assert.deepEqual([card.kernelError, Object.keys(card.kitchen ?? {})], [undefined, ['eager']]);
  process.env.TORCH_VERSION = '2.9.0+cpu';
  assert.equal((await inspectComfyPythonAccelerator(python)).backend, 'cpu');
  // A Python that can't be run rejects with the cause in the message. It is not reported as a
  // device that is unavailable.
  const missing = inspectComfyPythonAccelerator(join(root, 'nothing'));
  await assert.rejects(missing, /COMFY_ACCELERATOR_INSPECTION_FAILED:.*ENOENT/);
});

test('the installed version is read from a plain small file only', () => {
  assert.equal(readManagedComfyVersion(root), '0.3.68');
  const file = join(core, 'comfyui_version.py');
  // The first text lacks the third number. The second has a valid version, but the 4096 signs
  // after it make the file too large, so nothing is read from it.
  for (const text of ['__version__ = "1.2"\n', `__version__ = "1.2.3"\n${'#'.repeat(4096)}`]) {
    writeFileSync(file, text);
    assert.equal(readManagedComfyVersion(root), '');
  }
  rmSync(file);
  // The old file must go first, as a link can't be made over it. The link is removed again before
  // the next write, which would otherwise go through it into main.py.
  symlinkSync('main.py', file);
  assert.equal(readManagedComfyVersion(root), '');
  rmSync(file);
  // Single quotes, a comment after the value and a Windows line end are all accepted.
  writeFileSync(file, "__version__ = '1.2.3' # latest\r\n");
  assert.equal(readManagedComfyVersion(root), '1.2.3');
  assert.equal(storageOf({ busType: 'SATA', mediaType: 'SSD' }, '/').fast, true);
});

test('what a product would run on is told without starting anything', async () => {
  mkdirSync(join(root, 'weights'));
  const path = join(root, 'weights', 'a.gguf');
  writeFileSync(path, 'weight');
  // One file exists and has 6 bytes, the length of "weight". The other has an empty path and must
  // come back as unresolved without a size, not as an error.
  const files = [
    { artifactId: 'a', role: 'primary', path },
    { artifactId: 'b', role: 'lora', path: '' },
  ];
  const connection = { inferenceServiceMode: 'local-comfyui', localComfyUrl: 'http://127.0.0.1:18188' };
  const input = { managedRoot: root, connection, files, loaders: ['SaveImage'], launchArgs: '--cpu' };
  // With the service down, the backend still follows from --cpu in the arguments and the version
  // from the file on disk. The configuration counts as checked, but nothing is bound to a running
  // process.
  const offline = await inspectModelProductRuntime(input, { healthProbe: async () => ({ ready: false }) });
  assert.deepEqual(
    offline.storage.map(({ resolved, sizeBytes }) => [resolved, sizeBytes]),
    [
      [true, 6],
      [false, undefined],
    ],
  );
  assert.deepEqual(
    [offline.configurationChecked, offline.bound, offline.executionBackend, offline.comfyVersion],
    [true, false, 'cpu', '1.2.3'],
  );
  assert.match(offline.issues.join(), /Comfy 服务未运行/);

  // The running service reports the device and PyTorch version that were found offline, so that
  // both sides agree. Together with a listener that is the folder's own Python, this gives bound
  // and no issues.
  const { device, torch: pytorchVersion } = offline;
  const accelerator = { backend: 'cpu' as const, device, pytorchVersion };
  const running = await inspectModelProductRuntime(input, {
    healthProbe: async () => ({ ready: true, version: '0.3.68', busy: false, accelerator }),
    listenerProgram: async () => python,
    nodeLookup: async (name) => ({ [name]: { input: {} } }),
  });
  assert.deepEqual([running.bound, running.loaders, running.issues], [true, { SaveImage: true }, []]);
  // No probes are passed in here: a remote ComfyUI leaves the local configuration unchecked.
  const remote = { ...input, connection: { inferenceServiceMode: 'remote-comfyui' } };
  assert.equal((await inspectModelProductRuntime(remote)).configurationChecked, false);
  // An output folder in the core would be a trace of ComfyUI having run.
  assert.ok(!existsSync(join(core, 'output')));
});
