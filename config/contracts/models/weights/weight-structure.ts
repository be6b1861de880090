// The structure that the registry declares of a weight file, against what a reader found in it.
import { failure } from '../../failure.ts';
import {
  equalJson,
  isCount,
  isNonEmptyText,
  isObject,
  isTextUpTo,
  type JsonObject,
} from '../../json-values.ts';
import type { WeightInspectionRule } from '../model-product.ts';
import { isWrittenDigest } from '../registry/record-values.ts';

export interface WeightStructureSummary {
  readonly format: string;
  readonly headerSha256: string;
  readonly headerBytes: number;
  readonly tensorCount: number;
  readonly dtypeCounts: Readonly<Record<string, number>>;
  /** Element types whose width the reader doesn't know. */
  readonly unknownDtypes: readonly string[];
  readonly size: number;
}

const MAX_TENSORS = 100_000;
const MAX_REQUIRED_TENSORS = 256;
const MAX_DIMENSIONS = 32;

/** Answers the rule itself, or throws with the name of the first field that is wrong. */
export function validateWeightInspection(rule: unknown): WeightInspectionRule {
  const ensure: Ensure = (holds, field) => {
    if (!holds) throw failure('MODEL_WEIGHT_INSPECTION_RULE_INVALID', { field: `inspection.${field}` });
  };
  ensure(isObject(rule) && isNonEmptyText(rule.format), 'format');
  const { headerSha256, contentSha256, tensorCount, requiredTensors = [], dtypeCounts } = rule as JsonObject;
  ensure(headerSha256 === undefined || isWrittenDigest(headerSha256), 'headerSha256');
  ensure(contentSha256 === undefined || isWrittenDigest(contentSha256), 'contentSha256');
  ensure(tensorCount === undefined || isTensorCount(tensorCount, 1), 'tensorCount');
  ensure(Array.isArray(requiredTensors) && requiredTensors.length <= MAX_REQUIRED_TENSORS, 'requiredTensors');
  for (const tensor of requiredTensors as unknown[]) requireTensor(tensor, ensure);
  if (dtypeCounts !== undefined) {
    ensure(isObject(dtypeCounts), 'dtypeCounts');
    for (const count of Object.values(dtypeCounts as JsonObject))
      ensure(isTensorCount(count, 0), 'dtypeCount');
  }
  return rule as unknown as WeightInspectionRule;
}

/** Everything in which a file differs from its declaration. */
export function matchWeightStructure(
  rule: unknown,
  header: Readonly<JsonObject>,
  summary: WeightStructureSummary,
): string[] {
  const declared = validateWeightInspection(rule);
  const { headerSha256, tensorCount, dtypeCounts = {}, requiredTensors = [] } = declared;
  const issues: string[] = [];
  if (summary.format !== declared.format) issues.push('format_mismatch');
  if (summary.unknownDtypes.length) issues.push('unknown_dtype');
  if (headerSha256 && headerSha256.toLowerCase() !== summary.headerSha256) issues.push('header_mismatch');
  if (tensorCount !== undefined && tensorCount !== summary.tensorCount) issues.push('tensor_count_mismatch');
  for (const [dtype, count] of Object.entries(dtypeCounts)) {
    const found = Object.hasOwn(summary.dtypeCounts, dtype) ? summary.dtypeCounts[dtype] : 0;
    if (found !== count) issues.push(`dtype_count_mismatch:${dtype}`);
  }
  for (const { name, shape, dtypes } of requiredTensors) {
    const tensor = Object.hasOwn(header, name) ? header[name] : undefined;
    if (!isObject(tensor)) issues.push(`tensor_missing:${name}`);
    else if (
      (shape && !equalJson(shape, tensor.shape)) ||
      (dtypes && !dtypes.includes(String(tensor.dtype)))
    ) {
      issues.push(`tensor_mismatch:${name}`);
    }
  }
  return issues;
}

type Ensure = (holds: boolean, field: string) => void;

function requireTensor(value: unknown, ensure: Ensure): void {
  ensure(isObject(value) && isNonEmptyText(value.name) && isTextUpTo(value.name, 2048), 'tensor.name');
  const { shape, dtypes } = value as JsonObject;
  const isShape = (dimensions: unknown) =>
    Array.isArray(dimensions) && dimensions.length <= MAX_DIMENSIONS && dimensions.every(isCount);
  ensure(shape === undefined || isShape(shape), 'tensor.shape');
  const areTypes = (types: unknown) =>
    Array.isArray(types) && types.length > 0 && types.every(isNonEmptyText);
  ensure(dtypes === undefined || areTypes(dtypes), 'tensor.dtypes');
}

const isTensorCount = (value: unknown, minimum: number): boolean =>
  isCount(value) && value >= minimum && value <= MAX_TENSORS;
