/*
 * Shows the length of a prompt beside buttons to copy it and to adjust its font size. The same
 * counter element is placed first in the large editor and last on a card, where alone the font
 * button appears. The counts and the copied state come from the parent.
 */
import { ALargeSmall, Check, Copy } from 'lucide-react';
import { useTranslate } from '../../i18n/language.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import './composer.css';

export interface ComposerCounterToolsProps {
  /** Of the action ids of its card. */
  prefix: string;
  copied: boolean;
  onCopy: () => void;
  count: number;
  limit?: number;
  /** In the large editor. */
  expand: boolean;
  onAdjustFont: () => void;
}

/** How long a prompt is, and what may be done with its text. */
export function ComposerCounterTools(props: ComposerCounterToolsProps) {
  const { prefix, copied, onCopy, count, limit, expand, onAdjustFont } = props;
  const t = useTranslate();
  // With a limit it reads like "120 / 500", without one it is a translated count. The test is
  // against undefined, so a limit of 0 is still shown.
  const counter = (
    <span className="composer-count" data-action-ui-id={`${prefix}.composer-count`}>
      {limit === undefined ? t('{count} 字', { count }) : `${count} / ${limit}`}
    </span>
  );
  return (
    <>
      {expand && counter}
      <IconButton
        icon={copied ? Check : Copy}
        label="复制提示词"
        hoverLabel={copied ? '已复制' : '复制'}
        actionId={`${prefix}.composer-copy`}
        onClick={onCopy}
      />
      {!expand && (
        <>
          <IconButton
            icon={ALargeSmall}
            label="调整提示词字号"
            actionId={`${prefix}.composer-font`}
            onClick={onAdjustFont}
          />
          {counter}
        </>
      )}
    </>
  );
}
