// The settings of the video tools that run on this machine, as `nativeVideoActionSettings.json` declares them, and the
// rules that tie some of them together.
import { failure } from '../failure.ts';
import { isNonBlank, isObject, type JsonObject, objectOf } from '../json-values.ts';
import { audioTranscriptionSettings } from './audio-transcription.ts';
import {
  imageAnnotationSelectionSchema,
  normalizeImageAnnotationSelection,
} from './image-processing/annotation-selection.ts';
import table from './nativeVideoActionSettings.json' with { type: 'json' };
import {
  type NativeActionDeclaration,
  normalizeSettingControls,
  projectSettingControls,
  type SettingControl,
  settingControlsSchema,
} from './setting-controls.ts';

/**
 * The cast is for the compiler alone; nothing compares the JSON with the declared type at run
 * time.
 */
const ACTIONS = table.actions as unknown as Readonly<Record<string, NativeActionDeclaration>>;
const INVALID = 'NATIVE_VIDEO_ACTION_SETTINGS_INVALID';
const SUBTITLES = 'video.subtitle-generate';
const ERASING = 'video.erase-subtitle';
const SELECTION = 'annotationSelection';
const MODEL_REPAIR_FIELDS = ['prompt', 'repairEngine', 'annotationAtSec', 'annotationTrackingMode'];

/**
 * Looks at own keys only, so an id such as "constructor" finds no declaration instead of an
 * inherited member.
 */
export function nativeVideoActionSettingsDefinition(id: string): NativeActionDeclaration | undefined {
  return Object.hasOwn(ACTIONS, id) ? ACTIONS[id] : undefined;
}

/** What no tool declares is not judged here. */
export function normalizeNativeVideoActionSettings(id: string, settings: unknown = {}): JsonObject {
  const declaration = nativeVideoActionSettingsDefinition(id);
  if (!declaration) return objectOf(settings);
  const report = reporter(id);
  if (!isObject(settings)) throw report('settings');
  const { [SELECTION]: selection, ...others } = settings;
  // The selection has rules of its own and is checked apart from the simple controls. If the tool
  // declares none, the settings go in whole, so that a stray selection is reported as a foreign
  // field.
  const simple = simpleControls(declaration);
  const takesSelection = simple.length < declaration.controls.length;
  const normalized = normalizeSettingControls(simple, takesSelection ? others : settings, report);
  if (id === SUBTITLES) requireSubtitleOutput(normalized, report);
  if (selection !== undefined) normalized[SELECTION] = normalizeImageAnnotationSelection(selection);
  // Must follow the line that puts the selection back, because this check reads it from the
  // normalized settings.
  requireRepair(normalized, report);
  const isModelRepair = normalized.repairEngine === 'model' && selection !== undefined;
  // Looks at the settings as given, not at the normalized ones: a default that was filled in does
  // not count as given. Without an eraseMode in the input nothing is required here. A model repair
  // with a selection is let off, since the selection takes the place of the required fields.
  const missing = requiredFields(declaration, settings.eraseMode).find(
    (field) => settings[field] === undefined,
  );
  if (!isModelRepair && missing !== undefined) throw report(missing);
  requireRegionAndTime(normalized, report);
  return normalized;
}

/** For the state of an editor: what belongs to another way of repairing is left out, what is missing gets its default. */
export function projectNativeVideoActionSettings(id: string, settings: unknown): unknown {
  // Reduces the settings to declared fields, then fits them to the chosen way of repairing, and at
  // last runs the strict check. It can therefore still throw, for instance when a kept value is
  // out of range.
  const declaration = nativeVideoActionSettingsDefinition(id);
  if (!declaration) return settings;
  if (!isObject(settings)) throw reporter(id)('settings');
  const simple = simpleControls(declaration);
  const projected = projectSettingControls(simple, settings);
  // Both values must stand in the settings themselves, as defaults are not filled in yet.
  // Otherwise the model's fields are deleted, because the strict check refuses them without the
  // model.
  if (projected.repairEngine === 'model' && projected.eraseMode === 'inpaint') {
    if (settings[SELECTION] !== undefined) projected[SELECTION] = settings[SELECTION];
  } else {
    for (const field of MODEL_REPAIR_FIELDS) delete projected[field];
  }
  // The strict check wants these fields given, so their defaults are written out beforehand. A
  // null is replaced as well; a field without a default stays undefined.
  for (const field of requiredFields(declaration, projected.eraseMode)) {
    projected[field] ??= simple.find((control) => control.id === field)?.default;
  }
  return normalizeNativeVideoActionSettings(id, projected);
}

/**
 * Unlike the two functions above, this one throws for an unknown id, as there is no schema to
 * give.
 */
export function nativeVideoActionSettingsSchema(id: string): JsonObject {
  const declaration = nativeVideoActionSettingsDefinition(id);
  if (!declaration) throw reporter(id)('settings');
  const controls = simpleControls(declaration);
  const schema = settingControlsSchema({ ...declaration, controls });
  if (controls.length < declaration.controls.length) {
    schema.properties[SELECTION] = imageAnnotationSelectionSchema();
  }
  if (id === SUBTITLES) return { ...schema, allOf: [attachmentRule()] };
  return declaration.requiredByMode ? { ...schema, ...repairRules(id, declaration) } : schema;
}

type Report = (field: string) => Error;

const reporter =
  (id: string): Report =>
  (field) =>
    failure(INVALID, {
      text: `${INVALID}:${id}:${field}; use the declared action-specific settings schema`,
      field,
    });

const simpleControls = ({ controls }: NativeActionDeclaration): readonly SettingControl[] =>
  controls.filter(({ contract }) => contract !== 'image-annotation-selection');

/**
 * A mode that is no string, or that the declaration does not list, requires nothing.
 */
function requiredFields({ requiredByMode = {} }: NativeActionDeclaration, mode: unknown): readonly string[] {
  return typeof mode === 'string' && Object.hasOwn(requiredByMode, mode) ? (requiredByMode[mode] ?? []) : [];
}

/**
 * Recognizer and language are checked together only when no subtitle asset is given; the result of
 * that call is not used. An attachment needs both an asset and the render mode "burn".
 */
function requireSubtitleOutput(settings: JsonObject, report: Report): void {
  const { language, recognizer, subtitleAssetId, subtitleOutput, subtitleRenderMode } = settings;
  if (recognizer !== undefined && subtitleAssetId === undefined) {
    audioTranscriptionSettings({ language, recognizer });
  }
  const canAttach = subtitleAssetId !== undefined && subtitleRenderMode === 'burn';
  if (subtitleOutput === 'attachment' && !canAttach) throw report('subtitleOutput');
}

/**
 * The model works only with "inpaint" and a prompt that is not blank; either lack is reported as
 * "prompt". Conversely, a prompt, a selection or an annotation time without the model is reported
 * as "repairEngine", and a tracking mode under its own name.
 */
function requireRepair(settings: JsonObject, report: Report): void {
  const { repairEngine, eraseMode, prompt, annotationAtSec, annotationTrackingMode } = settings;
  const byModel = repairEngine === 'model';
  if (byModel && (eraseMode !== 'inpaint' || !isNonBlank(prompt))) throw report('prompt');
  const needsModel = [prompt, settings[SELECTION], annotationAtSec].some((field) => field !== undefined);
  if (!byModel && needsModel) throw report('repairEngine');
  if (!byModel && annotationTrackingMode !== undefined) throw report('annotationTrackingMode');
}

/**
 * Position and size are measured against 100: x 60 with width 40 just fits, with width 50 it gives
 * 110 and is refused. A missing number makes the sum NaN, which is never above 100, so an absent
 * rectangle passes. The times come both or not at all, and the end must lie after the start.
 */
function requireRegionAndTime(settings: JsonObject, report: Report): void {
  const { eraseStartTime: start, eraseEndTime: end } = settings;
  const across = Number(settings.eraseRegionX) + Number(settings.eraseRegionWidth);
  const down = Number(settings.eraseRegionY) + Number(settings.eraseRegionHeight);
  if (across > 100 || down > 100) throw report('repair rectangle');
  if (start === undefined && end === undefined) return;
  if (start === undefined || end === undefined || Number(end) <= Number(start)) {
    throw report('repair time range');
  }
}

/**
 * The "required" in the condition matters: without it, settings that lack subtitleOutput would
 * meet the condition too, and an asset would be demanded of them.
 */
const attachmentRule = (): JsonObject => ({
  if: { properties: { subtitleOutput: { const: 'attachment' } }, required: ['subtitleOutput'] },
  // biome-ignore lint/suspicious/noThenProperty: a word of JSON Schema.
  then: { properties: { subtitleRenderMode: { const: 'burn' } }, required: ['subtitleAssetId'] },
});

function repairRules(id: string, { controls, requiredByMode = {} }: NativeActionDeclaration): JsonObject {
  const byModel = { eraseMode: { const: 'inpaint' }, repairEngine: { const: 'model' } };
  const required = ['eraseMode', 'repairEngine', 'prompt'];
  const modes = controls.find((control) => control.id === 'eraseMode')?.choices ?? [];
  // Modes with no entry in requiredByMode. Choice values need not be strings, hence the conversion
  // before the lookup.
  const freeModes = modes
    .map(({ value }) => value)
    .filter((mode) => !Object.hasOwn(requiredByMode, `${mode}`));
  const tracking = {
    if: { required: ['annotationTrackingMode'] },
    // biome-ignore lint/suspicious/noThenProperty: a word of JSON Schema.
    then: { properties: byModel, required },
  };
  const branches = Object.entries(requiredByMode).map(([mode, fields]) => ({
    properties: { eraseMode: { const: mode } },
    required: ['eraseMode', ...fields],
  }));
  // One of the alternatives must hold: a model repair with a selection, offered for one tool only,
  // a listed mode with its fields, or a free mode. The last does not require eraseMode, so
  // settings without it pass there.
  return {
    allOf: [tracking],
    anyOf: [
      ...(id === ERASING ? [{ properties: byModel, required: [...required, SELECTION] }] : []),
      ...branches,
      { properties: { eraseMode: { enum: freeModes } } },
    ],
  };
}
