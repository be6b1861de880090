// What can be chosen for making a film better, and how long it will take.
import { isFiniteNumber, type JsonObject, textOf } from '../../../../config/contracts/json-values.ts';
import type { SelectOption } from '../../../ui/controls/select-option.ts';

export type EnhancingTool = 'enhance' | 'nimbra-upscale';

/**
 * What the panel shows, already corrected, so that a selected value agrees with the engine in use.
 */
export interface EnhanceChoices {
  engine: string;
  engines: readonly SelectOption[];
  resolution: string;
  resolutions: readonly SelectOption[];
  /** Only where frames can be added. */
  fps?: number;
  note: string;
  /**
   * Ready to apply: the caller's settings with engine and resolution filled in, even if nobody has
   * touched them.
   */
  settings: JsonObject;
}

const OWN_PROCESSOR = 'local-cpu';
const OWN_GRAPHICS = 'local-vulkan';
const NODE_MODEL = 'node-model';
const ENGINES: Readonly<Record<EnhancingTool, readonly SelectOption[]>> = {
  enhance: [
    { value: NODE_MODEL, label: '节点所选模型' },
    { value: OWN_PROCESSOR, label: '本地 CPU（已验证）' },
  ],
  'nimbra-upscale': [
    { value: OWN_GRAPHICS, label: 'Real-ESRGAN · Vulkan（4×）' },
    { value: NODE_MODEL, label: '模型超分工作流' },
  ],
};
const RESOLUTIONS: readonly SelectOption[] = [
  { value: '1080P', label: '1080P（长边 1920）' },
  { value: '2K', label: '2K（长边 2560）' },
  { value: '4K', label: '4K（长边 3840）' },
];
export const FRAME_RATES: readonly SelectOption[] = [
  { value: '30', label: '30 FPS' },
  { value: '60', label: '60 FPS' },
];
/**
 * Needs an entry for each engine that `engineOf` can answer, since the lookup below asserts that
 * there is one.
 */
const NOTES: Readonly<Record<string, string>> = {
  [OWN_PROCESSOR]: '将使用已验证的本地 CPU 运动补偿与高质量缩放',
  [OWN_GRAPHICS]: '将使用 Real-ESRGAN x4plus 做原生 4× 超分，再按比例输出到所选尺寸',
  [NODE_MODEL]: '将使用当前节点选择的模型与执行路径',
};

export function enhanceChoices(
  tool: EnhancingTool,
  settings: JsonObject,
  canUpscaleByModel: boolean,
): EnhanceChoices {
  // Settled first, because both the resolution and the list of resolutions depend on it.
  const engine = engineOf(tool, settings, canUpscaleByModel);
  const isOnProcessor = engine === OWN_PROCESSOR;
  const wanted = textOf(settings.resolution) || '2K';
  // The local processor isn't offered 4K, so a stored `4K` becomes `2K` there; any other wish is
  // kept.
  const resolution = wanted === '4K' && isOnProcessor ? '2K' : wanted;
  // A missing rate or one that isn't a number counts as 60.
  const fps = isFiniteNumber(settings.fps) ? settings.fps : 60;
  const isUpscale = tool === 'nimbra-upscale';
  return {
    engine,
    engines: ENGINES[tool].filter(({ value }) => !isUpscale || canUpscaleByModel || value !== NODE_MODEL),
    resolution,
    resolutions: RESOLUTIONS.filter(({ value }) => value !== '4K' || !isOnProcessor),
    ...(!isUpscale && { fps }),
    note: NOTES[engine]!,
    settings: { ...settings, resolution, processingEngine: engine, ...(!isUpscale && { fps }) },
  };
}

/**
 * Turns a stored engine that the tool can't use into its default: `local-vulkan` under `enhance`
 * gives `node-model`.
 */
function engineOf(tool: EnhancingTool, { processingEngine }: JsonObject, canUpscaleByModel: boolean): string {
  if (tool === 'enhance') return processingEngine === OWN_PROCESSOR ? OWN_PROCESSOR : NODE_MODEL;
  // The same condition removes the model from the list of engines, so the value never points at an
  // option that isn't there.
  return processingEngine === NODE_MODEL && canUpscaleByModel ? NODE_MODEL : OWN_GRAPHICS;
}

const LEAST_SECONDS = 20;
/**
 * Shorter films are reckoned as this long: 2 seconds count as 5, which makes 120 seconds of work.
 */
const LEAST_DURATION = 5;
const SECONDS_PER_SECOND = 24;

/** In whole minutes from one minute on. */
export function enhanceEstimate(duration: number): { minutes: number } | { seconds: number } {
  const seconds = Math.max(
    LEAST_SECONDS,
    Math.round(Math.max(duration, LEAST_DURATION) * SECONDS_PER_SECOND),
  );
  // Minutes are rounded up: 10 seconds of film make 240 and give 4 minutes, while 5.1 make 122 and
  // give 3.
  return seconds < 60 ? { seconds } : { minutes: Math.ceil(seconds / 60) };
}
