// The structure that the registry declares of a weight file, against what a reader found in it.
import { failure } from '../../failure.ts';
import { equalJson, isNonEmptyText, isObject, isWrittenDigest, type JsonObject } from '../../json-values.ts';
import * as s from '../../schema.ts';

/**
 * What a reader found in one file. The comparison below uses neither the size nor the length of
 * the header.
 */
export interface WeightStructureSummary {
  readonly format: string;
  /**
   * Must be in lower case, as only the declared digest is converted before the two are compared.
   */
  readonly headerSha256: string;
  readonly headerBytes: number;
  readonly tensorCount: number;
  /**
   * How many tensors have each element type. A type that isn't named counts as 0.
   */
  readonly dtypeCounts: Readonly<Record<string, number>>;
  /** Element types whose width the reader doesn't know. */
  readonly unknownDtypes: readonly string[];
  readonly size: number;
}

/**
 * Bounds the declared total and also the count of each single element type.
 */
const MAX_TENSORS = 100_000;

const DIGEST = s.where(s.text, isWrittenDigest);
/**
 * The coded names are what a failure reports as the faulty field. Shape and types may be left out
 * and are then not compared, but a list of types must hold at least one.
 */
const TENSOR = s.record({
  name: s.coded('tensor.name', s.where(s.textUpTo(2048), isNonEmptyText)),
  shape: s.coded('tensor.shape', s.optional(s.list(s.count, 0, 32))),
  dtypes: s.coded('tensor.dtypes', s.optional(s.list(s.filledText, 1))),
});
/** The structure that a weight file must have. */
const RULE = s.record({
  format: s.coded('format', s.filledText),
  headerSha256: s.coded('headerSha256', s.optional(DIGEST)),
  contentSha256: s.coded('contentSha256', s.optional(DIGEST)),
  tensorCount: s.coded('tensorCount', s.optional(s.wholeBetween(1, MAX_TENSORS))),
  requiredTensors: s.coded('requiredTensors', s.optional(s.list(s.coded('tensor.name', TENSOR), 0, 256))),
  dtypeCounts: s.coded(
    'dtypeCounts',
    s.optional(s.byName(s.coded('dtypeCount', s.wholeBetween(0, MAX_TENSORS)))),
  ),
});

export type WeightInspectionRule = s.Of<typeof RULE>;

/** Answers the rule itself, or throws with the name of the first field that is wrong. */
export function validateWeightInspection(rule: unknown): WeightInspectionRule {
  if (s.holds(RULE, rule)) return rule;
  // Where the schema can name no field, the fault is put down to the format.
  const field = `inspection.${RULE.fault?.(rule) ?? 'format'}`;
  throw failure('MODEL_WEIGHT_INSPECTION_RULE_INVALID', { field });
}

/** Everything in which a file differs from its declaration. */
export function matchWeightStructure(
  rule: unknown,
  header: Readonly<JsonObject>,
  summary: WeightStructureSummary,
): string[] {
  // A faulty rule throws here, so the issues below always speak of the file and never of the
  // declaration. A declared contentSha256 is not compared here, because the summary carries no
  // digest of the content.
  const declared = validateWeightInspection(rule);
  const { headerSha256, tensorCount, dtypeCounts = {}, requiredTensors = [] } = declared;
  const issues: string[] = [];
  if (summary.format !== declared.format) issues.push('format_mismatch');
  // Reported whatever the rule declares.
  if (summary.unknownDtypes.length) issues.push('unknown_dtype');
  if (headerSha256 && headerSha256.toLowerCase() !== summary.headerSha256) issues.push('header_mismatch');
  if (tensorCount !== undefined && tensorCount !== summary.tensorCount) issues.push('tensor_count_mismatch');
  // Only declared types are compared. With { F16: 1, F32: 0 } a file of one F16 tensor agrees,
  // while a further type in the file shows up only through the tensor count, if that is declared.
  for (const [dtype, count] of Object.entries(dtypeCounts)) {
    const found = Object.hasOwn(summary.dtypeCounts, dtype) ? summary.dtypeCounts[dtype] : 0;
    if (found !== count) issues.push(`dtype_count_mismatch:${dtype}`);
  }
  for (const { name, shape, dtypes } of requiredTensors) {
    // Tensor names come from the file and the rule, so an inherited name such as 'toString' must
    // not be found.
    const tensor = Object.hasOwn(header, name) ? header[name] : undefined;
    if (!isObject(tensor)) issues.push(`tensor_missing:${name}`);
    else if (
      (shape && !equalJson(shape, tensor.shape)) ||
      (dtypes && !dtypes.includes(String(tensor.dtype)))
    ) {
      // One issue for each tensor, even if both its shape and its type differ.
      issues.push(`tensor_mismatch:${name}`);
    }
  }
  return issues;
}
