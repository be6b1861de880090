// The methods of the 3D stage, in the order in which agents are told of them.
import {
  above,
  closed,
  described,
  either,
  filledText,
  flag,
  list,
  number,
  oneOf,
  optional,
  record,
  text,
  textUpTo,
  wholeBetween,
} from '../schema.ts';
import { DIRECTOR_OPERATIONS } from './director/scene-language.ts';
import { pluginMethod, surfaceNodeId } from './method-table.ts';

/**
 * The literal types let oneOf in model.capture accept exactly these names. Its list takes at most
 * 7 views, which is the length of this one, so a view added here calls for raising that number too
 * if all are to be captured in one call.
 */
export const DIRECTOR_VIEWS = [
  'front',
  'back',
  'left',
  'right',
  'top',
  'three_quarter',
  'three_quarter_back',
] as const;

/**
 * Shared by scene.get and scene.diagnostics, which both look at the stage as a whole.
 */
const READING = closed({ surfaceNodeId });

/**
 * Shared by motion.read and campath.read. The schema checks only that the id isn't empty; whether
 * a beginning is unique depends on the ids in the scene. With "walk-slow" and "walk-fast",
 * "walk-s" names one of them and "walk" doesn't.
 */
const SOURCE = closed({
  surfaceNodeId,
  id: described(filledText, 'The exact stable id, or the beginning of one that only it has.'),
});

/**
 * Records are used where fields vary or more may come along, as in the operations of scene.edit,
 * whose type alone is checked here; the closed shapes refuse what they don't list. The order of
 * operations matters, since "$0" can only stand for an id that an earlier one has made. Some rules
 * are told in words only: atTimes takes up to 8 times, and the limit of 3 for the separate layout
 * isn't in the schema. An aspect is one of four names or any number above 0, such as 1.85. The
 * layouts differ too: grid for model.capture, sheet for scene.snapshot.
 */
export const DIRECTOR_STAGE_METHODS = Object.freeze([
  pluginMethod(
    'scene.get',
    'Read the 3D stage: its characters, props, cameras, paths and timeline, and how paths and motions are written.',
    READING,
  ),
  pluginMethod(
    'model.generate',
    'Validate or create one editable code model in the mounted scene; mutations return committed revision evidence; only batch deletion/movement requires execution approval.',
    record({
      surfaceNodeId,
      id: optional(text),
      code: described(
        optional(textUpTo(100_000)),
        'Declarative director-code-model.v1 JSON with 1–15 parts, not executable code: scene.get has an example.',
      ),
      validateOnly: optional(flag),
    }),
  ),
  pluginMethod(
    'model.capture',
    'Capture declared orthographic or perspective views of code models from the real mounted renderer, optionally as a contact sheet.',
    closed({
      surfaceNodeId,
      id: optional(text),
      ids: optional(list(text, 1, 4)),
      views: described(
        optional(list(oneOf(...DIRECTOR_VIEWS), 1, 7)),
        'Declared code-model views only. Does not capture imported GLB models; use scene.snapshot for the scene.',
      ),
      size: optional(wholeBetween(256, 1280)),
      layout: optional(oneOf('grid', 'separate')),
    }),
  ),
  pluginMethod(
    'model.compare',
    'Compare a real model capture with a project-owned reference image and return advisory geometry evidence.',
    closed({ surfaceNodeId, renderPath: text, referencePath: text }),
  ),
  pluginMethod(
    'scene.edit',
    'Change the 3D stage by an ordered list of operations, all of them or none. A stage that is new holds a character "actor-main" and the camera "camera-main". With validateOnly nothing is written.',
    closed({
      surfaceNodeId,
      description: optional(filledText),
      validateOnly: optional(flag),
      operations: list(
        described(
          record({ type: text }),
          `type with its fields. Metres with y up, degrees, milliseconds; a figure with rotationY 0 looks along +z; a position is [x, y, z]. "$0" stands for the id that operation 0 has made.\n${DIRECTOR_OPERATIONS}\nscene.get tells how the source of a path or a motion is written.`,
        ),
        1,
        50,
      ),
    }),
  ),
  pluginMethod(
    'scene.history',
    'Undo or redo your own changes of the 3D stage.',
    closed({ surfaceNodeId, action: oneOf('undo', 'redo'), steps: optional(wholeBetween(1, 20)) }),
  ),
  pluginMethod(
    'scene.snapshot',
    'Take a picture of the 3D stage: by one of its cameras ("camera-main" is the one that films it), at times of its timeline, or, without either, as the editor shows it just now. You see it, and the user gets it with your answer; asset.import with its path puts it on the canvas.',
    closed({
      surfaceNodeId,
      cameraId: optional(filledText),
      aspect: optional(either(oneOf('auto', '16:9', '4:3', '1:1'), above(0))),
      atTimes: described(
        optional(list(number, 1, 8)),
        'Timeline milliseconds; separate layout permits at most 3 times.',
      ),
      layout: described(optional(oneOf('sheet', 'separate')), 'Only with atTimes.'),
    }),
  ),
  pluginMethod(
    'scene.diagnostics',
    'Run read-only mechanical validation for identities, references, transforms, paths, timeline clips, overlaps, and unreferenced paths.',
    READING,
  ),
  pluginMethod(
    'motion.read',
    'Read an exact built-in or custom character-motion source by stable id or unique prefix.',
    SOURCE,
  ),
  pluginMethod(
    'campath.read',
    'Read an exact camera-path source and complete editable waypoints by stable id or unique prefix.',
    SOURCE,
  ),
]);
