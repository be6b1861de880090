// The picture, film, sound or file that a card shows, and the results that it holds side by side.
import {
  anything,
  either,
  flag,
  list,
  number,
  object,
  optional,
  otherwise,
  record,
  text,
} from '../schema.ts';

/** One of the results of a picture or film card. Cards name the shown one by its place, so a damaged one keeps that. */
export const SLOT = otherwise(
  { id: '' },
  record({
    id: otherwise('', text),
    status: optional(text),
    kind: optional(text),
    assetId: optional(text),
    url: optional(text),
    imageUrl: optional(text),
    error: optional(text),
    /** Results of one order share their round. */
    round: optional(number),
    duration: optional(number),
    width: optional(number),
    height: optional(number),
    mimeType: optional(text),
    prompt: optional(text),
  }),
);

/** A side of a character or a scene. */
export const ASSET_VIEW = record({
  view: otherwise('', text),
  assetId: optional(text),
  contentVersion: optional(either(text, number)),
});

export const MEDIA = {
  assetId: optional(text),
  /** The file from which the shown one was made or taken over. */
  assetSourceId: optional(text),
  sourceAssetId: optional(text),
  assetMissing: optional(flag),
  assetMissingIds: optional(list(text)),
  available: optional(flag),
  url: optional(text),
  assetUrl: optional(text),
  imageUrl: optional(text),
  previewImageUrl: optional(text),
  videoUrl: optional(text),
  finalVideoUrl: optional(text),
  audioUrl: optional(text),
  fileUrl: optional(text),
  fileName: optional(text),
  filename: optional(text),
  webAssetKey: optional(text),
  /** Of the file's content, where that can change under the same id. */
  contentVersion: optional(either(text, number)),
  /** Which card's result this one is, or was copied from. */
  lineage: optional(object),
  mimeType: optional(text),
  mediaType: optional(text),
  slots: optional(list(SLOT)),
  currentSlotIndex: optional(number),
  assetViews: optional(list(ASSET_VIEW)),
  width: optional(anything),
  height: optional(anything),
  duration: optional(anything),
  /** What a card measured of its picture or film, and of which. */
  mediaDimensions: optional(
    record({
      width: optional(number),
      height: optional(number),
      assetId: optional(text),
      slotId: optional(text),
    }),
  ),
  generatedMediaMetadata: optional(object),
  metadata: optional(object),
  probe: optional(object),
  subtitleTrack: optional(
    record({
      assetId: optional(text),
      /** The film that they belong to. */
      ownerVideoId: optional(text),
      contentVersion: optional(number),
      available: optional(flag),
      language: optional(text),
    }),
  ),
  subtitleDuration: optional(number),
  transcription: optional(object),
  transcriptSrtAssetId: optional(text),
  lutAssetId: optional(text),
};
