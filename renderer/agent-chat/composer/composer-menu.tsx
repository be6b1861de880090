import { Sparkles, SquareSlash } from 'lucide-react';
import { useEffect, useRef } from 'react';
import type { ComposerReference } from '../../../config/contracts/agents/composer-references.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { ReferencePicture, shownReferenceName } from './composer-reference-chip.tsx';

/** Both are words with which a message begins. */
export interface SkillItem {
  readonly kind: 'skill' | 'command';
  readonly id: string;
  readonly label: string;
  readonly description: string;
}

export type MentionItem = ComposerReference | SkillItem;

export interface MentionSuggestionListProps {
  projectId: string;
  /** Nothing while they are looked for. */
  items: readonly MentionItem[] | undefined;
  activeIndex: number;
  onPick(item: MentionItem): void;
}

const KINDS: Readonly<Record<MentionItem['kind'], string>> = {
  'canvas-node': '画布节点',
  'project-asset': '素材',
  'project-file': '文件',
  'plugin-surface': '编辑器',
  'comfy-workflow': '工作流',
  'mcp-connector': '连接器',
  'mcp-workflow': '工作流',
  model: '模型',
  'agent-session': '对话',
  skill: 'Skill',
  command: '指令',
};

/** What one can put among the words, above the field in which they are written. The keys stay with the field. */
export function MentionSuggestionList({ projectId, items, activeIndex, onPick }: MentionSuggestionListProps) {
  const t = useTranslate();
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    list.current?.children[activeIndex]?.scrollIntoView({ block: 'nearest' });
  }, [activeIndex]);
  return (
    <div
      ref={list}
      id={MENU_ID}
      className="chat-mentions"
      role="listbox"
      aria-label={t('可以引用的内容')}
      aria-busy={items === undefined}
      data-testid="asset-mention-list"
    >
      {items?.map((item, index) => (
        // biome-ignore lint/a11y/useFocusableInteractive: the field keeps the focus
        <div
          key={item.id}
          id={optionId(index)}
          role="option"
          aria-selected={index === activeIndex}
          className="chat-mention"
          onMouseDown={(event) => {
            event.preventDefault();
            onPick(item);
          }}
        >
          {isWritten(item) ? (
            <Icon icon={item.kind === 'skill' ? Sparkles : SquareSlash} size="menu" />
          ) : (
            <ReferencePicture projectId={projectId} reference={item} />
          )}
          <span className="chat-mention-label">
            {isWritten(item) ? t(item.label) : shownReferenceName(item, t)}
          </span>
          <small>{t(detailOf(item))}</small>
        </div>
      ))}
      {items?.length === 0 && <p role="status">{t('没有匹配的内容')}</p>}
      {!items && <p role="status">{t('正在查找…')}</p>}
    </div>
  );
}

/** It stands among the words as such, and points at nothing. */
export const isWritten = (item: MentionItem): item is SkillItem =>
  item.kind === 'skill' || item.kind === 'command';

const detailOf = (item: MentionItem): string =>
  ownWorkflow(item) || (item.kind !== 'agent-session' && item.description) || KINDS[item.kind];

/** Whose it is, for a workflow that runs by itself. */
const ownWorkflow = ({ id, kind }: MentionItem): string =>
  kind === 'mcp-workflow' ? (id.startsWith('mcp-workflow:user:') ? '我的工作流' : '内置工作流') : '';

export const MENU_ID = 'asset-mention-list';
export const optionId = (index: number) => `asset-mention-option-${index}`;
