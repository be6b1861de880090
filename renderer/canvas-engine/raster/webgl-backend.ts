/*
 * Puts square tiles on a canvas with WebGL2, out of one atlas texture that holds their pictures.
 * Program, buffer and texture are bound once at setup and `draw` counts on them staying bound, so
 * nothing else may use this context. `draw` uploads the pictures in `work` to their slots, then
 * draws `count` squares, each from three numbers: x, y and slot. When the context is lost,
 * `onLost` is told and `draw` throws.
 */
import { ATLAS_SIZE, type GpuBackend, isSoftwareRenderer, slotPlace } from './gpu-backend.ts';
import { TILE_SIZE } from './tile-grid.ts';

/**
 * The vertex numbers 0 to 3 become the corners (0,0), (1,0), (0,1) and (1,1) of a strip. Pixel
 * (0,0) maps to -1 in both directions, and y is turned over since clip space points up.
 */
const VERTEX = `#version 300 es
uniform vec2 size;
layout(location = 0) in vec3 tile;
out vec2 at;
void main() {
  vec2 corner = vec2(gl_VertexID & 1, gl_VertexID >> 1);
  float columns = ${(ATLAS_SIZE / TILE_SIZE).toFixed(1)};
  vec2 slot = vec2(mod(tile.z, columns), floor(tile.z / columns));
  at = (slot + corner) / columns;
  vec2 place = (tile.xy + corner * ${TILE_SIZE.toFixed(1)}) / size * 2.0 - 1.0;
  gl_Position = vec4(place.x, -place.y, 0.0, 1.0);
}`;
const FRAGMENT = `#version 300 es
precision mediump float;
uniform sampler2D atlas;
in vec2 at;
out vec4 colour;
void main() {
  colour = texture(atlas, at);
}`;

/** Answers nothing where there is no such GPU. */
export function createWebGlBackend(
  canvas: HTMLCanvasElement,
  allowSoftware: boolean,
  onLost: () => void,
): GpuBackend | null {
  const gl = canvas.getContext('webgl2', {
    alpha: true,
    antialias: false,
    depth: false,
    premultipliedAlpha: true,
  });
  if (!gl) return null;
  const info = gl.getExtension('WEBGL_debug_renderer_info');
  const renderer = String(gl.getParameter(info ? info.UNMASKED_RENDERER_WEBGL : gl.RENDERER));
  // The canvas now belongs to WebGL, so a caller turned away here cannot get another kind of
  // context from it.
  if (!allowSoftware && isSoftwareRenderer(renderer)) return null;
  if (gl.getParameter(gl.MAX_TEXTURE_SIZE) < ATLAS_SIZE) return null;

  const program = link(gl);
  const buffer = gl.createBuffer();
  const texture = gl.createTexture();
  // biome-ignore lint/correctness/useHookAtTopLevel: this one belongs to WebGL
  gl.useProgram(program);
  gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
  gl.enableVertexAttribArray(0);
  gl.vertexAttribPointer(0, 3, gl.FLOAT, false, 0, 0);
  // Moves on once per square, so its four corners share one tile.
  gl.vertexAttribDivisor(0, 1);
  gl.bindTexture(gl.TEXTURE_2D, texture);
  gl.texStorage2D(gl.TEXTURE_2D, 1, gl.RGBA8, ATLAS_SIZE, ATLAS_SIZE);
  for (const filter of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER]) {
    // Reads a single texel, so a neighbouring slot does not bleed in at a tile's edge.
    gl.texParameteri(gl.TEXTURE_2D, filter, gl.NEAREST);
  }
  gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, true);
  const size = gl.getUniformLocation(program, 'size');
  const lost = (event: Event) => {
    event.preventDefault();
    onLost();
  };
  canvas.addEventListener('webglcontextlost', lost);

  return {
    name: 'webgl2',
    canvas,
    draw(width, height, instances, count, work) {
      // Drawing calls on a lost context do nothing and do not throw, so the loss is raised here.
      if (gl.isContextLost()) throw new Error('The GPU is lost');
      if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
      for (const { slot, picture } of work) {
        const { x, y } = slotPlace(slot);
        gl.texSubImage2D(gl.TEXTURE_2D, 0, x, y, gl.RGBA, gl.UNSIGNED_BYTE, picture);
      }
      gl.viewport(0, 0, width, height);
      gl.clearColor(0, 0, 0, 0);
      gl.clear(gl.COLOR_BUFFER_BIT);
      gl.uniform2f(size, width, height);
      gl.bufferData(gl.ARRAY_BUFFER, instances.subarray(0, count * 3), gl.STREAM_DRAW);
      gl.drawArraysInstanced(gl.TRIANGLE_STRIP, 0, 4, count);
    },
    dispose() {
      // Comes before the context is given up below, which would otherwise be reported as a loss.
      canvas.removeEventListener('webglcontextlost', lost);
      gl.deleteTexture(texture);
      gl.deleteBuffer(buffer);
      gl.deleteProgram(program);
      gl.getExtension('WEBGL_lose_context')?.loseContext();
    },
  };
}

function link(gl: WebGL2RenderingContext): WebGLProgram {
  const program = gl.createProgram();
  for (const [type, source] of [
    [gl.VERTEX_SHADER, VERTEX],
    [gl.FRAGMENT_SHADER, FRAGMENT],
  ] as const) {
    const shader = gl.createShader(type)!;
    gl.shaderSource(shader, source);
    gl.compileShader(shader);
    gl.attachShader(program, shader);
  }
  gl.linkProgram(program);
  // A shader that does not compile makes the link fail as well, so this one check covers both.
  if (!gl.getProgramParameter(program, gl.LINK_STATUS)) {
    throw new Error(gl.getProgramInfoLog(program) ?? 'The tiles could not be linked');
  }
  return program;
}
