// How far away a camera has to be to see all of something.
import { type Box3, MathUtils, type PerspectiveCamera, Sphere, Vector3 } from 'three';
import { DirectorError } from '../../../../config/contracts/plugins/director/scene.ts';

/**
 * Finds out from a bounding box how far off a camera must stand, using a sphere around the box so
 * that the direction of view doesn't matter. One function only answers with numbers and refuses
 * bounds or lenses it can't use; the other moves the given camera itself.
 */
export interface Framing {
  readonly center: Vector3;
  readonly radius: number;
  readonly distance: number;
  readonly near: number;
  readonly far: number;
  readonly limitingHalfAngle: number;
}

export function frameCodeModelBounds(box: Box3, { fov = 38, aspect = 1, margin = 1.12 } = {}): Framing {
  const isSound = !box.isEmpty() && fov > 1 && fov < 179 && Number.isFinite(aspect) && aspect > 0;
  if (!isSound) throw new DirectorError('CAPTURE_FAILED', 'code-model bounds cannot be framed');
  const sphere = box.getBoundingSphere(new Sphere());
  const radius = Math.max(0.01, sphere.radius);
  const vertical = MathUtils.degToRad(fov / 2);
  // The field of view is vertical, so a narrow picture is limited by its width: 19 degrees at
  // aspect 0.5 become about 9.8.
  const limitingHalfAngle = Math.min(vertical, Math.atan(Math.tan(vertical) * aspect));
  // Sine, because the edge of the view touches the sphere: radius 1, 30 degrees and margin 1.12
  // give 2.24.
  const distance = (radius * margin) / Math.sin(limitingHalfAngle);
  const near = Math.max(0.001, (distance - radius) / 2);
  const far = Math.max(near + 1, distance + 2 * radius);
  return { center: sphere.center, radius, distance, near, far, limitingHalfAngle };
}

const FIRST_LOOK = new Vector3(1.35, 0.72, 2.25).normalize();

/** The free camera, so that it sees all of the box. Answers what it turns around. */
export function frameDirectorView(camera: PerspectiveCamera, box: Box3): Vector3 {
  const center = box.getCenter(new Vector3());
  const radius = Math.max(0.5, box.getSize(new Vector3()).length() / 2);
  const half = MathUtils.degToRad(camera.fov / 2);
  const distance = Math.max(2.2, (radius / Math.max(0.2, Math.sin(half))) * 1.18);
  camera.position.copy(center).addScaledVector(FIRST_LOOK, distance);
  camera.near = Math.max(0.01, distance / 100);
  camera.far = Math.max(200, distance * 30);
  camera.updateProjectionMatrix();
  // The camera was moved but not turned; the caller still has to aim it here.
  return center;
}
