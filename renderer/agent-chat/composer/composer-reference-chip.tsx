/*
 * Shows something a message refers to as a small picture or icon with its name, and opens it on
 * request. Names and pictures are worked out separately, so the mention list and sent messages can
 * use them without the whole chip. For canvas cards the picture follows the live nodes supplied
 * through a context; other kinds rely on what the reference itself carries. Ids of the form
 * "node:…" and "asset:…" are taken apart both for drawing and for opening.
 */
import {
  Cable,
  FileText,
  Image,
  type LucideIcon,
  MessagesSquare,
  Puzzle,
  Shapes,
  Workflow,
  X,
} from 'lucide-react';
import { createContext, useContext, useSyncExternalStore } from 'react';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import type { ComposerReference } from '../../../config/contracts/agents/composer-references.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { AgentPlace } from '../../agent/agent-place.ts';
import { AssetRowThumbnail } from '../../canvas-view/assets/asset-row-thumbnail.tsx';
import { useTranslate } from '../../i18n/language.tsx';
import type { Translate } from '../../i18n/translate.ts';
import { resourceAssetHref } from '../../media/resources/resource-address.ts';
import { requestResourcePreview } from '../../media/resources/resource-preview-request.ts';
import { kindOfFile } from '../../model/importing/imported-files.ts';
import { requestCanvasFocus } from '../../model/viewport/viewport-registry.ts';
import { Icon } from '../../ui/controls/icon.tsx';

/**
 * Only id, kind and label are required, so a chip can be drawn from less than a full reference;
 * whatever else is absent leads to the plainer form.
 */
export type NamedThing = Pick<ComposerReference, 'id' | 'kind' | 'label'> &
  Partial<Pick<ComposerReference, 'nodeId' | 'assetId' | 'projectId' | 'mediaType' | 'description'>>;

/**
 * The record covers every kind of the contract, so a new kind does not compile until it has an
 * icon here.
 */
const ICONS: Readonly<Record<ComposerReference['kind'], LucideIcon>> = {
  'canvas-node': Shapes,
  'project-asset': Image,
  'project-file': FileText,
  'plugin-surface': Puzzle,
  'comfy-workflow': Workflow,
  'mcp-connector': Cable,
  'mcp-workflow': Workflow,
  model: Puzzle,
  'agent-session': MessagesSquare,
};
/** An answer is known by its question, and not by its number. */
export function shownReferenceName(
  { kind, label, description }: Pick<ComposerReference, 'kind' | 'label' | 'description'>,
  t: Translate,
): string {
  // An empty description falls back to the label. Neither is translated, unlike the names of the
  // other kinds.
  if (kind === 'agent-session') return description || label;
  return t(kind === 'canvas-node' ? shownNodeTitle(label, '', t) : label);
}

/**
 * Matched as prefixes, so both a node type such as "image" and a media type such as "image/png"
 * lead to a picture.
 */
const PICTURED = ['image', 'video'] as const;

/** The cards beside a conversation, as they are now. */
export const CardsBeside = createContext<Pick<AgentPlace, 'nodes' | 'onNodes'>>({
  // Without a provider there are no cards and the subscription does nothing, so card references
  // show their icon instead of failing.
  nodes: () => [],
  onNodes: () => () => {},
});

/** Its picture where it has one, otherwise the sign of its kind. */
export function ReferencePicture({
  projectId,
  reference: { id, kind, label, mediaType = '' },
}: {
  projectId: string;
  reference: NamedThing;
}) {
  const { nodes, onNodes } = useContext(CardsBeside);
  // "asset:abc" gives "abc"; an id with another prefix gives the empty string, which later means
  // no picture. The s flag lets the rest contain line breaks.
  const [, own = ''] = /^(?:node|asset):(.*)$/s.exec(id) ?? [];
  // The snapshot has to be the found node itself: React compares snapshots by identity, and a
  // fresh copy on each call would make it render without end.
  const node = useSyncExternalStore(onNodes, () =>
    kind === 'canvas-node' ? nodes().find((each) => each.id === own) : undefined,
  );
  // A card's asset is read from the node as it is now, so a replaced picture shows up here too. If
  // the card is gone, the result is undefined and the icon appears.
  const assetId = kind === 'canvas-node' ? node && currentProjectMediaAssetId(node) : own;
  // The live node's type wins, then the stated media type, and only then a guess from the file
  // name in the label.
  const named = node?.type ?? (mediaType || kindOfFile({ name: label }));
  const pictured = PICTURED.find((each) => named.startsWith(each));
  if (!pictured || !assetId || kind === 'project-file') return <Icon icon={ICONS[kind]} size="menu" />;
  // A missing, zero or non-numeric version becomes undefined.
  const contentVersion = Number(dataOf(node).contentVersion) || undefined;
  return <AssetRowThumbnail row={{ assetId, kind: pictured, contentVersion }} projectId={projectId} />;
}

/** A card comes into sight, a file is shown. */
export function openReference(projectId: string, { id, kind, label }: NamedThing): void {
  // Kinds without such a prefix leave this empty, and then nothing is previewed.
  const [, own = ''] = /^(?:node|asset):(.*)$/s.exec(id) ?? [];
  if (kind === 'canvas-node') requestCanvasFocus(projectId, [own]);
  else if (own) requestResourcePreview({ href: resourceAssetHref(own, projectId, label), label, projectId });
}

/** Within what is being written. */
export function ReferenceChip({
  projectId,
  reference,
  onRemove,
}: {
  projectId: string;
  reference: NamedThing;
  /**
   * If undefined, no remove button is drawn. That button holds back the default of mouse-down, so
   * the press does not take the focus from the text; the click then removes the reference.
   */
  onRemove: (() => void) | undefined;
}) {
  const t = useTranslate();
  const label = shownReferenceName(reference, t);
  return (
    <>
      {reference.id && <ReferencePicture projectId={projectId} reference={reference} />}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: within the text one press sets the caret */}
      <span
        className="chat-chip-label"
        data-hover-label={label}
        onDoubleClick={() => openReference(projectId, reference)}
      >
        {label}
      </span>
      {onRemove && (
        <button
          type="button"
          tabIndex={-1}
          className="chat-chip-tool"
          data-reference-remove=""
          aria-label={t('移除引用')}
          onMouseDown={(event) => event.preventDefault()}
          onClick={onRemove}
        >
          <Icon icon={X} size="menu" />
        </button>
      )}
    </>
  );
}
