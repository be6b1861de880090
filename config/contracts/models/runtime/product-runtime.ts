// Whether this machine suits a product, as far as the evidence goes. What isn't known is "unknown": it forbids nothing.

import { type JsonObject, listOf } from '../../json-values.ts';
import type { ControlValue, ModelControl } from '../model-controls.ts';
import type { TemplateBinding } from '../model-product.ts';
import { configurationFitChecks } from './configuration-fit.ts';
import {
  alternativesCheck,
  deviceChecks,
  environmentChecks,
  type RuntimeFitnessCheck,
  requirementChecks,
  storageChecks,
  strategyCheck,
} from './runtime-checks.ts';
import { type ModelRuntimePolicy, type RuntimeTuning, validateModelRuntimePolicy } from './runtime-policy.ts';
import {
  type Fitness,
  type ModelRuntimeAlternative,
  type ModelRuntimeContext,
  type ModelRuntimeEvidence,
  type OperationRoute,
  type RuntimeScene,
  runtimeScene,
} from './runtime-scene.ts';

/**
 * `status` and `acceleration` answer different questions: a machine that only has fallback kernels
 * can still be "supported".
 */
export interface ModelRuntimeAssessment {
  readonly status: Fitness;
  readonly acceleration: OperationRoute;
  readonly reasons: readonly string[];
  readonly checks: readonly RuntimeFitnessCheck[];
  /**
   * The type allows nothing but false, because the assessment compares facts and generates
   * nothing.
   */
  readonly runtimeVerified: false;
  readonly evidence: PublicEvidence;
  readonly alternatives: readonly ModelRuntimeAlternative[];
  /**
   * The required operations are left out because they are already worked into `automatic`.
   */
  readonly tuning: readonly Omit<RuntimeTuning, 'requiresOperations'>[];
  readonly agentPrompt: string;
  readonly sources: ModelRuntimePolicy['sources'];
}

export type PublicEvidence = ReturnType<typeof publicEvidence>;

/**
 * The policy and the evidence become a scene, which the checks and the verdict both read. The
 * device checks come first because the verdict needs them; the other checks are shown but don't
 * change the status.
 */
export function evaluateModelRuntime(
  given: ModelRuntimePolicy | undefined,
  evidence: ModelRuntimeEvidence,
  context: ModelRuntimeContext = {},
): ModelRuntimeAssessment {
  const policy = given && validateModelRuntimePolicy(given);
  const scene = runtimeScene(policy, evidence, context);
  const device = deviceChecks(scene);
  const { status, acceleration, reasons } = verdict(policy, device, scene);
  const checks = [
    ...device,
    ...environmentChecks(scene),
    ...requirementChecks(scene),
    ...storageChecks(scene),
    ...configurationFitChecks(policy, scene, context),
    strategyCheck(scene),
    alternativesCheck(context.alternatives),
  ];
  // A setting stays automatic only on a supported machine where each operation it needs is
  // optimized. On a fallback route the same entry is still listed, but with `automatic` false. An
  // entry that needs no operation depends on the status alone.
  const tuning = (policy?.tuning ?? []).map(
    ({ parameter, value, automatic, reason, requiresOperations }) => ({
      parameter,
      value,
      automatic:
        automatic &&
        status === 'supported' &&
        requiresOperations.every((operation) => scene.routeOf(operation) === 'optimized'),
      reason,
    }),
  );
  const shown = publicEvidence(evidence, scene);
  const alternatives = context.alternatives ?? [];
  const sources = policy?.sources ?? [];
  const facts = { status, acceleration, reasons, checks, evidence: shown, alternatives, tuning, sources };
  return {
    status,
    acceleration,
    reasons,
    checks,
    runtimeVerified: false,
    evidence: shown,
    alternatives,
    tuning,
    agentPrompt: agentPrompt(context, facts),
    sources,
  };
}

/** The settings that may be tuned for speed: none that a person chose, and none that changes what is made. */
export function modelPerformanceTuningCandidates({
  policy,
  controls,
  explicit,
  binding,
}: TuningRequest): RuntimeTuning[] {
  // Puts both binding lists into one, so that a control is judged by each parameter it drives,
  // wherever that is declared.
  const targets = [binding?.parameterBindings, binding?.additionalParameterBindings]
    .flatMap(listOf)
    .filter((target): target is { controlId: string; parameter?: string } => Boolean(target));
  return (policy?.tuning ?? []).filter(({ parameter, automatic }) => {
    // A tuning entry's `parameter` is the id of a control, while a binding's `parameter` is the
    // name in the workflow. Both names are tested against the protected ones.
    const control = controls.find(({ id }) => id === parameter);
    const own = targets.filter(({ controlId }) => controlId === parameter);
    // A control without a binding is left out by the length test; `some` alone would let it
    // through, being false for an empty list. Also left out are values owned by the configuration
    // and any key in `explicit`, whatever its value.
    return (
      automatic &&
      control?.purpose === 'performance' &&
      control.valueSource !== 'configuration' &&
      !isProtected(parameter) &&
      !Object.hasOwn(explicit, parameter) &&
      own.length > 0 &&
      !own.some((target) => isProtected(target.parameter ?? ''))
    );
  });
}

/**
 * Candidates come from the request, proof from the assessment, and a setting needs both. With
 * `tiles` proven at 4 and not set by the user, the result is {tiles: 4}; a user's own 2 removes
 * the entry instead of being overwritten.
 */
export function resolveModelPerformanceTuning({
  assessment,
  ...request
}: TuningRequest & { readonly assessment?: ModelRuntimeAssessment }): Record<string, ControlValue> {
  if (assessment?.status !== 'supported') return {};
  // The value must agree too, so an assessment of a policy that says 4 doesn't let another
  // policy's 8 through.
  const proven = modelPerformanceTuningCandidates(request).filter(({ parameter, value }) =>
    assessment.tuning.some(
      (entry) => entry.parameter === parameter && entry.automatic && entry.value === value,
    ),
  );
  return Object.fromEntries(proven.map(({ parameter, value }) => [parameter, value]));
}

export interface TuningRequest {
  readonly policy?: ModelRuntimePolicy;
  readonly controls: readonly ModelControl[];
  /** What the user set. */
  readonly explicit: Readonly<JsonObject>;
  readonly binding?: TemplateBinding;
}

/**
 * Matches anywhere in a name and ignores case, so `num_steps` and `videoLength` are protected too,
 * while `tile_count` isn't. The expression must stay without the `g` flag: `test` would then
 * remember its position from one call to the next.
 */
const PROTECTED =
  /prompt|seed|width|height|duration|length|frames|fps|steps|cfg|guidance|sampler|scheduler|lora|precision|dtype/i;
const isProtected = (name: string): boolean => PROTECTED.test(name);

/**
 * Collects the reasons in a fixed order: reported issues, policy notes, the limits of the
 * acceleration claim, the reason for the status, and each operation whose kernel is unconfirmed.
 */
function verdict(
  policy: ModelRuntimePolicy | undefined,
  device: readonly RuntimeFitnessCheck[],
  scene: RuntimeScene,
): { status: Fitness; acceleration: OperationRoute; reasons: string[] } {
  // Copied, because the pushes below would otherwise add to the caller's evidence.
  const reasons = [...(scene.evidence.issues ?? [])];
  if (!policy) {
    reasons.push('此产品尚未声明硬件规则；保留原执行配置。');
    return { status: 'unknown', acceleration: 'unknown', reasons };
  }
  reasons.push(...(policy.notes ?? []));
  let acceleration: OperationRoute = 'unknown';
  // A single unknown route leaves the acceleration "unknown", even if another is known to fall
  // back.
  if (scene.isConfigured && scene.allRoutesKnown) {
    acceleration = scene.hasFallback ? 'fallback' : 'optimized';
    reasons.push('此加速路径仅描述已核量化算子；不代表整模型、配套加载器或实际速度已通过。');
  }
  const { status, reason } = statusOf(device, scene);
  const open = scene.operations.filter((operation) => scene.routeOf(operation) === 'unknown');
  reasons.push(reason, ...open.map((operation) => `未确认安装内核：${operation}`));
  return { status, acceleration, reasons };
}

/**
 * The order is the rule: definite refusals come first, then full proof, and what remains is
 * "unknown" with the most fitting reason.
 */
function statusOf(
  device: readonly RuntimeFitnessCheck[],
  scene: RuntimeScene,
): { status: Fitness; reason: string } {
  const { evidence, requirements } = scene;
  if (device.some(({ status }) => status === 'unsupported')) {
    return { status: 'unsupported', reason: '当前设备不满足所选权重格式的明确硬件要求。' };
  }
  // Compared with true and false literally: a service that isn't bound, or a loader nobody could
  // ask about, refuses nothing.
  if (
    evidence.bound === true &&
    requirements.some(({ loaders = [] }) => loaders.some((loader) => scene.registered(loader) === false))
  ) {
    return {
      status: 'unsupported',
      reason: '已绑定服务明确未注册所需加载器；只针对当前安装，不限制显卡或模型的其他实现。',
    };
  }
  const isInScope = scene.isModelInScope && scene.isBackendInScope;
  // All of these must hold for "supported". Whether the routes are fast isn't asked, so known
  // fallback kernels pass as well.
  if (
    scene.isConfigured &&
    isInScope &&
    scene.isDeviceKnown &&
    scene.architecture !== '' &&
    scene.allRoutesKnown
  ) {
    return {
      status: 'supported',
      reason:
        '按所选声明型号/量化与来源适用范围，硬件和已装运算路径匹配；不要求来源机器容量相同、启动服务或新校验大权重。权重身份、节点注册及生成就绪仍由原流程独立核验。',
    };
  }
  if (!scene.isModelInScope) {
    return {
      status: 'unknown',
      reason: '当前声明型号或配套组件超出此规则，不能借用另一模型变体的适配结论。',
    };
  }
  return {
    status: 'unknown',
    reason: scene.isBackendInScope
      ? '设备、所选环境或所需运算路径尚有未核项，保留具体未知。'
      : '当前执行后端超出本条资料的适用范围；不据此禁止其他后端运行。',
  };
}

/**
 * Fills gaps with neutral values, so a memory total of 0 here means "not known". The routes are
 * withheld as "unknown" until the configuration has been checked.
 */
function publicEvidence(evidence: ModelRuntimeEvidence, scene: RuntimeScene) {
  return {
    backend: evidence.backend ?? 'unknown',
    device: evidence.device ?? '',
    architecture: scene.architecture,
    python: evidence.python ?? '',
    torch: evidence.torch ?? '',
    comfyVersion: evidence.comfyVersion ?? '',
    packages: evidence.packages ?? {},
    storage: scene.storage,
    configurationChecked: scene.isConfigured,
    runtimeBound: evidence.bound === true,
    runtimeReady: evidence.runtimeReady === true,
    executionBackend: scene.executionBackend || 'unknown',
    ramTotal: evidence.ramTotal ?? 0,
    vramTotal: evidence.vramTotal ?? 0,
    attentionBackend: evidence.attentionBackend ?? 'unknown',
    quantizationPaths: scene.requirements.map(({ artifactId, format, operations }) => ({
      artifactId,
      format,
      route: scene.isConfigured ? joinedRoute(operations.map(scene.routeOf)) : 'unknown',
    })),
  };
}

function joinedRoute(routes: readonly OperationRoute[]): OperationRoute {
  // Unknown goes before fallback, and an empty list has to be caught here or it would end as
  // "optimized". So fallback with optimized gives "fallback", and either of them with unknown
  // gives "unknown".
  if (!routes.length || routes.includes('unknown')) return 'unknown';
  return routes.includes('fallback') ? 'fallback' : 'optimized';
}

/** Every source stands in it once, at the top level. */
function agentPrompt(context: ModelRuntimeContext, facts: JsonObject): string {
  const profile = context.configuration?.executionProfile;
  let { configuration } = context;
  if (profile?.runtimePolicy) {
    // Works on copies: the caller's context keeps its sources, and the text points to the list at
    // its top level instead.
    const { sources, ...runtimePolicy } = profile.runtimePolicy;
    const executionProfile = { ...profile, runtimePolicy, runtimePolicySourcesRef: '#/sources' };
    configuration = { ...configuration, executionProfile };
  }
  // In the JSON line later spreads win: the shortened configuration replaces the one from the
  // context, and the assessed facts replace context entries of the same name, such as
  // `alternatives`.
  return [
    '按可信资料的适用范围与本机硬件匹配模型变体、量化、配套组件、LoRA、步数及必要节点；这是配置推荐，不是测速或严格复现实测机器：',
    JSON.stringify({ ...context, ...(configuration && { configuration }), ...facts }),
    '沿现有模型产品 JSON 与执行入口处理。保留用户提示词、seed、尺寸、时长与 LoRA；不要自动下载、搬移、切换模型、重启或生成。解释具体匹配项、可优化组合和缺失资料，并给出沿原入口可执行的方案；不要把用户引向没有对应选项的设置。来源仅覆盖某权重/节点/设备范围就说明该范围，不宣称本机实测或全球最优，不要求用户自行测速补证。',
  ].join('\n');
}
