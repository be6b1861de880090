// Proves that a catalogued weight file is what the registry declares, and keeps the proof for as long as the file stays
// untouched. No tensor is loaded, and no process started.
import { hash } from 'node:crypto';
import { lstatSync } from 'node:fs';
import { extname, join, resolve } from 'node:path';
import { callerText, failureOf } from '../../../config/contracts/failure.ts';
import { isDigest, isObject } from '../../../config/contracts/json-values.ts';
import type { ArtifactFile, ModelArtifact } from '../../../config/contracts/models/model-product.ts';
import { type IndexedModel, matchArtifactFile } from '../../../config/contracts/models/product-projection.ts';
import {
  type ArtifactWeightInspection,
  joinedWeightStatus,
  type ModelWeightReceipt,
  type UnreadWeight,
  type WeightFileInspection,
  type WeightStatus,
} from '../../../config/contracts/models/weights/weight-inspection.ts';
import { matchWeightStructure } from '../../../config/contracts/models/weights/weight-structure.ts';
import { ensureContained } from '../../files/contained-path.ts';
import { smallJsonOf } from '../../files/path-facts.ts';
import { PayloadFiles } from '../../repositories/database/payload-files.ts';
import { createProjectFileLock } from '../../repositories/projects/project-lock.ts';
import {
  hashWeight,
  type IndexedWeightFile,
  indexedFile,
  readSafetensors,
  type WeightStructure,
} from './weight-file.ts';

/**
 * A look at the size wins over the wish to verify: with metadataOnly nothing is hashed.
 */
export interface WeightInspectionOptions {
  /** Hashes the whole file where its digest isn't known yet. */
  readonly verifyContent?: boolean;
  /** Takes no earlier proof. */
  readonly force?: boolean;
  /** Looks at the file's size alone. */
  readonly metadataOnly?: boolean;
  /** What has no declared structure is only looked at. */
  readonly forExecution?: boolean;
}

/**
 * A list given here replaces the built-in reader and is not added to it.
 */
export interface WeightReaders {
  readonly readers?: readonly (readonly [
    format: string,
    read: (item: IndexedWeightFile) => WeightStructure,
  ])[];
  readonly hashFile?: (item: IndexedWeightFile) => Promise<string>;
}

export type ModelWeightInspectionService = ReturnType<typeof createModelWeightInspectionService>;

const MAX_FILES = 64;
const MAX_INDEX_BYTES = 16384;
const RECEIPT_INVALID = 'MODEL_WEIGHT_RECEIPT_INVALID';
const SIZE_ISSUE = 'file_size_mismatch';

/**
 * What the service remembers lies on disk: one index file for each model id, which names the
 * latest receipt. inspectFile takes the lock, fetches the earlier receipt and hands over to
 * checkMetadata or checkStructure, which answer from it or store a new one. peek takes no lock and
 * stores nothing.
 */
export function createModelWeightInspectionService(
  dataRoot: string,
  { readers = [['safetensors', readSafetensors]], hashFile = hashWeight }: WeightReaders = {},
) {
  const root = resolve(dataRoot);
  const catalogs = ensureContained(root, join(root, '.quillion', 'catalogs'));
  const payloads = new PayloadFiles(catalogs, { namespaces: ['model-weights'] });
  const lock = createProjectFileLock(catalogs);
  const readerOf = new Map(readers);

  // Answers nothing when there is no index or when it speaks of an earlier state of the file. An
  // index or receipt that contradicts itself is a fault and throws.
  function storedReceipt(
    { id }: IndexedModel,
    { identity }: IndexedWeightFile,
  ): ModelWeightReceipt | undefined {
    ensureContained(root, catalogs);
    const file = payloads.target(indexPath(id));
    if (!lstatSync(file, { throwIfNoEntry: false })) return undefined;
    const index = smallJsonOf(file, MAX_INDEX_BYTES);
    if (!isObject(index) || typeof index.identity !== 'string' || typeof index.receiptRef !== 'string') {
      throw new Error(RECEIPT_INVALID);
    }
    // Comes before the receipt is read, so a touched file costs no look at an outdated one.
    if (index.identity !== identity) return undefined;
    const receipt = payloads.read(index.receiptRef);
    // The index has matched by now, so a receipt of another file or model means that the two don't
    // belong together.
    if (!isObject(receipt) || receipt.identity !== identity || receipt.modelId !== id) {
      throw new Error(RECEIPT_INVALID);
    }
    return receipt as unknown as ModelWeightReceipt;
  }

  // The receipt is put and flushed before the index names it, so that a stop in between leaves the
  // earlier index and not a reference to nothing. A model has one index, so a new receipt takes
  // the place of the last, whatever its rule was.
  function store(receipt: ModelWeightReceipt): ModelWeightReceipt {
    ensureContained(root, catalogs);
    const receiptRef = payloads.put(receipt, 'model-weights/receipts');
    payloads.flush();
    payloads.writeMetadata(indexPath(receipt.modelId), { identity: receipt.identity, receiptRef });
    return receipt;
  }

  async function inspectFile(
    selector: ArtifactFile,
    models: readonly IndexedModel[],
    options: WeightInspectionOptions,
  ): Promise<WeightFileInspection> {
    // For execution, a file without a declared structure gets the look at its size only.
    const metadataOnly = options.metadataOnly || (options.forExecution && !selector.inspection);
    const matches = matchArtifactFile(selector, models);
    const modelIds = matches.map(({ id }) => id);
    const [model] = matches;
    if (!model) return unread('missing', { modelIds });
    if (matches.length > 1) return unread('ambiguous', { modelIds });
    const format = selector.inspection?.format ?? extensionOf(model);
    // A look at the size needs no reader, so it is open to formats that have none.
    if (!metadataOnly && !readerOf.has(format)) {
      return unread('unsupported', { modelIds, format, issues: ['reader_unregistered'] });
    }
    // Declared out here for the finally block, and still empty there if the lock was not obtained.
    let release: (() => void) | undefined;
    try {
      ensureContained(root, catalogs);
      // Taken before the identity and the earlier receipt are read, so a second call with the same
      // question finds what the first one stored. The hash turns an id with any characters into a
      // plain name.
      release = await lock.acquire([`weight-${hash('sha256', model.id)}`]);
      const item = indexedFile(model);
      const question = {
        selector,
        model,
        item,
        format,
        previous: options.force ? undefined : storedReceipt(model, item),
      };
      // The await matters: without it the lock would be released while the check still runs, and
      // its failure would miss the catch.
      return metadataOnly
        ? checkMetadata(question)
        : await checkStructure(question, options.verifyContent === true);
    } catch (error) {
      // A failure becomes an answer about this file, so the loop over the artifact goes on.
      return unread('invalid', { modelIds, issues: [callerText(failureOf(error))] });
    } finally {
      release?.();
    }
  }

  function checkMetadata({ selector, model, item, format, previous }: Question): ModelWeightReceipt {
    const ruleDigest = metadataDigest(selector);
    // The digest of the rule tells which question a receipt answers.
    const hasStructure = previous?.ruleDigest === structureDigest(selector);
    // A known fault of the structure is never covered by a look at the size.
    if (
      previous &&
      (previous.ruleDigest === ruleDigest || (hasStructure && previous.status === 'mismatch'))
    ) {
      return previous;
    }
    // An empty file has the wrong size even where no size is declared.
    const issues = item.size === 0 || hasOtherSize(selector, item) ? [SIZE_ISSUE] : [];
    const receipt: ModelWeightReceipt = {
      ...receiptHead(model, item, ruleDigest, format),
      structureVerification: 'not-declared',
      identityVerification: 'not-declared',
      status: issues.length ? 'mismatch' : 'matched',
      issues,
      capabilityBasis: 'configuration-with-file-metadata',
      runtimeVerified: false,
    };
    // The look is answered but not stored when a receipt of the structure exists, since it would
    // push that one, and a digest that took a whole read, out of the index.
    return hasStructure ? receipt : store(receipt);
  }

  // Goes from cheap to costly: earlier receipt, size, header, and the hash of the whole file last.
  async function checkStructure(question: Question, verifyContent: boolean): Promise<WeightFileInspection> {
    const { selector, model, item, format, previous } = question;
    const ruleDigest = structureDigest(selector);
    if (previous?.ruleDigest === ruleDigest) {
      // A receipt without a digest still answers a request to verify if the structure was wrong,
      // because no hash could mend that.
      const isAnswered =
        previous.contentSha256 !== undefined || previous.structureVerification === 'mismatch';
      if (!verifyContent || isAnswered) return previous;
    }
    // Needs no reader and is not stored, as it can be told again at once.
    if (hasOtherSize(selector, item)) return otherSize(item, [model.id]);
    const { header, summary } = readerOf.get(format)!(item);
    const rule = selector.inspection;
    const issues = rule ? matchWeightStructure(rule, header, summary) : [];
    // A new question about an unchanged file costs no new hash of it.
    let contentSha256 = previous?.headerSha256 === summary.headerSha256 ? previous.contentSha256 : undefined;
    // With a fault in the structure the outcome is settled, and the long read is spared.
    if (verifyContent && !issues.length) contentSha256 ??= await hashFile(item);
    if (contentSha256 !== undefined && !isDigest(contentSha256)) throw new Error('MODEL_WEIGHT_HASH_INVALID');
    // The path is resolved and looked at once more, because a change during the hash would
    // otherwise be stored as proof for the old identity.
    if (indexedFile(model).identity !== item.identity)
      throw new Error('MODEL_WEIGHT_CHANGED_DURING_INSPECTION');
    // A declared digest may be in capitals, while hex digests are made in small letters.
    const expected = rule?.contentSha256?.toLowerCase();
    const identityVerification = identityVerdict(expected, contentSha256);
    const structureVerification = rule ? (issues.length ? 'mismatch' : 'matched') : 'not-declared';
    // Added after the verdict on the structure, so that a wrong digest doesn't pass for a wrong
    // structure.
    if (identityVerification === 'mismatch') issues.push('content_identity_mismatch');
    // The size is left out because receiptHead brings it.
    const { format: found, size: _, ...facts } = summary;
    return store({
      ...receiptHead(model, item, ruleDigest, found),
      ...facts,
      ...(contentSha256 && { contentSha256 }),
      structureVerification,
      identityVerification,
      status: statusOf(issues, structureVerification, identityVerification),
      issues,
      capabilityBasis: basisOf(structureVerification, identityVerification),
      runtimeVerified: false,
    });
  }

  return Object.freeze({
    /** Each file in turn: a fault of one does not stop the others. */
    async inspectArtifact(
      artifact: Pick<ModelArtifact, 'id' | 'files'> | undefined,
      models: readonly IndexedModel[],
      options: WeightInspectionOptions = {},
    ): Promise<ArtifactWeightInspection> {
      // No artifact at all is refused with the same code as too many files.
      if (!artifact || artifact.files.length > MAX_FILES) throw new Error('MODEL_WEIGHT_ARTIFACT_LIMIT');
      const files: WeightFileInspection[] = [];
      for (const selector of artifact.files) files.push(await inspectFile(selector, models, options));
      return { artifactId: artifact.id, status: joinedWeightStatus(files), files, runtimeVerified: false };
    },

    /** What is known already. It reads nothing of the weight and never fails. */
    peek(
      model: IndexedModel,
      selector: ArtifactFile,
      { metadataOnly = false }: Pick<WeightInspectionOptions, 'metadataOnly'> = {},
    ): WeightFileInspection | undefined {
      try {
        const item = indexedFile(model);
        const receipt = storedReceipt(model, item);
        // Compared first, so a wrong size is told even when nothing is stored yet.
        if (metadataOnly && hasOtherSize(selector, item)) return otherSize(item);
        if (receipt?.ruleDigest === metadataDigest(selector)) return receipt;
        if (receipt?.ruleDigest !== structureDigest(selector)) return undefined;
        // A look at the size doesn't ask for the content, so a matching structure is enough here.
        // Only the copy says so; the stored receipt stays unverified.
        const isProven = receipt.status === 'unverified' && receipt.structureVerification === 'matched';
        return metadataOnly && isProven ? { ...receipt, status: 'matched' } : receipt;
      } catch {
        // A broken receipt or a missing file counts as nothing known.
        return undefined;
      }
    },

    dispose(): void {
      lock.dispose();
    },
  });
}

/**
 * Gathered by inspectFile under the lock, so that both checks judge the same state of the file.
 */
interface Question {
  readonly selector: ArtifactFile;
  readonly model: IndexedModel;
  readonly item: IndexedWeightFile;
  readonly format: string;
  readonly previous: ModelWeightReceipt | undefined;
}

const indexPath = (modelId: string): string => `model-weights/index/${hash('sha256', modelId)}.json`;

/**
 * In a list, undefined is written as null, so a size that isn't declared keeps its place. The
 * order of keys counts: the same rule written in another order is another question.
 */
const digestOf = (question: readonly unknown[]): string => hash('sha256', JSON.stringify(question));
const structureDigest = ({ inspection, bytes }: ArtifactFile): string => digestOf([inspection, bytes]);
/**
 * The word in front keeps this digest apart from that of a structure.
 */
const metadataDigest = ({ relativePath, bytes }: ArtifactFile): string =>
  digestOf(['metadata', relativePath, bytes]);

/**
 * Where no size is declared, any will do.
 */
const hasOtherSize = ({ bytes }: ArtifactFile, { size }: IndexedWeightFile): boolean =>
  bytes !== undefined && bytes !== size;

const otherSize = ({ size }: IndexedWeightFile, modelIds?: readonly string[]): UnreadWeight =>
  unread('mismatch', { ...(modelIds && { modelIds }), size, issues: [SIZE_ISSUE] });

/**
 * The facts may replace the empty issues, but not the last member, which is set after them.
 */
const unread = (status: WeightStatus, facts: Partial<UnreadWeight>): UnreadWeight => ({
  status,
  issues: [],
  ...facts,
  runtimeVerified: false,
});

const receiptHead = (
  model: IndexedModel,
  { identity, size }: IndexedWeightFile,
  ruleDigest: string,
  format: string,
) => ({ schemaVersion: 1, modelId: model.id, identity, ruleDigest, format, size }) as const;

/**
 * Falls back on the name when there is no path; 'Model.GGUF' gives 'gguf'.
 */
const extensionOf = ({ filePath, name }: IndexedModel): string =>
  extname(filePath || name || '')
    .slice(1)
    .toLowerCase();

/**
 * Without an expected digest there is no verdict, even if one was computed.
 */
function identityVerdict(expected: string | undefined, found: string | undefined) {
  if (!expected) return 'not-declared';
  if (!found) return 'not-inspected';
  return found === expected ? 'matched' : 'mismatch';
}

function statusOf(
  issues: readonly string[],
  structure: ModelWeightReceipt['structureVerification'],
  identity: ModelWeightReceipt['identityVerification'],
): WeightStatus {
  // The order decides. An issue outweighs all else, and a declared digest that was not compared
  // keeps a matching structure at 'unverified'. With neither structure nor digest declared, the
  // answer is 'unconfigured'.
  if (issues.length) return 'mismatch';
  if (identity === 'not-inspected') return 'unverified';
  return structure === 'matched' ? 'matched' : 'unconfigured';
}

function basisOf(
  structure: ModelWeightReceipt['structureVerification'],
  identity: ModelWeightReceipt['identityVerification'],
): ModelWeightReceipt['capabilityBasis'] {
  // A matching digest is the stronger basis and is named first, whatever the structure says.
  if (identity === 'matched') return 'configuration-with-exact-weight-identity';
  return structure === 'matched' ? 'configuration-with-structure-checks' : 'configuration-only';
}
