/*
 * Shows what is in a file inside its card, by the kind worked out beforehand. Archives, texts,
 * PDFs and pictures are loaded through an object URL, while video and audio play from a media
 * stream. Loading shows a spinner, a failed load the missing-asset notice with a retry, and kinds
 * without a preview just an icon and the name. The parts that fetch in an effect ignore an answer
 * that arrives after they were unmounted or given another URL.
 */
import type { LucideIcon } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { useCarefulPicture } from '../../media/careful-pictures.ts';
import { letRun, standingPdf } from '../../media/running-pages.ts';
import { StandingPage } from '../../media/standing-page.tsx';
import { textIn } from '../../media/text-files/text-in.ts';
import { useUnplayable } from '../../media/unplayable-media.tsx';
import { useProjectAssetObjectUrl } from '../../media/use-project-asset-url.ts';
import { useProjectMediaStream } from '../../media/use-project-media-stream.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { AssetMissingNotice } from '../media/asset-missing-notice.tsx';
import type { FileDisplayKind } from './file-display-kind.ts';
import { ZipArchiveView } from './zip/zip-archive-view.tsx';

export interface FilePreviewProps {
  node: CanvasNode;
  kind: FileDisplayKind;
  name: string;
  icon: LucideIcon;
}

/** The content of a file, as far as it can be shown. What can't be is not read either. */
export function FilePreview(props: FilePreviewProps) {
  switch (props.kind) {
    case 'zip':
    case 'text':
    case 'pdf':
    case 'image':
      return <ReadFile {...props} />;
    case 'video':
    case 'audio':
      return <PlayedFile {...props} />;
    // Plugin, model, HTML and binary files end here, before any hook that loads content.
    default:
      return <NamedFile name={props.name} icon={props.icon} />;
  }
}

/**
 * Failure is checked first, since a failed load may have no URL and would otherwise look like
 * endless reading.
 */
function ReadFile({ node, kind, name, icon }: FilePreviewProps) {
  const { projectId } = useCanvasCards().editing;
  const { url, state, retry } = useProjectAssetObjectUrl(projectId, node);
  const assetId = currentProjectMediaAssetId(node);
  if (state === 'failed') return <AssetMissingNotice node={node} onRetry={retry} />;
  // Comes before the check for a URL, so the archive view is also rendered while there is none.
  if (kind === 'zip') return <ZipArchiveView projectUrl={url} filename={name} />;
  if (!url) return <Reading />;
  if (kind === 'text') return <TextFile url={url} />;
  // Project and asset together name the picture, so the same asset id in two projects is not taken
  // for one picture.
  if (kind === 'image') return <Picture url={url} name={name} icon={icon} id={`${projectId} ${assetId}`} />;
  return <PdfFile url={url} name={name} projectId={projectId} assetId={assetId} />;
}

interface PictureProps extends Pick<FilePreviewProps, 'name' | 'icon'> {
  url: string;
  id: string;
}

/**
 * A picture set aside is not put into an img at all: its name and a note stand there until the
 * user asks for it with the button.
 */
function Picture({ url, name, icon, id }: PictureProps) {
  const t = useTranslate();
  const { isAside, show, onLoad } = useCarefulPicture(id);
  if (!isAside)
    return <img className="file-card-picture" src={url} alt={name} draggable={false} onLoad={onLoad} />;
  return (
    <NamedFile name={name} icon={icon} note="上次显示这张图时，窗口停住了。">
      <Button size="s" onClick={show} actionId="canvas.file.show-picture">
        {t('显示')}
      </Button>
    </NamedFile>
  );
}

interface PdfFileProps {
  url: string;
  name: string;
  projectId: string;
  assetId: string;
}

/** Whatever the file is called: in a frame of this page nothing but a PDF may show. */
function PdfFile({ url, name, projectId, assetId }: PdfFileProps) {
  // Shown is the object URL made here for the frame; standing is set while the document waits for
  // the user to let it run.
  const [shown, setShown] = useState<string>();
  const [standing, setStanding] = useState<string>();
  useEffect(() => {
    let own: string | undefined;
    let isOver = false;
    void fetch(url)
      .then((response) => response.blob())
      .then(async (content) => {
        const still = await standingPdf(content, projectId, assetId);
        // After cleanup nothing may be created any more: an object URL made now would have nobody
        // to revoke it.
        if (isOver) return;
        setStanding(still);
        // The bytes are wrapped anew with a fixed type, so the browser treats them as a PDF even
        // if the stored type says HTML.
        own = URL.createObjectURL(new Blob([content], { type: 'application/pdf' }));
        setShown(own);
      });
    return () => {
      isOver = true;
      // An object URL keeps its content in memory until it is revoked. It is still undefined if
      // the fetch had not finished.
      if (own) URL.revokeObjectURL(own);
    };
  }, [url, projectId, assetId]);
  if (!shown) return <Reading />;
  const run = () => {
    // The run button is rendered just while standing is defined, which is what the assertion
    // relies on.
    letRun(standing!);
    setStanding(undefined);
  };
  // While the document stands, the frame is inert and takes neither clicks nor focus; clearing
  // standing frees it and removes the page with the button.
  return (
    <>
      <iframe
        className="file-card-page"
        src={`${shown}#view=FitH&toolbar=0`}
        title={name}
        inert={standing !== undefined}
      />
      {standing !== undefined && <StandingPage isPdf onRun={run} />}
    </>
  );
}

function PlayedFile({ node, kind, name, icon }: FilePreviewProps) {
  const { projectId } = useCanvasCards().editing;
  const { url, state, retry } = useProjectMediaStream(projectId, node);
  // Takes the stream's retry too, so an error of the player can lead to another try before the
  // format is given up as unplayable.
  const { isUnplayable, onError } = useUnplayable(url, retry);
  if (state === 'failed') return <AssetMissingNotice node={node} onRetry={retry} />;
  if (!url) return <Reading />;
  if (isUnplayable) return <NamedFile name={name} icon={icon} note="此格式无法在这里播放，可下载后查看。" />;
  // Both elements take the same props, so the tag name is all that differs. Preloading metadata
  // gets the length without asking for the whole file.
  const Player = kind === 'video' ? 'video' : 'audio';
  return (
    <Player className="file-card-player nodrag" src={url} controls preload="metadata" onError={onError} />
  );
}

const Reading = () => (
  <div className="file-card-notice" role="status">
    <Spinner />
  </div>
);

interface NamedFileProps {
  name: string;
  icon: LucideIcon;
  note?: string;
  children?: ReactNode;
}

function NamedFile({ name, icon, note, children }: NamedFileProps) {
  const t = useTranslate();
  return (
    <div className="file-card-notice">
      <Icon icon={icon} size="hero" />
      <p>{name}</p>
      {note && <p role="status">{t(note)}</p>}
      {children}
    </div>
  );
}

/**
 * That is 262,144 bytes. A file of exactly this size is shown whole, one of 300,000 bytes is cut
 * and says so.
 */
const SHOWN_BYTES = 256 * 1024;

function TextFile({ url }: { url: string }) {
  const t = useTranslate();
  const [shown, setShown] = useState<{ text: string; isCut: boolean } | null>(null);
  useEffect(() => {
    let isOver = false;
    void fetch(url)
      .then((response) => response.blob())
      .then(async (content) => {
        // The limit applies to what is turned into text and put on the page; the blob itself is
        // fetched whole. Size and limit are both in bytes, so characters of several bytes don't
        // disturb the comparison.
        const text = await textIn(content, SHOWN_BYTES);
        if (!isOver) setShown({ text, isCut: content.size > SHOWN_BYTES });
      });
    // Keeps a slow answer for an earlier URL from replacing the text of the present one.
    return () => {
      isOver = true;
    };
  }, [url]);
  if (!shown) return <Reading />;
  return (
    <div className="file-card-text nowheel">
      <pre dir="auto">{shown.text}</pre>
      {shown.isCut && <p>{t('仅显示开头部分，可下载后查看全文。')}</p>}
    </div>
  );
}
