/*
 * Edits the shots of a storyboard one cell at a time: its description, shot size and camera
 * angles. The plan is derived from the settings on each render, and the only state is the key of
 * the chosen cell. An edit goes through `change`, which puts the patch into the shot at that row
 * and column and hands whole settings to `onChange`.
 */
import { useState } from 'react';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { storyboardConfiguration } from '../../../media-actions/storyboard/storyboard-grid.ts';
import {
  type StoryboardShot,
  storyboardShotPlan,
  updateStoryboardShot,
} from '../../../media-actions/storyboard/storyboard-shots.ts';
import { TextArea } from '../../../ui/controls/field.tsx';
import { SegmentedChoice } from '../../../ui/controls/segmented-choice.tsx';
import { SpatialAnglePad } from '../handles/spatial-angle-pad.tsx';
import { ToolSelect } from './tool-select.tsx';

export interface StoryboardShotFieldsProps {
  settings: JsonObject;
  disabled: boolean;
  onChange: (settings: JsonObject) => void;
}

const { shotSizes, descriptionMaximumLength, suggestedShots } = storyboardConfiguration;
/**
 * A description equal to one of these is shown translated. Once a single character differs, it
 * counts as the user's own text and is shown untouched.
 */
const SUGGESTED = suggestedShots.map(({ description }) => description);

/** The camera and the words of one cell at a time. */
export function StoryboardShotFields({ settings, disabled, onChange }: StoryboardShotFieldsProps) {
  const t = useTranslate();
  // Row first, then column, both counted from 1; the options of the select build their values in
  // the same way.
  const [chosen, setChosen] = useState('1:1');
  const shots = plannedShots(settings);
  // The chosen cell may be gone after the grid shrinks. With '3:2' chosen and two rows left, the
  // first shot is shown; `chosen` itself stays, so the third row comes back selected if the grid
  // grows again.
  const shot = shots.find(({ row, column }) => `${row}:${column}` === chosen) ?? shots[0];
  // An empty plan leaves nothing to edit. The return has to stay below the hooks.
  if (!shot) return null;
  const { row, column } = shot;
  const change = (patch: JsonObject) => onChange({ ...updateStoryboardShot(settings, row, column, patch) });
  return (
    <div className="image-tool-group">
      <ToolSelect
        label="镜头"
        value={`${row}:${column}`}
        options={shots.map((each) => ({
          value: `${each.row}:${each.column}`,
          label: t('第 {row} 行 · 第 {column} 列', { row: each.row, column: each.column }),
        }))}
        disabled={disabled}
        onChange={setChosen}
      />
      <TextArea
        label="镜头说明"
        rows={3}
        maxLength={descriptionMaximumLength}
        // What the user wrote stays as it is.
        value={SUGGESTED.includes(shot.description) ? t(shot.description) : shot.description}
        disabled={disabled}
        onValueChange={(description) => change({ description })}
      />
      <SegmentedChoice
        label="景别"
        value={shot.shotSize}
        items={shotSizes}
        disabled={disabled}
        onChange={(shotSize) => change({ shotSize })}
      />
      <SpatialAnglePad
        label="机位"
        horizontal={shot.angle}
        vertical={shot.verticalAngle}
        disabled={disabled}
        onChange={(angle, verticalAngle) => change(withinPad(angle, verticalAngle))}
      />
    </div>
  );
}

/**
 * Holds angles at the ends and doesn't wrap them: 200 becomes 180, not -160, and a vertical 95
 * becomes 90.
 */
export const withinPad = (angle: number, verticalAngle: number) => ({
  angle: Math.min(180, Math.max(-180, angle)),
  verticalAngle: Math.min(90, Math.max(-90, verticalAngle)),
});

/** None while the grid can't be read. */
export function plannedShots(settings: JsonObject): readonly StoryboardShot[] {
  // The plan throws for settings it can't read; an empty list lets callers go on without a check
  // of their own.
  try {
    return storyboardShotPlan(settings);
  } catch {
    return [];
  }
}
