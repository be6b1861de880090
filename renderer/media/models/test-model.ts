// A GLB file as other programs write it: a cube, each pair of whose sides has a colour of its own.

const SIDE: readonly (readonly [number, number])[] = [
  [-1, -1],
  [1, -1],
  [1, 1],
  [-1, 1],
];
const COLOURS = [
  [0.9, 0.2, 0.2],
  [0.2, 0.7, 0.3],
  [0.2, 0.4, 0.9],
] as const;

/**
 * Builds 24 corners and 36 indices. The sides share no corners, since a shared corner could have
 * only one colour. A given extension is listed as required, though nothing in the file uses it.
 */
export function testModel(extension?: string): Uint8Array<ArrayBuffer> {
  const positions: number[] = [];
  const colours: number[] = [];
  const indices: number[] = [];
  for (const axis of [0, 1, 2]) {
    for (const sign of [1, -1]) {
      // Three numbers make a corner, so this is the index of the side's first one: 0, 4, 8 and so
      // on.
      const first = positions.length / 3;
      for (const [a, b] of SIDE) {
        const corner = [0, 0, 0];
        corner[axis] = sign;
        // Mirrored on the negative side, so that the corners run counterclockwise from outside
        // there as well. Without it three sides would face inwards.
        corner[(axis + 1) % 3] = a * sign;
        corner[(axis + 2) % 3] = b;
        positions.push(...corner);
        colours.push(...COLOURS[axis]!);
      }
      // Two triangles for each side; the second side gets 4, 5, 6, 4, 6, 7.
      indices.push(...[0, 1, 2, 0, 2, 3].map((index) => first + index));
    }
  }
  // The order is that of the buffer views, which the accessors name by number. With 288, 288 and
  // 72 bytes the views start at 0, 288 and 576, each a multiple of its number size.
  const parts = [new Float32Array(positions), new Float32Array(colours), new Uint16Array(indices)];
  const binary = Buffer.concat(parts.map(({ buffer }) => Buffer.from(buffer)));
  let offset = 0;
  const bufferViews = parts.map(({ byteLength }) => {
    const view = { buffer: 0, byteOffset: offset, byteLength };
    offset += byteLength;
    return view;
  });
  const corners = positions.length / 3;
  const content = {
    asset: { version: '2.0' },
    ...(extension && { extensionsUsed: [extension], extensionsRequired: [extension] }),
    scene: 0,
    scenes: [{ nodes: [0] }],
    nodes: [{ mesh: 0 }],
    meshes: [{ primitives: [{ attributes: { POSITION: 0, COLOR_0: 1 }, indices: 2 }] }],
    buffers: [{ byteLength: binary.length }],
    bufferViews,
    accessors: [
      { bufferView: 0, componentType: 5126, count: corners, type: 'VEC3', min: [-1, -1, -1], max: [1, 1, 1] },
      { bufferView: 1, componentType: 5126, count: corners, type: 'VEC3' },
      { bufferView: 2, componentType: 5123, count: indices.length, type: 'SCALAR' },
    ],
  };
  const json = Buffer.from(JSON.stringify(content));
  const chunks = [chunk('JSON', json, ' '), chunk('BIN\0', binary, '\0')];
  const header = Buffer.alloc(12);
  header.write('glTF');
  header.writeUInt32LE(2, 4);
  // The length in the header counts the header itself, 12 bytes, and the chunks with their heads
  // and filling.
  header.writeUInt32LE(12 + chunks.reduce((sum, { length }) => sum + length, 0), 8);
  // The copy has a buffer of its own, so that `buffer` holds the file and nothing else.
  return new Uint8Array(Buffer.concat([header, ...chunks]));
}

function chunk(type: string, content: Buffer, filling: string): Buffer {
  // GLB chunks end on a multiple of four: 10 bytes get 2 more, and 8 get none thanks to the outer
  // remainder. Spaces keep the JSON readable.
  const filled = Buffer.concat([content, Buffer.alloc((4 - (content.length % 4)) % 4, filling)]);
  const head = Buffer.alloc(8);
  // The length includes the filling but not these 8 bytes.
  head.writeUInt32LE(filled.length, 0);
  head.write(type, 4);
  return Buffer.concat([head, filled]);
}
