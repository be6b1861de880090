// Reads the bytes of a 3D model. What a file doesn't bring itself is not fetched from anywhere.
import { LoadingManager, Mesh, MeshStandardMaterial, type Object3D } from 'three';
import { GLTFLoader } from 'three/addons/loaders/GLTFLoader.js';
import { OBJLoader } from 'three/addons/loaders/OBJLoader.js';
import { STLLoader } from 'three/addons/loaders/STLLoader.js';
import { failure } from '../../../config/contracts/failure.ts';
import { type ModelFormat, resourceModelFormat } from '../resources/preview-kind.ts';

const PLAIN = { color: 0xb8c4d0, roughness: 0.65, metalness: 0.05 };
/** A request for it fails at once. */
const NOWHERE = 'blob:nowhere';

const GLB_MARK = 0x46546c67;

/** What the file itself says counts for more than its name. */
export function modelFormatOf(bytes: ArrayBuffer, name: string, mimeType: string): ModelFormat | undefined {
  const isGlb = bytes.byteLength >= 4 && new DataView(bytes).getUint32(0, true) === GLB_MARK;
  return isGlb ? 'glb' : resourceModelFormat('', name, mimeType);
}

export async function parseModelBytes(bytes: ArrayBuffer, format: ModelFormat): Promise<Object3D> {
  if (format === 'obj') {
    const model = new OBJLoader().parse(new TextDecoder().decode(bytes));
    const plain = new MeshStandardMaterial(PLAIN);
    // Its materials stand in a file of their own.
    model.traverse((part) => {
      if (part instanceof Mesh) part.material = plain;
    });
    return requireShape(model);
  }
  if (format === 'stl') {
    const geometry = new STLLoader().parse(bytes);
    const material = new MeshStandardMaterial({ ...PLAIN, vertexColors: geometry.hasAttribute('color') });
    return requireShape(new Mesh(geometry, material));
  }
  const own: string[] = [];
  const manager = new LoadingManager();
  manager.setURLModifier((address) => {
    if (address.startsWith('blob:')) return address;
    if (!address.startsWith('data:')) return NOWHERE;
    // The page may read its own blobs, but no data addresses.
    const blob = URL.createObjectURL(dataBlob(address));
    own.push(blob);
    return blob;
  });
  try {
    const { scene } = await new GLTFLoader(manager).parseAsync(bytes, '');
    return requireShape(scene);
  } finally {
    for (const address of own) URL.revokeObjectURL(address);
  }
}

function requireShape(model: Object3D): Object3D {
  let hasShape = false;
  model.traverse((part) => {
    hasShape ||= 'geometry' in part;
  });
  if (!hasShape) throw failure('model_content_unreadable');
  return model;
}

function dataBlob(address: string): Blob {
  const comma = address.indexOf(',');
  const [type = '', ...parameters] = address.slice('data:'.length, comma).split(';');
  const content = decodeURIComponent(address.slice(comma + 1));
  const bytes = parameters.includes('base64')
    ? Uint8Array.from(atob(content), (letter) => letter.charCodeAt(0))
    : new TextEncoder().encode(content);
  return new Blob([bytes], { type });
}
