// The assets of a project and their files: records, folders, imports, bytes and streams.

import { assetImportBatchFrom } from '../asset-import-request.ts';
import { assetMetadataUpdateFrom } from '../asset-metadata-patch.ts';
import type {
  AssetBlobGcPlan,
  AssetImported,
  AssetPromotion,
  AssetsImported,
  AssetUpdateAnswer,
  CanvasWriteAnswer,
  FileChangeAnswer,
  FileContent,
  OwnedFileImport,
  OwnedFileImported,
  ProjectFileEntry,
  SingleAssetImport,
  StagedUpload,
  UploadCommit,
  UploadCommitAnswer,
  UploadReleased,
} from '../asset-operations.ts';
import {
  ASSET_FILING,
  ASSET_HIDING,
  ASSET_LISTING,
  ASSET_NEWS,
  ASSET_PURGE,
  ASSET_READING,
  DEPENDENCY_REMOVAL,
  FILE_CHANGE,
  FILE_DELIVERY,
  FILE_LISTING,
  FILE_READING,
  FILE_RELINKING,
  FILE_RENAMING,
  FILE_WRITING,
  FOLDER_CREATION,
  FOLDER_DELETION,
  FOLDER_RENAMING,
  LINEAGE,
  PLAYED_ASSET,
  PLAYED_STREAM,
  SHOWN_ASSET,
  TEXT_PREVIEW,
  UPLOAD_ABORT,
  UPLOAD_RELEASE,
} from '../asset-requests.ts';
import { LONGEST_TEXT } from '../cloud-media/answer-sizes.ts';
import type { JsonObject } from '../json-values.ts';
import type {
  GeneratedBytes,
  GeneratedMediaReceipt,
  GeneratedMediaRefusal,
} from '../models/adapter-requests.ts';
import type { RecordedWrite, RevisionConflict } from '../project-answers.ts';
import { loose, object } from '../schema.ts';
import { given, inProject, type OnCanvas } from './inputs.ts';
import { answers, operation, serverOperation } from './operation.ts';

/** The store holds it against the asset as it stands. */
const asset = inProject(loose<OnCanvas & JsonObject>());

/**
 * Each of these has a channel and a route, and a method in both the store and the service, so a
 * change of input or answer concerns both sides. A RevisionConflict is part of several answer
 * types: a caller has to look at the answer, as a write that returns is not yet a write that was
 * made. Most inputs are a schema wrapped by inProject. The metadata update and the batch import
 * bring a function of their own under `from` instead, which receives the payload in place of such
 * a schema.
 */
export const ASSETS = {
  projectUpsertAsset: operation({
    channel: 'project:asset-upsert',
    route: 'POST /api/assets/upsert',
    input: asset,
    answer: answers<RecordedWrite | RevisionConflict>(),
    store: 'upsertAsset',
    service: 'assetService.upsert',
  }),
  projectAssetCreate: operation({
    channel: 'project:asset-create',
    route: 'POST /api/assets/create',
    input: asset,
    answer: answers<RecordedWrite | RevisionConflict>(),
    store: 'assetCreate',
    service: 'assetService.create',
  }),
  projectAssetTransition: operation({
    channel: 'project:asset-transition',
    route: 'POST /api/assets/transition',
    input: asset,
    answer: answers<RecordedWrite | RevisionConflict>(),
    store: 'assetTransition',
    service: 'assetService.transition',
  }),
  projectAssetSetHidden: operation({
    channel: 'project:asset-hidden',
    route: 'POST /api/assets/visibility',
    input: inProject(ASSET_HIDING),
    answer: answers<CanvasWriteAnswer>(),
    store: 'setAssetHidden',
    service: 'assetService.setHidden',
  }),
  projectAssetPurge: operation({
    channel: 'project:asset-purge',
    route: 'POST /api/assets/purge',
    scope: 'canvas',
    input: inProject(ASSET_PURGE),
    answer: answers<CanvasWriteAnswer>(),
    store: 'purgeAsset',
    service: 'assetService.purge',
  }),
  projectAssetFolderCreate: operation({
    channel: 'project:asset-folder-create',
    route: 'POST /api/assets/folders/create',
    input: inProject(FOLDER_CREATION),
    answer: answers<CanvasWriteAnswer>(),
    store: 'createAssetFolder',
    service: 'assetService.createFolder',
  }),
  projectAssetFolderRename: operation({
    channel: 'project:asset-folder-rename',
    route: 'POST /api/assets/folders/rename',
    input: inProject(FOLDER_RENAMING),
    answer: answers<CanvasWriteAnswer>(),
    store: 'renameAssetFolder',
    service: 'assetService.renameFolder',
  }),
  projectAssetFolderDelete: operation({
    channel: 'project:asset-folder-delete',
    route: 'POST /api/assets/folders/delete',
    input: inProject(FOLDER_DELETION),
    answer: answers<CanvasWriteAnswer>(),
    store: 'deleteAssetFolder',
    service: 'assetService.deleteFolder',
  }),
  projectAssetSetFolder: operation({
    channel: 'project:asset-set-folder',
    route: 'POST /api/assets/folders/assign',
    input: inProject(ASSET_FILING),
    answer: answers<CanvasWriteAnswer>(),
    store: 'setAssetFolder',
    service: 'assetService.setFolder',
  }),
  projectAssetUpdateMetadata: operation({
    channel: 'project:asset-metadata-update',
    route: 'PATCH /api/assets/:assetId/metadata',
    input: { from: assetMetadataUpdateFrom },
    answer: answers<AssetUpdateAnswer>(),
    store: {
      method: 'updateManagedAsset',
      // The store takes the project apart from the change: { projectId: 'p1', ...rest } becomes
      // 'p1' and the rest with its action. The action stands after the spread, so a payload cannot
      // put another one in its place. Only the store's call gets it here; the service's entry
      // names its method and adds nothing.
      with: ({ projectId, ...update }) => [projectId, { ...update, action: 'asset.metadata.update' }],
    },
    service: 'assetService.updateMetadata',
  }),
  projectAssetPromote: operation({
    channel: 'project:asset-promote',
    route: 'POST /api/assets/promote',
    scope: 'canvas',
    input: inProject(loose<OnCanvas & AssetPromotion>()),
    answer: answers<CanvasWriteAnswer>(),
    store: 'promoteAsset',
    service: 'assetService.promote',
  }),
  projectImportAsset: operation({
    channel: 'project:asset-import',
    route: 'POST /api/assets/import',
    scope: 'canvas',
    input: inProject(loose<OnCanvas & SingleAssetImport>()),
    answer: answers<AssetImported | RevisionConflict>(),
    store: 'importAsset',
    service: 'fileService.importExternal',
  }),
  projectImportOwnedFile: operation({
    channel: 'project:asset-import-owned-file',
    route: 'POST /api/assets/import-owned-file',
    scope: 'canvas',
    input: inProject(loose<OnCanvas & OwnedFileImport>()),
    answer: answers<OwnedFileImported>(),
    store: 'importOwnedFile',
    service: 'assetService.importOwnedFile',
  }),
  projectImportAssets: operation({
    channel: 'project:asset-import-batch',
    route: 'POST /api/assets/import-batch',
    scope: 'canvas',
    input: { from: assetImportBatchFrom },
    answer: answers<AssetsImported | RevisionConflict>(),
    store: 'importAssets',
    service: 'fileService.importExternalBatch',
  }),
};

/**
 * No entry here names a store. Those with a route also name a service, and the others have a
 * channel alone. `projectRevealAsset` and `revealProjectAsset` are two names for one channel with
 * the same input, so they must be changed together. A media stream is acquired by the asset that
 * is played but released by the stream, which means that a caller has to keep what identifies the
 * stream until it is done. Only the generated bytes set their own limit for the body, because the
 * media itself travels in the request.
 */
export const ASSET_FILES = {
  projectCopyAssetToProject: operation({ channel: 'project:asset-copy-to-project' }),
  projectRevealAsset: operation({ channel: 'project:asset-reveal', input: given(SHOWN_ASSET) }),
  revealProjectAsset: operation({ channel: 'project:asset-reveal', input: given(SHOWN_ASSET) }),
  projectRelinkAssetBytes: operation({
    channel: 'project:asset-relink-bytes',
    route: 'POST /api/assets/relink',
    input: inProject(FILE_RELINKING),
    answer: answers<AssetUpdateAnswer>(),
    service: 'fileService.relink',
  }),
  projectImportAssetsBytes: operation({ channel: 'project:asset-import-bytes', scope: 'canvas' }),
  projectMaterializeGeneratedBytes: operation({
    channel: 'project:materialize-generated-bytes',
    route: 'POST /api/media/materialize-generated-bytes',
    scope: 'canvas',
    input: given(loose<GeneratedBytes>()),
    maxBodyBytes: LONGEST_TEXT,
    answer: answers<GeneratedMediaReceipt | GeneratedMediaRefusal>(),
    service: 'artifactService.materializeGeneratedBytes',
  }),
  projectAcquireMediaStream: operation({
    channel: 'project:media-stream-acquire',
    input: given(PLAYED_ASSET),
  }),
  projectReleaseMediaStream: operation({
    channel: 'project:media-stream-release',
    input: given(PLAYED_STREAM),
  }),
  projectReadAssetBytes: operation({
    channel: 'project:asset-bytes',
    input: given(PLAYED_ASSET),
    answer: answers<{ base64: string; mimeType: string }>(),
  }),
  projectFileContentRead: operation({
    channel: 'web-page:content-read',
    route: 'GET /api/files/content?projectId&assetId',
    input: inProject(FILE_READING),
    answer: answers<FileContent>(),
    service: 'fileService.readContent',
  }),
  projectFileContentWrite: operation({
    channel: 'web-page:content-write',
    route: 'PUT /api/files/content',
    scope: 'canvas',
    input: inProject(FILE_WRITING),
    answer: answers<AssetUpdateAnswer>(),
    service: 'fileService.writeContent',
  }),
};

/** What the page's own members, agents and the phone ask the server for. */
export const ASSET_ROUTES = {
  assetList: serverOperation({
    route: 'GET /api/assets?projectId&path&include',
    input: given(ASSET_LISTING),
    service: 'assetService.list',
  }),
  assetGcPlan: serverOperation({
    route: 'GET /api/assets/blobs/gc-plan?projectId',
    input: inProject(object),
    answer: answers<AssetBlobGcPlan>(),
    service: 'assetService.planBlobGc',
  }),
  assetChanges: serverOperation({
    route: 'GET /api/assets/changes?projectId&workspace_id&after_seq&event_epoch',
    input: given(ASSET_NEWS),
    service: 'assetService.changes',
  }),
  assetGet: serverOperation({
    route: [
      'GET /api/assets/:assetId?projectId&includeMetadata',
      'GET /api/assets/:assetId/metadata?projectId&includeMetadata',
    ],
    input: inProject(ASSET_READING),
    service: 'assetService.get',
  }),
  assetReconcile: serverOperation({
    route: 'POST /api/assets/reconcile',
    input: inProject(object),
    service: 'assetService.reconcile',
  }),
  assetGc: serverOperation({ route: 'POST /api/assets/blobs/gc', service: 'assetService.purgeBlobs' }),
  assetTextPreview: serverOperation({
    route: 'GET /api/asset/text-preview?projectId&assetId&chars',
    input: inProject(TEXT_PREVIEW),
    service: 'mediaService.textPreview',
  }),
  assetFile: serverOperation({
    route: 'GET /files/id/:assetId?projectId&previewOnly',
    input: inProject(FILE_DELIVERY),
    service: 'mediaService.descriptor',
    sends: 'foreign-file',
  }),
  assetThumbnail: serverOperation({
    route: 'GET /api/thumbnail/id/:assetId?projectId',
    input: inProject(FILE_READING),
    service: 'mediaService.thumbnail',
    sends: 'foreign-file',
  }),
  dependencyUpstream: serverOperation({
    route: 'GET /api/dependencies/:assetId/upstream?projectId&depth',
    input: inProject(LINEAGE),
    service: 'dependencyService.upstream',
  }),
  dependencyDownstream: serverOperation({
    route: 'GET /api/dependencies/:assetId/downstream?projectId&depth',
    input: inProject(LINEAGE),
    service: 'dependencyService.downstream',
  }),
  dependencyInputs: serverOperation({
    route: 'GET /api/dependencies/:assetId/inputs?projectId',
    input: inProject(FILE_READING),
    service: 'dependencyService.inputs',
  }),
  dependencyAdd: serverOperation({ route: 'POST /api/dependencies', service: 'dependencyService.add' }),
  dependencyRemove: serverOperation({
    route: 'DELETE /api/dependencies/:dependencyId?projectId&expectedRevision',
    input: inProject(DEPENDENCY_REMOVAL),
    service: 'dependencyService.remove',
  }),
  fileList: serverOperation({
    route: 'GET /api/files?projectId&type',
    input: given(FILE_LISTING),
    service: 'fileService.list',
    answer: answers<{ projectId: string; files: ProjectFileEntry[] }>(),
  }),
  fileRename: serverOperation({
    route: 'POST /api/files/rename',
    service: 'fileService.rename',
    input: inProject(FILE_RENAMING),
    answer: answers<AssetUpdateAnswer>(),
  }),
  fileDelete: serverOperation({
    route: 'POST /api/files/delete',
    service: 'fileService.delete',
    input: inProject(FILE_CHANGE),
    answer: answers<FileChangeAnswer>(),
  }),
  fileRestore: serverOperation({
    route: 'POST /api/files/restore',
    service: 'fileService.restore',
    input: inProject(FILE_CHANGE),
    answer: answers<FileChangeAnswer>(),
  }),
  upload: serverOperation({
    route: 'POST /api/upload?view',
    service: 'fileService.upload',
    tellsPhones: true,
    answer: answers<StagedUpload | UploadCommitAnswer>(),
  }),
  uploadCommit: serverOperation({
    route: 'POST /api/upload/commit',
    service: 'fileService.commit',
    input: inProject(loose<OnCanvas & UploadCommit>()),
    answer: answers<UploadCommitAnswer>(),
  }),
  uploadFinalize: serverOperation({
    route: 'POST /api/upload/commit/finalize',
    input: inProject(UPLOAD_RELEASE),
    answer: answers<UploadReleased>(),
    service: 'fileService.finalize',
  }),
  uploadAbort: serverOperation({
    route: ['POST /api/upload/commit/abort', 'POST /api/upload/staging/delete'],
    input: inProject(UPLOAD_ABORT),
    answer: answers<UploadReleased>(),
    service: 'fileService.abort',
  }),
};
