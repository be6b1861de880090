// Turns the settings of an image tool into the one record by which it is checked, run, stored and compared. It is compared
// as text: equal settings give the same fields in the same order. Nothing is repaired; the first fault is told.
import { isObject, type JsonObject } from '../../json-values.ts';
import { utf8LengthExceeds } from '../../values/utf8-length.ts';
import { imageAnnotationGuidanceColor, selectionFields } from './annotation-selection.ts';
import { refused } from './checks.ts';
import { foregroundFields, percentBox } from './foreground.ts';
import { outpaintFields } from './outpaint.ts';
import { panoramaFields } from './panorama.ts';
import { eraseFields } from './strokes.ts';
import { IMAGE_PROCESSING } from './table.ts';

export type ImageProcessingRecipe = JsonObject & { version: number; operation: string };

/** What each action adds to the version and the operation. */
const FIELDS: Readonly<Record<string, (settings: JsonObject) => JsonObject>> = {
  'image.remove-bg': (settings) => ({ ...foregroundFields(settings), ...edgeField(settings) }),
  'image.layers': layerFields,
  'image.erase': eraseOrPreset,
  'image.outpaint': (settings) => ({ ...outpaintFields(settings) }),
  'image.outpaint-reference': (settings) => ({ ...outpaintFields(settings) }),
  'image.outpaint-composite': (settings) => ({ ...outpaintFields(settings) }),
  'image.annotation-reference': (settings) => {
    // A prompt of blanks counts as none. Only this stage insists on words; the composite and the
    // preview take the same fields without them.
    if (typeof settings.prompt !== 'string' || !settings.prompt.trim()) {
      throw refused('region_words_required');
    }
    return markedFields(settings);
  },
  'image.annotation-composite': markedFields,
  'image.annotation-selection-preview': markedFields,
  'image.panorama-repair': panoramaFields,
};

/** These hand the words on to a model. */
const WITH_PROMPT: readonly string[] = [
  'image.annotation-reference',
  'image.annotation-composite',
  'image.annotation-selection-preview',
  'image.outpaint-reference',
  'image.outpaint-composite',
];

export function imageProcessingAction(id: string): { readonly operation: string } | undefined {
  // Without the check for an own key, an id such as "toString" would find an inherited function
  // and pass for an action.
  return Object.hasOwn(IMAGE_PROCESSING.actions, id) ? IMAGE_PROCESSING.actions[id] : undefined;
}

/** Fields that the operation doesn't use are left out: a recipe is valid settings for the next stage of its edit. */
export function normalizeImageProcessingSettings(id: string, settings: unknown = {}): ImageProcessingRecipe {
  const action = imageProcessingAction(id);
  if (!action) throw refused('picture_action_unknown');
  if (!isObject(settings)) throw refused('picture_settings_invalid');
  // Measured on the whole settings before any tool reads them, so that oversized input is refused
  // before its strokes or points are walked.
  if (utf8LengthExceeds(JSON.stringify(settings), IMAGE_PROCESSING.maximumRecipeBytes)) {
    throw refused('picture_settings_too_large');
  }
  // The layer mode is checked for this id only, and before the fields are built: layerFields
  // relies on it.
  const splitsElements = id === 'image.layers' && requireLayerMode(settings) === 'elements';
  // Words are refused unless the tool hands them on or splits a picture into named elements.
  if (!splitsElements && !WITH_PROMPT.includes(id)) requireNoPrompt(settings);
  // An action of the table without a row in FIELDS is no error; plainFields then gives what its
  // operation needs.
  const fields = Object.hasOwn(FIELDS, id) ? FIELDS[id]?.(settings) : undefined;
  const { version } = IMAGE_PROCESSING;
  // The fields come last so that their own operation wins: "image.layers" by elements becomes
  // "element-layers", and an erase preset becomes "remove-background". An overwritten key keeps
  // its place, so the operation still stands second in the text.
  return { version, operation: action.operation, ...(fields ?? plainFields(action.operation, settings)) };
}

const plainFields = (operation: string, settings: JsonObject): JsonObject =>
  operation === 'remove-background' ? edgeField(settings) : {};

function requireLayerMode(settings: JsonObject): string {
  const { layerMode = 'foreground-background', prompt } = settings;
  if (layerMode !== 'elements' && layerMode !== 'foreground-background') throw refused('layer_mode_unknown');
  // Mask settings are left unchecked here, since foregroundFields reads them for this mode.
  if (layerMode === 'foreground-background') return layerMode;
  if (prompt !== undefined && typeof prompt !== 'string') throw refused('layer_words_invalid');
  const { foregroundCorrections, foregroundSelection, foregroundRefine, foregroundModelId } = settings;
  // Tested for truth, not presence: foregroundRefine: false may stay beside "elements", while true
  // is refused.
  if (foregroundCorrections || foregroundSelection || foregroundRefine || foregroundModelId) {
    throw refused('layer_elements_with_mask');
  }
  return layerMode;
}

function requireNoPrompt({ prompt }: JsonObject): void {
  // A missing or blank prompt passes, so a form may send its empty text field. Anything that is
  // not a string is refused, null too.
  if (prompt !== undefined && (typeof prompt !== 'string' || prompt.trim())) {
    throw refused('picture_tool_takes_no_words');
  }
}

/**
 * Has to stay a function declaration, like eraseOrPreset and markedFields: FIELDS names them while
 * the module loads, before a const further down would have its value.
 */
function layerFields(settings: JsonObject): JsonObject {
  if (settings.layerMode !== 'elements') return foregroundFields(settings);
  // requireLayerMode has let through only a string or undefined. Trimming makes " 猫 " and "猫" the
  // same recipe.
  const prompt = String(settings.prompt ?? '').trim();
  const { elementRegion, includeElementBackground } = settings;
  const region = elementRegion === undefined ? {} : { elementRegion: percentBox(elementRegion) };
  // Checked even if it is dropped below, so that a wrong type is told with or without a prompt.
  if (includeElementBackground !== undefined && typeof includeElementBackground !== 'boolean') {
    throw refused('layer_background_switch_invalid');
  }
  // Without a prompt the switch is left out, and settings that differ only in it give equal texts.
  const background = prompt && includeElementBackground !== undefined ? { includeElementBackground } : {};
  return {
    operation: 'element-layers',
    layerMode: 'elements',
    prompt,
    ...region,
    ...background,
    ...foregroundFields(settings),
  };
}

function eraseOrPreset(settings: JsonObject): JsonObject {
  const { erasePreset = 'none' } = settings;
  // Returns before the strokes are read: the preset needs none, and any that are given don't enter
  // the recipe.
  if (erasePreset === 'remove-background') return { operation: 'remove-background' };
  if (erasePreset !== 'none') throw refused('erase_preset_unknown');
  return { ...eraseFields(settings) };
}

function markedFields(settings: JsonObject): JsonObject {
  return { ...selectionFields(settings), guidanceColor: imageAnnotationGuidanceColor };
}

/**
 * The default is written into the recipe, so leaving the edge out and choosing "clean" give the
 * same text.
 */
function edgeField({ removeBgEdge = 'clean' }: JsonObject): JsonObject {
  if (removeBgEdge !== 'clean' && removeBgEdge !== 'hair' && removeBgEdge !== 'keep-shadow') {
    throw refused('picture_edge_unknown');
  }
  return { removeBgEdge };
}
