// Makes a picture of the last moment of a film, at its full size, for the node that goes on from there.
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { DerivedFrame, DerivedFrameAnswer } from '../../../config/contracts/asset-operations.ts';
import { projectIdFrom, requireIdentifier, requirePayload } from '../../../config/contracts/identifiers.ts';
import { hasOnly, isFiniteNumber, objectOf, pick } from '../../../config/contracts/json-values.ts';
import type { DerivedLastFrameResult } from '../../../config/contracts/media/media-inspection.ts';
import { isOvertaken, onNewest } from '../../../config/contracts/on-newest.ts';
import { isPresentAsset, type ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { shownColors } from '../../assets/film-colors.ts';
import type { MediaProbeService } from '../../assets/media-probe-service.ts';
import { pictureEndOf } from '../../assets/probe-report.ts';
import { flushFileSync, renameWithSharingRetry } from '../../files/atomic-file.ts';
import { sha256 } from '../../files/catalog-files.ts';
import type { FileDigests } from '../../files/file-digests.ts';
import { makeFolderIn } from '../../files/folder-in.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import { createTurns } from '../../processes/turns.ts';
import { frameExtractionArgs, lastFrameTimes } from '../recipes/video-frame.ts';
import { type AssetFiles, readStoredAsset } from '../transform/transform-source.ts';
import type { RunDecoder } from './visual-frames.ts';

export interface LastFrameTools {
  repository: FrameRepository;
  storage: Pick<ProjectFileStorage, 'resolveAsset' | 'roots'>;
  mediaProbe: Pick<MediaProbeService, 'inspect' | 'probe'>;
  ffmpegCandidates: readonly string[];
  execute: RunDecoder;
  digests: FileDigests;
}

export type FrameRepository = AssetFiles['repository'] & {
  listAssets(projectId: string): Promise<readonly ProjectAsset[]>;
  openProject(projectId: string, scope: { canvasId?: string }): Promise<{ revision: number }>;
  registerDerivedFrameAsset(projectId: string, frame: DerivedFrame): Promise<DerivedFrameAnswer>;
};

/**
 * The revision is missing because `register` adds a current one at each attempt.
 */
type Frame = Omit<DerivedFrame, 'expectedRevision'>;
/**
 * What is known before there is a picture: the film in one exact state, and the nodes to be
 * joined.
 */
type Link = Pick<Frame, 'canvasId' | 'sourceAssetId' | 'sourceNodeId' | 'targetNodeId' | 'sourceSha256'>;

const FIELDS = ['projectId', 'canvasId', 'assetId', 'sourceNodeId', 'targetNodeId'];
const LONGEST_WAIT_MS = 15 * 60_000;
const DECODE_FAILED = 'MEDIA_FRAME_DECODE_FAILED';

/**
 * Answers one function that takes a request from check to registered picture. It reuses an earlier
 * picture of the same film where it can and decodes a new one otherwise. `decoder` keeps the
 * ffmpeg commands and what runs them.
 */
export function createLastFrames({ repository, storage, mediaProbe, digests, ...decoder }: LastFrameTools) {
  // Two links from one film end in one file: whoever fails must not take it from the other.
  const turns = createTurns();

  // The digest taken here goes into the link. It identifies the film when earlier pictures are
  // searched, and `newFrame` compares it again after decoding.
  async function openFilm(projectId: string, assetId: string): Promise<{ file: string; sha256: string }> {
    const unavailable = () => new Error('MEDIA_FRAME_SOURCE_UNAVAILABLE');
    const stored = await readStoredAsset({ repository, storage }, projectId, assetId);
    // Covers a film that wasn't found as well as an asset of another kind.
    if (stored?.asset.kind !== 'video') throw unavailable();
    const { asset, file } = stored;
    const { sha256 } = await digests.digestOf(file);
    if (asset.sha256 && asset.sha256 !== sha256) throw new Error('MEDIA_FRAME_SOURCE_IDENTITY_MISMATCH');
    return { file, sha256 };
  }

  /** Others may write to the project meanwhile. */
  async function register(projectId: string, frame: Frame) {
    const canvas = pick(frame, ['canvasId']);
    // Revision and write belong together: the revision just read goes along as the expected one,
    // so a write based on an older state can be told from other failures.
    const answer = await onNewest(
      () => repository.openProject(projectId, canvas),
      ({ revision }) =>
        repository.registerDerivedFrameAsset(projectId, { ...frame, expectedRevision: revision }),
    );
    if (answer.ok) return answer;
    throw isOvertaken(answer)
      ? new Error('MEDIA_FRAME_REVISION_CONFLICT')
      : new Error(answer.error || 'MEDIA_FRAME_IMPORT_FAILED');
  }

  /** The picture that an earlier link has made of the same film, while its file is whole. */
  async function earlierFrame(projectId: string, link: Link): Promise<Frame | undefined> {
    const found = (await repository.listAssets(projectId)).find((asset) => isFrameOf(asset, link));
    if (!found) return undefined;
    // A file that is gone or unreadable is no error here: the answer is undefined, and the caller
    // makes the picture anew.
    try {
      const artifactPath = storage.resolveAsset(projectId, found.artifactPath!);
      const { sha256: digest, size } = await digests.digestOf(artifactPath);
      if (digest !== found.sha256) return undefined;
      const { atSec } = objectOf(found.provenance);
      const { assetId } = found;
      // The nodes come from the present link, while picture, path and time are those of the
      // earlier one.
      return { ...link, assetId, artifactPath, sha256: digest, size, atSec: Number(atSec) };
    } catch {
      return undefined;
    }
  }

  /** Answers the time at which there was a picture. */
  async function extract(file: string, target: string): Promise<number> {
    const film = await mediaProbe.probe(file);
    const { duration } = film;
    if (!(isFiniteNumber(duration) && duration > 0)) throw new Error('MEDIA_FRAME_DURATION_INVALID');
    const colors = shownColors(film);
    // Thrown as it is only if there was nothing to try; otherwise the last failure takes its
    // place.
    let failure: unknown = new Error(DECODE_FAILED);
    // Every command is tried at one time before the next time has its turn.
    for (const atSec of lastFrameTimes(pictureEndOf(film))) {
      for (const command of decoder.ffmpegCandidates) {
        try {
          // What a failed attempt left behind must not pass for the result of this one.
          await rm(target, { force: true });
          await decoder.execute(command, frameExtractionArgs(atSec, { file, colors }, target));
          // ffmpeg can end without an error and still write no picture, for instance when no frame
          // follows the time it was sent to. So the file itself has to prove that it is a PNG with
          // content.
          const written = await stat(target).catch(() => undefined);
          const isPng = written?.size && (await mediaProbe.inspect(target, 'image')).mimeType === 'image/png';
          if (!isPng) throw new Error(DECODE_FAILED);
          return atSec;
        } catch (error) {
          failure = error;
        }
      }
    }
    throw failure;
  }

  // Decodes into a temporary file, gives it a name made from its content, and registers it.
  // `created` is set only when this call put the final file there, and only then may this call
  // remove it.
  async function newFrame(projectId: string, link: Link, film: string): Promise<DerivedLastFrameResult> {
    const assets = await makeFolderIn(storage.roots(projectId).project, 'assets');
    // Lies in the folder of the final file, so that the rename stays within one file system and
    // never shows a half-written picture under the final name.
    const temporary = join(assets, `.frame-${randomUUID()}.png`);
    let created: string | undefined;
    try {
      const atSec = await extract(film, temporary);
      // The film may have been replaced while ffmpeg was reading. The picture would then be
      // recorded under the digest of a film that it doesn't show.
      const { sha256: now } = await digests.digestOf(film);
      if (now !== link.sourceSha256) throw new Error('MEDIA_FRAME_SOURCE_CHANGED');
      const picture = await digests.digestOf(temporary);
      // The same film and the same picture give the same name again, so a repeated run meets its
      // own file instead of adding a copy.
      const name = sha256(`${link.sourceAssetId}:${link.sourceSha256}:${picture.sha256}`);
      const [assetId, artifactPath] = [`asset:frame_${name}`, join(assets, `frame_${name}.png`)];
      // A file that is already there is used only if its content matches. It is never overwritten,
      // and as `created` stays empty, no failure below removes it.
      if (existsSync(artifactPath)) {
        const { sha256: there } = await digests.digestOf(artifactPath);
        if (there !== picture.sha256) throw new Error('MEDIA_FRAME_ASSET_COLLISION');
      } else {
        // Content goes to disk before the name does; otherwise a crash could leave the final name
        // on an incomplete file.
        flushFileSync(temporary);
        await renameWithSharingRetry(temporary, artifactPath);
        created = artifactPath;
      }
      // `picture` adds the digest and the size of the PNG; the film's own digest stays in
      // `sourceSha256`.
      const frame = { ...link, ...picture, assetId, artifactPath, atSec };
      const answer = await register(projectId, frame).catch(async (error) => {
        // The store may have kept it, and only its answer was lost.
        const isKept = await repository.getAsset(projectId, assetId).catch(() => true);
        if (created && !isKept) await rm(created, { force: true });
        throw error;
      });
      // The store settled on another file, so nothing refers to the one made here.
      if (created && answer.artifactPath !== created) await rm(created, { force: true });
      return resultOf(frame, answer.nodeId, answer.idempotent === true);
    } finally {
      // After a rename there is nothing left at this path, which `force` accepts.
      await rm(temporary, { force: true });
    }
  }

  return async (given: unknown): Promise<DerivedLastFrameResult> => {
    const request = requirePayload(given);
    if (!hasOnly(request, FIELDS)) throw new Error('MEDIA_FRAME_PARAMS_INVALID');
    const projectId = projectIdFrom(request);
    const sourceAssetId = requireIdentifier(request.assetId, 'asset_id');
    const sourceNodeId = requireIdentifier(request.sourceNodeId, 'source_node_id');
    const targetNodeId = requireIdentifier(request.targetNodeId, 'target_node_id');
    // One film of a project is worked on at a time. The second request waits, then usually finds
    // the first one's picture through `earlierFrame`.
    const turn = await turns.take(`${projectId}:${sourceAssetId}`, LONGEST_WAIT_MS);
    if (!turn) throw new Error(DECODE_FAILED);
    try {
      const film = await openFilm(projectId, sourceAssetId);
      // Left out rather than set to undefined, so that the link has no `canvasId` at all when none
      // was named.
      const canvas =
        request.canvasId === undefined ? {} : { canvasId: requireIdentifier(request.canvasId, 'canvas_id') };
      const link = { ...canvas, sourceAssetId, sourceNodeId, targetNodeId, sourceSha256: film.sha256 };
      const earlier = await earlierFrame(projectId, link);
      // The `await` matters: without it `finally` would end the turn while the picture is still
      // being made.
      if (!earlier) return await newFrame(projectId, link, film.file);
      // A reused picture is registered as well, because this request may join other nodes than the
      // earlier one did.
      const { nodeId } = await register(projectId, earlier);
      return resultOf(earlier, nodeId, true);
    } finally {
      turn.end();
    }
  };
}

/**
 * The digest is compared along with the identifier, so a film with new content under its old
 * identifier gets a new picture. The last condition lets `earlierFrame` rely on a path and a
 * digest.
 */
function isFrameOf(asset: ProjectAsset, { sourceAssetId, sourceSha256 }: Link): boolean {
  const made = objectOf(asset.provenance);
  return (
    asset.kind === 'image' &&
    asset.mimeType === 'image/png' &&
    isPresentAsset(asset) &&
    made.source === 'canvas-video-frame' &&
    made.frameRole === 'last-frame' &&
    made.sourceAssetId === sourceAssetId &&
    made.sourceSha256 === sourceSha256 &&
    isFiniteNumber(made.atSec) &&
    Boolean(asset.sha256 && asset.size && asset.artifactPath)
  );
}

/**
 * `reused` is true for an earlier picture, and also for a new one that the store reports as
 * already registered.
 */
const resultOf = ({ assetId, sourceAssetId, atSec }: Frame, nodeId: string, reused: boolean) =>
  ({ ok: true, assetId, nodeId, kind: 'image', reused, sourceAssetId, atSec }) as const;
