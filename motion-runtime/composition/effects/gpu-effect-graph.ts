// Runs fragment shaders one after another, each on what others made, and shows the last on a canvas.
import { bitmapSize } from '../textures/bitmap-source.ts';
import { type GpuState, gpuProgram, programKey, setUniform, type UniformValue } from './gpu-program.ts';

export type AlphaMode = 'straight' | 'premultiplied';
export type GpuTextureReference = { pass: string } | { input: string };

/**
 * A pass without `size` is drawn as large as the canvas. `alphaMode`, straight when left out,
 * holds for both ends of the shader: its textures are handed over in that form, and the colours it
 * writes are taken to be in it.
 */
export interface GpuPass {
  id: string;
  fragmentShader: string;
  vertexShader?: string;
  size?: { width: number; height: number };
  uniforms?: Readonly<Record<string, UniformValue>>;
  textures?: Readonly<Record<string, GpuTextureReference>>;
  alphaMode?: AlphaMode;
}

export interface GpuEffectGraph {
  passes: readonly GpuPass[];
  output: GpuTextureReference;
}

export type GpuInput = HTMLImageElement | HTMLVideoElement | HTMLCanvasElement | ImageBitmap;

/**
 * `framebuffer` is there for what `draw` made and absent for a loaded input, so an input has to be
 * drawn once before it can be blitted.
 */
interface Picture {
  texture: WebGLTexture;
  width: number;
  height: number;
  alphaMode: AlphaMode;
  framebuffer?: WebGLFramebuffer;
}

const COPY = `#version 300 es
precision highp float;
uniform sampler2D sourceImage;
in vec2 vUv;
out vec4 color;
void main() { color = texture(sourceImage, vUv); }`;

/**
 * Keyed by the form wanted. Straight (1, 0.5, 0) at alpha 0.5 becomes premultiplied (0.5, 0.25,
 * 0), and back. The text to replace must stay equal to the line in `COPY`, or `replace` finds
 * nothing and the shader copies without converting. Alpha 0 has no colour to win back, hence the
 * test before the division.
 */
const CONVERT: Record<AlphaMode, string> = {
  premultiplied: COPY.replace(
    'color = texture(sourceImage, vUv);',
    'vec4 c = texture(sourceImage, vUv); color = vec4(c.rgb * c.a, c.a);',
  ),
  straight: COPY.replace(
    'color = texture(sourceImage, vUv);',
    'vec4 c = texture(sourceImage, vUv); color = c.a > 0.0 ? vec4(c.rgb / c.a, c.a) : vec4(0.0);',
  ),
};

/** Kept with the canvas that it belongs to, and gone with it. */
const states = new WeakMap<HTMLCanvasElement, GpuState>();

/**
 * A canvas takes these attributes only when its context is first made. Without premultiplied alpha
 * the page expects straight colours, which is why the result is brought into that form below.
 * Antialiasing must stay off, as WebGL 2 refuses to blit into a multisampled buffer.
 */
function stateOf(canvas: HTMLCanvasElement): GpuState {
  const known = states.get(canvas);
  if (known) return known;
  const gl = canvas.getContext('webgl2', {
    alpha: true,
    premultipliedAlpha: false,
    preserveDrawingBuffer: true,
    antialias: false,
  });
  if (!gl) throw new Error('当前渲染环境无法创建 WebGL 2 画布。');
  const state = { gl, programs: new Map() };
  states.set(canvas, state);
  return state;
}

/**
 * Final for the canvas: asked again, `getContext` would give back the same lost context.
 */
export function releaseGpuState(canvas: HTMLCanvasElement): void {
  const state = states.get(canvas);
  if (!state) return;
  states.delete(canvas);
  for (const { program } of state.programs.values()) state.gl.deleteProgram(program);
  // A page has room for 16 contexts.
  state.gl.getExtension('WEBGL_lose_context')?.loseContext();
}

export async function runGpuEffectGraph(
  canvas: HTMLCanvasElement,
  { passes, output }: GpuEffectGraph,
  load: (input: string) => Promise<GpuInput>,
): Promise<void> {
  const state = stateOf(canvas);
  const { gl } = state;
  // Of passes with the same id the map keeps one, so a, b, a leave two entries for three passes
  // and the sizes differ.
  const byId = new Map(passes.map((pass) => [pass.id, pass]));
  if (byId.size !== passes.length) throw new Error('GPU 特效图包含重复的通道名称。');

  // Keys of the programs drawn with in this run; at the end the others are dropped from the
  // canvas's state.
  const used = new Set<string>();
  const inputs = new Map<string, Promise<Picture>>();
  const outputs = new Map<string, Promise<Picture>>();
  const converted = new Map<Picture, Map<AlphaMode, Picture>>();
  const textures: WebGLTexture[] = [];
  const framebuffers: WebGLFramebuffer[] = [];

  // Leaves the new texture bound, so the `texImage2D` that follows in the caller fills it. The
  // default minifying filter wants mipmaps, and without them the texture would read as black;
  // `LINEAR` does without.
  function createTexture(): WebGLTexture {
    const texture = gl.createTexture();
    if (!texture) throw new Error('无法分配动效纹理。');
    textures.push(texture);
    gl.bindTexture(gl.TEXTURE_2D, texture);
    for (const side of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T])
      gl.texParameteri(gl.TEXTURE_2D, side, gl.CLAMP_TO_EDGE);
    for (const filter of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER])
      gl.texParameteri(gl.TEXTURE_2D, filter, gl.LINEAR);
    return texture;
  }

  function input(name: string): Promise<Picture> {
    const known = inputs.get(name);
    if (known) return known;
    const loading = load(name).then((source): Picture => {
      const texture = createTexture();
      // Elements hand over their top row first, while v = 0 is the bottom of a texture. The flag
      // belongs to the context and not to the texture, so it is put back at once.
      gl.pixelStorei(gl.UNPACK_FLIP_Y_WEBGL, true);
      gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA8, gl.RGBA, gl.UNSIGNED_BYTE, source);
      gl.pixelStorei(gl.UNPACK_FLIP_Y_WEBGL, false);
      return { texture, ...bitmapSize(source), alphaMode: 'straight' };
    });
    inputs.set(name, loading);
    return loading;
  }

  /** `way` are the passes that wait for this one. */
  async function evaluate(id: string, way: readonly string[]): Promise<Picture> {
    // Must come before the look into `outputs`. With a reading b and b reading a, the calls would
    // otherwise go on without end or, once a has had to wait for an input, b would wait for a's
    // own unfinished promise.
    if (way.includes(id)) throw new Error(`GPU 特效图不能循环读取通道 ${id}`);
    const pass = byId.get(id);
    if (!pass) throw new Error(`GPU 特效图缺少通道 ${id}`);
    const known = outputs.get(id);
    if (known) return known;
    // A copy with this id added, so that passes side by side don't see one another: two passes may
    // both read a third without it counting as a circle.
    const made = evaluated(pass, [...way, id]);
    outputs.set(id, made);
    return made;
  }

  // Waits for the textures one by one and draws only when the last is there. `draw` itself has no
  // wait in it, so no other work can change the bindings of the context halfway.
  async function evaluated(pass: GpuPass, way: readonly string[]): Promise<Picture> {
    const read = new Map<string, Picture>();
    for (const [name, reference] of Object.entries(pass.textures ?? {})) {
      const picture =
        'pass' in reference ? await evaluate(reference.pass, way) : await input(reference.input);
      read.set(name, inMode(picture, pass.alphaMode ?? 'straight'));
    }
    return draw(pass, read);
  }

  // Converts a picture at most once for each form, however many passes read it. It calls `draw`
  // directly with the picture as it is; by way of `evaluated` the texture would be converted
  // again.
  function inMode(picture: Picture, alphaMode: AlphaMode): Picture {
    if (picture.alphaMode === alphaMode) return picture;
    const known = converted.get(picture) ?? new Map<AlphaMode, Picture>();
    converted.set(picture, known);
    const { width, height } = picture;
    const pass = { id: 'alpha', fragmentShader: CONVERT[alphaMode], size: { width, height }, alphaMode };
    const made = known.get(alphaMode) ?? draw(pass, new Map([['sourceImage', picture]]));
    known.set(alphaMode, made);
    return made;
  }

  function draw(pass: GpuPass, read: ReadonlyMap<string, Picture>): Picture {
    const { width, height } = pass.size ?? canvas;
    const limit: number = gl.getParameter(gl.MAX_TEXTURE_SIZE);
    const isSide = (side: number) => Number.isInteger(side) && side >= 1 && side <= limit;
    if (!isSide(width) || !isSide(height)) throw new Error(`GPU 通道尺寸无效 ${pass.id}`);

    const texture = createTexture();
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA8, width, height, 0, gl.RGBA, gl.UNSIGNED_BYTE, null);
    const framebuffer = gl.createFramebuffer();
    if (!framebuffer) throw new Error('无法分配 GPU 动效输出。');
    framebuffers.push(framebuffer);
    gl.bindFramebuffer(gl.FRAMEBUFFER, framebuffer);
    gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, texture, 0);
    if (gl.checkFramebufferStatus(gl.FRAMEBUFFER) !== gl.FRAMEBUFFER_COMPLETE) {
      throw new Error(`GPU 动效输出不可用 ${pass.id}`);
    }
    gl.viewport(0, 0, width, height);
    gl.clearColor(0, 0, 0, 0);
    // What the shader discards stays transparent.
    gl.clear(gl.COLOR_BUFFER_BIT);

    const { program, uniforms } = gpuProgram(state, pass);
    used.add(programKey(pass));
    // biome-ignore lint/correctness/useHookAtTopLevel: WebGL's, not React's.
    gl.useProgram(program);
    let unit = 0;
    // Only what the linked shader really uses is listed, so a texture or parameter given in excess
    // does no harm, and one that is used but not given is an error.
    for (const { name, type, location } of uniforms) {
      if (type === gl.SAMPLER_2D) {
        const picture = read.get(name);
        if (!picture) throw new Error(`GPU 通道缺少纹理 ${name}`);
        gl.activeTexture(gl.TEXTURE0 + unit);
        gl.bindTexture(gl.TEXTURE_2D, picture.texture);
        gl.uniform1i(location, unit);
        unit += 1;
      } else {
        // Own properties only: a uniform called `constructor` must not find the one that objects
        // inherit.
        const value = pass.uniforms && Object.hasOwn(pass.uniforms, name) ? pass.uniforms[name] : undefined;
        if (value === undefined) throw new Error(`GPU 通道缺少参数 ${name}`);
        setUniform(gl, location, type, value);
      }
    }
    // No vertex buffers: the default vertex shader turns the ids 0, 1, 2 into the corners (-1,
    // -1), (3, -1), (-1, 3), one triangle that covers the whole viewport, with `vUv` from 0 to 1
    // inside it.
    gl.drawArrays(gl.TRIANGLES, 0, 3);
    gl.activeTexture(gl.TEXTURE0);
    return { texture, framebuffer, width, height, alphaMode: pass.alphaMode ?? 'straight' };
  }

  try {
    // Work starts from the output, so a pass that it doesn't reach is not run. Both branches end
    // in a picture that `draw` made, and that is what lets the framebuffer be taken for granted
    // below.
    const shown =
      'pass' in output
        ? inMode(await evaluate(output.pass, []), 'straight')
        : draw({ id: 'output', fragmentShader: COPY }, new Map([['sourceImage', await input(output.input)]]));
    gl.bindFramebuffer(gl.READ_FRAMEBUFFER, shown.framebuffer!);
    gl.bindFramebuffer(gl.DRAW_FRAMEBUFFER, null);
    const { width, height } = canvas;
    // Stretches to the canvas: a last pass of 20 by 10 fills a canvas of 40 by 20.
    gl.blitFramebuffer(0, 0, shown.width, shown.height, 0, 0, width, height, gl.COLOR_BUFFER_BIT, gl.LINEAR);
    // WebGL keeps an error until asked, so this also tells of a failed call in an earlier pass.
    const error = gl.getError();
    if (error !== gl.NO_ERROR) throw new Error(`GPU 特效输出失败 ${error}`);
  } finally {
    for (const framebuffer of framebuffers) gl.deleteFramebuffer(framebuffer);
    for (const texture of textures) gl.deleteTexture(texture);
    // Programs outlast the run for the next frame, unless this run did without them. After a
    // failure those not yet reached go too and are compiled again when needed.
    for (const [key, { program }] of state.programs) {
      if (used.has(key)) continue;
      gl.deleteProgram(program);
      state.programs.delete(key);
    }
  }
}
