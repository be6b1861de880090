// Models that are described part by part: boxes, balls and the like, never code.

import {
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../json-values.ts';
import {
  type CodeModelPart,
  type CodeModelTransform,
  type DirectorCodeModel,
  DirectorError,
  type DirectorScene,
  PRIMITIVES,
  type Vector,
} from './scene.ts';
import { isVector } from './scene-data.ts';

/**
 * A declaration may leave its format out, but a different value is reported. The compiled model
 * carries this string either way.
 */
export const CODE_MODEL_FORMAT = 'director-code-model.v1';

export interface CodeModelIssue {
  code: string;
  severity: 'error';
  sourceId: string;
  detail: string;
}

/**
 * Either a whole model or the full list of faults. A model with faults isn't handed on
 * half-usable.
 */
export type CompiledCodeModel =
  { kind: 'model'; model: DirectorCodeModel } | { kind: 'error'; issues: CodeModelIssue[] };

/**
 * A sixteenth part is reported and then cut off before the parts are checked, so it gets no issues
 * of its own.
 */
const MOST_PARTS = 15;
/**
 * Measured on the raw text before it is parsed, so an oversized text costs no parsing.
 */
const MOST_LETTERS = 100_000;
/**
 * Inclusive and applied to each measure: 100 passes, 100.5 doesn't.
 */
const LARGEST = 100;
const COLOR = /^#[0-9a-f]{6}$/i;
/** How many measures each takes: width, height and depth, or diameter and height. */
const MEASURES: Readonly<Record<string, number>> = {
  box: 3,
  sphere: 1,
  cylinder: 2,
  cone: 2,
  torus: 2,
  capsule: 2,
};
/**
 * Handed out by reference as the default position and rotation, so models that leave these out
 * share this one array. Writing into it in place would move all of them.
 */
const NOWHERE: Vector = [0, 0, 0];
const WHOLE: Vector = [1, 1, 1];

/** Checks a declaration, and fills in what it leaves out. */
export function compileCodeModel(given: unknown): CompiledCodeModel {
  const declared = objectOf(given);
  // An empty id counts as none. planCodeModel puts in a fresh id beforehand, so this fallback
  // serves callers that compile a declaration directly.
  const sourceId = textOf(declared.id) || 'model';
  const issues: CodeModelIssue[] = [];
  // Collects instead of throwing, so one pass gathers the faults of the model and its parts. Order
  // matters: requireCodeModel throws the first one.
  const report = (code: string, detail: string, id = sourceId) =>
    issues.push({ code, severity: 'error', sourceId: id, detail });
  // Undefined means left out and takes the default silently. A wrong value is reported and also
  // replaced by the default, so that the pass can go on; the issue then keeps the model from being
  // returned.
  const vector = (value: unknown, otherwise: Vector, name: string, id: string): Vector => {
    if (value === undefined) return otherwise;
    if (isVector(value)) return value;
    report('INVALID_TRANSFORM', `${name} must hold three finite numbers`, id);
    return otherwise;
  };
  // Serves the model as well as its parts, and the id decides whom the issue names.
  const transform = (value: JsonObject, id: string): CodeModelTransform => ({
    position: vector(value.position, NOWHERE, 'position', id),
    rotation: vector(value.rotation, NOWHERE, 'rotation', id),
    scale: vector(value.scale, WHOLE, 'scale', id),
  });

  // Builds the part even when it has faults, because the check for duplicate ids and the count of
  // parts need an entry for each.
  function part(value: unknown, index: number): CodeModelPart {
    const given = objectOf(value);
    // Numbered from 1 by position: a third part without an id becomes part_3, and clashes if
    // another part declares that id itself.
    const id = isNonEmptyText(given.id) ? given.id : `part_${index + 1}`;
    const primitive = given.primitive as CodeModelPart['primitive'];
    const dimensions = Array.isArray(given.dimensions) ? (given.dimensions as number[]) : [];
    // The measures are looked up just for a known primitive, hence the else. A cylinder with [1,
    // 2] passes, [1] is too short and [0, 2] fails on the zero. Measures beyond the needed count
    // are allowed but must keep the range too. A new primitive needs an entry in MEASURES as well:
    // comparing a length with undefined is false, so its count would go unchecked.
    if (!PRIMITIVES.includes(primitive))
      report('INVALID_PRIMITIVE', `primitive must be one of ${PRIMITIVES.join(', ')}`, id);
    else if (
      dimensions.length < MEASURES[primitive]! ||
      !dimensions.every((each) => isFiniteNumber(each) && each > 0 && each <= LARGEST)
    ) {
      report(
        'INVALID_DIMENSIONS',
        `${primitive} needs ${MEASURES[primitive]} dimensions above 0, at most ${LARGEST} m`,
        id,
      );
    }
    // These defaults replace undefined but not null, so an explicit null reaches the checks below.
    // The kind is passed on unchecked.
    const {
      color = '#94a3b8',
      roughness = 0.7,
      metalness = 0,
      opacity = 1,
      kind = 'standard',
    } = objectOf(given.material);
    const isShare = (share: unknown) => isFiniteNumber(share) && share >= 0 && share <= 1;
    // Six hex digits in either case are needed, so #FF8800 passes and the short form #f80 doesn't.
    if (!isText(color) || !COLOR.test(color) || ![roughness, metalness, opacity].every(isShare)) {
      report(
        'INVALID_MATERIAL',
        'material needs a #rrggbb color, and roughness, metalness and opacity from 0 to 1',
        id,
      );
    }
    // The position, rotation and scale may stand in a nested transform or on the part itself. When
    // the nested one is there it is used alone, and the two aren't merged. A part is visible
    // unless told false, but is a blockout just when told true.
    return {
      id,
      primitive,
      dimensions,
      material: { color, roughness, metalness, opacity, kind } as CodeModelPart['material'],
      transform: transform(objectOf(given.transform ?? given), id),
      visible: given.visible !== false,
      blockout: given.blockout === true,
      ...(given.provenance !== undefined && { provenance: given.provenance }),
    };
  }

  // Comes before the other checks so that this is the first issue, and thus the one
  // requireCodeModel throws, when the input is no object at all.
  if (!isObject(given)) report('INVALID_CODE_MODEL', 'object required');
  if (declared.format !== undefined && declared.format !== CODE_MODEL_FORMAT) {
    report('INVALID_FORMAT', `format must be ${CODE_MODEL_FORMAT}`);
  }
  const given_parts = listOf(declared.parts);
  if (given_parts.length < 1 || given_parts.length > MOST_PARTS) {
    report('INVALID_PART_COUNT', `a code model has 1 to ${MOST_PARTS} parts`);
  }
  const parts = given_parts.slice(0, MOST_PARTS).map(part);
  // A set drops repeats: the ids a, b, a leave a size of 2 against 3 parts.
  if (new Set(parts.map(({ id }) => id)).size < parts.length)
    report('DUPLICATE_PART_ID', 'part ids must differ');
  const uniformScale = declared.uniformScale ?? 1;
  if (!isFiniteNumber(uniformScale) || uniformScale <= 0)
    report('INVALID_TRANSFORM', 'uniformScale must be above 0');
  // The declared fields go first, so unknown ones survive while the checked ones below overwrite
  // them.
  const model = {
    ...declared,
    format: CODE_MODEL_FORMAT,
    id: sourceId,
    label: textOf(declared.label) || sourceId,
    ...transform(declared, sourceId),
    uniformScale: uniformScale as number,
    visible: declared.visible !== false,
    parts,
    partOverrides: objectOf(declared.partOverrides) as DirectorCodeModel['partOverrides'],
  };
  // Read after the model is built, since the transform call in it can still add issues.
  return issues.length > 0 ? { kind: 'error', issues } : { kind: 'model', model };
}

export function requireCodeModel(declared: unknown): DirectorCodeModel {
  const compiled = compileCodeModel(declared);
  if (compiled.kind === 'model') return compiled.model;
  // The cast holds because an error result has at least one issue. The rest of the list is dropped
  // here.
  const [{ code, sourceId, detail }] = compiled.issues as [CodeModelIssue];
  throw new DirectorError(code, `${sourceId}: ${detail}`);
}

/** The text of a model, laid under what the caller gives besides. */
export function decodeCodeModelParams(params: JsonObject): JsonObject {
  // With both given, code wins over codeModel; with neither, the parameters go back untouched.
  const { code, codeModel, ...others } = params;
  const given = code ?? codeModel;
  if (given === undefined) return params;
  if (!isText(given) || given.length > MOST_LETTERS) {
    throw new DirectorError('INVALID_CODE_MODEL', 'code must be bounded declarative JSON');
  }
  const refuse = (reason: string) =>
    new DirectorError(
      'INVALID_CODE_MODEL',
      `code must be declarative JSON; executable JavaScript is forbidden: ${reason}`,
    );
  let parsed: unknown;
  try {
    // Parsing runs nothing, so a script in place of JSON ends as a syntax error and is refused
    // with its message.
    parsed = JSON.parse(given);
  } catch (error) {
    throw refuse((error as Error).message);
  }
  if (!isObject(parsed)) throw refuse('object required');
  // What the caller gives beside the text wins: a text with label "A" and a parameter label "B"
  // yield "B".
  return { ...parsed, ...others };
}

export interface CodeModelPlan {
  model: DirectorCodeModel;
  replaced: boolean;
  warnings: string[];
}

/** Which model comes of the parameters, and whether it takes the place of another. */
export function planCodeModel(scene: DirectorScene, params: JsonObject, newId: () => string): CodeModelPlan {
  // The compiler keeps fields it doesn't know, so the ones that steer the request are taken out
  // here or they would end up stored in the model. Decoding comes first, which means the same
  // names inside the text go too.
  const {
    surfaceNodeId: _,
    validateOnly: _only,
    description: _said,
    expectedRevision: _at,
    ...declared
  } = Object.fromEntries(
    Object.entries(decodeCodeModelParams(params)).filter(([name]) => !name.startsWith('__agent')),
  ) as JsonObject;
  const model = requireCodeModel({ ...declared, id: textOf(declared.id) || newId() });
  const replaced = (scene.codeModels ?? []).some(({ id }) => id === model.id);
  // The old model of the same id is left out before the new one is added; otherwise each
  // replacement would count as a duplicate. Issues under other ids are ignored, so a fault
  // elsewhere in the scene needn't block this change.
  const [collision] = codeModelIdentityIssues({
    ...scene,
    codeModels: [...(scene.codeModels ?? []).filter(({ id }) => id !== model.id), model],
  }).filter(({ sourceId }) => sourceId === model.id);
  if (collision) throw new DirectorError(collision.code, `${model.id}: ${collision.detail}`);
  const rough = model.parts.filter(({ blockout }) => blockout).length;
  return { model, replaced, warnings: rough > 0 ? [`${rough} blockout parts remain`] : [] };
}

/** What is wrong with the models of a scene, one after the other. */
export function codeModelIdentityIssues(scene: DirectorScene): CodeModelIssue[] {
  const tracks = scene.camTimeline?.tracks ?? [];
  // The code models themselves are missing from this set on purpose of the check: they would all
  // collide with themselves. Their repeats are found through the seen set.
  const others = new Set(
    [
      scene.actors,
      scene.props,
      scene.models,
      scene.cameras,
      scene.camPaths,
      scene.customMotions,
      scene.characterGroups,
      tracks,
      tracks.flatMap(({ clips }) => clips),
    ].flatMap((list) => (list as { id: string }[] | undefined)?.map(({ id }) => id) ?? []),
  );
  const seen = new Set<string>();
  return (scene.codeModels ?? []).flatMap((model) => {
    const { id } = model;
    const issue = (code: string, detail: string): CodeModelIssue => ({
      code,
      severity: 'error',
      sourceId: id,
      detail,
    });
    // Stored models are compiled again, and the issues of a part carry the id of the part, not
    // that of the model.
    const compiled = compileCodeModel(model);
    const found = [
      ...(others.has(id)
        ? [issue('GLOBAL_ID_COLLISION', 'code model identity collides with another Director entity')]
        : []),
      ...(seen.has(id) ? [issue('DUPLICATE_CODE_MODEL_ID', 'duplicate code model identity')] : []),
      ...(compiled.kind === 'error' ? compiled.issues : []),
    ];
    // Added after the test, so the first holder of an id passes and the later ones are reported:
    // of a, b, a it is the third.
    seen.add(id);
    return found;
  });
}
