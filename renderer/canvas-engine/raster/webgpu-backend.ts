/*
 * Draws tiles with WebGPU: their pictures sit in the slots of one atlas, and each tile is a square
 * drawn from its x, y and slot. Setup is asynchronous and answers null when the adapter or the
 * canvas will not do; a failing device or pipeline request rejects instead. `draw` queues the
 * uploads and both buffer writes before it submits its single pass, so the pass reads the new
 * data. A lost device is reported through `onLost`, unless `dispose` destroyed it.
 */
import { ATLAS_SIZE, ATLAS_SLOTS, type GpuBackend, isSoftwareRenderer, slotPlace } from './gpu-backend.ts';
import { TILE_SIZE } from './tile-grid.ts';

/**
 * The binding numbers must match the bind group below. On a canvas 1024 wide, a tile at x 512 runs
 * from 512 / 1024 × 2 - 1 = 0, the middle, to 1, the right edge.
 */
const SHADER = `
struct Corner {
  @builtin(position) position: vec4f,
  @location(0) at: vec2f,
}
@group(0) @binding(0) var<uniform> size: vec2f;
@group(0) @binding(1) var atlas: texture_2d<f32>;
@group(0) @binding(2) var pixels: sampler;

@vertex fn place(@builtin(vertex_index) index: u32, @location(0) tile: vec3f) -> Corner {
  let corner = vec2f(f32(index & 1u), f32(index >> 1u));
  let columns = ${(ATLAS_SIZE / TILE_SIZE).toFixed(1)};
  let slot = vec2f(tile.z % columns, floor(tile.z / columns));
  let place = (tile.xy + corner * ${TILE_SIZE.toFixed(1)}) / size * 2.0 - 1.0;
  return Corner(vec4f(place.x, -place.y, 0.0, 1.0), (slot + corner) / columns);
}
@fragment fn colour(corner: Corner) -> @location(0) vec4f {
  return textureSample(atlas, pixels, corner.at);
}`;

/** Answers nothing where there is no such GPU. */
export async function createWebGpuBackend(
  canvas: HTMLCanvasElement,
  allowSoftware: boolean,
  onLost: () => void,
): Promise<GpuBackend | null> {
  const adapter = await navigator.gpu?.requestAdapter();
  if (!adapter || adapter.limits.maxTextureDimension2D < ATLAS_SIZE) return null;
  const { description, architecture, vendor, isFallbackAdapter } = adapter.info;
  const isSoftware = isFallbackAdapter || isSoftwareRenderer(`${description} ${architecture} ${vendor}`);
  if (isSoftware && !allowSoftware) return null;
  const device = await adapter.requestDevice();
  // Asked for after the adapter has passed, so that a canvas turned away before can still take
  // another kind of context.
  const context = canvas.getContext('webgpu');
  if (!context) return null;
  const format = navigator.gpu.getPreferredCanvasFormat();
  context.configure({ device, format, alphaMode: 'premultiplied' });

  // Copying from a canvas needs RENDER_ATTACHMENT as well as COPY_DST, though no pass here draws
  // into the atlas.
  const atlas = device.createTexture({
    size: [ATLAS_SIZE, ATLAS_SIZE],
    format: 'rgba8unorm',
    usage: GPUTextureUsage.TEXTURE_BINDING | GPUTextureUsage.COPY_DST | GPUTextureUsage.RENDER_ATTACHMENT,
  });
  // Room for the x, y and slot of a full atlas, so `count` may not go beyond ATLAS_SLOTS.
  const tiles = device.createBuffer({
    size: ATLAS_SLOTS * 3 * Float32Array.BYTES_PER_ELEMENT,
    usage: GPUBufferUsage.VERTEX | GPUBufferUsage.COPY_DST,
  });
  const size = device.createBuffer({ size: 8, usage: GPUBufferUsage.UNIFORM | GPUBufferUsage.COPY_DST });
  const module = device.createShaderModule({ code: SHADER });
  const pipeline = await device.createRenderPipelineAsync({
    layout: 'auto',
    vertex: {
      module,
      buffers: [
        {
          arrayStride: 12,
          stepMode: 'instance',
          attributes: [{ shaderLocation: 0, offset: 0, format: 'float32x3' }],
        },
      ],
    },
    fragment: { module, targets: [{ format }] },
    primitive: { topology: 'triangle-strip' },
  });
  const group = device.createBindGroup({
    layout: pipeline.getBindGroupLayout(0),
    entries: [
      { binding: 0, resource: { buffer: size } },
      { binding: 1, resource: atlas.createView() },
      { binding: 2, resource: device.createSampler() },
    ],
  });
  // `lost` also resolves after `destroy`, and this flag keeps a disposal from being reported as a
  // loss.
  let isDisposed = false;
  void device.lost.then(() => {
    if (!isDisposed) onLost();
  });

  return {
    name: 'webgpu',
    canvas,
    draw(width, height, instances, count, work) {
      if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
      for (const { slot, picture } of work) {
        const { x, y } = slotPlace(slot);
        upload(device, { texture: atlas, origin: [x, y] }, picture);
      }
      // For a typed array the length counts elements, not bytes: a count of 2 writes 6 floats.
      device.queue.writeBuffer(tiles, 0, instances, 0, count * 3);
      device.queue.writeBuffer(size, 0, new Float32Array([width, height]));
      const encoder = device.createCommandEncoder();
      // The canvas texture is good for the current frame alone, so its view is asked for in each
      // draw.
      const pass = encoder.beginRenderPass({
        colorAttachments: [
          { view: context.getCurrentTexture().createView(), loadOp: 'clear', storeOp: 'store' },
        ],
      });
      pass.setPipeline(pipeline);
      pass.setBindGroup(0, group);
      pass.setVertexBuffer(0, tiles);
      pass.draw(4, count);
      pass.end();
      device.queue.submit([encoder.finish()]);
    },
    dispose() {
      isDisposed = true;
      device.destroy();
    },
  };
}

/** Not every driver takes pictures of a 2D canvas; all take bytes. */
function upload(device: GPUDevice, to: GPUTexelCopyTextureInfo, picture: OffscreenCanvas): void {
  const size = [TILE_SIZE, TILE_SIZE];
  try {
    device.queue.copyExternalImageToTexture({ source: picture }, { ...to, premultipliedAlpha: true }, size);
  } catch {
    // `getImageData` gives colours not multiplied by alpha, while the copy above stores them
    // multiplied, so the bytes are adjusted first.
    const { data } = picture.getContext('2d')!.getImageData(0, 0, TILE_SIZE, TILE_SIZE);
    premultiply(data);
    device.queue.writeTexture(to, data, { bytesPerRow: TILE_SIZE * 4 }, size);
  }
}

function premultiply(pixels: Uint8ClampedArray): void {
  for (let at = 0; at < pixels.length; at += 4) {
    const alpha = pixels[at + 3]! / 255;
    if (alpha === 1) continue;
    // At alpha 128 a red of 200 becomes 200 × 128 / 255 = 100.4, stored as 100.
    pixels[at] = pixels[at]! * alpha;
    pixels[at + 1] = pixels[at + 1]! * alpha;
    pixels[at + 2] = pixels[at + 2]! * alpha;
  }
}
