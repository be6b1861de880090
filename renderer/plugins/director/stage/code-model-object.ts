// A model that was described part by part, as something to draw.

import {
  BoxGeometry,
  type BufferGeometry,
  CapsuleGeometry,
  ConeGeometry,
  CylinderGeometry,
  Group,
  MathUtils,
  Mesh,
  MeshStandardMaterial,
  SphereGeometry,
  TorusGeometry,
} from 'three';
import { requireCodeModel } from '../../../../config/contracts/plugins/director/code-model.ts';
import type {
  CodeModelPart,
  DirectorCodeModel,
  Vector,
} from '../../../../config/contracts/plugins/director/scene.ts';

/**
 * Turns a declared model into one group holding a mesh for each part. The declaration passes
 * through requireCodeModel before anything is built; the group then carries the placement of the
 * whole, while each mesh gets its shape from geometryOf and its own placement inside the group.
 * Geometries and materials are made anew with every call and shared with no other group, so they
 * have to be disposed of with it.
 */
const radians = (degrees: Vector) => degrees.map(MathUtils.degToRad) as unknown as Vector;

export function buildCodeModelObject(declared: DirectorCodeModel): Group {
  const model = requireCodeModel(declared);
  const group = new Group();
  group.name = model.id;
  group.position.set(...model.position);
  group.rotation.set(...radians(model.rotation), 'XYZ');
  group.scale.set(...model.scale).multiplyScalar(model.uniformScale);
  group.visible = model.visible;
  for (const part of model.parts) {
    const { color, roughness, metalness, opacity, kind } = part.material;
    const material = new MeshStandardMaterial({
      color,
      roughness,
      metalness,
      opacity,
      transparent: opacity < 1,
      emissive: kind === 'emissive' ? color : '#000000',
    });
    const mesh = new Mesh(geometryOf(part), material);
    const own = model.partOverrides[part.id] ?? {};
    mesh.name = part.id;
    // Overrides count field by field: one that holds only a position leaves rotation and scale to
    // the part. With ?? a given 0 or false still wins.
    mesh.position.set(...(own.position ?? part.transform.position));
    mesh.rotation.set(...radians(own.rotation ?? part.transform.rotation), 'XYZ');
    mesh.scale.set(...(own.scale ?? part.transform.scale));
    mesh.visible = own.visible ?? part.visible;
    mesh.castShadow = true;
    mesh.receiveShadow = true;
    const { blockout, provenance } = part;
    Object.assign(mesh.userData, { codeModelId: model.id, partId: part.id, blockout, provenance });
    group.add(mesh);
  }
  return group;
}

function geometryOf({
  primitive,
  dimensions: [first = 1, second = 1, third = 1],
}: CodeModelPart): BufferGeometry {
  // The first dimension is a diameter, and a missing one counts as 1.
  const radius = first / 2;
  if (primitive === 'sphere') return new SphereGeometry(radius, 20, 12);
  if (primitive === 'cylinder') return new CylinderGeometry(radius, radius, second, 20);
  if (primitive === 'cone') return new ConeGeometry(radius, second, 20);
  if (primitive === 'torus') return new TorusGeometry(radius, Math.max(0.01, second / 4), 10, 24);
  // CapsuleGeometry wants the straight middle without its round ends: 0.4 across and 1.8 long
  // gives radius 0.2 and middle 1.4.
  if (primitive === 'capsule') return new CapsuleGeometry(radius, Math.max(0.01, second - first), 8, 16);
  return new BoxGeometry(first, second, third);
}
