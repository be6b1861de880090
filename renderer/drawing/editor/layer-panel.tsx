/*
 * Shows the fields of the selected layer as it stands at the current time, and turns each input
 * into a change of the scene. Two kinds of change are kept apart: name, size and what belongs to
 * the type go through withLayerPatch for the layer as a whole, while position, rotation, scale,
 * opacity and easing go through withValuesAt for this moment. Both are handed to the editing prop
 * as functions of the scene before, and the fields show the result once a new scene comes in.
 */
import { Diamond } from 'lucide-react';
import {
  DRAWING_EASING_OPTIONS,
  DRAWING_SCENE_LIMITS,
  type DrawingEasing,
  type DrawingFrameLayer,
  type DrawingScene,
  drawingFrame,
} from '../../../config/contracts/drawingAnimation.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { ImageSourceOption } from '../../media/connected-input-index.ts';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { ColourField, NumberField } from '../../ui/controls/inline-fields.tsx';
import { CanvasParameterSlider } from '../../ui/controls/parameter-slider.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { SettingsCheckbox } from '../../ui/controls/switch.tsx';
import { keyframeAt, type LayerPatch, withLayerPatch, withoutKeyframe, withValuesAt } from './scene-edits.ts';
import { roomForText } from './text-room.ts';
import type { SceneEditing } from './use-scene-editing.ts';

/**
 * The numeric limits are pairs, least value first, shared with the contract so that the fields
 * offer no range of their own.
 */
const { maxName, layerWidth, layerHeight, strokeWidth } = DRAWING_SCENE_LIMITS;
/**
 * Used with both signs: X runs from -3840 to 3840 and Y from -2160 to 2160, so a layer can be put
 * outside the picture and moved in.
 */
const FAR = { x: 3840, y: 2160 };
const MAX_TEXT = 500;

export interface LayerPanelProps {
  scene: DrawingScene;
  time: number;
  selected: string;
  pictures: readonly ImageSourceOption[];
  disabled: boolean;
  editing: SceneEditing;
}

/** What the chosen layer is, and where it stands now. */
export function LayerPanel({ scene, time, selected, pictures, disabled, editing }: LayerPanelProps) {
  const t = useTranslate();
  // Looked up in the frame, not in scene.layers, so that the fields show the values of this
  // moment, also between keyframes. Nothing is found when no layer is selected or the selected one
  // is gone.
  const layer = drawingFrame(scene, time).find(({ id }) => id === selected);
  if (!layer) {
    // The hint depends on why there is no layer to show: an empty scene asks for a first stroke,
    // any other for a selection.
    return (
      <p className="drawing-editor-hint">
        {t(
          scene.layers.length === 0
            ? '用左侧的工具画下第一笔，或添加图形与文字。'
            : '选中一个图层，在这里调整它。',
        )}
      </p>
    );
  }
  // Changes the layer for its whole length, whatever the time. It works on the scene it is handed
  // and not on the one drawn here, so inputs that follow each other quickly do not overwrite one
  // another.
  const set = (patch: LayerPatch) => editing.preview((before) => withLayerPatch(before, layer.id, patch));
  // Changes the layer at the current time only. Fields that belong to a moment must use this and
  // not `set`, or the change would not be tied to a keyframe.
  const pose = (values: Parameters<typeof withValuesAt>[3]) =>
    editing.preview((before) => withValuesAt(before, layer.id, time, values));
  // Undefined when the layer has no keyframe at this time; the easing then reads 'linear'. The
  // button for removal needs a keyframe later than 0, so the one at the start cannot be taken away
  // here. Removal and easing are single choices and go through editing.apply, the other fields
  // through editing.preview.
  const keyframe = keyframeAt(layer, time);
  const shared = { disabled };
  return (
    <>
      <section>
        <TextField
          label="名称"
          maxLength={maxName}
          value={t(layer.name)}
          disabled={disabled}
          onValueChange={(name) => set({ name })}
        />
        <OwnFields layer={layer} pictures={pictures} disabled={disabled} set={set} />
        <div className="drawing-pair">
          <NumberField
            {...shared}
            label="宽"
            value={layer.width}
            min={layerWidth[0]}
            max={layerWidth[1]}
            onInput={(width) => set({ width })}
          />
          <NumberField
            {...shared}
            label="高"
            value={layer.height}
            min={layerHeight[0]}
            max={layerHeight[1]}
            onInput={(height) => set({ height })}
          />
        </div>
      </section>
      <section>
        <header>
          <h4>{t('此刻')}</h4>
          {keyframe && keyframe.time > 0 && (
            <Button
              look="quiet"
              size="s"
              icon={Diamond}
              disabled={disabled}
              onClick={() => editing.apply((before) => withoutKeyframe(before, layer.id, time))}
            >
              {t('移除关键帧')}
            </Button>
          )}
        </header>
        <div className="drawing-pair">
          <NumberField
            {...shared}
            label="X"
            value={layer.x}
            min={-FAR.x}
            max={FAR.x}
            onInput={(x) => pose({ x })}
          />
          <NumberField
            {...shared}
            label="Y"
            value={layer.y}
            min={-FAR.y}
            max={FAR.y}
            onInput={(y) => pose({ y })}
          />
        </div>
        <NumberField
          {...shared}
          label="旋转"
          value={layer.rotation}
          min={-3600}
          max={3600}
          onInput={(rotation) => pose({ rotation })}
        />
        <CanvasParameterSlider
          {...shared}
          label="缩放"
          editableValue
          value={layer.scale}
          min={0.05}
          max={4}
          step={0.05}
          onChange={(scale) => pose({ scale })}
        />
        <CanvasParameterSlider
          {...shared}
          label="不透明度"
          editableValue
          value={layer.opacity}
          min={0}
          max={1}
          step={0.01}
          onChange={(opacity) => pose({ opacity })}
        />
        <div className="drawing-row">
          <span>{t('到下一关键帧')}</span>
          <SettingsSelect
            label="缓动"
            value={keyframe?.easing ?? 'linear'}
            options={DRAWING_EASING_OPTIONS}
            disabled={disabled}
            onChange={(easing) =>
              editing.apply((before) =>
                withValuesAt(before, layer.id, time, { easing: easing as DrawingEasing }),
              )
            }
          />
        </div>
      </section>
    </>
  );
}

interface OwnFieldsProps {
  layer: DrawingFrameLayer;
  pictures: readonly ImageSourceOption[];
  disabled: boolean;
  /**
   * Takes a patch for the whole layer, so nothing in these fields depends on the time.
   */
  set: (patch: LayerPatch) => void;
}

/** What only this type of layer has. */
function OwnFields({ layer, pictures, disabled, set }: OwnFieldsProps) {
  // Built once for text, path and the plain shapes; an image leaves it out.
  const colour = (
    <ColourField label="颜色" value={layer.color} disabled={disabled} onInput={(color) => set({ color })} />
  );
  if (layer.type === 'text') {
    // Text and font size decide how much room the layer needs. The patch is laid over the layer
    // before measuring, so the room fits the new text and not the old, and both go into one
    // change. The measured values are spread last and win over the patch.
    const write = (patch: { text?: string; fontSize?: number }) =>
      set({ ...patch, ...roomForText({ ...layer, ...patch }) });
    return (
      <>
        <TextField
          label="文字"
          actionId="canvas.drawing.text"
          maxLength={MAX_TEXT}
          value={layer.text}
          disabled={disabled}
          onValueChange={(text) => write({ text })}
        />
        {colour}
        <CanvasParameterSlider
          label="字号"
          editableValue
          value={layer.fontSize}
          min={8}
          max={240}
          disabled={disabled}
          onChange={(fontSize) => write({ fontSize })}
        />
      </>
    );
  }
  // The fill may be absent, so it is compared with true. While it is on, the line width cannot be
  // changed, but its value stays in the layer for when the fill is taken off.
  if (layer.type === 'path') {
    return (
      <>
        {colour}
        <CanvasParameterSlider
          label="线宽"
          editableValue
          value={layer.strokeWidth}
          min={strokeWidth[0]}
          max={strokeWidth[1]}
          disabled={disabled || layer.fill === true}
          onChange={(width) => set({ strokeWidth: width })}
        />
        <SettingsCheckbox
          label="填充"
          checked={layer.fill === true}
          disabled={disabled}
          onChange={(fill) => set({ fill })}
        />
      </>
    );
  }
  // Types without fields of their own, such as the rectangle, end here with the colour alone.
  if (layer.type !== 'image') return colour;
  // The layer may show a picture that is not among those of the canvas. It is then put first under
  // a general label, as the select would otherwise have no option for its value: asset c with
  // pictures a and b gives c, a, b.
  const known = pictures.some(({ assetId }) => assetId === layer.assetId);
  const options = pictures.map(({ assetId, label }) => ({ value: assetId!, label }));
  return (
    <SettingsSelect
      label="图片"
      value={layer.assetId}
      options={known ? options : [{ value: layer.assetId, label: '当前图片' }, ...options]}
      disabled={disabled}
      onChange={(assetId) => set({ assetId })}
    />
  );
}
