/*
 * Renders the crop controls: a fixed shape, a free shape, the whole picture, or an exact size in
 * pixels. The stored crop is turned into a pixel rectangle for display, and a typed side goes
 * through cropOfSize to become crop settings again. Each change hands over the complete settings
 * with the new values laid over them.
 */
import type { Size } from '../../../../config/contracts/canvas-document.ts';
import { type JsonObject, textOf } from '../../../../config/contracts/json-values.ts';
import { cropAspectRatio, imageCropRectangle } from '../../../../config/contracts/media/image-crop.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { NumberField } from '../../../ui/controls/inline-fields.tsx';
import { AspectRatioChoices } from '../../composer/aspect-ratio-choices.tsx';
import { cropOfSize } from './crop-size.ts';

export interface CropFieldsProps {
  settings: JsonObject;
  /**
   * Until the size is known the two pixel fields are left out; the shape buttons work without it.
   */
  size?: Size;
  disabled: boolean;
  /**
   * Takes the full settings, not a patch, so each call has to spread the old ones first or the
   * other values are lost.
   */
  onChange: (settings: JsonObject) => void;
}

const RATIOS = ['1:1', '4:3', '3:4', '3:2', '2:3', '16:9', '9:16', '21:9'];
/**
 * In percent of the picture, so it fits without knowing the size. The chosen shape is not reset by
 * it.
 */
const WHOLE = { cropX: 0, cropY: 0, cropWidth: 100, cropHeight: 100 };

export function CropFields({ settings, size, disabled, onChange }: CropFieldsProps) {
  const t = useTranslate();
  // Stays undefined while there is no size. These are the pixels the fields show.
  const cut = size && imageCropRectangle(size.width, size.height, settings);
  // Whatever cropAspectRatio has no ratio for counts as free, not just the stored word 'free'.
  const isFree = cropAspectRatio(settings.cropAspect) === undefined;
  return (
    <>
      <div className="image-tool-group">
        <span className="ui-field-label">{t('画幅')}</span>
        <AspectRatioChoices
          ratios={RATIOS}
          value={textOf(settings.cropAspect)}
          disabled={disabled}
          actionPrefix="canvas.image-tool.crop"
          onChange={(cropAspect) => onChange({ ...settings, cropAspect })}
        />
        <div className="image-tool-buttons">
          <Button
            size="s"
            look={isFree ? 'secondary' : 'quiet'}
            aria-pressed={isFree}
            disabled={disabled}
            onClick={() => onChange({ ...settings, cropAspect: 'free' })}
          >
            {t('自由比例')}
          </Button>
          <Button
            size="s"
            look="quiet"
            disabled={disabled}
            onClick={() => onChange({ ...settings, ...WHOLE })}
          >
            {t('选取全图')}
          </Button>
        </div>
      </div>
      {size && cut && (
        <div className="image-tool-pair">
          <NumberField
            label="宽度"
            value={cut.width}
            min={1}
            max={size.width}
            disabled={disabled}
            onInput={(width) => onChange(cropOfSize(settings, size, { width: Math.round(width) }))}
          />
          <NumberField
            label="高度"
            value={cut.height}
            min={1}
            max={size.height}
            disabled={disabled}
            onInput={(height) => onChange(cropOfSize(settings, size, { height: Math.round(height) }))}
          />
        </div>
      )}
    </>
  );
}
