// The agent brings files onto the canvas that already lie in the project's folder, and suggests assets.

import { besideAllNodes } from '../../../config/canvas-model/geometry/node-placement.ts';
import { defaultNodeSize } from '../../../config/canvas-model/kinds/kinds.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { failure, thrown } from '../../../config/contracts/failure.ts';
import {
  isNonBlank,
  isSameText,
  isText,
  type JsonObject,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { isOvertaken, onNewest } from '../../../config/contracts/on-newest.ts';
import { closed, optional, type RecordOf, textUpTo, where } from '../../../config/contracts/schema.ts';
import { invalidParam, type MethodCall } from './agent-method.ts';
import { openCanvas } from './canvas/canvas-write.ts';
import { ownMethod } from './method-rows.ts';
import { POSITION } from './parameter-schemas.ts';

const ASSET = textUpTo(200, 1);
/** Within the project's folder, on every system. */
const OWN_PATH = /^(?!\/)(?!(?:.*\/)?\.{0,2}(?:\/|$))[^\p{Cc}<>:"|?*\\]{1,1024}$/u;
const LABEL = /^(?=.*\S)[^\p{Cc}/\\]{1,240}$/u;

/**
 * The path pattern takes out/a.png and .hidden, but refuses /a, ../a, a/./b, a//b and a/, so no
 * part of a path is empty or made of one or two dots.
 */
const IMPORT = {
  path: where(textUpTo(1024, 1), (path) => OWN_PATH.test(path)),
  label: optional(where(textUpTo(240, 1), (label) => LABEL.test(label))),
  position: optional(POSITION),
};

const CONTESTED =
  'PROJECT_OWNED_IMPORT_REVISION_CONFLICT: re-read and retry importing the same existing file; do not regenerate media';

/** What was written, with the entry that proves it. */
export function written(data: JsonObject, { ledgerId, revision }: { ledgerId?: unknown; revision: number }) {
  // With ledgerId a1 and revision 7 the proof holds canonicalRevision 7 and historyRef
  // project-ledger:a1. It is spread last, so data can't replace any of its fields.
  const historyRef = `project-ledger:${ledgerId}`;
  const proof = { ledgerId, canonicalRevision: revision, historyRef };
  return { data: { ok: true, ...data, ...proof } };
}

async function importFile(wanted: RecordOf<typeof IMPORT>, call: MethodCall) {
  const { place, actionId, backend } = call;
  const { projectId, canvasId } = place;
  // In project p1 the path p1/out/a.png is refused before anything is read, as paths already start
  // inside the project's folder.
  if (wanted.path.split('/')[0] === projectId) {
    throw invalidParam('asset.import path starts inside the current project; omit projectId prefix');
  }
  const put = backend.projectImportOwnedFile;
  const contested = () => failure('PROJECT_OWNED_IMPORT_REVISION_CONFLICT', { text: CONTESTED });
  // The canvas as first read. Each later read is held against it: a higher project revision alone
  // is accepted, while a changed document ends the import as contested.
  let known: CanvasDocument | undefined;
  // Others may write to the project, as long as the canvas stays the same.
  const sameCanvas = async () => {
    const { document, revision } = await openCanvas(call);
    if (known && !isSameText(document, known)) throw contested();
    known = document;
    return revision;
  };
  // sameCanvas has to run before the write, as it fills known and supplies the revision. A
  // position in wanted replaces the computed one beside all nodes. The ids and the revision come
  // after the spread, so wanted can't override them.
  const answer = await onNewest(sameCanvas, (expectedRevision) =>
    put({
      position: besideAllNodes(known!, defaultNodeSize('file')),
      ...wanted,
      projectId,
      canvasId,
      actionId,
      expectedRevision,
    }),
  );
  // A write that is still overtaken gives the same error as a changed canvas, telling the model to
  // import again and not to make the file anew. Other refusals keep their own reason.
  if (!answer.ok) throw isOvertaken(answer) ? contested() : thrown(answer);
  const { label } = wanted;
  return written({ ...answer, ...(label && { name: label }) }, answer);
}

/**
 * The asset and the expected revision come from one read, so the update is tied to the state that
 * the provenance was built from. It is tried once; a refusal is left to the caller.
 */
async function suggestAsset({ assetId }: { assetId: string }, { place: { projectId }, backend }: MethodCall) {
  const { projectReadModels, projectAssetUpdateMetadata } = backend;
  const { assets, revision: expectedRevision } = await projectReadModels({ projectId });
  // Without the own-property check, an id such as constructor would find something inherited
  // instead of an asset.
  const asset = Object.hasOwn(assets, assetId) ? assets[assetId] : undefined;
  if (!asset) throw failure('PROJECT_ASSET_NOT_FOUND');
  const source = 'agent.suggestion' as const;
  // The first origin survives repeated suggestions. A source of upload becomes originalSource
  // upload; the next time source is agent.suggestion, but originalSource still says upload and is
  // kept. An asset that only ever had agent.suggestion gets no originalSource.
  const { source: from, originalSource = from, sourceAssetId, sourceUrl } = objectOf(asset.provenance);
  const isFromElsewhere = isText(originalSource) && originalSource !== source;
  const provenance = {
    source,
    ...(isFromElsewhere && { originalSource }),
    // What it was made from may have come from elsewhere.
    ...(isNonBlank(sourceAssetId) && { sourceAssetId }),
    ...(isNonBlank(sourceUrl) && { sourceUrl }),
  };
  const answer = await projectAssetUpdateMetadata({
    projectId,
    assetId,
    expectedRevision,
    patch: { provenance },
  });
  if (!answer.ok) throw failure('PROJECT_ASSET_REVISION_CONFLICT');
  return written({ assetId, provenance: { source } }, answer);
}

export const ASSET_METHODS = [
  ownMethod({
    method: 'asset.import',
    description:
      'Put a file onto the canvas that already lies in the folder of this project, as something that you have written or made there. The path is relative to that folder.',
    parameters: closed(IMPORT),
    execute: importFile,
  }),
  ownMethod({
    method: 'asset.suggest',
    description: 'Mark an asset of the project as one that you suggest.',
    parameters: closed({ assetId: ASSET }),
    execute: suggestAsset,
  }),
];
