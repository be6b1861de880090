/*
 * Offers emoji stickers in a popover, together with buttons that hide, clear and close.
 * `StickerControl` owns the open state and lends its button to the popover as the anchor, while
 * `StickerCommandPanel` draws the content. The panel keeps nothing but whether the longer row is
 * unfolded; the count, the hidden state and the effects of the buttons come from the caller
 * through props.
 */
import { Smile } from 'lucide-react';
import { useRef, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { useExclusivePopover } from '../../ui/surfaces/exclusive-popover.ts';
import { Popover } from '../../ui/surfaces/popover.tsx';
import './sticker-panel.css';

export interface StickerCommandPanelProps {
  /**
   * At zero the buttons for hiding and clearing are disabled, as there is nothing for them to act
   * on.
   */
  count: number;
  /**
   * Chooses the wording of the toggle only; the click calls `onToggleHidden` without an argument,
   * so the caller decides the direction.
   */
  allHidden: boolean;
  disabled: boolean;
  onAddSticker: (emoji: string) => void;
  onToggleHidden: () => void;
  onClear: () => void;
  onClose: () => void;
}

const FIRST = ['⭐', '✅', '❓', '❗', '🔥', '💡', '❤️', '👍'];
/**
 * The `u` flag makes the dot take a whole code point; without it 🎬 would fall into two halves. An
 * emoji built from several code points would still come apart here, so such a one belongs in a
 * written-out array like `FIRST`.
 */
const MORE = '🎬🎥🎞📷🎨🎭🎵🎤🎧📌📝✏✂🔍⏰🚧🚀🎯🏆🎉👀👏🙏💬😀😂😍🤔😱😴'.match(/./gu)!;

/** The button that opens the stickers. */
export function StickerControl(props: Omit<StickerCommandPanelProps, 'onClose'>) {
  const trigger = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const close = () => setOpen(false);
  useExclusivePopover('canvas-sticker-panel', isOpen, close);
  return (
    <>
      <IconButton
        ref={trigger}
        icon={Smile}
        label="贴纸"
        tooltipSide="top"
        actionId="canvas.stickers"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      />
      <Popover open={isOpen} anchor={trigger} label="Sticker" side="top" width={304} onClose={close}>
        <StickerCommandPanel {...props} onClose={close} />
      </Popover>
    </>
  );
}

export function StickerCommandPanel(props: StickerCommandPanelProps) {
  const { count, allHidden, disabled, onAddSticker, onToggleHidden, onClear, onClose } = props;
  const t = useTranslate();
  const [showsMore, setShowsMore] = useState(false);
  // Takes the label untranslated and translates it itself. The emoji serves as the React key, so a
  // row must not contain the same one twice.
  const row = (label: string, emojis: readonly string[]) => (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would draw a frame
    <div className="sticker-row" role="group" aria-label={t(label)}>
      {emojis.map((emoji) => (
        <button key={emoji} type="button" disabled={disabled} onClick={() => onAddSticker(emoji)}>
          {emoji}
        </button>
      ))}
    </div>
  );
  return (
    <div className="sticker-panel">
      {row('贴纸', FIRST)}
      {showsMore && row('更多贴纸', MORE)}
      <Button size="s" look="quiet" aria-expanded={showsMore} onClick={() => setShowsMore(!showsMore)}>
        {t(showsMore ? '收起贴纸' : '更多 Sticker')}
      </Button>
      <footer>
        <span>{t('{count} 个 Sticker', { count })}</span>
        <Button size="s" disabled={disabled || count === 0} onClick={onToggleHidden}>
          {t(allHidden ? '显示全部' : '隐藏全部')}
        </Button>
        <Button size="s" disabled={disabled || count === 0} onClick={onClear}>
          {t('清除')}
        </Button>
        <Button size="s" look="quiet" onClick={onClose}>
          {t('关闭')}
        </Button>
      </footer>
    </div>
  );
}
