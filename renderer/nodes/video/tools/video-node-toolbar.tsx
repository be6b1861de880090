/*
 * Draws the toolbar of a film card and the panel of the open tool, and decides what a pick does. A
 * pick starts a flow of its own, runs an action at once with settings taken at the playhead, or
 * updates the node so that a panel opens or closes. Which tool is open is read from the node's
 * stored data, not from local state. Changes made in a panel go through write, and are committed
 * before an action runs, the panel closes or another one opens.
 */
import type { RefObject } from 'react';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { withoutAbsent } from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards, useNodeEdits } from '../../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../../canvas-view/cards/node-kind-view.ts';
import type { NodeModelProduct } from '../../../media-actions/generation-model-option.ts';
import { MediaActionBar } from '../../media/media-action-bar.tsx';
import { CardMediaTools } from '../../toolbar/card-media-tools.tsx';
import { useToolSettings } from '../../toolbar/use-tool-settings.ts';
import type { ToolSourceChooser } from '../../toolbar/use-tool-source-chooser.ts';
import { effectShotNode } from '../derived/derived-nodes.ts';
import { videoEffectShot } from '../derived/effect-shot.ts';
import { useNarrationMotion } from '../derived/use-narration-motion.ts';
import { cropReplacePatch, repairByModelPatch } from './model-repair.ts';
import { useVideoModels } from './use-video-models.ts';
import type { VideoToolAction } from './use-video-tool-action.ts';
import {
  EMPTY_VIDEO_TOOLS,
  PINNED_EMPTY_VIDEO_TOOLS,
  PINNED_VIDEO_TOOLS,
  VIDEO_TOOLS,
} from './video-tool-menu.tsx';
import type { ToolFilm } from './video-tool-panel-props.ts';
import { activeVideoTool, videoActionOfTool, videoToolPatch } from './video-tools.ts';

export interface VideoNodeToolbarProps {
  node: ProjectedNode;
  toolbarRef: RefObject<HTMLDivElement | null>;
  /**
   * Time and duration are left out because they are read from the player at the moment they are
   * needed.
   */
  film: Omit<ToolFilm, 'time' | 'duration'>;
  /** It has one that can't be read. */
  isMissing: boolean;
  chooser: ToolSourceChooser;
  player: RefObject<HTMLVideoElement | null>;
  action: VideoToolAction;
  onDownload: () => void;
}

const NO_MODEL = '需要一个能按描述修改视频选区的模型';

/** What can be done with the film that a card shows, or is to show. */
export function VideoNodeToolbar(props: VideoNodeToolbarProps) {
  const { node, toolbarRef, player, action, onDownload } = props;
  const { editing, edits, locked } = useCanvasCards();
  const { update } = useNodeEdits(node.id);
  const { value: settings, write, commit } = useToolSettings(node);
  const stored = dataOf(node);
  const active = activeVideoTool(stored);
  // Undefined when no tool is open or the id isn't in the menu; no panel is drawn then.
  const open = VIDEO_TOOLS.find(({ id }) => id === active);
  const { repairProduct, cropProduct, effectsProduct, hasModel, canUpscaleByModel } = useVideoModels(node);
  const openNarration = useNarrationMotion(node, props.film.assetId, player, action.tell);
  // Without a URL the card gets the shorter tool list with its own pins, and no panel is drawn
  // even if a tool is stored as open.
  const hasMaterial = props.film.url !== undefined;
  const disabled = locked || props.isMissing || action.isRunning;
  // Read anew on each call, since playback moves on without a render. The duration of a media
  // element is NaN before its metadata has loaded and can be Infinity for a stream; both become
  // undefined here. Without a player, time and duration are both undefined.
  const playhead = () => {
    const { currentTime, duration } = player.current ?? {};
    return { time: currentTime, duration: Number.isFinite(duration) ? duration : undefined };
  };
  const createVideoEffectShot = (product: NodeModelProduct) => {
    // This node isn't updated: the shot becomes a node of its own, added together with its edges
    // in one call.
    const request = videoEffectShot(node.id, stored, product);
    const shot = effectShotNode(editing.getDocument(), node, request);
    edits.addNodes([shot.node], shot.edges);
  };
  /** They lead elsewhere, or need nothing of the card. */
  const flows: Readonly<Record<string, (() => void) | undefined>> = {
    download: onDownload,
    'narration-motion': () => void openNarration(),
    'prompt-effects': effectsProduct && (() => createVideoEffectShot(effectsProduct)),
  };
  // Tells a flow that is present but undefined from a tool that has no flow, which stays in the
  // list. Without an effects product 'prompt-effects' therefore disappears, whereas 'crop-replace'
  // without a product stays visible and carries the reason why it can't be used.
  const tools = VIDEO_TOOLS.filter(({ id }) => !Object.hasOwn(flows, id) || flows[id] !== undefined).map(
    (tool) => (tool.id === 'crop-replace' && !cropProduct ? { ...tool, unavailableReason: NO_MODEL } : tool),
  );
  const apply = (tool: string, applied: JsonObject) => {
    // Comes before the run because the run reads the node's stored data right at its start, before
    // its first wait.
    commit();
    void action.run(videoActionOfTool(tool), withoutAbsent(applied));
  };
  const pick = (tool: string) => {
    // The last failure is cleared by each pick, also by one that then stops because the card is
    // disabled.
    action.tell(null);
    const { settingsAt } = VIDEO_TOOLS.find(({ id }) => id === tool) ?? {};
    const flow = Object.hasOwn(flows, tool) ? flows[tool] : undefined;
    // The order matters. Flows come before the check of disabled, so 'download' gets through on a
    // locked card. Next come tools with settingsAt, such as 'frame', which run at once; for what
    // is left, the pick opens or closes a panel.
    if (flow) flow();
    else if (disabled) return;
    else if (settingsAt) apply(tool, settingsAt(settings, playhead()));
    else {
      commit();
      // The stored data belongs to this render and may lack what was just committed, so the
      // current settings are laid over it before the patch is built.
      const data = { ...stored, editorSettings: settings };
      // The product is used just for opening. When 'crop-replace' is already open, the pick goes
      // to videoToolPatch, which closes a tool that is chosen again.
      const opensCrop = tool === 'crop-replace' && active !== tool && cropProduct;
      update(opensCrop ? cropReplacePatch(data, cropProduct) : videoToolPatch(data, tool));
    }
  };
  return (
    <>
      <CardMediaTools
        nodeId={node.id}
        kind="video"
        isEmpty={!hasMaterial}
        chooser={props.chooser}
        tools={hasMaterial ? tools : EMPTY_VIDEO_TOOLS}
        defaultPinned={hasMaterial ? PINNED_VIDEO_TOOLS : PINNED_EMPTY_VIDEO_TOOLS}
        toolbarRef={toolbarRef}
        disabled={disabled}
        activeTool={active}
        onPick={pick}
        clipActionVisible={false}
      />
      <MediaActionBar node={node} kind="video" hasMaterial={hasMaterial} />
      {hasMaterial && open?.Panel && !action.isRunning && (
        <open.Panel
          tool={open.id}
          title={open.label}
          anchor={toolbarRef}
          film={{ ...props.film, ...playhead() }}
          settings={settings}
          disabled={disabled}
          repairProduct={repairProduct}
          hasModel={hasModel}
          canUpscaleByModel={canUpscaleByModel}
          onChange={(next) => write(withoutAbsent(next))}
          onRepairByModel={(product) => {
            commit();
            update(repairByModelPatch({ ...stored, editorSettings: settings }, product));
          }}
          onClose={() => {
            // Closing keeps the settings: they are committed first, and the update touches nothing
            // but editorTool.
            commit();
            update({ editorTool: undefined });
          }}
          onApply={(applied) => apply(open.id, applied)}
        />
      )}
    </>
  );
}
