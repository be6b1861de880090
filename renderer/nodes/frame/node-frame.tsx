/*
 * Draws the frame that node cards share around their own body. NodeFrame works out the title, the
 * status and whether the node is selected alone, and from these decides which of the toolbar and
 * composer appear. Inside a DirectCardsContext the card places itself by the viewport and shows
 * typed ports, without toolbar or composer; elsewhere it sets no position of its own. Titles and
 * tags are small components here, and title edits go through the node's edits.
 */
import type { LucideIcon } from 'lucide-react';
import {
  type CSSProperties,
  type MouseEvent,
  type ReactNode,
  type RefObject,
  useContext,
  useSyncExternalStore,
} from 'react';
import { nodeBoxSize } from '../../../config/canvas-model/geometry/node-geometry.ts';
import { groupColourValue } from '../../../config/canvas-model/groups/group-colours.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { shownTags } from '../../canvas-engine/cards/card-tags.ts';
import { tagKey } from '../../canvas-engine/edits/canvas-tags.ts';
import { useCanvasCards, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps, ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { DirectCardsContext } from '../../canvas-view/surface/direct-cards.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { EditableTitle } from '../../ui/controls/editable-title.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { ComposerOnRequest, DescribeButton } from '../composer/node-composer.tsx';
import { AssetMissingNotice } from '../media/asset-missing-notice.tsx';
import { holdsGenerationFailure } from '../media/generation-failure.ts';
import { NodeToolbar } from '../toolbar/node-toolbar.tsx';
import { nodeStatusState } from './node-status.ts';
import { NodePorts } from './typed-ports.tsx';
import './node-frame.css';

export interface NodeFrameOptions {
  /** Where the data alone doesn't say how the node is doing. */
  status?: string;
  /**
   * Adds a notice below the body, which gets onRetryAssetRead as its retry.
   */
  assetMissing?: boolean;
  /** What the card shows reaches to its edges, and the title lies upon it. */
  isFilled?: boolean;
  onRetryAssetRead?: () => void;
  /**
   * Not called for double clicks on the title, nor for those in dialogs that the card opens
   * elsewhere on the page.
   */
  onDoubleClick?: (event: MouseEvent<HTMLElement>) => void;
  /**
   * Without this no toolbar is drawn, even for a node selected alone. It receives the ref of the
   * toolbar's element.
   */
  renderToolbarTools?: (toolbar: RefObject<HTMLDivElement | null>) => ReactNode;
  /** Without one, the toolbar is called like the card. */
  toolbarLabel?: string;
  toolbarActionId?: string;
  /** Drawn for the one selected node only; once it has its medium, when somebody asks for it. */
  renderComposer?: () => ReactNode;
  /**
   * Puts the describe button in the toolbar if the host can generate media, and makes the composer
   * wait for a request unless generation failed.
   */
  hasMedium?: boolean;
  /** False where the card shows no toolbar. */
  showNodeHoverToolbar?: boolean;
  actionId?: string;
}

export interface NodeFrameProps extends NodeFrameOptions {
  /**
   * The card's own props; the frame reads the node and its selection from them.
   */
  card: NodeCardProps;
  title: string;
  icon: LucideIcon;
  nodeType: string;
  children: ReactNode;
}

/**
 * Lets a card build its frame with one call. It uses no hooks, so it may be called like a plain
 * function; the hooks run in NodeFrame.
 */
export function renderNodeFrame(
  props: NodeCardProps,
  title: string,
  icon: LucideIcon,
  body: ReactNode,
  nodeType: string,
  options: NodeFrameOptions = {},
) {
  return (
    <NodeFrame card={props} title={title} icon={icon} nodeType={nodeType} {...options}>
      {body}
    </NodeFrame>
  );
}

/** What most cards share: the title row, the body, ports, toolbar and status. */
export function NodeFrame({ card, title, icon, nodeType, children, ...options }: NodeFrameProps) {
  const t = useTranslate();
  const { node, isSelected } = card;
  const shownTitle = shownNodeTitle(title, node.type, t);
  // A status in the options wins over the one in the data. Just null and undefined fall through,
  // so an empty string counts and ends up as 'default'.
  const status = nodeStatusState(options.status ?? dataOf(node).status, node);
  const isAlone = useIsSelectedAlone(isSelected);
  // The host offers generation by having this handler; without it the describe button is left out.
  const canGenerate = useCanvasCards().host.onGenerateMedia !== undefined;
  // What went wrong is told below the words.
  const hasFailed = holdsGenerationFailure(dataOf(node));
  const directCards = useContext(DirectCardsContext);
  const placement = useDirectPlacement(node, isSelected);
  // Four conditions must hold together: the node is selected alone, no direct cards are in use,
  // the card hasn't switched the toolbar off, and it has tools to show.
  const hasToolbar =
    isAlone &&
    !directCards &&
    options.showNodeHoverToolbar !== false &&
    options.renderToolbarTools !== undefined;
  return (
    <article
      className="node-card"
      data-node-kind={nodeType}
      data-status={status.state}
      data-selected={isSelected || undefined}
      data-filled={options.isFilled || undefined}
      data-action-ui-id={options.actionId}
      style={placement}
      onDoubleClick={(event) => {
        // Dialogs of the card are its children here, but not on the page.
        const target = event.target as Element;
        // React passes events up the component tree, even out of a portal, so contains asks the
        // page's own tree. A double click on the title is left to renaming.
        if (!event.currentTarget.contains(target) || target.closest('.node-card-title')) return;
        options.onDoubleClick?.(event);
      }}
    >
      <header className="node-card-header">
        <NodeTitle nodeId={node.id} title={shownTitle} />
        <NodeTags node={node} />
        {status.loading ? (
          <span className="node-card-busy" role="status" aria-label={t('正在处理')}>
            <Spinner />
          </span>
        ) : (
          <span className="node-card-icon">
            <Icon icon={icon} size="menu" />
          </span>
        )}
      </header>
      <div className="node-card-body">
        {children}
        {options.assetMissing && <AssetMissingNotice node={node} onRetry={options.onRetryAssetRead} />}
      </div>
      {directCards && <NodePorts node={node} cards={directCards} />}
      {hasToolbar && (
        <NodeToolbar
          node={node}
          label={options.toolbarLabel ?? shownTitle}
          actionId={options.toolbarActionId}
        >
          {(toolbar) => (
            <>
              {options.hasMedium && canGenerate && <DescribeButton nodeId={node.id} />}
              {options.renderToolbarTools!(toolbar)}
            </>
          )}
        </NodeToolbar>
      )}
      {isAlone && !directCards && options.renderComposer && (
        <ComposerOnRequest nodeId={node.id} isFinished={options.hasMedium === true && !hasFailed}>
          {options.renderComposer()}
        </ComposerOnRequest>
      )}
    </article>
  );
}

/**
 * Draws a coloured mark for each tag. The name isn't visible text, so it is given as a tooltip and
 * as a label for screen readers. Without tags there is no empty list.
 */
function NodeTags({ node }: { node: ProjectedNode }) {
  const t = useTranslate();
  const tags = shownTags(node);
  if (tags.length === 0) return null;
  return (
    <ul className="node-card-tags">
      {tags.map((tag) => (
        <li
          key={tagKey(tag)}
          title={t(tag.name)}
          aria-label={t(tag.name)}
          style={{ background: groupColourValue(tag.color) }}
        />
      ))}
    </ul>
  );
}

/** A double click renames the node; by a single press it is taken hold of like the rest of the card. */
function NodeTitle({ nodeId, title }: { nodeId: string; title: string }) {
  const { locked } = useCanvasCards();
  const { update } = useNodeEdits(nodeId);
  // On a locked canvas the title is plain text, so there is no way into renaming from here.
  if (locked) {
    return (
      <span className="node-card-title" dir="auto">
        {title}
      </span>
    );
  }
  // The nodrag class goes to the input alone: selecting text in it shouldn't move the card, while
  // the title at rest can still be dragged.
  return (
    <EditableTitle
      className="node-card-title"
      inputClassName="node-card-title nodrag"
      title={title}
      editLabel="节点名称"
      renameLabel="重命名节点"
      activation="double-click"
      isTabStop={false}
      actionId="canvas.node-title"
      onTitleChange={(next) => update({ title: next })}
    />
  );
}

/** Several selected nodes have one toolbar together. */
function useIsSelectedAlone(isSelected: boolean): boolean {
  const { editing } = useCanvasCards();
  // The snapshot is a boolean, so a selection change that leaves the answer alone causes no
  // render. An empty selection also passes, for a card that is told it is selected by its props.
  return useSyncExternalStore(editing.subscribe, () => isSelected && editing.getSelection().length <= 1);
}

/** Where no engine places the card, it stands by the viewport. */
export function useDirectPlacement(node: ProjectedNode, isSelected: boolean): CSSProperties | undefined {
  const cards = useContext(DirectCardsContext);
  // An undefined style leaves the placing to whatever holds the card.
  if (!cards) return undefined;
  const { x, y, zoom } = cards.viewport;
  const { width, height } = nodeBoxSize(node, node.__canvasMode);
  // Position is scaled here, size by the transform. With zoom 0.5 and a viewport x of 20, a node
  // at 100 gets left 70, and a width of 300 shows as 150. The origin at the top left corner keeps
  // that point in place while the box shrinks. A selected card lies above its neighbours.
  return {
    position: 'absolute',
    left: node.position.x * zoom + x,
    top: node.position.y * zoom + y,
    width,
    height,
    transform: `scale(${zoom})`,
    transformOrigin: '0 0',
    zIndex: isSelected ? 5 : 1,
  };
}
