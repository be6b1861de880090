/*
 * Draws files in several forms: bare icons, chips, tiles, a mention inside a sentence and a card
 * of its own. FileChip and FileSegment work out the kind through shownFileKind, while the bare
 * icons and ArtifactFileCard take it from their caller. The kind picks the icon and, in a chip,
 * also whether a real preview may be shown. Artifact views and message extras build on these
 * parts, so a change of markup shows there too.
 */
import { AudioLines, AudioWaveform, Film, Image, type LucideIcon, File as PlainFile } from 'lucide-react';
import { fileExtension, shownFileKind } from '../../agent/answers/file-kind.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import './parts.css';

/** A file, as far as its sender has told of it. */
export interface ShownFile {
  filename: string;
  fileType?: string;
  imageUrl?: string;
  mediaUrl?: string;
}

const ICONS: Readonly<Record<string, LucideIcon>> = { image: Image, video: Film, audio: AudioLines };

export function FileTypeIcon({ kind = 'image' }: { kind?: string }) {
  // Narrows to the three keys of ICONS, which makes the ! below hold. An unlisted kind is thus
  // drawn as a picture, unlike in FileChip, where it becomes PlainFile.
  const drawn = kind === 'video' || kind === 'audio' ? kind : 'image';
  return (
    <span data-file-type-icon={drawn}>
      <Icon icon={ICONS[drawn]!} size="menu" />
    </span>
  );
}

/** In place of a picture that can't be shown. */
export function MediaFallbackIcon({ kind = 'image' }: { kind?: string }) {
  // Same narrowing as in FileTypeIcon; data-fallback-icon therefore carries the drawn kind, not
  // the one passed in.
  const drawn = kind === 'video' || kind === 'audio' ? kind : 'image';
  return (
    <span className="agent-fallback" data-fallback-icon={drawn}>
      <Icon icon={ICONS[drawn]!} size="large" />
    </span>
  );
}

export const WaveformBars = () => (
  <span className="agent-waveform" aria-hidden="true">
    <i />
    <i />
    <i />
    <i />
  </span>
);

export interface FileChipProps extends ShownFile {
  layout?: 'inline' | 'tile';
  className?: string;
}

export function FileChip({
  filename,
  fileType,
  imageUrl,
  mediaUrl,
  layout = 'inline',
  className = '',
}: FileChipProps) {
  // The kind must agree with the address: an audio file with an imageUrl still gets an icon, as
  // does a video without a mediaUrl.
  const kind = shownFileKind(filename, fileType);
  return (
    <span
      className={`agent-file-chip ${layout === 'tile' ? 'tile' : ''} ${className}`.trim()}
      data-file-chip={filename}
      data-file-chip-kind={kind}
      data-file-chip-layout={layout}
      data-hover-label={`${filename} · ${fileExtension(filename, kind)}`}
    >
      {kind === 'image' && imageUrl ? (
        <img src={imageUrl} alt="" />
      ) : kind === 'video' && mediaUrl ? (
        <video src={mediaUrl} muted playsInline preload="metadata" />
      ) : (
        <Icon icon={ICONS[kind] ?? PlainFile} size="menu" />
      )}
      <span>{filename}</span>
    </span>
  );
}

/** A file that is named in the middle of a text. */
export function FileSegment({ filename }: { filename: string }) {
  // Judged by the name alone. The text shows just the extension; the full name is kept in
  // data-hover-label.
  const kind = shownFileKind(filename);
  return (
    <span
      className="mention-file agent-file-segment"
      data-file-segment={filename}
      data-file-segment-kind={kind}
      data-hover-label={filename}
    >
      <Icon icon={kind === 'audio' ? AudioWaveform : PlainFile} size="menu" />
      {fileExtension(filename, kind)}
    </span>
  );
}

/**
 * No address is handed on to the chip, so it shows an icon even for a picture. The spinner is
 * added before the chip and doesn't replace it.
 */
export function AttachmentPreview({ filename, loading }: { filename: string; loading: boolean }) {
  return (
    <span className="agent-attachment-preview" data-attachment-preview={filename}>
      {loading && (
        <span className="agent-attachment-preview-spin">
          <Spinner />
        </span>
      )}
      <FileChip filename={filename} layout="tile" />
    </span>
  );
}

/** A file that came along, as a line of its own. */
export function ArtifactFileCard({ filename, kind }: { filename: string; kind: string }) {
  const t = useTranslate();
  return (
    <div className="agent-card agent-artifact-file" data-testid="chat-artifact-file" data-file-kind={kind}>
      <Icon icon={ICONS[kind] ?? PlainFile} />
      <small>{t('已添加文件')}</small>
      <strong>{filename}</strong>
    </div>
  );
}

export function MentionFileRow({ name, meta }: { name: string; meta: string }) {
  return (
    <button type="button" className="agent-mention-row">
      <span aria-hidden="true">▤</span>
      <strong>{name}</strong>
      <small>{meta}</small>
    </button>
  );
}
