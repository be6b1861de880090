// Draws a person in a pose as a plain figure. What is farther away is drawn first, and lighter.

import { failure } from '../../../config/contracts/failure.ts';
import { FIGURE_JOINTS, type JointPlace, jointsOfPose } from './human-figure.ts';
import type { PoseReferenceEntry } from './reference-library.ts';

const BACKGROUND = '#f0f2f6';
const FAR = '#8293a1';
const NEAR = '#526777';
const MIDDLE = '#576877';
const ROOM = 0.72;
/** A figure that is seen from its feet doesn't fill the picture. */
const LEAST_SPAN = 0.7;

type Point = readonly [x: number, y: number];
interface Projected {
  x: number;
  y: number;
  depth: number;
}

/**
 * Turns the figure about its upright axis and drops it onto the picture plane. At angle 0 the
 * person's left is at positive x, the picture's right; at a quarter turn x is what was back and
 * depth is minus left, so the left side is nearer. A larger depth is farther away.
 */
export function projectedJoints(entry: PoseReferenceEntry, angle: number): Map<string, Projected> {
  const places = 'pose' in entry ? jointsOfPose(entry.pose) : placesOf(entry.joints);
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return new Map(
    places.map(([left, back, down], index) => [
      FIGURE_JOINTS[index]!,
      { x: left * cos + back * sin, y: down, depth: back * cos - left * sin },
    ]),
  );
}

/**
 * The numbers lie in the order of FIGURE_JOINTS, three to a joint: the head, at index 2, takes
 * those at 6, 7 and 8, and 34 becomes 0.34 m.
 */
const placesOf = (joints: readonly number[]): JointPlace[] =>
  FIGURE_JOINTS.map(
    (_, index) => [0, 1, 2].map((axis) => joints[index * 3 + axis]! / 100) as unknown as JointPlace,
  );

export function drawImagePoseReference(
  canvas: HTMLCanvasElement,
  entry: PoseReferenceEntry,
  angle = entry.angle,
  isTransparent = false,
): void {
  const pen = canvas.getContext('2d');
  if (!pen) throw failure('pose_picture_not_drawn');
  const { width, height } = canvas;
  const joints = projectedJoints(entry, angle);
  const all = [...joints.values()];
  const range = (axis: 'x' | 'y') => {
    const values = all.map((joint) => joint[axis]);
    return [Math.min(...values), Math.max(...values)] as const;
  };
  const [[minX, maxX], [minY, maxY]] = [range('x'), range('y')];
  // Pixels per metre. A figure whose longer extent is 1.5 m gets 512 * 0.72 / 1.5, about 246, on a
  // canvas of 512, so its joints span 72 % of it.
  const scale = (Math.min(width, height) * ROOM) / Math.max(maxX - minX, maxY - minY, LEAST_SPAN);
  const at = (name: string): Point => {
    const { x, y } = joints.get(name)!;
    return [width / 2 + (x - (minX + maxX) / 2) * scale, height / 2 + (y - (minY + maxY) / 2) * scale];
  };
  const [head, pelvis] = [joints.get('head')!, joints.get('pelvis')!];
  // Measured with depth, so that limbs keep their thickness when the trunk points at the viewer.
  // The thicknesses below are shares of it.
  const unit = Math.hypot(head.x - pelvis.x, head.y - pelvis.y, head.depth - pelvis.depth) * scale;

  const line = (colour: string, thickness: number, from: Point, to: Point) => {
    pen.strokeStyle = colour;
    pen.lineWidth = thickness * unit;
    pen.beginPath();
    pen.moveTo(...from);
    pen.lineTo(...to);
    pen.stroke();
  };
  const oval = (colour: string, [x, y]: Point, across: number, down: number, turn = 0) => {
    pen.fillStyle = colour;
    pen.beginPath();
    pen.ellipse(x, y, across * unit, down * unit, turn, 0, 2 * Math.PI);
    pen.fill();
  };
  // Lays an oval's `down` axis along the line between two points: straight down the picture is π/2
  // less π/2, no turn.
  const heading = ([x, y]: Point, [toX, toY]: Point) => Math.atan2(toY - y, toX - x) - Math.PI / 2;

  pen.clearRect(0, 0, width, height);
  if (!isTransparent) {
    pen.fillStyle = BACKGROUND;
    pen.fillRect(0, 0, width, height);
  }
  pen.lineCap = 'round';
  pen.lineJoin = 'round';
  // The farther shoulder comes first and gets the lighter colour. With equal depths the sort keeps
  // the order, so the left side counts as far.
  const sides = ['left', 'right']
    .toSorted((one, other) => joints.get(`${other}Shoulder`)!.depth - joints.get(`${one}Shoulder`)!.depth)
    .map((side, index) => ({ colour: index === 0 ? FAR : NEAR, joint: (name: string) => at(side + name) }));

  for (const { colour, joint } of sides) {
    line(colour, 0.25, joint('Hip'), joint('Knee'));
    line(colour, 0.16, joint('Knee'), joint('Ankle'));
    oval(colour, joint('Ankle'), 0.105, 0.07);
  }
  // Drawn between legs and arms, so it covers the tops of the legs and both arms lie over it.
  pen.fillStyle = MIDDLE;
  pen.strokeStyle = MIDDLE;
  // The wide outline keeps a trunk visible in profile, where shoulders and hips nearly fall
  // together.
  pen.lineWidth = 0.1 * unit;
  pen.beginPath();
  // Goes round the trunk; swapping the hips would cross the outline. The first lineTo on an empty
  // path only sets the start.
  for (const name of ['leftShoulder', 'rightShoulder', 'rightHip', 'leftHip']) pen.lineTo(...at(name));
  pen.closePath();
  pen.fill();
  pen.stroke();
  const [[leftX, leftY], [rightX, rightY]] = [at('leftShoulder'), at('rightShoulder')];
  const neck: Point = [(leftX + rightX) / 2, (leftY + rightY) / 2];
  line(MIDDLE, 0.14, neck, at('head'));
  oval(MIDDLE, at('head'), 0.14, 0.185, heading(neck, at('head')));
  for (const { colour, joint } of sides) {
    line(colour, 0.17, joint('Shoulder'), joint('Elbow'));
    line(colour, 0.135, joint('Elbow'), joint('Forearm'));
    line(colour, 0.105, joint('Forearm'), joint('Wrist'));
    oval(colour, joint('Wrist'), 0.075, 0.145, heading(joint('Forearm'), joint('Wrist')));
  }
}
