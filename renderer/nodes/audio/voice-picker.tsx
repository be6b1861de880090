/*
 * Shows the voice of a node on a button and opens a popover in which another can be chosen. The
 * catalogue and the node's data together give the selected option, whose label the button carries.
 * A choice travels from the panel through a wrapper that locks the button until the caller's
 * handler has settled. While the catalogue is loading, both the button and the panel are disabled.
 */
import { useRef, useState } from 'react';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { placeholderVoiceCatalog } from '../../model-routes/catalog/voice-catalogs.ts';
import { useExclusivePopover } from '../../ui/surfaces/exclusive-popover.ts';
import { Popover } from '../../ui/surfaces/popover.tsx';
import { selectedVoiceOption } from '../../voices/voice-selection.ts';
import { FoldButton } from '../composer/media-composer.tsx';
import { VoicePickerPanel, type VoicePickerPanelProps } from './voice-picker-panel.tsx';

export interface VoicePickerProps extends Omit<VoicePickerPanelProps, 'catalog' | 'onClose' | 'surface'> {
  catalog: VoicePickerPanelProps['catalog'] | undefined;
  triggerLabel?: string;
}

/**
 * Takes the place of a catalogue that is undefined, so that the code below can read its status and
 * search its options without a check.
 */
const NO_MODEL = placeholderVoiceCatalog('', '请先选择音频模型。');
const WIDTH = 300;

/** The voice of a node, and the list to choose another from. */
export function VoicePicker({ catalog = NO_MODEL, triggerLabel, onApply, ...panel }: VoicePickerProps) {
  const t = useTranslate();
  const trigger = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const [isApplying, setApplying] = useState(false);
  const { data, selectionMode, optionFilter, disabled } = panel;
  const close = () => setOpen(false);
  useExclusivePopover('canvas-audio-voice', isOpen, close);
  const selected = selectedVoiceOption(data, catalog, selectionMode, optionFilter);
  // A trigger label wins even when it is empty, because of the ??. After it, an empty option label
  // or voice falls through to the next, so a saved voice that the catalogue doesn't list still
  // shows under its stored value.
  const label = triggerLabel ?? (selected?.label || data.speakerVoice || '选择音色');
  const isLoading = catalog.status === 'loading';
  // Handed to the panel only when onApply exists, which is why the assertion holds. The finally
  // frees the button after a failure too, and the error still reaches the panel.
  const apply = async (patch: NodeData) => {
    setApplying(true);
    try {
      await onApply!(patch);
    } finally {
      setApplying(false);
    }
  };
  return (
    <>
      <FoldButton
        ref={trigger}
        label={t(label)}
        name={`${t('音色')} ${t(label)}`}
        popup="dialog"
        isOpen={isOpen}
        disabled={disabled || isApplying || isLoading}
        actionId="canvas.audio-node.voice-picker"
        onClick={() => setOpen(!isOpen)}
      />
      <Popover
        open={isOpen}
        anchor={trigger}
        label="音色"
        width={WIDTH}
        actionId="canvas.audio-node.voice-picker-panel"
        onClose={close}
      >
        <VoicePickerPanel
          {...panel}
          catalog={catalog}
          disabled={disabled || isLoading}
          onApply={onApply && apply}
          onClose={close}
        />
      </Popover>
    </>
  );
}
