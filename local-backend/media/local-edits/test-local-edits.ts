// Files of a project with everything that changes a part of them, for tests: real programs, and a store that is a table.
import { mkdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { ComfyRunReceipt } from '../../../config/contracts/comfy/comfy-run.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { createMediaProbeService } from '../../assets/media-probe-service.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { createProjectFileStorage } from '../../files/project-file-storage.ts';
import { createMediaInspectionService } from '../inspection/media-inspection-service.ts';
import { createVideoTrackingRuntime } from '../runtimes/films/video-tracking.ts';
import { createImageProcessingRuntime } from '../runtimes/images/image-processing.ts';
import { createTestMedia } from '../test-media.ts';
import type { StagedOutput } from './local-edit.ts';
import { createLocalEdits } from './local-edits.ts';

/**
 * Sets up a project for tests in which storage, probe and the two runtimes are the real ones,
 * while the table of assets is a pair of maps. The studio's `add` fills both maps; the repository
 * looks assets up by id in one, and `resolveAsset` finds their files by name in the other, so a
 * source has to be added before an edit asks for it. The two helpers at the end build a canvas and
 * a run receipt with few fields and cast them, so code that reads further fields gets undefined.
 */
const PYTHON = '/usr/bin/python3';
const PROJECT = 'film';

export function createEditingStudio(t: { after(work: () => void): void }) {
  const media = createTestMedia(t);
  // A copy, so the interpreter paths reach these two runtimes without changing `process.env` for
  // other tests.
  const env = { ...process.env, FABRIO_IMAGE_PYTHON: PYTHON, FABRIO_VIDEO_TRACKING_PYTHON: PYTHON };
  const storage = createProjectFileStorage(media.folder);
  mkdirSync(storage.roots(PROJECT).project, { recursive: true });
  const assets = new Map<string, ProjectAsset>();
  // Keyed by base name, which also serves as the artifact path: two files of the same name in
  // different folders would replace each other here.
  const files = new Map<string, string>();
  const projectRepository = { getAsset: async (_: string, assetId: string) => assets.get(assetId) };
  const fileStorage = {
    ...storage,
    // Replaces the storage's own lookup, so a source stays where the test made it. A path that was
    // never added gives undefined, whatever the `!` says.
    resolveAsset: (_: string, artifactPath: string) => files.get(artifactPath)!,
  };
  const mediaProbe = createMediaProbeService();
  const imageProcessor = createImageProcessingRuntime({ env });
  const runtimes = { imageProcessor, videoTracker: createVideoTrackingRuntime({ env }) };
  const mediaInspectionService = createMediaInspectionService({
    // The canvas that frames are taken for isn't there.
    repository: projectRepository as never,
    storage: fileStorage,
    mediaProbe,
    imageProcessor,
  });
  const shared = { projectRepository, fileStorage, mediaProbe, mediaInspectionService, runtimes };

  return {
    media,
    assets,
    shared,
    projectId: PROJECT,
    edits: createLocalEdits(shared),
    /** Puts a file into the project. */
    add(assetId: string, file: string, kind: string): ProjectAsset & { sha256: string } {
      // The hash is taken now. A test that rewrites the file later has a source that no longer
      // matches its record.
      const asset = { assetId, kind, artifactPath: basename(file), sha256: sha256(readFileSync(file)) };
      files.set(basename(file), file);
      assets.set(assetId, asset);
      return asset;
    },
    async stage(file: string): Promise<StagedOutput> {
      return storage.stageStream(PROJECT, basename(file), [readFileSync(file)]);
    },
    place: (name: string) => join(media.folder, name),
  };
}

/** A canvas on which one node shows one asset. */
export const showing = (nodeId: string, assetId: string): ProjectSnapshot =>
  ({ document: { nodes: [{ id: nodeId, type: 'image', data: { assetId } }], edges: [] } }) as never;

/**
 * `more` is spread last, so it can add a `productExecutionSnapshot` and also replace a default
 * such as `sourceReferences`.
 */
export const runOf = (mediaActionId: string, reference: JsonObject, more: JsonObject = {}): ComfyRunReceipt =>
  ({
    runId: 'run',
    projectId: PROJECT,
    mediaActionId,
    sourceNodeId: 'source',
    sourceReferences: [reference],
    ...more,
  }) as unknown as ComfyRunReceipt;
