// Whether a model product can run, and what still keeps it from running.

import { type Failure, finding } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { loraFits } from '../../../config/contracts/models/lora-choices.ts';
import type { ModelProductSelection } from '../../../config/contracts/models/product-selection.ts';
import type {
  InspectedFile,
  ListedLora,
  ListedProduct,
  ModelProductRegistryCatalog,
} from '../../../config/contracts/models/registry/registry-catalog.ts';
import {
  modelProductBaseTemplate,
  modelProductTemplateArtifactDependencies,
  selectModelProductInspectionTemplate,
} from '../../../config/contracts/models/template-binding.ts';
import type { NodeModelProduct } from '../generation-model-option.ts';
import { productMode } from './product-selection.ts';

/**
 * Also serves as a marker: lacksOnlyVerification compares problems with this very text, so the
 * list of problems has to use the constant and not a copy in other words.
 */
const UNCHECKED = '权重身份尚未核验';
/**
 * Statuses of a file that nobody has judged yet. Any status but these and 'matched' rules out that
 * only verification is lacking.
 */
const OPEN_STATUSES: readonly unknown[] = ['not-inspected', 'unverified'];

/** In the order in which a person would solve them; empty for a product that can run. */
export function modelProductPreparationProblems(
  product: NodeModelProduct,
  selection: ModelProductSelection,
): Said[] {
  const { configurationStatus, configurationDigest, status, executionProfile } = product;
  const mode = productMode(product, selection);
  const hasTemplate = mode && modelProductBaseTemplate(executionProfile, mode.id).binding;
  // A LoRA counts as enabled unless it says otherwise. One that the product doesn't list has no
  // lora here, so it is reported too, under its id.
  const unavailable = selection.loras
    .filter(({ enabled = true }) => enabled)
    .map(({ id }) => ({ id, lora: product.loras?.find((each) => each.id === id) }))
    .filter(({ lora }) => lora?.availability.status !== 'indexed');
  // A selection that notes no digest is never stale.
  const isStale =
    selection.expectedConfigurationDigest !== undefined &&
    selection.expectedConfigurationDigest !== configurationDigest;
  // Each check yields a problem or a falsy value, which the filter at the end removes. The order
  // of the entries is the order shown. A missing template is reported only if the mode exists, so
  // a lost mode gives one problem and not two.
  return [
    configurationStatus !== 'valid' && '模型配置文件无效，原参数已保留；修复文件后会自动同步',
    mode ? !hasTemplate && '当前生成方式尚未接入执行模板' : '已保存的生成方式暂不可用',
    status !== 'indexed' && (status === 'disabled' ? '该模型已停用' : '模型或依赖文件尚未完整索引'),
    ...unavailable.map(({ id, lora }) => finding('lora_not_ready', { label: lora?.label ?? id })),
    isStale && '模型设置已更新，本节点仍保留旧选择',
    modelProductWeightFiles(product, selection).some((file) => file.status !== 'matched') && UNCHECKED,
  ].filter((problem): problem is Said => Boolean(problem));
}

/** By the names of their files where the registry tells them. */
export const missingModelFiles = ({
  primary,
  dependencies,
}: Pick<NodeModelProduct, 'primary' | 'dependencies'>): string[] => [
  ...new Set(
    [primary, ...dependencies]
      .filter(({ status }) => status === 'missing')
      .flatMap(({ artifactId, missingFiles }) => missingFiles ?? [artifactId]),
  ),
];

/** What is wrong with the files of a model, each with their names. */
export function modelFileFaults(product: Pick<NodeModelProduct, 'primary' | 'dependencies'>): Failure[] {
  // The primary artifact and the dependencies are looked at alike, since a fault in either
  // concerns the same model.
  const parts = [product.primary, ...product.dependencies];
  // Gives at most one finding for each kind of fault, with repeated names listed once, and none if
  // there are no files to name.
  const named = (code: string, files: readonly string[]) =>
    files.length > 0 ? [finding(code, { files: [...new Set(files)].join('\n') })] : [];
  return [
    ...named('model_files_missing', missingModelFiles(product)),
    ...named(
      'model_files_same_name',
      parts.flatMap(({ sameNamedFiles = [] }) => sameNamedFiles),
    ),
    ...named(
      'model_files_others',
      parts.flatMap(({ otherFiles = [] }) => otherFiles),
    ),
  ];
}

/** How much there is to fetch; 0 where nobody knows. */
export function missingModelBytes({
  primary,
  dependencies,
}: Pick<NodeModelProduct, 'primary' | 'dependencies'>): number {
  // Only parts with the status 'missing' count, even if another part notes missing bytes.
  const missing = [primary, ...dependencies].filter(({ status }) => status === 'missing');
  // Keyed by artifact, so one that is listed twice is fetched once. With 'a' of 5 bytes as primary
  // and again as a dependency, and 'b' of 3, the sum is 8. A part of unknown size adds 0, so the
  // sum can be too low.
  const sizes = new Map(missing.map(({ artifactId, missingBytes = 0 }) => [artifactId, missingBytes]));
  return [...sizes.values()].reduce((sum, bytes) => sum + bytes, 0);
}

/** A listed product with what its registry says about it. */
export const nodeModelProduct = (
  product: ListedProduct,
  {
    configurationDigest,
    status,
    loras,
  }: Pick<ModelProductRegistryCatalog, 'configurationDigest' | 'status' | 'loras'>,
): NodeModelProduct => ({
  ...product,
  configurationDigest,
  configurationStatus: status,
  loras: compatibleProductLoras(product, loras),
});

/**
 * Whether a LoRA fits is decided by both the product and its execution profile. The order of the
 * registry's list is kept.
 */
export const compatibleProductLoras = (
  { id: productId, executionProfileId }: Pick<NodeModelProduct, 'id' | 'executionProfileId'>,
  loras: readonly ListedLora[],
): ListedLora[] => loras.filter((lora) => loraFits(lora, { productId, executionProfileId }));

/** The weight files whose identity matters for a run. */
export function modelProductWeightFiles(
  product: NodeModelProduct,
  selection?: ModelProductSelection,
): InspectedFile[] {
  // Without a selection there is no template and no enabled LoRA, which leaves the files of the
  // primary artifact and of the dependencies.
  const template =
    selection &&
    selectModelProductInspectionTemplate(product.executionProfile, product.capabilityProfile, selection);
  // A template can need artifacts beyond those of the product, so the result depends on the
  // selection and has to be asked for again when that changes.
  const wanted = new Set([
    product.primaryArtifactId,
    ...product.dependencies.map(({ artifactId }) => artifactId),
    ...modelProductTemplateArtifactDependencies(template?.binding).map(({ artifactId }) => artifactId),
  ]);
  // The same rule as for the problems above: a missing flag means enabled.
  const enabled = (selection?.loras ?? []).filter((lora) => lora.enabled !== false).map(({ id }) => id);
  // An inspected file that names no artifact can't be ruled out, so it is kept. Files of an
  // enabled LoRA are taken without a look at their artifact.
  return [
    ...(product.weightInspection?.files ?? []).filter(
      ({ artifactId }) => !artifactId || wanted.has(artifactId),
    ),
    ...(product.loras ?? [])
      .filter(({ id }) => enabled.includes(id))
      .flatMap(({ weightInspection }) => weightInspection?.files ?? []),
  ];
}

/** Nothing is known to be wrong, but not every file has been looked at. */
export function modelProductRequiresIdentityVerification(
  product: NodeModelProduct,
  selection: ModelProductSelection,
): boolean {
  // A product that isn't indexed has a greater problem than unchecked files, and looking at them
  // would not solve it.
  if (product.status !== 'indexed') return false;
  const statuses = modelProductWeightFiles(product, selection).map(({ status }) => status);
  // Both halves are needed. ['matched', 'unverified'] gives true; ['matched'] gives false, as
  // nothing is open; a further status beside an open one gives false as well. An empty list gives
  // false through the first half, though the second would hold for it.
  return (
    statuses.some((status) => OPEN_STATUSES.includes(status)) &&
    statuses.every((status) => status === 'matched' || OPEN_STATUSES.includes(status))
  );
}

/** A run looks at the files by itself, so nobody has to prepare anything. */
export const lacksOnlyVerification = (product: NodeModelProduct, selection: ModelProductSelection): boolean =>
  modelProductRequiresIdentityVerification(product, selection) &&
  modelProductPreparationProblems(product, selection).every((problem) => problem === UNCHECKED);
