/*
 * Lists what a removal would take, grouped by folder, and lets a place be revealed on the machine
 * or previewed before one agrees. Files and folder headings are both reduced to a `RemovedPlace`,
 * so links, context menu and preview work on one shape. The caller owns the choice of preview:
 * `onPreview` reports it, and the `preview` prop then replaces the list. The open menu and the
 * last reveal problem are kept locally.
 */
import { type MouseEvent, type RefObject, useRef, useState } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { byFolder, type RemovedFile } from '../../agent/answers/removed-files.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { workspaceResourceHref } from '../../media/resources/resource-address.ts';
import { ResourcePreview } from '../../media/resources/resource-preview.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Menu, pointAnchor } from '../../ui/surfaces/menu.tsx';
import './removed-files-list.css';

/** A file or folder of this machine that would go. */
export interface RemovedPlace {
  path: string;
  /**
   * When set, the preview address is built from this instead of `path`. Revealing and the tooltip
   * still use `path`.
   */
  requestedPath?: string | undefined;
  name: string;
  /** Around it. */
  directory: string;
  isDirectory: boolean;
}

export interface RemovedFilesListProps {
  files: readonly RemovedFile[];
  projectId: string;
  /** Shown in place of the list. */
  preview: RemovedPlace | undefined;
  /**
   * Called with a place to preview it, and with nothing to return to the list.
   */
  onPreview(place?: RemovedPlace): void;
}

const placeOf = ({ path, requestedPath, name, directory, kind }: RemovedFile): RemovedPlace => ({
  path,
  requestedPath,
  name,
  directory,
  isDirectory: kind === 'directory',
});
const hrefOf = ({ path, requestedPath = path, name, isDirectory }: RemovedPlace, projectId: string) =>
  workspaceResourceHref(requestedPath, name, projectId, isDirectory);

/** What a removal takes away, by its folders. Each can be looked at before one says yes. */
export function RemovedFilesList({ files, projectId, preview, onPreview }: RemovedFilesListProps) {
  const t = useTranslate();
  const [problem, setProblem] = useState<Said>();
  const [menu, setMenu] = useState<RemovedPlace>();
  // Where the context menu opens. It is a ref because `openMenu` swaps the anchor on each right
  // click, and the state change after it brings the render.
  const point = useRef(pointAnchor(0, 0).current);

  // Callers drop the returned promise, so a failed reveal is turned into a message in `problem`
  // instead of a rejection.
  async function reveal(path: string): Promise<void> {
    const backend = getLocalBackend();
    if (!backend.offers('revealPath')) return setProblem('请在桌面版打开本机路径。');
    try {
      const { ok, error } = await backend.revealPath(path);
      // Success clears an earlier message. `||` makes an empty error text fall back to the general
      // sentence too.
      setProblem(ok ? undefined : error || '无法打开该路径。');
    } catch (error) {
      setProblem(failureOf(error));
    }
  }

  const openMenu = (event: MouseEvent, place: RemovedPlace) => {
    event.preventDefault();
    // Set before `setMenu`, so the render that opens the menu already finds the new pointer
    // position.
    point.current = pointAnchor(event.clientX, event.clientY).current;
    setMenu(place);
  };
  const link = (place: RemovedPlace) => (
    <a
      href={hrefOf(place, projectId)}
      title={place.path}
      onClick={(event) => {
        // Keeps the click from following the `href`. A plain click opens the surrounding folder
        // instead; the place itself is revealed from the context menu.
        event.preventDefault();
        void reveal(place.directory);
      }}
      onContextMenu={(event) => openMenu(event, place)}
    >
      {place.name}
    </a>
  );
  const line = (file: RemovedFile) => (
    <li key={file.path}>
      {link(placeOf(file))}
      {file.kind === 'directory' && t('（含其中内容）')}
      {file.formerNames && (
        <p className="chat-approval-hint">
          {t('Agent 曾移动、改名或替换：{names}', { names: file.formerNames.join(' · ') })}
        </p>
      )}
      {file.isForGood && <p className="chat-approval-hint">{t('之前已删除过，这次将彻底删除。')}</p>}
    </li>
  );

  // This return stands after the hooks, so their order is the same with and without a preview.
  if (preview) {
    return (
      <div className="removed-file-preview">
        <Button size="s" onClick={() => onPreview()}>
          {t('返回删除清单')}
        </Button>
        <ResourcePreview request={{ href: hrefOf(preview, projectId), label: preview.name, projectId }} />
      </div>
    );
  }
  // A group with exactly one file shows that file's line alone, without a folder heading. A group
  // of three becomes an open `details` whose summary links the folder and holds three lines.
  return (
    <>
      <ul className="removed-files">
        {byFolder(files).map(({ directory, name, parent, files: own }) =>
          own.length === 1 ? (
            own.map(line)
          ) : (
            <li key={directory}>
              <details open>
                <summary>{link({ path: directory, name, directory: parent, isDirectory: true })}</summary>
                <ul>{own.map(line)}</ul>
              </details>
            </li>
          ),
        )}
      </ul>
      {problem && (
        <p className="ui-error" role="alert">
          {t(problem)}
        </p>
      )}
      <Menu
        open={menu !== undefined}
        anchor={point as RefObject<Element>}
        label="文件操作"
        onClose={() => setMenu(undefined)}
        entries={menu ? entriesFor(menu, reveal, onPreview) : []}
      />
    </>
  );
}

/**
 * Builds the menu for one place. For a file `/a/b.txt` in `/a`, the first entry reveals `/a/b.txt`
 * and the second `/a`.
 */
const entriesFor = (
  place: RemovedPlace,
  reveal: (path: string) => Promise<void>,
  preview: (place: RemovedPlace) => void,
) => [
  {
    id: 'reveal',
    label: place.isDirectory ? '打开文件夹' : '在文件夹中定位',
    onSelect: () => void reveal(place.path),
  },
  { id: 'around', label: '打开所在文件夹', onSelect: () => void reveal(place.directory) },
  { id: 'preview', label: '预览', onSelect: () => preview(place) },
];
