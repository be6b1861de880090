// How the chosen combination of weights, LoRAs and settings compares with what the model's author recommends. It advises:
// no status of the product depends on it.

import type { ControlValue } from '../model-controls.ts';
import type { RuntimeFitnessCheck } from './runtime-checks.ts';
import { type ConfigurationRecipe, isVersionAtLeast, type ModelRuntimePolicy } from './runtime-policy.ts';
import type {
  ConfigurationFitTemplate,
  Fitness,
  ModelRuntimeContext,
  RuntimeScene,
} from './runtime-scene.ts';

/**
 * What is left of the union once templates with an `issue` text are taken out. Only these carry
 * the LoRA, observation and attention data that the checks below read, so the issue has to be
 * ruled out first.
 */
type ReadTemplate = Exclude<ConfigurationFitTemplate, { readonly issue: string }>;

const GIB = 1024 ** 3;

/**
 * Without author rules there is one "unknown" detail and nothing is compared: the hardware, memory
 * and VRAM reference checks run only when the policy has a `configurationFit`.
 */
export function configurationFitChecks(
  policy: ModelRuntimePolicy | undefined,
  scene: RuntimeScene,
  context: ModelRuntimeContext,
): RuntimeFitnessCheck[] {
  const checks = policy?.configurationFit
    ? [
        ...templateChecks(policy.configurationFit, scene, context.configurationFitTemplates ?? []),
        hardwareCheck(scene, context),
        memoryCheck(scene),
        ...referenceChecks(policy, scene),
      ]
    : [check('recipe', 'unknown', '此产品暂无适用的作者搭配规则；不能把已安装或可运行判为最佳搭配。')];
  // The summary is worked out from the finished details and then put last, so it doesn't count
  // itself.
  return [...checks, summary(checks)];
}

/**
 * Builds a detail check. The prefix keeps its id apart from the summary's bare
 * `configuration-fit`, and callers find a detail by the full id, such as
 * `configuration-fit:m:lora:fast`.
 */
const check = (id: string, status: Fitness, message: string): RuntimeFitnessCheck => ({
  id: `configuration-fit:${id}`,
  label: '配置搭配依据',
  status,
  message,
});

/**
 * The worst detail decides: one "unsupported" outweighs any number of "unknown", and "supported"
 * is left only when neither occurs. An empty list would come out as "supported", but the caller
 * passes at least one detail on either path.
 */
function summary(checks: readonly RuntimeFitnessCheck[]): RuntimeFitnessCheck {
  const has = (status: Fitness) => checks.some((each) => each.status === status);
  const common = { id: 'configuration-fit', label: '配置搭配' };
  if (has('unsupported')) {
    const message = '当前配置与适用作者方案有可优化项；保留用户选择，详见搭配依据。';
    return { ...common, status: 'unsupported', message };
  }
  return has('unknown')
    ? { ...common, status: 'unknown', message: '已列出可确认的匹配项；其余缺失资料见搭配依据。' }
    : {
        ...common,
        status: 'supported',
        message: '已比较当前模板、LoRA、参数与设备资料，所核维度匹配推荐方案；不表示全局最优。',
      };
}

/**
 * Each template is matched with a recipe by its LoRAs, and then yields its version, LoRA,
 * expectation and attention checks in that order. A template that can't be read or matched yields
 * a single "unknown" instead.
 */
function templateChecks(
  fit: NonNullable<ModelRuntimePolicy['configurationFit']>,
  scene: RuntimeScene,
  templates: readonly ConfigurationFitTemplate[],
): RuntimeFitnessCheck[] {
  if (!templates.length) {
    return [
      check('template', 'unknown', '尚未核对当前原工作流与配置默认值；不能只按模型名推荐步数或 LoRA。'),
    ];
  }
  // Shared by all templates of one call, so that a minimum version is reported once, under the
  // first matched template that needs it. If two modes both need 0.3.9, only the first gets a
  // `source-version` check.
  const versions = new Set<string>();
  return templates.flatMap((template, index) => {
    const { modeId } = template;
    if (template.issue !== undefined) return [check(modeId, 'unknown', `${modeId}：${template.issue}`)];
    // Equal length plus inclusion compares the ids without regard to order, as long as a recipe
    // names no id twice: ["a","b"] fits ["b","a"], but ["a"] doesn't fit ["a","b"]. A recipe
    // without LoRAs fits a template without any. The first fitting recipe wins.
    const recipe = fit.recipes.find(
      ({ loraIds }) =>
        loraIds.length === template.loraIds.length && loraIds.every((id) => template.loraIds.includes(id)),
    );
    if (!recipe) {
      const message = `${modeId}：所选 LoRA 组合尚无对应作者方案，保留当前选择。`;
      return [check(modeId, 'unknown', message)];
    }
    const version = recipe.minimumComfyVersion;
    const isNewVersion = version !== undefined && !versions.has(version);
    if (isNewVersion) versions.add(version);
    const advice = index === 0 ? fit.attentionAdvice : '同产品的注意力条件与取舍见首项。';
    return [
      ...(isNewVersion ? [versionCheck(modeId, version, scene)] : []),
      ...recipe.loraIds.map((id) => loraCheck(id, recipe, template)),
      ...recipe.expectations.map((_, place) => expectationCheck(place, recipe, template)),
      ...attentionChecks(template, advice, scene),
    ];
  });
}

/**
 * A version that is too low or can't be read gives "unknown", not "unsupported", because the
 * needed code may have been backported or come from a custom node.
 */
function versionCheck(modeId: string, minimum: string, { evidence }: RuntimeScene): RuntimeFitnessCheck {
  const { comfyVersion } = evidence;
  const isNewEnough = isVersionAtLeast(comfyVersion, minimum);
  const result = isNewEnough
    ? '满足适用范围，不要求逐字相同。'
    : '范围尚未核实；已有回移植/自定义节点另核，不判整个模型不可运行。';
  return check(
    `${modeId}:source-version`,
    isNewEnough ? 'supported' : 'unknown',
    `Comfy 来源条件 ${minimum}+；当前 ${comfyVersion || '版本未知'}。${result}`,
  );
}

/**
 * Judges one LoRA of the recipe. The order of the branches counts: an unconfirmed binding makes
 * the strength meaningless, and a strength of zero means "off" before it is compared with the
 * author's numbers. With {model: 1} recommended, 1 is "supported", 0 is "unsupported" and 0.5
 * stays "unknown".
 */
function loraCheck(id: string, recipe: ConfigurationRecipe, template: ReadTemplate): RuntimeFitnessCheck {
  const application = template.loraApplications.find((each) => each.id === id);
  const strengths = application?.strengths ?? {};
  const entries = Object.entries(strengths);
  // `every` holds for an empty list, so without the length test a LoRA with no known strength
  // would count as switched off.
  const isDisabled = entries.length > 0 && entries.every(([, strength]) => strength === 0);
  // The same number of names and the same value under each name: {model: 1} doesn't match {model:
  // 1, clip: 1}. Values are compared exactly, without tolerance.
  const isRecommended =
    entries.length > 0 &&
    recipe.strengths !== undefined &&
    Object.keys(recipe.strengths).length === entries.length &&
    entries.every(([name, strength]) => recipe.strengths![name] === strength);
  let status: Fitness = 'unknown';
  let reason = '绑定存在，但该强度超出已收集作者示例，保留具体未知';
  // Also catches a LoRA that has no application at all, since `application` is undefined then.
  if (!application?.bindingVerified || !application.onModelPath) {
    reason = '未确认原 LoRA slot/强度绑定在采样模型路径上';
    if (application?.issue) reason += `：${application.issue}`;
  } else if (isDisabled) {
    status = 'unsupported';
    reason = '强度为零，当前等于关闭 LoRA，不能按 Turbo 组合推荐';
  } else if (isRecommended) {
    status = 'supported';
    reason = '原强度解析与 slot 绑定均已核对，与作者示例强度匹配';
  }
  const message = `${id}：当前强度 ${JSON.stringify(strengths)}；${reason}。不改变合法强度或生成参数。`;
  return check(`${template.modeId}:lora:${id}`, status, message);
}

/**
 * Takes the place in the list and not the expectation itself, because the first one also carries
 * the recipe's reason, which would otherwise be repeated with each parameter.
 */
function expectationCheck(
  place: number,
  recipe: ConfigurationRecipe,
  { modeId, observations }: ReadTemplate,
): RuntimeFitnessCheck {
  const { classType, parameter, oneOf, transform } = recipe.expectations[place]!;
  // The value counts only when exactly one observation fits. With two nodes of the same class it
  // would be unclear which one is meant, so the result is "unknown".
  const seen = observations.filter((each) => each.classType === classType && each.parameter === parameter);
  const observed = seen.length === 1 ? seen[0]!.value : undefined;
  const value = transform ? sigmas(observed, transform) : observed;
  let status: Fitness = 'unknown';
  // `includes` doesn't convert types: the text "4" doesn't match the number 4.
  if (value !== undefined) status = oneOf.includes(value) ? 'supported' : 'unsupported';
  const current = value === undefined ? '未确认' : JSON.stringify(value);
  const expected = oneOf.map((each) => JSON.stringify(each)).join(' 或 ');
  const advice = place === 0 ? `${recipe.reason} 仅作建议，原参数不变。` : '';
  return check(
    `${modeId}:${classType}:${parameter}`,
    status,
    `${modeId} / ${recipe.label}：${parameter} 当前 ${current}，参考方案 ${expected}。${advice}`,
  );
}

/** A list of noise levels written as text: n levels make n - 1 steps. */
function sigmas(
  value: ControlValue | undefined,
  transform: 'sigma-intervals' | 'sigma-sequence',
): ControlValue | undefined {
  // Undefined ends here too, so an unconfirmed observation stays unconfirmed after the transform.
  if (typeof value !== 'string') return undefined;
  const pieces = value.split(',').map((piece) => piece.trim());
  const levels = pieces.map(Number);
  // `Number('')` is 0, so a trailing comma as in "3,1," would pass as one more level if empty
  // pieces weren't refused. A single level makes no step and is refused as well.
  if (levels.length < 2 || pieces.includes('') || !levels.every(Number.isFinite)) return undefined;
  // "14.61, 7.0, 3.1, 0.03" has 4 levels and gives 3. As a sequence it becomes "14.61,7,3.1,0.03":
  // spaces and trailing zeros are gone, so a recipe must write its values in that form to match.
  return transform === 'sigma-intervals' ? levels.length - 1 : levels.join(',');
}

/**
 * A sparse node on the model path gives "unknown", because its presence proves neither the kernel
 * nor the weights. Without one, the dense path counts as "supported".
 */
function attentionChecks(
  { modeId, attention }: ReadTemplate,
  advice: string,
  { evidence }: RuntimeScene,
): RuntimeFitnessCheck[] {
  const { sparse, dense } = attention;
  const nodes = sparse.map(({ classType, method }) => `${classType}:${method || '未明方法'}`).join(' / ');
  const path = sparse.length
    ? check(
        `${modeId}:sparse`,
        'unknown',
        `当前模型路径接入 ${nodes}；节点存在不代表安装内核和权重满足该方法。${advice}`,
      )
    : check(
        `${modeId}:attention`,
        'supported',
        `原模板模型路径没有接入稀疏注意力节点；保留原 dense 路径。${advice}`,
      );
  // The backend of the whole process and the setting of a single node spell it differently; either
  // is enough. The extra check is "unknown" every time, so such a setup can't be summed up as
  // fully matching.
  const usesKitchen =
    evidence.attentionBackend === 'comfy-kitchen' ||
    dense.some((node) => node.attention === 'comfy kitchen attention');
  if (!usesKitchen) return [path];
  const message =
    '当前选择了 Kitchen attention，需按所装 Comfy 版本与该权重核对 attention 实现；量化 GEMM 注册不能证明 attention 支持，版本间资料也有差异。';
  return [path, check(`${modeId}:attention-kernel`, 'unknown', message)];
}

/**
 * Looks at the route of the main weights first, because a slower companion alone is no reason to
 * change the model.
 */
function hardwareCheck(scene: RuntimeScene, context: ModelRuntimeContext): RuntimeFitnessCheck {
  const primaryId = context.configuration?.product?.primaryArtifactId;
  const ofPrimary = scene.requirements.find(({ artifactId }) => artifactId === primaryId)?.operations ?? [];
  // When no operations are stated for the main weights, the answer for the whole scene stands in.
  const hasPrimaryFallback = ofPrimary.length
    ? ofPrimary.some((operation) => scene.routeOf(operation) === 'fallback')
    : scene.hasFallback;
  // Looked for only when the main weights fall back. `primaryAcceleration` goes before
  // `acceleration`, so an alternative whose companions are slow still counts if its main weights
  // are optimized.
  const native = hasPrimaryFallback
    ? context.alternatives?.find(
        ({ primaryAcceleration, acceleration, configured, status }) =>
          (primaryAcceleration ?? acceleration) === 'optimized' && configured && status !== 'unsupported',
      )
    : undefined;
  const isInScope = scene.isModelInScope && scene.isBackendInScope && scene.isDeviceKnown;
  const isKnown =
    scene.evidence.configurationChecked === true && scene.architecture !== '' && scene.allRoutesKnown;
  // A fallback alone doesn't lower the status; a configured native alternative does, even where
  // other facts are still unknown. Outside the rule's scope it stays "unknown".
  let status: Fitness = isInScope && isKnown ? 'supported' : 'unknown';
  if (isInScope && native) status = 'unsupported';
  let finding = '对应已装量化路径尚未核实。';
  if (!scene.isModelInScope) finding = '当前声明型号/组件已超出该规则，不能借用另一变体的推荐。';
  else if (!scene.isBackendInScope) finding = '超出本条资料覆盖的后端范围，不把它当作其他后端不可运行。';
  else if (native) {
    finding = `主权重使用 eager；已配置的 ${native.productId} 有原生量化路径，可比较该组合及配套组件；不等于已证明更快。`;
  } else if (scene.hasFallback) {
    finding = hasPrimaryFallback
      ? '部分权重量化使用 eager，尚无已核原生主权重候选；不按格式名直接宣称更优。'
      : '主权重已有原生路径，配套组件仍有 eager；不因这一点盲目换模。';
  } else if (scene.allRoutesKnown) {
    finding = '对应量化算子有已安装实现；实际权重身份与加载器结论单列。';
  }
  const current = `${scene.executionBackend || '未知后端'} / ${scene.architecture || '未知架构'}`;
  return check('hardware', status, `当前 ${current}：${finding}`);
}

/**
 * Compares the total size of the weight files with the memory that the chosen path can use.
 */
function memoryCheck({ evidence, storage, executionBackend }: RuntimeScene): RuntimeFitnessCheck {
  const { ramTotal = 0, vramTotal = 0 } = evidence;
  const isCpu = executionBackend === 'cpu';
  // A missing or fractional size counts as 0 in the sum, and that same 0 makes the capacity
  // question "unknown" below.
  const sizes = storage.map(({ sizeBytes }) => (Number.isInteger(sizeBytes) ? sizeBytes! : 0));
  const bytes = sizes.reduce((sum, size) => sum + size, 0);
  // Weights may be offloaded, so RAM and VRAM add up on a GPU path. With 24 GiB of VRAM and 32 of
  // RAM, 40 GiB of files only bring the advice on layered loading, while 60 GiB exceed the 56 and
  // are "unsupported".
  const capacity = isCpu ? ramTotal : ramTotal + vramTotal;
  const isKnown =
    ramTotal > 0 &&
    (isCpu || vramTotal > 0) &&
    storage.length > 0 &&
    storage.every(({ resolved }, index) => resolved && sizes[index]! > 0);
  const isPressed = isKnown && bytes > capacity;
  let finding = '容量规划未发现此项明显压力；体积不等于峰值，不能保证权重与激活同时驻留。';
  if (!isKnown) finding = '部分文件或容量资料未核，不能判容量搭配合理。';
  else if (isPressed) {
    finding =
      '体积已超过所选执行路径的总容量，存在明显容量压力；优先比较已配置的更小量化版本或分层加载方案，不把这套搭配标成推荐。';
  } else if (!isCpu && bytes > vramTotal) {
    finding = '文件合计超过显存，应保留已核原分层加载/卸载策略；文件体积不等于峰值用量。';
  }
  const amounts = `权重文件合计 ${bytes || '未知'} 字节；显存 ${vramTotal || '未知'} 字节，内存 ${ramTotal || '未知'} 字节。`;
  const cpu = isCpu ? '所选为 CPU 路径，只计内存，不借用可见 GPU 的显存。' : '';
  // Fitting by size isn't enough for "supported": the loading strategy must be verified too.
  let status: Fitness = isKnown && evidence.strategyVerified ? 'supported' : 'unknown';
  if (isPressed) status = 'unsupported';
  return check('memory', status, `${amounts}${cpu}${finding} 不自动改变质量、tile、步数或 LoRA。`);
}

function referenceChecks(
  { hardwareGuidance }: ModelRuntimePolicy,
  { evidence }: RuntimeScene,
): RuntimeFitnessCheck[] {
  const reference = hardwareGuidance?.referenceVramGiB;
  if (reference === undefined) return [];
  const size = (evidence.vramTotal ?? 0) / GIB;
  let status: Fitness = 'unknown';
  // Cards show slightly less than their nominal size, hence the rounding: 23.6 GiB passes for a
  // reference of 24, 23.4 doesn't. A total of 0 means that nothing is known.
  if (size > 0) status = Math.round(size) >= reference ? 'supported' : 'unsupported';
  const visible = size > 0 ? size.toFixed(1) : '未知';
  const message = `来源显存参考为约 ${reference} GB 容量档；当前可见 ${visible} GiB。${hardwareGuidance!.scope} 按近似容量档比较，低于参考时仅建议检查量化/原分层策略，不禁止生成。`;
  return [check('vram-reference', status, message)];
}
