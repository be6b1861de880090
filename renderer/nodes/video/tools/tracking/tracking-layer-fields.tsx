/*
 * Edits one effect layer of a tracked object. The layer's type decides which further controls are
 * drawn, and the controls send patches up through onChange instead of changing the layer. The
 * picture of an image layer is either chosen from the project's images or uploaded, and both ways
 * end in a patch of assetId. Local state holds the pictures uploaded here and the last problem; a
 * counter in a ref keeps overtaken uploads from changing either of them or the layer.
 */
import { Trash2, Upload } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { type Failure, failure, failureOf } from '../../../../../config/contracts/failure.ts';
import { MAX_LAYER_PICTURE_BYTES } from '../../../../../config/contracts/limits.ts';
import type { TrackingLayer } from '../../../../../config/contracts/media/video-tracking-recipe.ts';
import { useFilePicker } from '../../../../canvas-view/assets/use-file-picker.tsx';
import { useCanvasCards } from '../../../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../../../i18n/language.tsx';
import { attachFile } from '../../../../model/importing/attach-file.ts';
import { TextField } from '../../../../ui/controls/field.tsx';
import { IconButton } from '../../../../ui/controls/icon-button.tsx';
import { ColourField } from '../../../../ui/controls/inline-fields.tsx';
import { CanvasParameterSlider } from '../../../../ui/controls/parameter-slider.tsx';
import { SettingsSelect } from '../../../../ui/controls/select.tsx';
import { imageOptions, useProjectImages } from '../../../image/fields/project-images.ts';
import { asEffect } from './recipe-edits.ts';

const TYPES = [
  { value: 'blur', label: '模糊' },
  { value: 'mosaic', label: '马赛克' },
  { value: 'text', label: '文字' },
  { value: 'image', label: '图片' },
  { value: 'grade', label: '明暗' },
  { value: 'erase', label: '抹除' },
  { value: 'mask', label: '遮罩' },
];
const METHODS = [
  { value: 'inpaint', label: '按边缘补全' },
  { value: 'flat', label: '填充底色' },
];
/**
 * Used twice: joined with commas as the filter of the file picker, and as the endings an upload is
 * checked against. That check lowers the file name first, so entries must be lower case and keep
 * their dot.
 */
const PICTURES = ['.png', '.jpg', '.jpeg', '.webp'];

export interface TrackingLayerFieldsProps {
  layer: TrackingLayer;
  disabled: boolean;
  /**
   * Gets a patch that may hold a single field, such as { text }, so the receiver has to merge it
   * into the layer and not replace the layer with it.
   */
  onChange: (patch: Partial<TrackingLayer>) => void;
  onRemove: () => void;
}

/** One effect on an object that is followed. */
export function TrackingLayerFields({ layer, disabled, onChange, onRemove }: TrackingLayerFieldsProps) {
  // Types share the field amount with different ranges: 1 to 100 for blur and mosaic, -3 to 3 for
  // grade. A change of type therefore goes through asEffect and doesn't patch type alone. Opacity
  // is stored as a fraction and shown as a rounded percentage: 0.29 * 100 gives 28.999999999999996
  // and shows as 29, and moving the slider to 40 stores 0.4.
  const { type } = layer;
  const slider = { inline: true, disabled } as const;
  return (
    <li className="tracking-layer">
      <div className="tracking-row">
        <SettingsSelect
          label="局部效果"
          value={type}
          options={TYPES}
          disabled={disabled}
          actionUiId="canvas.video-tool.track-composite.effect"
          onChange={(next) => onChange(asEffect(layer, next as TrackingLayer['type']))}
        />
        <IconButton icon={Trash2} label="移除效果" disabled={disabled} onClick={onRemove} />
      </div>
      {type === 'text' && (
        <>
          <TextField
            label="文字"
            value={layer.text ?? ''}
            maxLength={160}
            disabled={disabled}
            onValueChange={(text) => onChange({ text })}
          />
          <ColourField
            label="颜色"
            value={layer.color ?? '#ffffff'}
            disabled={disabled}
            onInput={(color) => onChange({ color })}
          />
        </>
      )}
      {type === 'image' && <LayerPicture layer={layer} disabled={disabled} onChange={onChange} />}
      {(type === 'blur' || type === 'mosaic') && (
        <CanvasParameterSlider
          {...slider}
          label="强度"
          value={layer.amount}
          min={1}
          max={100}
          onChange={(amount) => onChange({ amount })}
        />
      )}
      {type === 'grade' && (
        <CanvasParameterSlider
          {...slider}
          label="亮度"
          value={layer.amount}
          min={-3}
          max={3}
          step={0.1}
          onChange={(amount) => onChange({ amount })}
        />
      )}
      {type === 'erase' && (
        <SettingsSelect
          label="补全方式"
          value={layer.method ?? 'inpaint'}
          options={METHODS}
          disabled={disabled}
          onChange={(method) => onChange({ method: method as TrackingLayer['method'] })}
        />
      )}
      <CanvasParameterSlider
        {...slider}
        label="不透明度"
        value={Math.round(layer.opacity * 100)}
        min={0}
        max={100}
        formatValue={(percent) => `${percent} %`}
        onChange={(percent) => onChange({ opacity: percent / 100 })}
      />
    </li>
  );
}

function LayerPicture({ layer, disabled, onChange }: Omit<TrackingLayerFieldsProps, 'onRemove'>) {
  const t = useTranslate();
  const { editing } = useCanvasCards();
  const { images } = useProjectImages(editing.projectId);
  // Pictures uploaded here, newest first and labelled with their file names, so that one can be
  // shown as chosen before the project's list contains it.
  const [own, setOwn] = useState<{ value: string; label: string }[]>([]);
  const [problem, setProblem] = useState<Failure | null>(null);
  // Number of the latest upload. An upload remembers its own number and compares it after waiting;
  // if they differ, a later one has begun or the component is gone, and its outcome is dropped.
  const newest = useRef(0);
  // Other settings may change while the picture is on its way.
  const change = useRef(onChange);
  // Assigned in each render, so an upload that has finished waiting calls the callback of the
  // latest render and not the one captured when it began.
  change.current = onChange;
  useEffect(
    () => () => {
      // Raising the number on unmount makes an upload still under way fail its comparison, so it
      // neither sets state nor patches the layer.
      newest.current += 1;
    },
    [],
  );
  const listed = imageOptions(images);
  // An uploaded picture gives way to the project's entry with the same id, which avoids showing it
  // twice: own [a, b] and listed [b, c] give a, b, c.
  const options = [...own.filter(({ value }) => !listed.some((each) => each.value === value)), ...listed];

  const uploadTrackCompositeLayerImage = async (file: File) => {
    // Raised before the file is checked, so even a refused file overtakes an upload under way:
    // while upload 1 runs, a wrong second file sets the number to 2, shows its problem, and the
    // result of 1 is ignored.
    newest.current += 1;
    const upload = newest.current;
    setProblem(null);
    try {
      const isPicture = PICTURES.some((extension) => file.name.toLowerCase().endsWith(extension));
      // An empty file is refused, while one of exactly MAX_LAYER_PICTURE_BYTES still passes.
      // Throwing inside the try shows a refusal the same way as a failed attachment.
      if (!isPicture || file.size < 1 || file.size > MAX_LAYER_PICTURE_BYTES) {
        throw failure('tracking_picture_invalid');
      }
      const { assetId } = await attachFile(editing, 'image', file);
      if (upload !== newest.current) return;
      setOwn((before) => [{ value: assetId, label: file.name }, ...before]);
      change.current({ assetId });
    } catch (error) {
      // Without this check, the late failure of an overtaken upload would show up as a problem of
      // the newer one.
      if (upload === newest.current) setProblem(failureOf(error));
    }
  };
  // An empty selection leaves file undefined and starts nothing. The upload catches its own
  // errors, so its promise can be dropped here.
  const picker = useFilePicker(([file]) => file && void uploadTrackCompositeLayerImage(file));
  return (
    <>
      <div className="tracking-row">
        <SettingsSelect
          label="图片"
          value={layer.assetId ?? ''}
          options={[{ value: '', label: '选择图片', disabled: true }, ...options]}
          disabled={disabled}
          actionUiId="canvas.video-tool.track-composite.image"
          onChange={(assetId) => onChange({ assetId })}
        />
        <IconButton
          icon={Upload}
          label="上传图片"
          disabled={disabled}
          onClick={() => picker.pickOne(PICTURES.join(','))}
        />
        {picker.input}
      </div>
      {problem && (
        <p className="tracking-problem" role="alert">
          {t(problem)}
        </p>
      )}
    </>
  );
}
