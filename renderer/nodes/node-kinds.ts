// The kinds of node that have a card of their own, one folder each.
import type { ComponentType } from 'react';
import type { FindKindView, NodeCardProps, NodeKindView } from '../canvas-view/cards/node-kind-view.ts';
import { assetKindView } from './asset/asset-kind.ts';
import { audioKindView } from './audio/audio-kind.ts';
import { fileKindView } from './file/file-kind.ts';
import { PlainNodeCard } from './frame/plain-node-card.tsx';
import { groupKindView } from './group/group-kind.ts';
import { imageKindView } from './image/image-kind.ts';
import { modelKindView } from './model/model-kind.ts';
import { outputKindView } from './output/output-kind.ts';
import { placeholderKindView } from './placeholder/placeholder-kind.ts';
import { storyKindView } from './story/story-kind.ts';
import { tableKindView } from './table/table-kind.ts';
import { textKindView } from './text/text-kind.ts';
import { videoKindView } from './video/video-kind.ts';

/**
 * A kind gets its own card and icon only when its view is listed here. The order matters only if
 * two views claim the same kind: the later one would win in the map below.
 */
const VIEWS: readonly NodeKindView[] = [
  textKindView,
  imageKindView,
  videoKindView,
  audioKindView,
  groupKindView,
  outputKindView,
  modelKindView,
  fileKindView,
  tableKindView,
  placeholderKindView,
  assetKindView,
  storyKindView,
];

/**
 * One view may serve several kinds, so each kind gets an entry that points to the shared view;
 * `modelKindView` gives the single pair of 'model' and itself.
 */
const BY_KIND = new Map(VIEWS.flatMap((view) => view.kinds.map((kind) => [kind, view])));

/**
 * Undefined for a type that no view claims, so callers need a fallback of their own, as the card
 * lookup below has.
 */
export const nodeKindView: FindKindView = (type) => BY_KIND.get(type);

/** Any other node shows what it is called. */
export const nodeCardComponentForType = (type: string): ComponentType<NodeCardProps> =>
  nodeKindView(type)?.Card ?? PlainNodeCard;
