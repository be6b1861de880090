// On what hardware a managed ComfyUI would run, asked of its own Python before anything is started.
import { failure } from '../../config/contracts/failure.ts';
import { isFiniteNumber, type JsonObject, objectOf, textOf } from '../../config/contracts/json-values.ts';
import { runCaptured } from '../processes/captured-run.ts';
import { parseComfyLaunchArgs, readComfyLaunchFlagDeclarations } from './comfy-arguments.ts';

/**
 * The backend is named after the PyTorch build, not after the card: a CUDA or ROCm build without a
 * usable card gets the name ending in "-unavailable", and "directml" or "cpu" remain for builds
 * that name neither.
 */
export interface AcceleratorInspection {
  backend:
    | 'amd-rocm'
    | 'amd-rocm-unavailable'
    | 'nvidia-cuda'
    | 'nvidia-cuda-unavailable'
    | 'directml'
    | 'cpu';
  /** PyTorch can use a graphics card, or DirectML is there. */
  available: boolean;
  device: string;
  torch: string;
  hip: string;
  cuda: string;
  ramTotal: number;
  /**
   * Read only from the first device of `torch.cuda`, so it stays 0 with DirectML and on the
   * processor.
   */
  vramTotal: number;
  /** These only come with the metadata. */
  architecture?: string;
  packages?: JsonObject;
  kitchen?: JsonObject;
  /**
   * Set when loading the core or listing the kernels failed. The inspection still succeeds, and
   * `kitchen` holds what was gathered up to then.
   */
  kernelError?: string;
}

export interface InspectionOptions {
  /** Also asks for the packages and the kernels, which takes longer. */
  metadata?: boolean;
  comfyRoot?: string;
  /**
   * Read only together with `metadata` and `comfyRoot`; otherwise it is ignored and not checked
   * either.
   */
  launchArgs?: string;
  signal?: AbortSignal;
}

const TIMEOUT_MS = 30_000;
const MAX_BYTES = 1024 * 1024;
const MAX_DETAIL = 300;

/**
 * ROCm builds answer through `torch.cuda` too, so one question covers both makers. DirectML is
 * tried only when that finds no card, and a failing import just leaves it false. The metadata
 * program goes on with `found` and, where a card is available, with `card`.
 */
const HARDWARE = `
import json, sys, torch, psutil
found = {"torch": str(torch.__version__), "cuda": str(torch.version.cuda or ""), "hip": str(torch.version.hip or ""),
         "available": bool(torch.cuda.is_available()), "device": "", "directml": False,
         "ram_total": int(psutil.virtual_memory().total), "vram_total": 0}
if found["available"]:
    card = torch.cuda.get_device_properties(0)
    found["device"], found["vram_total"] = torch.cuda.get_device_name(0), int(card.total_memory)
else:
    try:
        import torch_directml
        found["directml"], found["device"] = True, str(torch_directml.device())
    except Exception:
        pass
`;

/** Whatever the packages print goes to the error stream: the answer is the only thing on the other. */
const METADATA = `
import contextlib, importlib.metadata, platform
core, launch = sys.argv[1], sys.argv[2:]
found["architecture"] = ""
if found["available"]:
    found["architecture"] = getattr(card, "gcnArchName", "") if found["hip"] else "sm_%d%d" % torch.cuda.get_device_capability(0)
elif not found["directml"]:
    found["architecture"] = "cpu:" + platform.machine()
found["packages"], found["kitchen"] = {}, {}
for name in ("comfy-kitchen", "comfy-quants", "comfyui-frontend-package", "triton", "sageattention"):
    try:
        found["packages"][name] = importlib.metadata.version(name)
    except importlib.metadata.PackageNotFoundError:
        pass
with contextlib.redirect_stdout(sys.stderr):
    try:
        if core:
            sys.path.insert(0, core)
            from comfy.cli_args import args, parser
            parser.parse_args(launch, namespace=args)
            import comfy.quant_ops
        import comfy_kitchen
        for name, details in comfy_kitchen.list_backends().items():
            limits = {}
            for operation in details.get("capabilities", []):
                limit = comfy_kitchen.registry.get_constraints(name, operation)
                if limit is not None:
                    limits[operation] = {"minComputeCapability": limit.min_compute_capability,
                                         "defaultDevices": sorted(limit.default_devices)}
            found["kitchen"][name] = {**details, "constraints": limits}
    except BaseException as failed:
        found["kernel_error"] = str(failed)[:240]
`;

/**
 * Comes last, once `found` is complete. `default=str` turns values that JSON doesn't know into
 * text instead of failing the whole answer.
 */
const ANSWER = '\nprint(json.dumps(found, default=str))\n';

/**
 * Runs one Python program and turns the JSON that it prints into an inspection. A missing card is
 * an ordinary answer; it throws when the arguments are refused, the run fails or the output can't
 * be read.
 */
export async function inspectComfyPythonAccelerator(
  python: string,
  run: typeof runCaptured = runCaptured,
  { metadata = false, comfyRoot = '', launchArgs = '', signal }: InspectionOptions = {},
): Promise<AcceleratorInspection> {
  // Parsed before Python starts, so an argument that isn't allowed throws without a process. What
  // the core itself declares counts as installed.
  const launch =
    metadata && comfyRoot ? parseComfyLaunchArgs(launchArgs, readComfyLaunchFlagDeclarations(comfyRoot)) : [];
  const program = HARDWARE + (metadata ? METADATA : '') + ANSWER;
  // After `-c`, Python puts the remaining arguments from `sys.argv[1]` on: first the core, then
  // the launch tokens. An empty `comfyRoot` is passed as well, to keep these places.
  const { stdout, stderr, exit, endedBy } = await run(
    python,
    ['-s', '-c', program, ...(metadata ? [comfyRoot, ...launch] : [])],
    {
      env: { ...process.env, PYTHONUTF8: '1', PYTHONIOENCODING: 'utf-8' },
      timeout: TIMEOUT_MS,
      maxBytes: MAX_BYTES,
      signal,
    },
  );
  // The first reason with any text wins: the process error, what ended the run, the error stream,
  // and last the exit code. Hence `||`, which also passes over an empty error stream.
  if (exit.code !== 0 || endedBy) {
    const detail = exit.error?.message || (endedBy && `ended by ${endedBy}`) || stderr.trim() || exit.code;
    throw failure('COMFY_ACCELERATOR_INSPECTION_FAILED', {
      detail: String(detail ?? 'unknown').slice(0, MAX_DETAIL),
    });
  }
  return inspectionOf(stdout.toString('utf8'), metadata);
}

function inspectionOf(output: string, metadata: boolean): AcceleratorInspection {
  let found: JsonObject;
  try {
    found = objectOf(JSON.parse(output));
  } catch {
    throw failure('COMFY_ACCELERATOR_INSPECTION_INVALID');
  }
  const hip = textOf(found.hip).trim();
  const cuda = textOf(found.cuda).trim();
  const hasCard = found.available === true;
  const bytes = (value: unknown) => (isFiniteNumber(value) ? value : 0);
  // With `hip` empty, `cuda` "12.4" and no card, this gives "nvidia-cuda", and the backend becomes
  // "nvidia-cuda-unavailable".
  const cards = hip ? 'amd-rocm' : cuda ? 'nvidia-cuda' : undefined;
  const others = found.directml === true ? 'directml' : 'cpu';
  return {
    backend: cards ? (hasCard ? cards : `${cards}-unavailable`) : others,
    available: hasCard || found.directml === true,
    device: textOf(found.device),
    torch: textOf(found.torch),
    hip,
    cuda,
    ramTotal: bytes(found.ram_total),
    vramTotal: bytes(found.vram_total),
    ...(metadata && {
      architecture: textOf(found.architecture),
      packages: objectOf(found.packages),
      kitchen: objectOf(found.kitchen),
      ...(typeof found.kernel_error === 'string' && { kernelError: found.kernel_error }),
    }),
  };
}
