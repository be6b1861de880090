/*
 * Draws the things an agent has made: chips, thumbnails, cards, a foldable list for one turn, and
 * marks for media that can't be shown. The larger views are put together from ArtifactChip,
 * ArtifactThumbnail and the icons of file-views. State is limited to whether something is open.
 * Some views translate their texts themselves while others print what they get, so check which
 * side calls t before passing a label.
 */
import {
  AudioLines,
  ChevronRight,
  Film,
  Image,
  ImageOff,
  type LucideIcon,
  File as PlainFile,
  Play,
  Sparkles,
} from 'lucide-react';
import { useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { MotionDisclosure } from '../../ui/controls/disclosure.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { FileTypeIcon, MediaFallbackIcon, WaveformBars } from './file-views.tsx';
import './parts.css';

/**
 * Kinds that have an icon of their own. A kind that isn't listed, such as the default 'file',
 * finds nothing here and gets PlainFile from the fallback at the lookup.
 */
const ICONS: Readonly<Record<string, LucideIcon>> = { image: Image, video: Film, audio: AudioLines };

export interface Artifact {
  name: string;
  meta?: string;
}

export function ArtifactChip({ name, meta, kind = 'file' }: Artifact & { kind?: string }) {
  return (
    <span className="agent-artifact-chip-body" data-artifact-kind={kind}>
      <Icon icon={ICONS[kind] ?? PlainFile} size="menu" />
      <span>{name}</span>
      {meta && <small>{meta}</small>}
    </span>
  );
}

/**
 * The placeholder stays in the tree even with a url, so something is there while the lazy image
 * hasn't loaded. Without a url no img is made.
 */
export function ArtifactThumbnail({ url, kind = 'image' }: { url?: string; kind?: string }) {
  return (
    <span className="agent-thumbnail">
      <span data-action-ui-id="chat-turn-artifact-thumbnail-placeholder">
        <MediaFallbackIcon kind={kind} />
      </span>
      {url && <img src={url} alt="" loading="lazy" />}
      <Icon icon={Play} size="menu" />
    </span>
  );
}

/**
 * The default kind is printed as 'file', yet both icons show a picture, since the icon parts of
 * file-views draw whatever isn't video or audio that way. An empty meta gives a dash just like a
 * missing one, because of || instead of ??.
 */
export function ArtifactChipFull({
  name,
  meta,
  kind = 'file',
  url,
}: Artifact & { kind?: string; url?: string }) {
  return (
    <span className="agent-row">
      <ArtifactThumbnail url={url} kind={kind} />
      <small>{kind}</small>
      <FileTypeIcon kind={kind} />
      <strong>{name}</strong>
      <small>{meta || '—'}</small>
    </span>
  );
}

/**
 * Only meta goes through t; the name is printed as given.
 */
export function AudioArtifactChip({ name, meta = '音频' }: Artifact) {
  const t = useTranslate();
  return (
    <button type="button" className="agent-chip" data-action-ui-id="chat-artifact-audio">
      <WaveformBars />
      <span>{name}</span>
      <small>{t(meta)}</small>
    </button>
  );
}

const SAMPLES: readonly Artifact[] = [
  { name: '分镜表.md', meta: '文档' },
  { name: 'cover.png', meta: '图片' },
];

/** All that one turn has brought. */
export function TurnArtifacts({ items = SAMPLES }: { items?: readonly Artifact[] }) {
  const t = useTranslate();
  const [isOpen, setIsOpen] = useState(true);
  return (
    <section className="agent-card" data-action-ui-id="chat-turn-artifacts">
      <button
        type="button"
        className="agent-quiet-button"
        aria-expanded={isOpen}
        data-action-ui-id="chat-turn-artifacts-toggle"
        onClick={() => setIsOpen(!isOpen)}
      >
        <span className="agent-chevron">
          <Icon icon={ChevronRight} size="menu" />
        </span>
        {t('本轮产物 {count}', { count: items.length })}
      </button>
      <MotionDisclosure open={isOpen}>
        <ul data-action-ui-id="chat-turn-artifact-list">
          {items.map(({ name, meta }) => (
            <li key={name} data-turn-artifact-item={name}>
              <ArtifactChipFull name={t(name)} meta={meta && t(meta)} />
            </li>
          ))}
        </ul>
      </MotionDisclosure>
    </section>
  );
}

export interface ArtifactAssetCardProps extends Artifact {
  actionUiId?: string;
  onOpen?: () => void;
}

export function ArtifactAssetCard({
  name,
  meta,
  actionUiId = 'chat-artifact-asset',
  onOpen,
}: ArtifactAssetCardProps) {
  // Shown solely in data-context-menu-state. The parent hears of each click through onOpen,
  // without learning this state.
  const [isOpen, setIsOpen] = useState(false);
  return (
    <button
      type="button"
      className="agent-chip"
      data-action-ui-id={actionUiId}
      data-context-menu-state={isOpen ? 'open' : 'closed'}
      onClick={() => {
        setIsOpen(!isOpen);
        onOpen?.();
      }}
    >
      <ArtifactChip name={name} meta={meta} />
      <span className="agent-thumbnail" />
    </button>
  );
}

export interface HandoffTargetProps extends Artifact {
  actionUiId?: string;
  onOpen?: () => void;
}

/** Where something that was made can go on. */
export function HandoffTarget({
  name,
  meta,
  actionUiId = 'chat-generation-handoff-target',
  onOpen,
}: HandoffTargetProps) {
  return (
    <div className="agent-row" data-handoff-target={name}>
      <WaveformBars />
      <ArtifactChip name={name} meta={meta} />
      <button type="button" className="agent-chip" data-action-ui-id={actionUiId} onClick={onOpen}>
        <Icon icon={Sparkles} size="menu" />
        <ArtifactChip name={name} />
        <Icon icon={ChevronRight} size="menu" />
      </button>
    </div>
  );
}

/**
 * The second target brings its own actionUiId, because the default would give both buttons the
 * same data-action-ui-id.
 */
export function HandoffTargetsNotice() {
  const t = useTranslate();
  return (
    <section className="agent-card" data-action-ui-id="chat-generation-handoff-targets">
      <HandoffTarget name={t('分镜表.md')} meta={t('文档')} />
      <HandoffTarget name="cover.png" meta={t('图片')} actionUiId="chat-generation-handoff-target-image" />
      <p>{t('点击可定位到对应产物。')}</p>
    </section>
  );
}

/**
 * The icon has no text, so the span takes the image role and a translated label for screen
 * readers.
 */
export function MediaUnavailableMark() {
  const t = useTranslate();
  return (
    <span className="agent-trouble" role="img" aria-label={t('媒体不可用')}>
      <Icon icon={ImageOff} size="menu" />
    </span>
  );
}

export function ArtifactPreviewFailed({ name }: { name: string }) {
  const t = useTranslate();
  return (
    <p className="agent-trouble agent-row">
      <Icon icon={ImageOff} size="menu" />
      {t('{name} 预览失败', { name })}
    </p>
  );
}

/**
 * Without a url, or with an empty one, an empty thumbnail frame stands in the picture's place
 * under the caption.
 */
export function GeneratedSubImage({ url, label = '生成图片' }: { url?: string; label?: string }) {
  const t = useTranslate();
  return (
    <figure className="agent-generated" data-action-ui-id="chat-generated-image">
      <figcaption>{t(label)}</figcaption>
      {url ? <img src={url} alt="" loading="lazy" /> : <span className="agent-thumbnail" />}
    </figure>
  );
}

/**
 * Model names are React keys as well as text, so each may appear once.
 */
export function MediaModelSelector({ models = ['ltx-video', 'sdxl'] }: { models?: readonly string[] }) {
  return (
    <span className="agent-row">
      <Icon icon={Sparkles} size="menu" />
      {models.map((name) => (
        <span key={name} className="agent-chip" data-media-model={name}>
          {name}
        </span>
      ))}
    </span>
  );
}
