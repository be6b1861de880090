/*
 * Draws the form for the watermark of an image or a video and keeps no state of its own. The
 * settings are normalized only for showing; a change is merged into the settings as they came in
 * and handed to the parent, which must pass them back for the form to follow. The layout, a place
 * set by hand and the shadow decide which controls appear.
 */
import { isFiniteNumber, type JsonObject, textOf } from '../../../../config/contracts/json-values.ts';
import {
  normalizeImageWatermarkSettings,
  normalizeVideoWatermarkSettings,
  USUAL_IMAGE_WATERMARK,
} from '../../../../config/contracts/media/watermark.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { TextField } from '../../../ui/controls/field.tsx';
import { ColourField } from '../../../ui/controls/inline-fields.tsx';
import { CanvasParameterSlider } from '../../../ui/controls/parameter-slider.tsx';
import { SegmentedChoice } from '../../../ui/controls/segmented-choice.tsx';
import { SettingsSelect } from '../../../ui/controls/select.tsx';
import { SettingsCheckbox } from '../../../ui/controls/switch.tsx';
import './watermark-settings-editor.css';

export interface WatermarkSettingsEditorProps {
  kind: 'image' | 'video';
  /**
   * As stored, not normalized. Keys that this form doesn't know are kept through every change.
   */
  settings: JsonObject;
  disabled?: boolean;
  /**
   * Receives the complete settings, not only the key that changed.
   */
  onChange: (settings: JsonObject) => void;
}

const LONGEST_TEXT = 120;
/**
 * The values are what gets stored. Images name generic families and videos name actual fonts, so a
 * value from one list isn't found in the other.
 */
const FONTS = {
  image: [
    { value: 'sans', label: '无衬线体' },
    { value: 'serif', label: '衬线体' },
    { value: 'mono', label: '等宽体' },
  ],
  video: [
    { value: 'Inter', label: 'Inter' },
    { value: 'Arial', label: '无衬线体' },
    { value: 'Times New Roman', label: '衬线体' },
    { value: 'Courier New', label: '等宽体' },
  ],
};
/**
 * Text, as the select needs it. An image stores the choice as this text, a video as a number.
 */
const WEIGHTS = [
  { value: '400', label: '常规' },
  { value: '700', label: '粗体' },
];
/**
 * Any stored weight is shown as one of the two choices: 500 appears as 400, and 650 as 700. The
 * stored weight stays until the user picks another.
 */
const BOLD = 600;
const LAYOUTS = [
  { value: 'single', label: '单个' },
  { value: 'tile', label: '平铺' },
] as const;
/**
 * The first letter is the row (top, middle, bottom) and the second the column (left, centre,
 * right), listed row by row.
 */
const POSITIONS = [
  ['tl', '左上'] as const,
  ['tc', '上方居中'] as const,
  ['tr', '右上'] as const,
  ['ml', '左侧居中'] as const,
  ['mc', '正中'] as const,
  ['mr', '右侧居中'] as const,
  ['bl', '左下'] as const,
  ['bc', '下方居中'] as const,
  ['br', '右下'] as const,
];

/** The text that is laid over a picture or film, and how it looks. */
export function WatermarkSettingsEditor({
  kind,
  settings,
  disabled,
  onChange,
}: WatermarkSettingsEditorProps) {
  const t = useTranslate();
  const normalize = kind === 'image' ? normalizeImageWatermarkSettings : normalizeVideoWatermarkSettings;
  // For display only. Controls read from here but never write it back.
  const shown = normalize(settings);
  // Builds on `settings` rather than `shown`, so that whatever normalizing added or altered isn't
  // saved along with an unrelated change.
  const set = (patch: JsonObject) => onChange({ ...settings, ...patch });
  // `usual` only fills in what is displayed when the setting has no finite number; nothing is
  // stored until the slider moves. The unit, too, is only shown: an opacity of 80 reads "80%" and
  // is stored as 80.
  const slider = (label: string, key: string, min: number, max: number, usual: number, unit = '') => (
    <CanvasParameterSlider
      inline
      editableValue
      label={label}
      value={numberOf(shown[key], usual)}
      formatValue={(value) => `${value}${unit}`}
      min={min}
      max={max}
      disabled={disabled}
      onChange={(value) => set({ [key]: value })}
    />
  );
  const fonts = FONTS[kind];
  const font = textOf(shown.watermarkFont);
  // A font outside the list is added to the options under its own name, so the select can still
  // show it and the user doesn't lose it by opening the form.
  const isKnown = fonts.some(({ value }) => value === font);
  // Tiles cover the whole medium, so the spacing between them takes the place of the nine
  // positions and the margin.
  const isTiled = shown.watermarkLayout === 'tile';
  // A horizontal coordinate alone marks a place set by hand. Then none of the nine is checked and
  // the margin is hidden; picking one of them drops both coordinates. Without coordinates or a
  // stored position, the bottom right is checked.
  const isFree = shown.watermarkX !== undefined;
  return (
    <div className="watermark-editor">
      <TextField
        label="水印文字"
        value={textOf(shown.watermarkText)}
        maxLength={LONGEST_TEXT}
        placeholder={kind === 'image' ? USUAL_IMAGE_WATERMARK : undefined}
        disabled={disabled}
        actionId={`canvas.${kind}-tool.watermark.text`}
        onValueChange={(watermarkText) => set({ watermarkText })}
      />
      <div className="watermark-editor-pair">
        <SettingsSelect
          label="字体"
          value={font}
          options={isKnown ? fonts : [...fonts, { value: font, label: font }]}
          disabled={disabled}
          onChange={(watermarkFont) => set({ watermarkFont })}
        />
        <SettingsSelect
          label="字重"
          value={Number(shown.watermarkWeight) >= BOLD ? '700' : '400'}
          options={WEIGHTS}
          disabled={disabled}
          onChange={(weight) => set({ watermarkWeight: kind === 'image' ? weight : Number(weight) })}
        />
      </div>
      <ColourField
        label="颜色"
        value={textOf(shown.watermarkColor)}
        disabled={disabled}
        onInput={(watermarkColor) => set({ watermarkColor })}
      />
      {slider('文字大小', 'watermarkSize', 8, 240, 48)}
      {slider('不透明度', 'watermarkOpacity', 0, 100, 100, '%')}
      {slider('旋转角度', 'watermarkRotation', -180, 180, 0, '°')}
      <SegmentedChoice
        label="排列"
        items={LAYOUTS}
        value={isTiled ? 'tile' : 'single'}
        disabled={disabled}
        onChange={(watermarkLayout) => set({ watermarkLayout })}
      />
      {isTiled ? (
        slider('间距', 'watermarkSpacing', 40, 400, 120)
      ) : (
        <>
          <div className="watermark-editor-positions" role="radiogroup" aria-label={t('位置')}>
            {POSITIONS.map(([value, label]) => (
              // biome-ignore lint/a11y/useSemanticElements: the places are drawn, not named
              <button
                key={value}
                type="button"
                role="radio"
                aria-checked={!isFree && (shown.watermarkPosition ?? 'br') === value}
                aria-label={t(label)}
                data-hover-label={t(label)}
                disabled={disabled}
                onClick={() => onChange(withoutFreePlace({ ...settings, watermarkPosition: value }))}
              />
            ))}
          </div>
          {!isFree && slider('边距', 'watermarkPadding', 0, 400, 28)}
        </>
      )}
      <SettingsCheckbox
        label="加阴影"
        checked={shown.watermarkShadow === true}
        disabled={disabled}
        onChange={(watermarkShadow) => set({ watermarkShadow })}
      />
      {shown.watermarkShadow === true && slider('阴影模糊', 'watermarkShadowBlur', 0, 20, 6)}
    </div>
  );
}

const numberOf = (value: unknown, usual: number): number => {
  // The fallback goes in before the conversion, because `Number(null)` would be 0 and pass as a
  // real value. Text such as '24' becomes 24, while 'abc' becomes NaN and gives `usual`.
  const number = Number(value ?? usual);
  return isFiniteNumber(number) ? number : usual;
};

/** A place that was chosen by hand would go before the one of the nine. */
const withoutFreePlace = ({ watermarkX: _, watermarkY: __, ...settings }: JsonObject): JsonObject => settings;
