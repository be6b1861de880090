import { type MouseEvent, type RefObject, useRef, useState } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/message-table.ts';
import {
  byFolder,
  deletionLabels,
  type PendingDeletion,
  type RemovedFile,
  removedFiles,
} from '../../agent/answers/deletion-targets.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { workspaceResourceHref } from '../../media/resources/resource-address.ts';
import { ResourcePreview } from '../../media/resources/resource-preview.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { AssetDeleteConfirmDialog } from '../../ui/surfaces/asset-delete-dialog.tsx';
import { Menu, pointAnchor } from '../../ui/surfaces/menu.tsx';
import './deletion-confirmation-dialog.css';

export interface DeletionConfirmationDialogProps {
  pending: PendingDeletion;
  projectId: string;
  /** What a card, a line or a conversation is called. */
  labelTarget(domain: string, id: string): string;
  onCancel(): void;
  onConfirm(): void;
}

/** A file or folder of this machine that would go. */
interface Place {
  path: string;
  name: string;
  /** Around it. */
  directory: string;
  isDirectory: boolean;
}

const placeOf = ({ path, name, directory, kind }: RemovedFile): Place => ({
  path,
  name,
  directory,
  isDirectory: kind === 'directory',
});

export function DeletionConfirmationDialog(props: DeletionConfirmationDialogProps) {
  const { pending, projectId, labelTarget, onCancel, onConfirm } = props;
  const t = useTranslate();
  const [problem, setProblem] = useState<Said>();
  const [preview, setPreview] = useState<Place>();
  const [menu, setMenu] = useState<Place>();
  const point = useRef(pointAnchor(0, 0).current);
  const labels = deletionLabels(pending, labelTarget);
  const isEmpty = labels.length === 0;

  async function reveal(path: string): Promise<void> {
    const show = getLocalBackend()?.revealPath;
    if (!show) return setProblem('请在桌面版打开本机路径。');
    try {
      const { ok, error } = await show(path);
      setProblem(ok ? undefined : error || '无法打开该路径。');
    } catch (error) {
      setProblem(failureOf(error));
    }
  }

  const openMenu = (event: MouseEvent, place: Place) => {
    event.preventDefault();
    point.current = pointAnchor(event.clientX, event.clientY).current;
    setMenu(place);
  };
  const link = (place: Place, after = '') => (
    <>
      <a
        href={workspaceResourceHref(place.path, place.name, projectId, place.isDirectory)}
        title={place.path}
        onClick={(event) => {
          event.preventDefault();
          void reveal(place.directory);
        }}
        onContextMenu={(event) => openMenu(event, place)}
      >
        {place.name}
      </a>
      {after}
    </>
  );
  const line = (file: RemovedFile) =>
    link(placeOf(file), file.kind === 'directory' ? t('（含其中内容）') : '');

  return (
    <AssetDeleteConfirmDialog
      open
      labels={labels}
      title={isEmpty ? '确认删除' : t('确认删除 {count} 项', { count: labels.length })}
      busy={pending.status === 'running'}
      disabled={isEmpty || preview !== undefined}
      error={isEmpty ? t('删除目标未核对完成。') : problem && t(problem)}
      onCancel={onCancel}
      onConfirm={onConfirm}
    >
      {preview ? (
        <div className="deletion-preview">
          <Button size="s" onClick={() => setPreview(undefined)}>
            {t('返回删除清单')}
          </Button>
          <ResourcePreview
            request={{
              href: workspaceResourceHref(preview.path, preview.name, projectId, preview.isDirectory),
              label: preview.name,
              projectId,
            }}
          />
        </div>
      ) : (
        <ul className="deletion-targets">
          {pending.method === 'workspace.remove'
            ? byFolder(removedFiles(pending)).map(({ directory, name, parent, files }) => (
                <li key={directory}>
                  {files.length === 1 ? (
                    line(files[0]!)
                  ) : (
                    <details open>
                      <summary>
                        {link({ path: directory, name, directory: parent, isDirectory: true })}
                      </summary>
                      <ul>
                        {files.map((file) => (
                          <li key={file.path}>{line(file)}</li>
                        ))}
                      </ul>
                    </details>
                  )}
                </li>
              ))
            : // biome-ignore lint/suspicious/noArrayIndexKey: two things may have one name
              labels.map((label, at) => <li key={at}>{label}</li>)}
        </ul>
      )}
      <Menu
        open={menu !== undefined}
        anchor={point as RefObject<Element>}
        label="文件操作"
        onClose={() => setMenu(undefined)}
        entries={menu ? entriesFor(menu, reveal, setPreview) : []}
      />
    </AssetDeleteConfirmDialog>
  );
}

const entriesFor = (
  place: Place,
  reveal: (path: string) => Promise<void>,
  preview: (place: Place) => void,
) => [
  {
    id: 'reveal',
    label: place.isDirectory ? '打开文件夹' : '在文件夹中定位',
    onSelect: () => void reveal(place.path),
  },
  { id: 'around', label: '打开所在文件夹', onSelect: () => void reveal(place.directory) },
  { id: 'preview', label: '预览', onSelect: () => preview(place) },
];
