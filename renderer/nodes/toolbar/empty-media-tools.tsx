/*
 * Offers an upload button, the tools and a source menu in the toolbar of a card that has no medium
 * yet. A picked tool goes to the chooser unless the caller takes the picks itself. While the
 * chooser holds a tool in choosing, the popover lists the sources, and clicking one binds it to
 * that tool. The chooser owns this state, so closing the popover is also passed on to it.
 */
import type { RefObject } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { MenuRow } from '../../ui/surfaces/menu-row.tsx';
import { Popover } from '../../ui/surfaces/popover.tsx';
import { EmptyMediaUploadAction } from '../media/empty-media-upload-action.tsx';
import { MediaToolbarTools } from './media-toolbar-tools.tsx';
import type { NodeToolbarTool } from './node-tools.ts';
import type { ToolMediaKind } from './tool-sources.ts';
import type { ToolSourceChooser } from './use-tool-source-chooser.ts';

export interface EmptyMediaToolsProps {
  nodeId: string;
  kind: ToolMediaKind;
  tools: readonly NodeToolbarTool[];
  defaultPinned: readonly string[];
  chooser: ToolSourceChooser;
  toolbarRef: RefObject<HTMLElement | null>;
  disabled: boolean;
  /** A tool that needs no medium may be open. */
  activeTool?: string | null;
  /**
   * Takes over the picks of all tools at once, so a caller that sets it has to pass on to the
   * chooser those that still need a source.
   */
  onPick?: (tool: string) => void;
}

/**
 * Source texts by kind; a new kind needs its entry here, since the lookup below has no fallback.
 */
const WORDS = {
  image: { upload: '上传图片', menu: '选择待处理图片', heading: '选择待处理的上游图片' },
  video: { upload: '上传视频', menu: '选择待处理视频', heading: '选择待处理的上游视频' },
};

/** The tools of a card without media. They take what is connected to it, or ask for a file. */
export function EmptyMediaTools(props: EmptyMediaToolsProps) {
  const { nodeId, kind, chooser, toolbarRef, disabled, activeTool = null } = props;
  const t = useTranslate();
  const words = WORDS[kind];
  // The rows are built even while choosing is null, which is why their click handler tests it
  // before binding.
  const { choosing, sources } = chooser;
  return (
    <>
      <EmptyMediaUploadAction
        nodeId={nodeId}
        kind={kind}
        label={words.upload}
        readOnly={disabled}
        placement="toolbar"
      />
      <MediaToolbarTools
        kind={kind}
        toolbarRef={toolbarRef}
        disabled={disabled}
        activeTool={activeTool}
        tools={props.tools}
        defaultPinned={props.defaultPinned}
        onPick={props.onPick ?? chooser.choose}
      />
      <Popover
        open={choosing !== null}
        anchor={toolbarRef}
        label={words.menu}
        actionId={`canvas.${kind}-node.source-menu`}
        onClose={chooser.dismiss}
      >
        <div className="node-tools-menu" role="menu" aria-label={t(words.menu)}>
          <p className="node-tools-heading">{t(words.heading)}</p>
          {sources.map((source) => (
            <MenuRow
              key={source.assetId}
              label={source.title}
              onClick={() => choosing && void chooser.bind(choosing, source)}
            />
          ))}
        </div>
      </Popover>
    </>
  );
}
