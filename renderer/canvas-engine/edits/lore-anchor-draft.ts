// The form of a lore anchor: a character or scene that is to look the same wherever it appears.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { mediaKindOf } from '../../../config/canvas-model/kinds/kinds.ts';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import { nodeTypeLabel } from '../../../config/canvas-model/kinds/node-catalog.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { nodeDisplayTitle } from '../scene/card-entries.ts';

/**
 * Holds the fields of both kinds at once, as plain strings. The version and the weight become
 * numbers only in anchorFromDraft, so half-typed input can stay in the form.
 */
export interface LoreAnchorDraft {
  kind: 'character' | 'scene';
  canonicalId: string;
  version: string;
  front: string;
  side: string;
  back: string;
  constraints: string;
  role: string;
  appearance: string;
  faceIdSlot: string;
  faceIdWeight: string;
  loraSlot: string;
  loraTrigger: string;
  location: string;
  time: string;
  weather: string;
  lighting: string;
  layout: string;
}

export interface AnchorPicture {
  assetId: string;
  label: string;
}

/**
 * These names serve both as keys of the draft and as keys of the finished scene anchor.
 */
const SCENE_FIELDS = ['location', 'time', 'weather', 'lighting', 'layout'] as const;
const MOST_WEIGHT = 2;

/** The pictures among the nodes, each once. */
export function anchorPictures(document: CanvasDocument, ids: readonly string[]): AnchorPicture[] {
  // Keyed by asset, so two nodes that show the same picture give one entry. It keeps the place of
  // the first node and the label of the last.
  const pictures = new Map<string, AnchorPicture>();
  for (const id of ids) {
    const node = nodesById(document).get(id);
    // A missing node or one that is no image gives an empty id, which then fails the prefix test
    // below.
    const assetId = node && mediaKindOf(node.type) === 'image' ? currentProjectMediaAssetId(node) : '';
    if (node && assetId.startsWith('asset:'))
      pictures.set(assetId, { assetId, label: nodeDisplayTitle(node, nodeTypeLabel(node.type)) });
  }
  return [...pictures.values()];
}

export function newAnchorDraft(pictures: readonly AnchorPicture[]): LoreAnchorDraft {
  // Pictures fill the views in the order given. With two of them `back` stays empty, and
  // anchorFromDraft refuses the draft until a third is chosen; pictures after the third are left
  // for the user to pick.
  const [front = '', side = '', back = ''] = pictures.map(({ assetId }) => assetId);
  return {
    kind: 'character',
    canonicalId: '',
    version: '1',
    front,
    side,
    back,
    constraints: '',
    role: 'supporting',
    appearance: '',
    faceIdSlot: 'primary-face',
    faceIdWeight: '1',
    loraSlot: 'character-lora',
    loraTrigger: '',
    location: '',
    time: '',
    weather: '',
    lighting: '',
    layout: '',
  };
}

/** Answers what is wrong, in Chinese, or the anchor. */
export function anchorFromDraft(
  draft: LoreAnchorDraft,
  pictures: readonly AnchorPicture[],
): { fault: string } | { anchor: Record<string, unknown> } {
  const views = [draft.front, draft.side, draft.back];
  const known = new Set(pictures.map(({ assetId }) => assetId));
  // A set drops repeats, so the same asset in two views leaves 2 of 3 and fails. Each view must
  // also be among the pictures passed in, which catches a choice that is no longer selected.
  // Checks run in order and the first fault is the one answered.
  if (new Set(views).size < views.length || !views.every((assetId) => known.has(assetId))) {
    return { fault: '正面、侧面、背面必须是三个不同的已选中图片资产。' };
  }
  const canonicalId = draft.canonicalId.trim();
  if (canonicalId === '') return { fault: '请填写 Canonical ID。' };
  const version = Number(draft.version);
  // An empty field becomes 0 and is refused by the lower bound; "1.5" and plain words fail the
  // integer test.
  if (!Number.isInteger(version) || version < 1) return { fault: '版本号必须是正整数。' };
  const weight = Number(draft.faceIdWeight);
  // The blank test is needed because Number turns an empty string into 0, which lies within the
  // range. Words become NaN and fail both comparisons.
  const isWeight = draft.faceIdWeight.trim() !== '' && weight >= 0 && weight <= MOST_WEIGHT;
  // Only a character has a weight, so a scene is not held up by this field.
  if (draft.kind === 'character' && !isWeight) return { fault: 'FaceID 权重需为 0 到 2 之间的数值。' };
  const [front, side, back] = views;
  const common = {
    kind: draft.kind,
    canonicalId,
    version,
    assetViews: [
      { view: 'front', assetId: front },
      { view: 'side', assetId: side },
      { view: 'back', assetId: back },
    ],
    constraints: draft.constraints
      .split('\n')
      .map((line) => line.trim())
      .filter((line) => line !== ''),
  };
  // A scene leaves here with its own five fields, so whatever was typed for a character doesn't
  // reach the anchor.
  if (draft.kind === 'scene') {
    return {
      anchor: { ...common, ...Object.fromEntries(SCENE_FIELDS.map((field) => [field, draft[field].trim()])) },
    };
  }
  // The weight is not taken from the draft here, since the number checked above goes into the
  // anchor.
  const { role, appearance, faceIdSlot, loraSlot, loraTrigger } = draft;
  return {
    anchor: {
      ...common,
      role,
      appearance: appearance.trim(),
      faceIdSlot: faceIdSlot.trim(),
      faceIdWeight: weight,
      loraSlot: loraSlot.trim(),
      loraTrigger: loraTrigger.trim(),
    },
  };
}
