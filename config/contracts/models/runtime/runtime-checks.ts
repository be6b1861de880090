// What is shown of a machine's fitness for a product, one finding at a time.

import type { RuntimeRequirement } from './runtime-policy.ts';
import type { Fitness, RuntimeScene, StoredWeight } from './runtime-scene.ts';

export interface RuntimeFitnessCheck {
  readonly id: string;
  readonly label: string;
  readonly status: Fitness;
  readonly message: string;
}

/**
 * A requirement that names neither backends nor a minimum compute capability yields no row here,
 * since it says nothing about the device that could be judged.
 */
export const deviceChecks = (scene: RuntimeScene): RuntimeFitnessCheck[] =>
  scene.requirements
    .filter((rule) => rule.backends || rule.minimumComputeCapability)
    .map((rule) => deviceCheck(rule, scene));

function deviceCheck(rule: RuntimeRequirement, scene: RuntimeScene): RuntimeFitnessCheck {
  const { artifactId, backends, minimumComputeCapability: minimum } = rule;
  const { executionBackend, architecture, computeCapability } = scene;
  // A backend name alone isn't enough: until the environment was checked or its service bound, the
  // row stays 'unknown', even when the rule's list excludes that backend.
  const isKnown = scene.isConfigured && executionBackend !== '' && executionBackend !== 'unknown';
  const isAllowed = !backends || backends.includes(executionBackend);
  const meets = !minimum || scene.reaches(minimum);
  // Starts from the capability alone, then lets stronger facts overrule it. In a known environment
  // with an allowed backend, a minimum of [8, 9] makes sm_89 'supported' and sm_86 'unsupported'.
  // An architecture that gives no number keeps 'unknown', because not reaching the minimum is then
  // no proof against the device. A backend outside the list is 'unsupported' whatever the
  // capability.
  let status: Fitness = meets ? 'supported' : 'unknown';
  if (!isKnown) status = 'unknown';
  else if (!isAllowed || (!meets && computeCapability !== undefined)) status = 'unsupported';
  const needed = minimum ? ` / compute capability ${minimum.join('.')}+` : '';
  const current = `${executionBackend || '未知'} / ${architecture || '未知'}`;
  return {
    id: `device-${artifactId}`,
    label: `组件硬件要求：${artifactId}`,
    status,
    message: `${artifactId}；要求 ${backends?.join('/') ?? '已声明后端'}${needed}；当前 ${current}。`,
  };
}

export function environmentChecks(scene: RuntimeScene): RuntimeFitnessCheck[] {
  const { evidence } = scene;
  const { available, device = '', python = '' } = evidence;
  // Takes an explicit false, reported along with a Python. A missing member leaves the row at
  // 'unknown', so absent evidence doesn't read as a refusal.
  const hasNoGpu = available === false && python !== '';
  const isGpuKnown = available === true && scene.architecture !== '';
  const found = [device, scene.architecture].filter(Boolean).join(' / ') || '尚无实际设备与架构证据';
  return [
    {
      id: 'gpu',
      label: 'GPU 与架构',
      status: hasNoGpu ? 'unsupported' : supportedWhen(isGpuKnown),
      message: hasNoGpu ? '当前 Python 未启用 GPU；CPU/eager 适配另行核验，不据此判整个模型不支持。' : found,
    },
    {
      id: 'configured-python',
      label: '所选 Python 环境',
      status: supportedWhen(scene.isConfigured),
      message: scene.isConfigured
        ? `${python}；已只读检查架构、PyTorch 与安装内核；不要求启动推理服务。`
        : '尚未核实所选 Python；不借用其他服务环境。',
    },
    {
      id: 'runtime',
      label: '运行中的 Comfy 服务',
      status: supportedWhen(evidence.bound === true),
      message: evidence.bound
        ? '进程可执行文件、PyTorch 与设备已匹配；未运行模型。'
        : '未启动或尚未绑定服务；不影响已完成的离线配置检查。',
    },
  ];
}

export const requirementChecks = (scene: RuntimeScene): RuntimeFitnessCheck[] =>
  scene.requirements.flatMap((rule, index) => checksOfRequirement(rule, index, scene));

function checksOfRequirement(
  { artifactId, format, operations, loaders = [] }: RuntimeRequirement,
  index: number,
  scene: RuntimeScene,
): RuntimeFitnessCheck[] {
  // routeOf can be handed over bare because it is a closure that uses no `this`.
  const routes = operations.map(scene.routeOf);
  const isVerified = (scene.evidence.verifiedArtifacts ?? []).includes(artifactId);
  // The length test matters: every() holds for an empty list, which would make a rule without
  // loaders look registered. One loader whose registration is undefined is enough to make this
  // false.
  const areRegistered = loaders.length > 0 && loaders.every((loader) => scene.registered(loader) === true);
  // A 'fallback' route counts as known here, as slow handling is still handling. Without
  // operations there are no routes to consult, so registered loaders and a verified artifact
  // together have to stand in for them.
  const isFormatKnown = routes.length ? !routes.includes('unknown') : areRegistered && isVerified;
  let implementation = '实际格式或相应实现尚未核验';
  // Fallback is looked at first, so one eager route among optimized ones decides the text. A mix
  // of 'optimized' and 'unknown' keeps the initial wording.
  if (routes.includes('fallback')) implementation = '所选环境存在 eager 回退，未证明更快';
  else if (routes.length && routes.every((route) => route === 'optimized')) {
    implementation = '所选环境已注册算子；未验证输入张量约束或速度';
  }
  // Needs a bound service and an explicit false. A loader without an entry gives undefined, which
  // leaves the row at 'unknown'.
  const isRefused =
    scene.evidence.bound === true && loaders.some((loader) => scene.registered(loader) === false);
  // These ids use the position in the list, so two requirements for the same artifact still get
  // distinct rows.
  return [
    {
      id: `format-${index}`,
      label: `声明格式的环境适配：${format}`,
      status: supportedWhen(scene.isConfigured && isFormatKnown),
      message: `${artifactId}；${implementation}`,
    },
    {
      id: `artifact-${index}`,
      label: `组件实际身份：${artifactId}`,
      status: supportedWhen(isVerified),
      message: isVerified
        ? '复用原权重检查中仍匹配的内容身份；本次未读取权重。'
        : '文件存在不代表实际格式或组件适配；尚无可复用的原身份核验。',
    },
    {
      id: `loader-${index}`,
      label: `加载器：${loaders.join(' / ') || '未声明'}`,
      ...(areRegistered
        ? { status: 'supported', message: '复用所选已绑定服务的原 object_info 元数据；不加载权重。' }
        : isRefused
          ? { status: 'unsupported', message: '当前已绑定服务没有注册所需节点。' }
          : { status: 'unknown', message: '尚未核实加载器注册及配套实现；不会为检查而启动服务。' }),
    },
  ];
}

/**
 * A file with the role 'lora' enters neither volume row, but it is still listed as an undeclared
 * component when no requirement names its artifact.
 */
export function storageChecks({ storage, requirements }: RuntimeScene): RuntimeFitnessCheck[] {
  const declared = new Set(requirements.map(({ artifactId }) => artifactId));
  const others = storage.filter(({ artifactId }) => !declared.has(artifactId));
  return [
    ...others.map(
      ({ artifactId }): RuntimeFitnessCheck => ({
        id: `component-${artifactId}`,
        label: `未声明的配套组件：${artifactId}`,
        status: 'unknown',
        message: '只有文件路径，尚无组件格式/加载器规则。',
      }),
    ),
    volumeCheck(
      'model-storage',
      '模型所在卷',
      storage.filter(({ role }) => role === 'primary'),
    ),
    volumeCheck(
      'encoder-storage',
      '编码器及组件所在卷',
      storage.filter(({ role }) => role !== 'primary' && role !== 'lora'),
    ),
  ];
}

function volumeCheck(id: string, label: string, files: readonly StoredWeight[]): RuntimeFitnessCheck {
  const lines = files.map(
    ({ artifactId, path, busType, mediaType }) =>
      `${artifactId}: ${path} (${busType ?? ''}/${mediaType ?? ''})`,
  );
  // One unresolved file, or one without a volume id, holds the whole row at 'unknown'. The length
  // test keeps an empty list from passing, since every() would hold for it.
  return {
    id,
    label,
    status: supportedWhen(files.length > 0 && files.every(({ resolved, volumeId }) => resolved && volumeId)),
    message: lines.join('\n') || '未解析到对应文件；不能按盘符判断。',
  };
}

export function strategyCheck({ evidence }: RuntimeScene): RuntimeFitnessCheck {
  const { strategy, strategyVerified } = evidence;
  return {
    id: 'automatic-strategy',
    label: '原自动策略',
    status: supportedWhen(strategyVerified === true),
    message: strategy || '沿默认自动策略，无新增覆盖；本次未运行模型，不能宣称已执行精度或内存调整。',
  };
}

export function alternativesCheck(alternatives: readonly unknown[] = []): RuntimeFitnessCheck {
  const hasSome = alternatives.length > 0;
  return {
    id: 'alternatives',
    label: '可选择的替代配置',
    status: supportedWhen(hasSome),
    message: hasSome
      ? '以下是当前产品配置中的具体候选；逐项说明文件与内核证据，不按未测速度排名，不自动换模。'
      : '当前没有可核对的同任务替代配置；不会虚构已安装的替代版本。',
  };
}

/**
 * The negative answer is 'unknown', so a caller with evidence against something must write
 * 'unsupported' itself, as the GPU, device and loader rows do.
 */
const supportedWhen = (holds: boolean): Fitness => (holds ? 'supported' : 'unknown');
