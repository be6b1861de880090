// What may be asked about the assets of a project: who sees them where, and what happens to their files.
import type { ArtifactWrite } from './asset-operations.ts';
import { IDENTIFIER, RUN_ID } from './identifiers.ts';
import { isNonBlank, type JsonObject } from './json-values.ts';
import { IN_PROJECT, ON_CANVAS } from './operations/inputs.ts';
import {
  anything,
  coded,
  flag,
  list,
  loose,
  type Of,
  optional,
  record,
  text,
  textLike,
  where,
} from './schema.ts';

const FOLDER_ID = /^folder:[A-Za-z0-9_-]{1,80}$/;
const OPERATION_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

/** Only compared: whatever is no revision is answered as an old one. */
const BASIS = { expectedRevision: loose<number>() };
const named = (code: string) => coded(code, where(text, isNonBlank));

export const ASSET_HIDING = record({
  ...ON_CANVAS,
  assetId: named('asset_visibility_invalid'),
  hidden: coded('asset_visibility_invalid', flag),
  ...BASIS,
});
export type AssetHiding = Of<typeof ASSET_HIDING>;

export const ASSET_PURGE = record({ ...ON_CANVAS, assetId: named('asset_purge_invalid'), ...BASIS });

/** A name is brought into its form by the store. */
const FOLDER = { ...ON_CANVAS, folderId: loose<string>(), ...BASIS };
export const FOLDER_CREATION = record({
  ...FOLDER,
  folderId: coded('asset_folder_invalid', textLike(FOLDER_ID)),
  name: loose<string>(),
});
export const FOLDER_RENAMING = record({ ...FOLDER, name: loose<string>() });
export const FOLDER_DELETION = record(FOLDER);
export type FolderNaming = Of<typeof FOLDER_RENAMING>;
export type FolderDeletion = Of<typeof FOLDER_DELETION>;

/** Null takes the asset out of its folder. */
export const ASSET_FILING = record({
  ...ON_CANVAS,
  assetId: named('asset_purge_invalid'),
  folderId: loose<string | null>(),
  ...BASIS,
});
export type AssetFiling = Of<typeof ASSET_FILING>;

const ASSET_ID = coded('asset_id_invalid', textLike(IDENTIFIER));
export const FILE_READING = record({ ...IN_PROJECT, assetId: ASSET_ID });
export type FileReading = Of<typeof FILE_READING>;
/** As its own address has it. */
export const FILE_DELIVERY = record({
  ...FILE_READING.members,
  /** Only while the asset is the cover of its project. */
  previewOnly: optional(loose<boolean | 'true'>()),
});
export type FileDelivery = Of<typeof FILE_DELIVERY>;
export const TEXT_PREVIEW = record({ ...FILE_READING.members, chars: optional(loose<number>()) });
export type TextPreview = Of<typeof TEXT_PREVIEW>;
export const READABILITY_CHECK = record({
  ...IN_PROJECT,
  inputs: coded('media_readability_inputs_invalid', list(textLike(/^asset:/), 0, 100)),
});
export type ReadabilityCheck = Of<typeof READABILITY_CHECK>;
const PNG_ADDRESS = 'data:image/png;base64,';
export const WAVEFORM_WRITING = record({
  assetId: loose<string>(),
  dataUrl: coded(
    'waveform_data_url_invalid',
    where(text, (address) => address.startsWith(PNG_ADDRESS)),
  ),
  metadata: loose<ArtifactWrite['metadata']>(),
  ...BASIS,
});
export type WaveformWriting = { projectId: string } & Of<typeof WAVEFORM_WRITING>;
export const ASSET_READING = record({ ...FILE_READING.members, includeMetadata: optional(loose<boolean>()) });
export type AssetReading = Of<typeof ASSET_READING>;

/** In an address, an empty text names nothing. */
const ANYWHERE = { projectId: optional(loose<string>()) };
export const ASSET_LISTING = record({
  ...ANYWHERE,
  /** The id or the name of the only one that is wanted. */
  path: optional(loose<string>()),
  include: optional(loose<'metadata'>()),
});
export type AssetListing = Of<typeof ASSET_LISTING>;
export const FILE_LISTING = record({ ...ANYWHERE, type: optional(loose<string>()) });
export type FileListing = Of<typeof FILE_LISTING>;
export const ASSET_NEWS = record({
  ...ANYWHERE,
  workspace_id: optional(loose<string>()),
  after_seq: optional(loose<number>()),
  event_epoch: optional(loose<string>()),
});
export type AssetNews = Of<typeof ASSET_NEWS>;

export const LINEAGE = record({ ...FILE_READING.members, depth: optional(loose<number>()) });
export type Lineage = Of<typeof LINEAGE>;
export const DEPENDENCY_REMOVAL = record({ ...ON_CANVAS, dependencyId: loose<number>(), ...BASIS });
export type DependencyRemoval = Of<typeof DEPENDENCY_REMOVAL>;

/** Of this machine's own window, which always says which project it means. */
export const SHOWN_ASSET = record({ projectId: loose<string>(), assetId: loose<string>() });
/** A medium is named by its asset, or by a key that tells the project as well. */
export const PLAYED_ASSET = record({
  projectId: loose<string>(),
  assetKey: optional(loose<string>()),
  assetId: optional(loose<string>()),
});
export const PLAYED_STREAM = record({ projectId: loose<string>(), streamId: loose<string>() });

export const FILE_CHANGE = record({ ...FILE_READING.members, ...BASIS });
export type FileChange = Of<typeof FILE_CHANGE>;
export const FILE_RENAMING = record({ ...FILE_CHANGE.members, newName: loose<string>() });
export type FileRenaming = Of<typeof FILE_RENAMING>;

export const FILE_WRITING = record({
  ...ON_CANVAS,
  assetId: ASSET_ID,
  content: loose<string>(),
  /** Of the content that this one replaces. */
  expectedSha256: optional(loose<string>()),
  /** Of the agent's action that writes. */
  actionId: optional(coded('action_id_invalid', textLike(RUN_ID))),
  fileWriteBasis: optional(anything),
  ...BASIS,
});
export type FileWriting = Of<typeof FILE_WRITING>;

export const FILE_RELINKING = record({
  ...ON_CANVAS,
  assetId: ASSET_ID,
  dataBase64: loose<string>(),
  name: optional(loose<string>()),
  mimeType: optional(loose<string>()),
  /** Of the asset that the file comes from: which page it is, and who has written it. */
  metadata: optional(loose<JsonObject>()),
  ...BASIS,
});
export type FileRelinking = Of<typeof FILE_RELINKING>;

/** A UUID that the client has chosen. */
export const UPLOAD_OPERATION_ID = coded('upload_operation_id_invalid', textLike(OPERATION_ID));
export const UPLOAD_RELEASE = record({ ...IN_PROJECT, operationId: UPLOAD_OPERATION_ID });
export const UPLOAD_ABORT = record({
  ...IN_PROJECT,
  operationId: optional(coded('upload_abort_invalid', textLike(OPERATION_ID))),
  paths: coded('upload_abort_invalid', list(loose<string>())),
});
