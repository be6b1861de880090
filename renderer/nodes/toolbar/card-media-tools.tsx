import { useTranslate } from '../../i18n/language.tsx';
import { MenuRow } from '../../ui/surfaces/menu-row.tsx';
import { Popover } from '../../ui/surfaces/popover.tsx';
import { EmptyMediaUploadAction } from '../media/empty-media-upload-action.tsx';
import { MediaToolbarTools, type MediaToolbarToolsProps } from './media-toolbar-tools.tsx';
import type { ToolMediaKind } from './tool-sources.ts';
import type { ToolSourceChooser } from './use-tool-source-chooser.ts';

export interface CardMediaToolsProps extends MediaToolbarToolsProps {
  nodeId: string;
  kind: ToolMediaKind;
  isEmpty: boolean;
  chooser: ToolSourceChooser;
}

const WORDS = {
  image: { upload: '上传图片', menu: '选择待处理图片', heading: '选择待处理的上游图片' },
  video: { upload: '上传视频', menu: '选择待处理视频', heading: '选择待处理的上游视频' },
};

/**
 * The tools of a card that shows a medium. Without one they take what is connected to it, or ask for a file. They are the same
 * controls before and after: whoever is at one of them when the medium comes in goes on there.
 */
export function CardMediaTools({ nodeId, isEmpty, chooser, ...tools }: CardMediaToolsProps) {
  const { kind, toolbarRef, disabled } = tools;
  const t = useTranslate();
  const words = WORDS[kind];
  const { choosing, sources } = chooser;
  return (
    <>
      {isEmpty && (
        <EmptyMediaUploadAction
          nodeId={nodeId}
          kind={kind}
          label={words.upload}
          readOnly={disabled}
          placement="toolbar"
        />
      )}
      <MediaToolbarTools {...tools} {...(isEmpty && { activeTool: null, onPick: chooser.choose })} />
      <Popover
        open={isEmpty && choosing !== null}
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
