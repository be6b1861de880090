/*
 * A textarea for prompts that sizes its text to the card and can start a generation from the
 * keyboard. The caller's own key handler runs first and can keep the shortcut for itself by
 * preventing the default.
 */
import { type ComponentPropsWithRef, type KeyboardEvent, useContext } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { isComposing } from '../../ui/surfaces/surface-stack.ts';
import { CompactCardContext } from './compact-card-scope.ts';
import { isSendShortcut } from './send-shortcut.ts';
import './composer.css';

export type ComposerPromptInputProps = ComponentPropsWithRef<'textarea'> & {
  fontScale?: number;
  onGenerate?: () => void;
};

/**
 * In pixels, before scaling: a fontScale of 1.5 gives 18, or 21 on a compact card. A caller that
 * passes a className sets the size itself.
 */
const FONT_SIZE = 12;
const COMPACT_FONT_SIZE = 14;

/** Where a prompt is written. */
export function ComposerPromptInput({
  fontScale = 1,
  onGenerate,
  onKeyDown,
  className,
  style,
  placeholder,
  ...area
}: ComposerPromptInputProps) {
  const t = useTranslate();
  const isCompact = useContext(CompactCardContext);
  // On a compact card the aria-label stands in for a missing placeholder, and neither is passed
  // once there is text.
  const shownPlaceholder = isCompact ? !area.value && (placeholder ?? area['aria-label']) : placeholder;
  const press = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    onKeyDown?.(event);
    if (!onGenerate || event.defaultPrevented || isComposing(event.nativeEvent) || !isSendShortcut(event)) {
      return;
    }
    event.preventDefault();
    // A held key or a disabled field still swallows the shortcut, so no line break is typed, but
    // it starts nothing.
    if (!event.repeat && !area.disabled) onGenerate();
  };
  return (
    <textarea
      rows={2}
      {...area}
      className={className ?? 'composer-prompt'}
      style={
        className ? style : { fontSize: (isCompact ? COMPACT_FONT_SIZE : FONT_SIZE) * fontScale, ...style }
      }
      placeholder={shownPlaceholder ? t(shownPlaceholder) : undefined}
      onKeyDown={press}
    />
  );
}
