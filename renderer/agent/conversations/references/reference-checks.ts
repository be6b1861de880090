// Whether what a message points at is still there, and what the workspace itself calls it. Nothing is taken from the reference
// but whom it means.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { namedOn } from '../../../../config/canvas-model/document/words-of-others.ts';
import { currentProjectMediaAssetId } from '../../../../config/canvas-model/kinds/media-references.ts';
import {
  type ComposerReference,
  identityFields,
  isComposerReference,
  MAX_REFERENCE_BYTES,
  MAX_REFERENCES,
} from '../../../../config/contracts/agents/composer-references.ts';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { failure, failureOf } from '../../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { nodeDisplayTitle } from '../../../canvas-engine/scene/card-entries.ts';

/**
 * The label that came with the reference is kept as it was; the name found in the workspace stands
 * beside it.
 */
export interface CheckedReference extends ComposerReference {
  readonly authoritativeLabel: string;
}

export interface RefusedReference {
  readonly reference: unknown;
  readonly code: string;
}

export interface CheckedReferences {
  readonly valid: readonly CheckedReference[];
  readonly invalid: readonly RefusedReference[];
}

/** Targets that only their own part of the page knows. */
export type StructuredTarget = Partial<ComposerReference> & { available?: boolean; label?: string };

/**
 * Without `structuredById`, every reference that is no card, asset or file is refused as not
 * found. Without `fileExists` nothing is looked up, since only a clear false counts against a
 * file.
 */
export interface ReferenceContext {
  readonly projectId: string;
  readonly assetsById: Readonly<Record<string, ProjectAsset>>;
  readonly structuredById?: Readonly<Record<string, StructuredTarget>>;
  fileExists?(asset: ProjectAsset): boolean;
}

export type CheckReadability = (assetIds: readonly string[], projectId: string) => Promise<unknown>;

/**
 * A text is the code of a refusal; an object is the reference that passed. The caller tells them
 * apart by `typeof` alone.
 */
type Outcome = CheckedReference | string;
type Document = Pick<CanvasDocument, 'nodes' | 'hiddenAssetIds'>;

const PLAIN_KINDS = ['image', 'video', 'audio', 'text', 'file'];
const MIME = /^(?:image|video|audio|text)\/[a-z0-9.+-]+$/;

/**
 * Sorts each reference into valid or invalid, and never throws a refusal. Entries without an id
 * and repeated ones end up in neither list, so the two together can be shorter than what was
 * given.
 */
export function checkComposerReferences(
  document: Document,
  references: readonly unknown[],
  context: ReferenceContext,
): CheckedReferences {
  const valid: CheckedReference[] = [];
  const invalid: RefusedReference[] = [];
  const seen = new Set<string>();
  const nodes = nodesById(document as CanvasDocument);
  for (const [position, reference] of references.entries()) {
    if (!isObject(reference) || !reference.id) continue;
    const refuse = (code: string) => invalid.push({ reference, code });
    if (!isComposerReference(reference)) {
      refuse('INVALID_REFERENCE_ID');
      continue;
    }
    // Counts the place in the given list, not how many were accepted: entries passed over and
    // repeated ones use up places too. This comes before the look for repeats, so a repeat past
    // the limit is refused and not quietly skipped.
    if (position >= MAX_REFERENCES) {
      refuse('REFERENCE_LIMIT_EXCEEDED');
      continue;
    }
    // Written as JSON so that the parts cannot run into each other: joined by colons, `a:b` with
    // `c` would look the same as `a` with `b:c`. The same id under another kind is a reference of
    // its own.
    const key = JSON.stringify([reference.projectId, reference.kind, reference.id]);
    if (seen.has(key)) continue;
    seen.add(key);
    const outcome = targetOf(reference, { document, nodes, context });
    if (typeof outcome === 'string') refuse(outcome);
    else valid.push(outcome);
  }
  return { valid, invalid };
}

interface Surroundings {
  document: Document;
  nodes: ReturnType<typeof nodesById>;
  context: ReferenceContext;
}

function targetOf(reference: ComposerReference, surroundings: Surroundings): Outcome {
  const { kind, projectId } = reference;
  // Has to come before any lookup, because the nodes and assets at hand are those of this project,
  // and an id from elsewhere could meet one of them by chance.
  if (projectId !== surroundings.context.projectId) return 'CROSS_PROJECT_REFERENCE';
  if (kind === 'canvas-node') return nodeTarget(reference, surroundings);
  if (kind === 'project-asset' || kind === 'project-file') return assetTarget(reference, surroundings);
  // What is left are connectors, workflows, earlier answers and the like, looked up by their id
  // alone.
  const target = surroundings.context.structuredById?.[reference.id];
  // A field that the reference leaves out is not held against it; one that it does give must equal
  // that of the target. If connector `a` is named with the id of connector `b`, it is told as not
  // found.
  const isSame = identityFields(kind).every(
    (field) => reference[field] === undefined || reference[field] === target?.[field],
  );
  if (!target) return 'REFERENCE_NOT_FOUND';
  if (target.available !== true) return 'REFERENCE_NOT_READY';
  if (!isSame) return 'REFERENCE_NOT_FOUND';
  return { ...reference, authoritativeLabel: target.label ?? reference.label };
}

function nodeTarget(
  reference: ComposerReference,
  { document, nodes, context: { assetsById } }: Surroundings,
): Outcome {
  const node = nodes.get(reference.nodeId ?? '');
  if (!node) return 'REFERENCE_NOT_FOUND';
  const own = `node:${node.id}`;
  // The media that the card shows now goes first, and the card's own `node:` entry stands in when
  // there is none. A card without any asset, a text card say, passes the checks below, as there is
  // nothing to be hidden or tombstoned.
  const asset = assetsById[currentProjectMediaAssetId(node) || own];
  // Hidden goes before tombstoned here, and the other way round in assetTarget. It matters to
  // goneReferences, which counts tombstoned as gone but not hidden.
  if (listOf(document.hiddenAssetIds).includes(own) || asset?.hidden) return 'REFERENCE_HIDDEN';
  if (asset?.tombstoned) return 'REFERENCE_TOMBSTONED';
  const { title, name } = dataOf(node);
  // Two pictures without a name are told apart by their files.
  const label = [title, name].find(isNonBlank) ?? nodeDisplayTitle(node);
  return { ...reference, authoritativeLabel: onOneLine(label) };
}

function assetTarget(
  reference: ComposerReference,
  { document, context: { assetsById, fileExists } }: Surroundings,
): Outcome {
  const asset = assetsById[reference.assetId ?? ''];
  if (!asset) return 'REFERENCE_NOT_FOUND';
  if (asset.tombstoned || asset.deletedAt) return 'REFERENCE_TOMBSTONED';
  if (asset.hidden) return 'REFERENCE_HIDDEN';
  const { available, status, label, assetId } = asset;
  // `available` has to be exactly true, so an asset that does not say is not ready.
  if (available !== true || status === 'failed' || status === 'deleted') return 'REFERENCE_NOT_READY';
  if (sizeOf(asset) > MAX_REFERENCE_BYTES) return 'REFERENCE_TOO_LARGE';
  // The kind goes before the MIME type, and `file` at the end makes sure that something is found.
  // An asset of kind ` Image ` becomes `image` and passes; one of kind `model/obj` matches neither
  // the list nor the pattern and is refused.
  const mediaType = [asset.kind, asset.mime, 'file'].find(isNonBlank)!.trim().toLowerCase();
  if (!PLAIN_KINDS.includes(mediaType) && !MIME.test(mediaType)) return 'REFERENCE_TYPE_UNSUPPORTED';
  // Only a project file must have a path. A project asset without one passes, and the readability
  // check below does not ask about it either.
  if (reference.kind === 'project-file' && (!hasFile(asset) || fileExists?.(asset) === false)) {
    return 'REFERENCE_FILE_MISSING';
  }
  // Where namedOn says no, the label is not used and the asset id takes its place, as it does for
  // an empty label.
  const name = namedOn(document)({ ...asset }) ? label : '';
  return { ...reference, authoritativeLabel: onOneLine(name || assetId), mediaType };
}

const onOneLine = (label: string): string => label.replaceAll(/\s+/g, ' ').trim();
const hasFile = (asset: ProjectAsset | undefined) => Boolean(asset?.artifactPath || asset?.path);
/**
 * The first of the three that is a finite number counts. An asset of unknown size is taken as 0
 * and so passes the limit; checkComposerReferencesReadable can still refuse it by the size that is
 * reported then.
 */
const sizeOf = ({ sizeBytes, bytes, size }: ProjectAsset): number =>
  [sizeBytes, bytes, size].find(isFiniteNumber) ?? 0;

/** Also looks whether the files can be read. */
export async function checkComposerReferencesReadable(
  document: Document,
  references: readonly unknown[],
  context: ReferenceContext & { checkMediaReadability?: CheckReadability },
): Promise<CheckedReferences> {
  // The checks that need no waiting go first, so files are only asked about for references that
  // passed them.
  const checked = checkComposerReferences(document, references, context);
  const { assetsById, checkMediaReadability, projectId } = context;
  const isFile = ({ kind, assetId = '' }: ComposerReference) =>
    kind === 'project-file' || (kind === 'project-asset' && hasFile(assetsById[assetId]));
  const files = checked.valid.filter(isFile);
  if (files.length === 0) return checked;
  const ids = files.map(({ assetId }) => assetId!);
  // If the check is not given or fails, there are no answers, and every file asked about is
  // refused as missing: what could not be confirmed as readable is not let through.
  const answers = listOf(await checkMediaReadability?.(ids, projectId).catch(() => [])).filter(isObject);
  // Matched by `input`, the asset id that was asked for, so answers may come in any order or be
  // missing for some.
  const byId = new Map(answers.map((answer) => [answer.input, answer]));
  const faultOf = (reference: CheckedReference): string | undefined => {
    const answer: JsonObject = byId.get(reference.assetId) ?? {};
    // Without a size this compares NaN, which is never greater, and the answer is judged by
    // `readable` alone.
    if (Number(answer.bytes) > MAX_REFERENCE_BYTES) return 'REFERENCE_TOO_LARGE';
    return answer.readable === true ? undefined : 'REFERENCE_FILE_MISSING';
  };
  const refused = files.flatMap((reference) => {
    const code = faultOf(reference);
    return code ? [{ reference, code }] : [];
  });
  // Compares the objects themselves, which works because `files` holds the very objects of
  // `checked.valid`.
  const gone = new Set<unknown>(refused.map(({ reference }) => reference));
  return {
    valid: checked.valid.filter((reference) => !gone.has(reference)),
    invalid: [...checked.invalid, ...refused],
  };
}

/**
 * Only these count as gone. A reference that is hidden, not ready or too large, or whose file is
 * missing, is refused without being listed by goneReferences.
 */
const GONE = ['REFERENCE_NOT_FOUND', 'REFERENCE_TOMBSTONED', 'INVALID_REFERENCE_ID'];

/** Names the first one; all of them go along. */
export const refusedReferences = (invalid: readonly [RefusedReference, ...RefusedReference[]]): Error => {
  // The type asks for at least one entry, so there is a first one to name. The whole list travels
  // as the `cause`, which is where goneReferences reads it.
  const [{ code, reference }] = invalid;
  return failure(code, { name: textOf(objectOf(reference).label) }, { cause: invalid });
};

/** Those that are there no longer, of what kept a message from being sent. */
export function goneReferences(error: unknown): string[] {
  if (!(error instanceof Error)) return [];
  // What is added to a request at work fails by one name.
  if (error.cause instanceof Error) return goneReferences(error.cause);
  // Other failures may carry a list as their cause too, and it must not be read as references.
  // INVALID_REFERENCE_ID and CROSS_PROJECT_REFERENCE count as reference faults, besides codes that
  // begin with REFERENCE.
  if (!isReferenceFault(error)) return [];
  return listOf(error.cause)
    .map(objectOf)
    .filter(({ code }) => GONE.includes(textOf(code)))
    .map(({ reference }) => textOf(objectOf(reference).id));
}

/** Whether something that a message names keeps it from being sent. */
export const isReferenceFault = (error: unknown): boolean =>
  /^(?:INVALID_|CROSS_PROJECT_)?REFERENCE(?:_|$)/.test(failureOf(error).code);
