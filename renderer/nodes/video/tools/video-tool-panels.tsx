/*
 * Maps the id of a tool to its panel component and passes on the props that panels share. Related
 * tools can lead to the same panel, and an id without a panel draws nothing.
 */
import { ColorAdjustPanel } from '../../media/color/color-adjust-panel.tsx';
import { CropReplacePanel } from './crop-replace-panel.tsx';
import { EnhancePanel } from './enhance-panel.tsx';
import { ErasePanel } from './erase-panel.tsx';
import { ResizePanel } from './resize-panel.tsx';
import { SubtitlePanel } from './subtitle-panel.tsx';
import { TrackCompositePanel } from './tracking/track-composite-panel.tsx';
import { TrackingExportPanel } from './tracking/tracking-export-panel.tsx';
import type { VideoToolPanelProps } from './video-tool-panel-props.ts';
import { WatermarkPanel } from './watermark-panel.tsx';

/** The settings of the tool that is open. */
export function VideoToolPanel({ tool, ...props }: VideoToolPanelProps & { tool: string }) {
  const { film, settings, disabled, onChange, onClose, onApply } = props;
  switch (tool) {
    // The colour panel isn't tied to films, so it is told the kind and gets the asset, URL and
    // name as separate props instead of the film object.
    case 'color-adjust':
      return (
        <ColorAdjustPanel
          kind="video"
          assetId={film.assetId}
          mediaUrl={film.url}
          mediaName={film.name}
          settings={settings}
          disabled={disabled}
          onChange={onChange}
          onClose={onClose}
          onApply={onApply}
        />
      );
    case 'subtitle-generate':
      return <SubtitlePanel {...props} />;
    case 'erase-subtitle':
    case 'region-repair':
      return <ErasePanel {...props} />;
    case 'crop-replace':
      return <CropReplacePanel {...props} />;
    case 'watermark':
      return <WatermarkPanel {...props} />;
    case 'resize':
      return <ResizePanel {...props} />;
    case 'enhance':
    case 'nimbra-upscale':
      // One panel serves both ids, so it is told which of the two is open.
      return <EnhancePanel {...props} tool={tool} />;
    case 'track-composite':
      return <TrackCompositePanel {...props} />;
    case 'tracking-export':
      return <TrackingExportPanel {...props} />;
    // Tools that open no panel, such as 'frame' or 'download', end here, as does an unknown id.
    default:
      return null;
  }
}
