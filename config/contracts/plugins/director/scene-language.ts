/** What a batch of edits may hold. */
export const DIRECTOR_OPERATIONS = `- add_character {id?, name?, position?, rotationY?, pose?, color?, height?, bodyType?}
- add_prop {id?, assetId, label?, position?, rotationY?, scale?}; assetId: crate, table, chair, sofa, lamp, tree, rock, door, wall, car
- add_camera {id?, label?, position?, lookAt?, fov?}
- set_camera {id?, position?, lookAt?, fov?}; without id the main camera
- set_transform {id, position?, rotationY?, uniformScale?}
- set_pose {id, pose}; stand, tpose, walk, run, jump, sit, squat, kneel, lie, drive, wave, hands_up, bow, akimbo, think, fight, aim, sword, spell
- set_appearance {id, color?, bodyType?, height?, visible?, locked?, shadowEnabled?, assetId?}
- rename {id, name}
- remove {id}
- set_environment {scenePreset?, skyColor?, showGround?, groundHeight?, groundOpacity?}; scenePreset: film_studio, cyberpunk_street, sci_fi_corridor, wasteland_ruins, room
- set_path {id?, source, name?} or {id?, points, duration, lookAt?, lookAtTarget?, closed?}; the same id replaces the course and keeps what plays it
- set_motion {id?, source, name?}
- add_clip {kind: camera, pathId, start?, duration?}, {kind: object, targetId, pathId, orient: follow} or {kind: anim, targetId, motionId}
- set_clip {id, pathId?, start?, duration?, enabled?}
- remove_clip {id}
- group {memberIds}`;

/** In which camera moves, motions and models are written. */
export const DIRECTOR_LANGUAGES = `## Camera moves (set_path source)

\`\`\`
campath "Around the hero"
  look target "actor-main"
  easing easeInOut
  from 0 1.6 5 fov 50
  dolly in 2 3s
  orbit right 90 4s radius 3 rise 1
  move to 0 2 3 3s
  hold 1s
\`\`\`

Also: look at x y z; loop once|loop|pingpong; dolly out; crane up|down; orbit left; truck left|right.
"truck right" moves the camera to its own left, "truck left" to its right: stored paths rely on it.

## Motions (set_motion source)

\`\`\`
motion "Greet"
  loop
  cycle 800ms
  at 0ms
    shoulder_right: raise 100
    elbow_right: out 50
  at 400ms
    elbow_right: out 85
\`\`\`

Joints: pelvis, chest, head, and shoulder, elbow, hip, knee with _left or _right (shoulders, elbows, hips, knees for both).
Actions: shoulder forward|back|raise|across|turn, elbow bend|out, hip forward|back|raise|turn, knee bend, pelvis, chest and head bow|lean|lean-left|lean-right|turn-left|turn-right; hold and neutral take no number.
Built in: motion-walk, motion-run, motion-wave, motion-nod, motion-bow, motion-jump.

## Models of parts (model.generate code)

{"format": "director-code-model.v1", "id": "stool", "label": "Stool", "position": [1, 0, 0], "parts": [{"id": "seat", "primitive": "cylinder", "dimensions": [0.4, 0.05], "material": {"color": "#92400e"}, "transform": {"position": [0, 0.45, 0]}}]}

1 to 15 parts. dimensions: box [width, height, depth], sphere [diameter], cylinder, cone, torus and capsule [diameter, height].`;
