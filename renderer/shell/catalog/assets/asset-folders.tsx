/*
 * Renders a button for each folder that narrows the assets to it, followed by the tools for
 * folders. The choice belongs to the caller: a press only reports through the callbacks, and the
 * folder in sight is looked up from its id on each render.
 */
import { FolderPlus, Pencil, X } from 'lucide-react';
import { Button } from '../../../ui/controls/button.tsx';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import type { AssetFolder } from './asset-views.ts';

interface AssetFoldersProps {
  folders: readonly AssetFolder[];
  /** The one in sight; empty for all assets. */
  folderId: string;
  disabled: boolean;
  onChoose(folderId: string): void;
  /** A new one without a folder. */
  onEdit(folder?: AssetFolder): void;
  onDelete(folder: AssetFolder): void;
}

/**
 * A press on the folder already in sight reports the empty id, so the same button switches the
 * choice off again. The disabled flag holds back the editing tools but not the choosing.
 */
export function AssetFolders({ folders, folderId, disabled, onChoose, onEdit, onDelete }: AssetFoldersProps) {
  // Undefined when no folder has the id; then no button looks pressed and rename and delete are
  // not shown.
  const folder = folders.find((each) => each.folderId === folderId);
  return (
    <>
      {folders.map((each) => (
        <Button
          key={each.folderId}
          size="s"
          look={each === folder ? 'secondary' : 'quiet'}
          aria-pressed={each === folder}
          onClick={() => onChoose(each === folder ? '' : each.folderId)}
        >
          {each.name}
        </Button>
      ))}
      {folder && (
        <>
          <IconButton icon={Pencil} label="重命名文件夹" disabled={disabled} onClick={() => onEdit(folder)} />
          <IconButton
            icon={X}
            label="删除文件夹，素材会保留"
            disabled={disabled}
            onClick={() => onDelete(folder)}
          />
        </>
      )}
      <IconButton
        icon={FolderPlus}
        label="新建文件夹"
        disabled={disabled}
        actionId="asset-center.new-folder"
        onClick={() => onEdit()}
      />
    </>
  );
}
