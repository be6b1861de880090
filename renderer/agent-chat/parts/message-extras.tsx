/*
 * Holds the small pieces around a message: costs, attachments, plugins, inline segments, tags, a
 * spinner and a history preview. They are fed by props; SessionCostPopover wraps CostBreakdown,
 * and the attachment strip lays out FileChip tiles. Whether something is open is kept inside the
 * component and so is lost when it unmounts. Missing costs and empty attachment or plugin lists
 * render nothing at all.
 */
import { Cable, ChevronRight, Cpu, Hash, Puzzle, Tag } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { MotionDisclosure } from '../../ui/controls/disclosure.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { AgentTooltip, AgentTooltipProvider } from '../../ui/surfaces/agent-tooltip.tsx';
import { FileChip, type ShownFile } from './file-views.tsx';
import './parts.css';

export interface CostRow {
  label: string;
  value: string;
}

export interface CostBreakdownProps {
  rows: readonly CostRow[];
  total: string;
}

/** What was really spent; nobody invents a figure. */
export function CostBreakdown({ rows, total }: CostBreakdownProps) {
  const t = useTranslate();
  return (
    <dl className="agent-pairs">
      {[...rows, { label: '合计', value: total }].map(({ label, value }) => (
        <div key={label}>
          <dt>{t(label)}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}

/** Nothing without figures. */
export function SessionCostPopover({ costs }: { costs?: CostBreakdownProps }) {
  const t = useTranslate();
  const [isOpen, setIsOpen] = useState(false);
  // Comes after the hooks, so that their order holds when costs arrive later.
  if (!costs) return null;
  return (
    <div>
      <button
        type="button"
        className="agent-quiet-button"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        {t('本次消耗')}
      </button>
      {isOpen && (
        <section className="agent-card">
          <strong>{t('本次会话消耗')}</strong>
          <CostBreakdown {...costs} />
        </section>
      )}
    </div>
  );
}

/**
 * Keyed by filename, so two files of one name in the same row would clash.
 */
const tiles = (files: readonly ShownFile[]) =>
  files.map((file) => <FileChip key={file.filename} {...file} layout="tile" />);

/** The files of a message, a few of them at first. */
export function UserAttachmentStrip({
  files,
  maxVisible = 3,
}: {
  files: readonly ShownFile[];
  maxVisible?: number;
}) {
  const t = useTranslate();
  const [isOpen, setIsOpen] = useState(false);
  if (files.length === 0) return null;
  // With 5 files and maxVisible 3 this is 2: three tiles stay in view, '+2' opens the other two,
  // and the button below counts all 5. With 3 files or fewer it is zero or negative, and both
  // buttons are left out.
  const more = files.length - maxVisible;
  return (
    <div className="agent-strip">
      <div className="agent-row">
        {tiles(files.slice(0, maxVisible))}
        {more > 0 && !isOpen && (
          <button type="button" className="agent-chip" onClick={() => setIsOpen(true)}>
            {`+${more}`}
          </button>
        )}
      </div>
      <MotionDisclosure open={isOpen}>
        <div className="agent-row">{tiles(files.slice(maxVisible))}</div>
      </MotionDisclosure>
      {more > 0 && (
        <button
          type="button"
          className="agent-quiet-button"
          aria-expanded={isOpen}
          onClick={() => setIsOpen(!isOpen)}
        >
          {isOpen ? t('收起附件') : t('展开全部 {count} 个附件', { count: files.length })}
        </button>
      )}
    </div>
  );
}

export interface PluginNode {
  id: string;
  name: string;
  meta: string;
}

/**
 * Keyed by id, so two plugins may share a name.
 */
export function UserPluginStrip({ nodes }: { nodes: readonly PluginNode[] }) {
  if (nodes.length === 0) return null;
  return (
    <div className="agent-row">
      {nodes.map(({ id, name, meta }) => (
        <span key={id} className="agent-chip">
          <Icon icon={Puzzle} size="menu" />
          <span>{name}</span>
          <small>{meta}</small>
        </span>
      ))}
    </div>
  );
}

/**
 * The value colours the swatch in either case; a label replaces just the text.
 */
export function InlineColorValue({ value, label }: { value: string; label?: string }) {
  return (
    <span className="agent-segment">
      {label ?? value}
      <span className="agent-swatch" style={{ background: value }} />
    </span>
  );
}

export function ModelSegment({ model }: { model: string }) {
  return (
    <span className="agent-segment">
      <Icon icon={Hash} size="menu" />
      <Icon icon={Cpu} size="menu" />
      {model}
    </span>
  );
}

/**
 * The picture has an empty alt because the name stands right beside it.
 */
export function ConnectorSegment({ name, iconUrl }: { name: string; iconUrl?: string }) {
  return (
    <span className="agent-segment">
      {iconUrl ? <img src={iconUrl} alt="" /> : <Icon icon={Cable} size="menu" />}
      {name}
    </span>
  );
}

/**
 * Eight frames of 90 ms make one turn in 720 ms.
 */
const FRAMES = ['⠋', '⠙', '⠹', '⠸', '⠼', '⠴', '⠦', '⠧'];
const FRAME_MS = 90;

export function BrailleSpinner({ className = '' }: { className?: string }) {
  const [frame, setFrame] = useState(0);
  useEffect(() => {
    // Steps from the latest frame through the updater, as the effect runs once per mount and would
    // otherwise keep seeing frame 0. After frame 7 comes (7 + 1) % 8 = 0.
    const timer = setInterval(() => setFrame((now) => (now + 1) % FRAMES.length), FRAME_MS);
    return () => clearInterval(timer);
  }, []);
  return (
    <span className={`agent-braille ${className}`.trim()} aria-hidden="true">
      {FRAMES[frame]}
    </span>
  );
}

const SAMPLE_TAGS: readonly string[] = ['短视频', '竖屏', '电影感'];

/**
 * data-tag-chip holds the tag as given, while chip and tooltip show its translation. The tag is
 * also the React key, so it may appear once. The line at the end is drawn only when there are
 * tags.
 */
export function AgentTagsRow({ tags = SAMPLE_TAGS }: { tags?: readonly string[] }) {
  const t = useTranslate();
  return (
    <AgentTooltipProvider>
      <div className="agent-row">
        {tags.map((tag) => (
          <AgentTooltip key={tag} label={t('标签：{tag}', { tag: t(tag) })}>
            <span className="agent-chip" data-tag-chip={tag}>
              <Icon icon={Tag} size="menu" />
              {t(tag)}
            </span>
          </AgentTooltip>
        ))}
        {tags.length > 0 && <hr />}
      </div>
    </AgentTooltipProvider>
  );
}

/**
 * Both texts are printed as given, without t.
 */
export function HistoryRailPreview({ user, agent }: { user: string; agent: string }) {
  return (
    <div className="agent-card" data-action-ui-id="chat-history-rail-preview">
      <strong>{user}</strong>
      <p>
        <Icon icon={ChevronRight} size="menu" />
        {agent}
      </p>
    </div>
  );
}
