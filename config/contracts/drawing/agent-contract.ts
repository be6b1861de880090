// What agents are told of drawings: a schema of what they may write, a valid example and how points find their place.

import type { JsonObject } from '../json-values.ts';
import {
  DRAWING_CUE_KINDS,
  DRAWING_SCENE_LIMITS,
  type DrawingScene,
  defaultDrawingScene,
} from './drawing-scene.ts';
import { DRAWING_EASING_OPTIONS } from './drawingEasing.ts';
import { DRAWING_EXPORT_FORMATS } from './export-settings.ts';
import { normalizeDrawingScene } from './normalize-scene.ts';
import type { Range } from './scene-checks.ts';

/**
 * The order of the steps matters, since scaling and turning happen about the middle of the box.
 * For a 100x80 layer at (240,135) with scale 2 and rotation 90, the point [100,40] becomes (50,0),
 * then (100,0), then (0,100), and ends at (240,235). The field descriptions of points, x and y
 * repeat parts of this rule and have to agree with it.
 */
export const DRAWING_SCENE_AGENT_GUIDANCE =
  'A layer is a box of width x height layer pixels. Its points are local: [0,0] is the top left corner of the box, y grows downwards. To place a local point [px,py] in the scene, subtract half the layer size (px - width/2, py - height/2), multiply by scale, rotate by rotation degrees (positive turns clockwise) and add the keyframe center (x, y). So x and y name the middle of the box, never its corner. Scene coordinates begin at the top left corner of the scene. Keep every point within its own layer, and check the transformed points with half the stroke width against the part of the scene that they belong to.';

/**
 * A closed schema: a field outside `properties` is refused, so an optional field must be listed
 * there as well.
 */
export interface ObjectSchema extends JsonObject {
  type: 'object';
  properties: Record<string, JsonObject>;
  required: string[];
  additionalProperties: false;
}

export interface DrawingSceneAgentContract {
  guidance: string;
  schema: ObjectSchema;
  example: DrawingScene;
}

/** The caller may change its copy. */
export function drawingSceneAgentContract(): DrawingSceneAgentContract {
  // The schema takes its required fields from another fresh copy of the same example, so the two
  // agree on which fields must be there.
  return { guidance: DRAWING_SCENE_AGENT_GUIDANCE, schema: sceneSchema(), example: exampleScene() };
}

/** The caller may change its copy. */
export function drawingAnimationExportContract(): { description: string; settingsSchema: ObjectSchema } {
  const scene = sceneSchema();
  // Replaces the path-only description, which would be wrong once the layers below take five
  // types.
  scene.description =
    'Complete native drawing scene. Reuse the source node drawingScene by omitting settings; no drawing-specific layer or point count cap.';
  // The scene schema was built for this call, so its layers can be swapped in place. Each branch
  // fixes a different constant `type`, so a layer matches at most one of them, as oneOf demands.
  // fontSize stays optional because it is not in the list of required fields.
  scene.properties.layers = {
    type: 'array',
    items: {
      oneOf: [
        pathLayerSchema(),
        plainLayerSchema('rect'),
        plainLayerSchema('ellipse'),
        plainLayerSchema(
          'text',
          {
            text: { type: 'string', maxLength: 500, pattern: '^[^\\n]*$' },
            fontSize: numberIn([8, 240]),
          },
          ['text'],
        ),
        plainLayerSchema('image', { assetId: { type: 'string', minLength: 1, maxLength: 160 } }, ['assetId']),
      ],
    },
  };
  // Settings that are given must bring a scene, while the format may be left out. That the saved
  // drawing is exported when there are no settings at all can't be said in the schema, so the
  // description tells it.
  return {
    description:
      'For video.draw-animation select the exact builtin-drawing-animation sourceNodeId. Omit settings to export its current authoritative saved drawingScene; do not retransmit layers or add a root version. Explicit settings must contain a complete settings.scene and never fall back to saved data. Missing/invalid scene, unsupported scene version or a wrong source are validation errors; read/correct that same node rather than guessing version values or borrowing another node. Local CPU export requires no model route or source video, and returns editable scene JSON plus MP4 by default or transparent ProRes MOV with format mov-alpha. Native layer/point counts have no drawing-specific cap; ordinary transport protections remain.',
    settingsSchema: {
      type: 'object',
      properties: { scene, format: { type: 'string', enum: [...DRAWING_EXPORT_FORMATS] } },
      required: ['scene'],
      additionalProperties: false,
    },
  };
}

/**
 * The literal leaves out what normalising fills in, such as strokeWidth. At scale 1 and without
 * rotation its points land at (190,175), (240,95) and (290,175).
 */
function exampleScene(): DrawingScene {
  const stroke = {
    id: 'native-stroke',
    name: 'Native editable stroke',
    type: 'path',
    width: 100,
    height: 80,
    color: '#222222',
    keyframes: [{ time: 0, x: 240, y: 135 }],
    points: [
      [0, 80],
      [50, 0],
      [100, 80],
    ],
  };
  // The result decides what agents must give: objectLike reads its keys, so a field that
  // normalising adds here becomes a required one.
  return normalizeDrawingScene({
    ...defaultDrawingScene(),
    duration: 1,
    background: '#ffffff',
    layers: [stroke],
  });
}

function sceneSchema(): ObjectSchema {
  // paper, cues and sounds are not in the example and so are optional. In fps the spread comes
  // first, because `type: 'integer'` has to replace the 'number' from numberIn.
  const schema = objectLike(exampleScene(), {
    version: { const: 1 },
    width: { ...numberIn(DRAWING_SCENE_LIMITS.sceneWidth), multipleOf: 2 },
    height: { ...numberIn(DRAWING_SCENE_LIMITS.sceneHeight), multipleOf: 2 },
    fps: { ...numberIn(DRAWING_SCENE_LIMITS.fps), type: 'integer' },
    duration: numberIn(DRAWING_SCENE_LIMITS.duration),
    background: colorSchema(),
    layers: { type: 'array', items: pathLayerSchema() },
    paper: { const: 'warm-grain' },
    cues: { type: 'array', maxItems: DRAWING_SCENE_LIMITS.maxCues, items: cueSchema() },
    sounds: { type: 'array', maxItems: DRAWING_SCENE_LIMITS.maxSounds, items: soundSchema() },
  });
  schema.description =
    'Native editable PATH-layer subset. Layer IDs must be unique. Path and layer counts have no drawing-specific cap. Other native layer types are not described by this path-only schema.';
  return schema;
}

function pathLayerSchema(): ObjectSchema {
  // A stroke may omit fill, which the example lacks, but not strokeWidth. The schema of a point
  // can't refer to the size of its layer, so the upper limits stand in the description alone:
  // [150,10] in a layer 100 wide passes the schema.
  return objectLike(exampleScene().layers[0]!, {
    id: { type: 'string', pattern: DRAWING_SCENE_LIMITS.idPattern },
    name: { type: 'string', maxLength: DRAWING_SCENE_LIMITS.maxName },
    type: { const: 'path' },
    width: numberIn(DRAWING_SCENE_LIMITS.layerWidth),
    height: numberIn(DRAWING_SCENE_LIMITS.layerHeight),
    color: colorSchema(),
    keyframes: {
      type: 'array',
      minItems: 1,
      maxItems: DRAWING_SCENE_LIMITS.maxKeyframes,
      items: keyframeSchema(),
      description:
        'First time must be 0; times unique and within 0..scene.duration. Static drawings need one time:0 keyframe.',
    },
    points: {
      type: 'array',
      minItems: DRAWING_SCENE_LIMITS.minPoints,
      items: { type: 'array', minItems: 2, maxItems: 2, items: { type: 'number', minimum: 0 } },
      description:
        'Local [px,py] points: 0<=px<=this layer.width; 0<=py<=this layer.height. Subtract half the layer width/height, then scale, rotate and translate by the keyframe center to obtain scene coordinates. Consecutive points form straight segments; repeat the first point at the end only for an intended closed outline. No implicit closure. Only fill:true explicitly closes and fills a polygon; SVG d strings are unsupported. Check transformed bounds including half-stroke width against the intended panel.',
    },
    strokeWidth: numberIn(DRAWING_SCENE_LIMITS.strokeWidth),
    fill: { const: true },
  });
}

/** A layer that is no stroke: what all layers have, and what it has besides. */
function plainLayerSchema(
  type: string,
  own: Record<string, JsonObject> = {},
  ownRequired: readonly string[] = [],
): ObjectSchema {
  const path = pathLayerSchema();
  const { points, strokeWidth, fill, ...common } = path.properties;
  // points and strokeWidth must leave the required list too, or the closed schema would demand
  // fields that it refuses.
  const required = path.required.filter((field) => Object.hasOwn(common, field));
  // Later entries win: the constant type replaces that of the path, and `own` comes last.
  return {
    ...path,
    properties: { ...common, type: { const: type }, ...own },
    required: [...required, ...ownRequired],
  };
}

function keyframeSchema(): ObjectSchema {
  // Times reach up to the longest duration a scene may have, not that of the scene at hand. The
  // ranges of scale and opacity equal those to which poseAt clamps, so change them together.
  return objectLike(exampleScene().layers[0]!.keyframes[0]!, {
    time: numberIn([0, 60]),
    x: {
      ...numberIn([-3840, 3840]),
      description:
        'Layer center X in scene pixels, not its left edge. See the local-to-scene transform in guidance.',
    },
    y: {
      ...numberIn([-2160, 2160]),
      description:
        'Layer center Y in scene pixels, not its top edge. Check transformed points and stroke margins within the assigned panel.',
    },
    rotation: numberIn([-3600, 3600]),
    scale: numberIn([0.05, 4]),
    opacity: numberIn([0, 1]),
    easing: { type: 'string', enum: DRAWING_EASING_OPTIONS.map(({ value }) => value) },
  });
}

/**
 * Of the literal only the keys count: they make all three fields required.
 */
const cueSchema = (): ObjectSchema =>
  objectLike(
    { kind: 'chime', time: 0, gain: 1 },
    {
      kind: { type: 'string', enum: [...DRAWING_CUE_KINDS] },
      time: numberIn([0, 60]),
      gain: numberIn([0, 1]),
    },
  );

/**
 * objectLike takes no description, so it is added around its result.
 */
const soundSchema = (): ObjectSchema => ({
  ...objectLike(
    { assetId: '', time: 0, gain: 1 },
    {
      assetId: { type: 'string', minLength: 1, maxLength: 160 },
      time: numberIn([0, 60]),
      gain: numberIn([0, 1]),
    },
  ),
  description: 'An audio asset of this project, heard from that time on.',
});

/** What the example has is required; the rest may be left out. */
const objectLike = (example: object, properties: Record<string, JsonObject>): ObjectSchema => ({
  type: 'object',
  properties,
  required: Object.keys(example),
  additionalProperties: false,
});

/**
 * Both ends are included. This constant exists only once the module has reached it, so the schemas
 * must be built in calls and not while the module loads.
 */
const numberIn = ([minimum, maximum]: Range): JsonObject => ({ type: 'number', minimum, maximum });

const colorSchema = (): JsonObject => ({ type: 'string', pattern: DRAWING_SCENE_LIMITS.colorPattern });
