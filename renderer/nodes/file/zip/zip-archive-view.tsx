/*
 * Lists the folders and files of a ZIP archive as a tree that can be opened and closed. An effect
 * fetches the archive whenever the address changes, readTree turns the bytes into nodes, and the
 * outcome is kept as one state that shows either a notice or the tree. The open folders are held
 * here as a set of paths, and ZipTreeRows calls itself for each folder with that same set and
 * toggle. So a folder that is closed and opened again finds its inner folders as they were.
 */
import { ChevronRight, File, Folder } from 'lucide-react';
import { useEffect, useState } from 'react';
import { formatByteCount } from '../../../../config/contracts/values/byte-count.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { MotionDisclosure } from '../../../ui/controls/disclosure.tsx';
import { Icon } from '../../../ui/controls/icon.tsx';
import { Spinner } from '../../../ui/controls/spinner.tsx';
import { MAX_ZIP_BYTES, readZipDirectory, ZipArchiveError } from './zip-directory.ts';
import { buildZipTree, countZipItems, type ZipTreeNode } from './zip-tree.ts';
import './zip-archive-view.css';

/**
 * The tree exists only in the ready state, so it can't be read before the status has been tested.
 */
type ZipState =
  { status: 'idle' | 'loading' | 'too-large' | 'error' } | { status: 'ready'; tree: ZipTreeNode[] };

const NOTICES = {
  idle: '等待项目文件就绪…',
  loading: '正在读取压缩包目录…',
  'too-large': '压缩包过大，未在画布内展开目录，可下载后查看。',
  error: '无法读取压缩包目录。',
} as const;

export interface ZipArchiveViewProps {
  /** Absent while the file isn't ready. */
  projectUrl?: string;
  /**
   * Used only in the label of the list; the content comes from projectUrl.
   */
  filename: string;
}

/** What an archive holds, without unpacking it. */
export function ZipArchiveView({ projectUrl, filename }: ZipArchiveViewProps) {
  const t = useTranslate();
  const [state, setState] = useState<ZipState>({ status: 'idle' });
  const [openPaths, setOpenPaths] = useState<ReadonlySet<string>>(new Set());
  useEffect(() => {
    // Set at once for a new address, so the tree of the former archive doesn't stay while the next
    // one loads.
    setState({ status: projectUrl ? 'loading' : 'idle' });
    if (!projectUrl) return undefined;
    // Belongs to this run of the effect. The request isn't stopped when the address changes or the
    // view goes; its late answer is ignored instead, and can't replace a newer one.
    let isOver = false;
    readTree(projectUrl).then(
      (tree) => {
        if (isOver) return;
        // Folders at the top start open and deeper ones closed. This replaces the set, so paths
        // from the former archive are forgotten.
        setOpenPaths(new Set(tree.flatMap(({ isFolder, path }) => (isFolder ? [path] : []))));
        setState({ status: 'ready', tree });
      },
      (error: unknown) => {
        // Size has a notice of its own, since the user can still download the file. Any other
        // error, from the request or the directory, gets the general one.
        const isTooLarge = error instanceof ZipArchiveError && error.message === 'zip_too_large';
        if (!isOver) setState({ status: isTooLarge ? 'too-large' : 'error' });
      },
    );
    return () => {
      isOver = true;
    };
  }, [projectUrl]);

  if (state.status !== 'ready') {
    // Faults are announced as alerts, while waiting and loading are only a status.
    const isFault = state.status === 'error' || state.status === 'too-large';
    return (
      <p className="zip-notice" role={isFault ? 'alert' : 'status'}>
        {state.status === 'loading' && <Spinner />}
        {t(NOTICES[state.status])}
      </p>
    );
  }
  if (state.tree.length === 0) return <p className="zip-notice">{t('压缩包为空。')}</p>;
  // Makes a new set each time: React compares state by identity and would not render again for a
  // set changed in place.
  const toggle = (path: string) =>
    setOpenPaths((before) =>
      before.has(path) ? before.difference(new Set([path])) : new Set([...before, path]),
    );
  return (
    <div className="zip-view nowheel">
      <header>
        <span>{t('名称（{count} 项）', { count: countZipItems(state.tree) })}</span>
        <span>{t('大小')}</span>
      </header>
      <ul aria-label={`${filename} ${t('压缩包目录')}`}>
        <ZipTreeRows nodes={state.tree} depth={0} openPaths={openPaths} toggle={toggle} />
      </ul>
    </div>
  );
}

/**
 * Every failure leaves as a rejection, which the effect turns into a notice. The response status
 * is tested first, or the body of an error page would be read as an archive.
 */
async function readTree(address: string): Promise<ZipTreeNode[]> {
  const response = await fetch(address);
  if (!response.ok) throw new ZipArchiveError(`zip_fetch_failed_${response.status}`);
  const content = await response.blob();
  // Tested on the blob's size before its bytes are copied into an array buffer. Exactly
  // MAX_ZIP_BYTES is still accepted.
  if (content.size > MAX_ZIP_BYTES) throw new ZipArchiveError('zip_too_large');
  return buildZipTree(readZipDirectory(await content.arrayBuffer()));
}

export interface ZipTreeRowsProps {
  nodes: readonly ZipTreeNode[];
  depth: number;
  openPaths: ReadonlySet<string>;
  toggle: (path: string) => void;
}

/**
 * Paths serve as React keys and as entries of openPaths, so they have to be unique in the tree;
 * names may repeat in different folders.
 */
export function ZipTreeRows({ nodes, depth, openPaths, toggle }: ZipTreeRowsProps) {
  // Lists are nested but the indent is counted from the depth: 12 at the top, 44 at depth 2.
  const indent = { paddingInlineStart: 12 + 16 * depth };
  return nodes.map(({ name, path, isFolder, size, children }) => {
    if (!isFolder) {
      return (
        <li key={path} className="zip-row" style={indent} title={name} data-zip-path={path}>
          <Icon icon={File} size="menu" />
          <span className="zip-name">{name}</span>
          <span className="zip-size">{formatByteCount(size)}</span>
        </li>
      );
    }
    const isOpen = openPaths.has(path);
    return (
      <li key={path}>
        <button
          type="button"
          className="zip-row nodrag"
          style={indent}
          aria-expanded={isOpen}
          data-action-ui-id="canvas.file-node.zip-folder-toggle"
          onClick={(event) => {
            // Keeps the click from reaching handlers of the card around the list.
            event.stopPropagation();
            toggle(path);
          }}
        >
          <Icon icon={ChevronRight} size="menu" />
          <Icon icon={Folder} size="menu" />
          <span className="zip-name">{name}</span>
          <span className="zip-size" />
        </button>
        <MotionDisclosure open={isOpen} as="ul">
          <ZipTreeRows nodes={children} depth={depth + 1} openPaths={openPaths} toggle={toggle} />
        </MotionDisclosure>
      </li>
    );
  });
}
