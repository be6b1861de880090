// The steps that make the settlement of a result repeatable: finding one that is settled already, linking it to what it was
// made from, and its copy in the project's "exports" folder.

import { createReadStream, existsSync } from 'node:fs';
import { link, rm } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import type { CanvasDocument, Point } from '../../../../config/contracts/canvas-document.ts';
import type {
  ComfyRunOutput,
  ComfyRunReceipt,
  PromotedOutput,
} from '../../../../config/contracts/comfy/comfy-run.ts';
import {
  isFiniteNumber,
  type JsonObject,
  objectOf,
  pick,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { onNewest } from '../../../../config/contracts/on-newest.ts';
import type { ProjectSnapshot } from '../../../../config/contracts/project-answers.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { errorCode } from '../../../files/error-code.ts';
import type { FileIdentity } from '../../../files/file-identity.ts';
import { makeFolderIn } from '../../../files/folder-in.ts';
import { copyHashed, hashInBlocks } from '../../../files/metered-copy.ts';
import type { ProjectFileStorage, StagedFile } from '../../../files/project-file-storage.ts';
import type { StagedOutput } from '../../../media/local-edits/local-edit.ts';
import { mediaUrlOf } from '../../../media/settlement/generated-output.ts';
import {
  type ComfyOutputDescriptor,
  exportName,
  isBoundTo,
  outputAssetId,
  outputEdgeId,
} from './output-identity.ts';

/** A result as it is stored, after its region was put back or its voice changed. */
export interface OutputEdit extends AppliedEdit {
  /**
   * The file in staging together with its hash, size and first bytes.
   */
  staged: StagedOutput;
  mimeType?: string;
  /**
   * Facts about the media that go with the stored file.
   */
  media?: JsonObject;
  /** Of the file as ComfyUI made it. */
  rawOutputSha256?: string;
  /** Fails when the picture that it belongs into has changed. */
  validateSnapshot?(snapshot: ProjectSnapshot): Promise<void>;
}

/**
 * What a settlement is told besides the result itself. With attachClipId the result belongs to
 * that one node, and recovery accepts no other.
 */
export interface Promotion {
  run: ComfyRunReceipt;
  attachClipId?: string;
  preserveSource: boolean;
  position?: Point;
  primaryVideo?: ComfyRunOutput;
  primaryAudio?: ComfyRunOutput;
}

/**
 * Only the calls that are needed here, so that a test can hand in small objects in place of the
 * whole services.
 */
export interface SettlementCollaborators {
  projectRepository: {
    openProject(projectId: string, view?: { canvasId?: string }): Promise<ProjectSnapshot>;
    getAsset(projectId: string, assetId: string): Promise<ProjectAsset | undefined>;
  };
  canvasService: { addEdge(request: JsonObject): Promise<unknown> };
  fileStorage: ProjectFileStorage;
}

/** What was done to a result after ComfyUI had made it. */
export interface AppliedEdit {
  imageLocalEdit?: JsonObject;
  videoLocalEdit?: JsonObject;
  voiceAdjustment?: JsonObject;
}

/**
 * Where the project stands after the last write. Without a ledgerId nothing has been written yet
 * that gave one, as when a recovery finds all edges drawn.
 */
export interface Written {
  revision: number;
  ledgerId?: number;
}

const MEDIA_FIELDS = ['duration', 'width', 'height', 'codec'];
const EDITS = ['imageLocalEdit', 'videoLocalEdit', 'voiceAdjustment'];
/**
 * Both port names take part in the search for an existing edge as well as in drawing a new one. If
 * they differed between the two, each repetition would draw the edge again.
 */
const SOURCE_PORT = 'canvas-source';
const TARGET_PORT = 'canvas-target';
/**
 * As many bytes of a file's beginning as go along with a preserved file.
 */
const HEADER_BYTES = 64;

export const hashedFile = (path: string): Promise<FileIdentity> => hashInBlocks(path);

export function createSettledOutputs({
  projectRepository,
  canvasService,
  fileStorage,
}: SettlementCollaborators) {
  // Hash and size both have to agree. The code is handed in so that a foreign file under the
  // target name can be told from a copy that went wrong.
  const requireSame = (found: FileIdentity, { sha256, size }: PromotedOutput, code: string) => {
    if (found.sha256 !== sha256 || found.size !== size) throw new Error(code);
  };

  // The revision comes from the snapshot that onNewest hands over, not from the caller's earlier
  // read: each edge drawn before has moved the project on. Any answer but ok: true throws, with
  // its own error text where it has one.
  async function addEdge(
    request: JsonObject & { projectId: string; canvasId?: string },
    { ledgerId }: Written,
  ): Promise<Written> {
    const { projectId, canvasId } = request;
    const answer = await onNewest(
      () => projectRepository.openProject(projectId, { canvasId }),
      async ({ revision }) =>
        objectOf(await canvasService.addEdge({ ...request, expectedRevision: revision })),
    );
    if (answer.ok !== true) throw new Error(textOf(answer.error) || 'comfy_output_link_conflict');
    // An answer without a ledgerId leaves the earlier one standing, so that the entry of a
    // previous write isn't lost.
    return { revision: Number(answer.revision), ledgerId: (answer.ledgerId ?? ledgerId) as number };
  }

  /** Draws the edges that are missing. */
  async function linkSources(
    run: ComfyRunReceipt,
    nodeId: string,
    { dataType }: ComfyOutputDescriptor,
    document: Pick<CanvasDocument, 'nodes' | 'edges'>,
    written: Written,
  ): Promise<Written> {
    const { projectId, canvasId, runId, promptId, sourceNodeIds = [], sourceNodeId } = run;
    const known = new Set(document.nodes.map(({ id }) => id));
    // A run may name a source in the list, alone, or both ways. The set makes one of them: ['a',
    // 'b'] with 'b' gives a and b, hence two edges at most.
    const sources = new Set([...sourceNodeIds, ...(sourceNodeId ? [sourceNodeId] : [])]);
    // If no edge is missing, the caller gets back just what it handed in.
    let latest = written;
    for (const source of sources) {
      // The id of an edge isn't looked at, only its ends, ports and meaning. An edge of another
      // semantic type between the same nodes therefore doesn't count as the link.
      const isLinked = document.edges.some(
        (edge) =>
          edge.sourceNodeId === source &&
          edge.targetNodeId === nodeId &&
          edge.sourcePortId === SOURCE_PORT &&
          edge.targetPortId === TARGET_PORT &&
          edge.semanticType === 'derivation',
      );
      // A node is never its own source, and a source that has been deleted from the canvas can't
      // be linked any more. Skipping what is linked already is what makes a second pass harmless.
      if (source === nodeId || !known.has(source) || isLinked) continue;
      const ends = { sourceNodeId: source, targetNodeId: nodeId };
      const ports = { sourcePortId: SOURCE_PORT, targetPortId: TARGET_PORT };
      // One after the other, as each write changes the revision that the next one must expect.
      latest = await addEdge(
        {
          projectId,
          ...(canvasId && { canvasId }),
          audit: { runId, promptId },
          summary: '连接 ComfyUI 生成结果',
          edge: {
            id: outputEdgeId(source, nodeId),
            ...ends,
            ...ports,
            dataType,
            semanticType: 'derivation',
            purpose: 'provenance',
            animated: false,
          },
        },
        latest,
      );
    }
    return latest;
  }

  /** Whoever deletes a result, or takes it to another canvas, doesn't want it here again. */
  async function takenOffCanvas(
    run: ComfyRunReceipt,
    output: ComfyRunOutput,
    index: number,
    revision: number,
  ): Promise<PromotedOutput | undefined> {
    // The asset's id follows from the run and the index alone, so it can be found without any node
    // on the canvas.
    const asset = await projectRepository.getAsset(run.projectId, outputAssetId(run.runId, index));
    // The id is not enough: the provenance must name this run and this result too. Otherwise
    // nothing counts as settled.
    if (!asset || !isBoundTo(provenanceOf(asset), run, output)) return undefined;
    const more = { ...pick(asset, MEDIA_FIELDS), ...pick(objectOf(provenanceOf(asset)), EDITS) };
    // With no node to ask, the asset itself tells its node, its measures and its edits. Nothing is
    // written, so there is no ledgerId and the history points to the prompt.
    return materialized(run, output, asset, textOf(asset.sourceNodeId), { revision }, more);
  }

  return Object.freeze({
    linkSources,

    /** A result that an interrupted settlement had already committed. */
    async recoverCommittedOutput(
      run: ComfyRunReceipt,
      output: ComfyRunOutput,
      index: number,
      descriptor: ComfyOutputDescriptor,
      clipId?: string,
    ): Promise<PromotedOutput | undefined> {
      const { projectId, canvasId } = run;
      // Document and revision are of one snapshot. The search, the missing edges and the answer
      // all start from it.
      const { document, revision } = await projectRepository.openProject(projectId, { canvasId });
      const bound = document.nodes.filter((each) => isBoundTo(objectOf(each.data).provenance, run, output));
      // The copies that people make of a result tell of the same run.
      const originals = bound.filter(({ id, data }) => objectOf(data.lineage).nodeId === id);
      // An original names itself in its lineage. If two of three bound nodes do so, one is left in
      // others and the next check throws; if none does, the first bound node stands for the result
      // and nothing is ambiguous.
      const [node, ...others] = originals.length > 0 ? originals : bound.slice(0, 1);
      // Where a certain node was asked for, an asset without a node is no settlement. Otherwise
      // the result may have been settled and then taken away.
      if (!node) return clipId ? undefined : takenOffCanvas(run, output, index, revision);
      if (others.length > 0) throw new Error('comfy_output_canonical_identity_ambiguous');
      const data = objectOf(node.data);
      const asset = await projectRepository.getAsset(projectId, textOf(data.assetId));
      // Bytes that the project has already keep the asset of their first run.
      const isSameContent = objectOf(data.lineage).outputSha256 === asset?.sha256;
      // The hash must be there before isSameContent counts, since two missing hashes would be
      // equal as well. An asset counts as available unless it says false. If a clip was asked for,
      // the node found must be that very one.
      const isWhole =
        asset?.artifactPath &&
        asset.sha256 &&
        isFiniteNumber(asset.size) &&
        !asset.tombstoned &&
        asset.available !== false &&
        (isSameContent || isBoundTo(provenanceOf(asset), run, output)) &&
        (!clipId || node.id === clipId);
      // Answering undefined would mean that nothing is settled, although a node of this result
      // stands on the canvas.
      if (!isWhole) throw new Error('comfy_output_canonical_identity_invalid');
      // The interruption may have come between the node and its edges, so the missing ones are
      // drawn now.
      const written = await linkSources(run, node.id, descriptor, document, { revision });
      const more = { ...pick(data, MEDIA_FIELDS), ...pick(objectOf(data.provenance), EDITS) };
      return materialized(run, output, asset, node.id, written, more);
    },

    /** Under a name that nobody else's file is ever replaced for. Answers its path. */
    async publishProjectOutput(
      { projectId, runId }: ComfyRunReceipt,
      index: number,
      { filename }: ComfyRunOutput,
      record: PromotedOutput,
      edit: AppliedEdit = record,
    ): Promise<string> {
      const { project } = fileStorage.roots(projectId);
      // Run, index and name after the edits give the same path at each try, which is how a
      // repetition finds its earlier copy.
      const target = join(
        project,
        'exports',
        exportName(runId, index, fileStorage.safeName(exportedName(filename, edit))),
      );
      const conflict = 'project_output_identity_conflict';
      // A run settles its outputs one after the other, so what lies there was left by a try that was cut off.
      const temporary = `${target}.tmp`;
      // A failure here is swallowed, since in the finally block it would hide the error that
      // really stopped the copy.
      const clear = () => rm(temporary, { force: true }).catch(() => {});
      await clear();
      // A file of the same content means that the copy is done. Any other is left as it is, and
      // the call fails.
      if (existsSync(target)) {
        requireSame(await hashedFile(target), record, conflict);
        return target;
      }
      const asset = await projectRepository.getAsset(projectId, record.assetId);
      if (!asset?.artifactPath) throw new Error('project_output_asset_missing');
      const source = fileStorage.resolveAsset(projectId, asset.artifactPath);
      await makeFolderIn(project, 'exports');
      try {
        // On disk before it has its name: an empty file after a power cut would be a conflict for ever.
        requireSame(await copyHashed(source, temporary), record, 'project_output_identity_mismatch');
        // A link fails if the name is taken, where a rename would replace the file. Someone may
        // have put one there since the check above; with the same content it is as good as ours.
        await link(temporary, target).catch(async (error) => {
          if (errorCode(error) !== 'EEXIST') throw error;
          requireSame(await hashedFile(target), record, conflict);
        });
      } finally {
        // After the link both names lead to the same bytes, so removing this one leaves the target
        // whole.
        await clear();
      }
      return target;
    },

    /** The file that an earlier try had fetched for a result; nothing when it isn't that any more. */
    async preservedFile(
      { projectId, outputPromotionFailure }: ComfyRunReceipt,
      { nodeId, filename }: ComfyRunOutput,
      part: 'model' | 'trackedMask',
    ): Promise<(StagedFile & { header: Uint8Array }) | undefined> {
      // A run without a recorded failure, or without this part, ends up with an undefined path and
      // leaves below.
      const { status, outputNodeId, filename: name, [part]: file = {} } = outputPromotionFailure ?? {};
      const { path, sha256, size } = file;
      // One node can make several files, hence the name is compared as well.
      const isOfOutput =
        status === 'prepared-output-preserved' && outputNodeId === nodeId && name === filename;
      if (!isOfOutput || path === undefined) return undefined;
      try {
        const absolutePath = fileStorage.resolveStaging(projectId, path, { generatedOutput: true });
        // The file is read anew and held against what was noted about it. One that was cut short
        // or changed since then is not used.
        const found = await hashedFile(absolutePath);
        if (found.sha256 !== sha256 || found.size !== size) return undefined;
        // The end is inclusive: 63 gives the first 64 bytes. They come as one chunk, and an empty
        // file gives none, hence the default.
        const [header = new Uint8Array()] = await createReadStream(absolutePath, {
          end: HEADER_BYTES - 1,
        }).toArray();
        return { path, absolutePath, ...found, header };
      } catch {
        // Whether the path is refused or the file is gone, the answer is the same: there is
        // nothing preserved.
        return undefined;
      }
    },
  });
}

/**
 * The asset's own provenance goes before the one in its metadata.
 */
const provenanceOf = ({ provenance, metadata }: ProjectAsset): unknown =>
  provenance ?? objectOf(metadata).provenance;

/**
 * The common answer of a settlement, whether found or made. The fields in more come before
 * mediaType and what follows, so they can't replace those. A ledgerId of 12 gives
 * "project-ledger:12"; without one the reference names the prompt.
 */
export function materialized(
  { projectId, promptId }: ComfyRunReceipt,
  { mediaType }: ComfyRunOutput,
  { assetId, artifactPath, url, sha256, size }: ProjectAsset,
  nodeId: string,
  { revision, ledgerId }: Written,
  more: JsonObject,
): PromotedOutput {
  return {
    artifactPath,
    assetUrl: url,
    assetId,
    nodeId,
    sha256: sha256 as string,
    size: size as number,
    ...more,
    mediaType,
    mediaUrl: mediaUrlOf(projectId, assetId),
    revision,
    ledgerId,
    historyRef: ledgerId === undefined ? `comfy-prompt:${promptId}` : `project-ledger:${ledgerId}`,
  };
}

/** Projects hold neither type: the sound is that of an Ogg file, the picture is converted. */
const HELD_AS: Readonly<Record<string, string>> = { '.opus': '.ogg', '.tif': '.png', '.tiff': '.png' };

/**
 * An edit decides the ending before the file's own type does: "a/fox.webp" with an image edit
 * becomes "fox.png", "fox.TIFF" without any becomes "fox.png" and "song.opus" becomes "song.ogg".
 * A name without an ending gets one added if it was edited.
 */
export function exportedName(filename: string, edit: AppliedEdit = {}): string {
  const name = basename(filename);
  const own = extname(name);
  const ending =
    (edit.imageLocalEdit && '.png') ||
    (edit.videoLocalEdit && '.mp4') ||
    (edit.voiceAdjustment && '.wav') ||
    HELD_AS[own.toLowerCase()];
  return ending ? `${name.slice(0, name.length - own.length)}${ending}` : name;
}
