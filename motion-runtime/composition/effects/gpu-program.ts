// Shaders of one canvas: each pair is compiled once, for as long as the graph uses it.
export interface GpuUniform {
  name: string;
  type: number;
  location: WebGLUniformLocation;
}

export interface GpuProgram {
  program: WebGLProgram;
  uniforms: GpuUniform[];
}

/**
 * Programs belong to the context that linked them, so the two are kept together and not shared
 * between canvases.
 */
export interface GpuState {
  gl: WebGL2RenderingContext;
  programs: Map<string, GpuProgram>;
}

export interface GpuShaders {
  fragmentShader: string;
  vertexShader?: string;
}

/** Projects read `vUv` in their shaders: from 0, 0 at the bottom left to 1, 1 at the top right. */
const FULL_SCREEN = `#version 300 es
out vec2 vUv;
void main() {
  vec2 corner = vec2((gl_VertexID << 1) & 2, gl_VertexID & 2);
  vUv = corner;
  gl_Position = vec4(corner * 2.0 - 1.0, 0.0, 1.0);
}`;

/**
 * The zero character keeps the two sources apart: without it "ab" with "c" and "a" with "bc" would
 * share a key. As the default is filled in here, a pass that leaves out the vertex shader and one
 * that gives the same text use one program.
 */
export const programKey = ({ vertexShader = FULL_SCREEN, fragmentShader }: GpuShaders): string =>
  `${vertexShader}\0${fragmentShader}`;

/**
 * A pair that fails to compile throws before it is stored, so the next call tries it again.
 */
export function gpuProgram(state: GpuState, pass: GpuShaders): GpuProgram {
  const key = programKey(pass);
  const made = state.programs.get(key) ?? linkedProgram(state.gl, pass);
  state.programs.set(key, made);
  return made;
}

function linkedProgram(gl: WebGL2RenderingContext, pass: GpuShaders): GpuProgram {
  const program = gl.createProgram();
  if (!program) throw new Error('无法创建动效 GPU 程序。');
  const shaders: WebGLShader[] = [];
  // Shaders are collected as they compile, so when the fragment shader fails the vertex shader is
  // still deleted at the end. The program is deleted only on failure.
  try {
    shaders.push(compileEffectShader(gl, gl.VERTEX_SHADER, pass.vertexShader ?? FULL_SCREEN));
    shaders.push(compileEffectShader(gl, gl.FRAGMENT_SHADER, pass.fragmentShader));
    for (const shader of shaders) gl.attachShader(program, shader);
    gl.linkProgram(program);
    if (!gl.getProgramParameter(program, gl.LINK_STATUS)) {
      throw new Error(`动效 GPU 程序链接失败 ${gl.getProgramInfoLog(program) ?? ''}`);
    }
    return { program, uniforms: activeUniforms(gl, program) };
  } catch (error) {
    gl.deleteProgram(program);
    throw error;
  } finally {
    // Right after success too: WebGL merely marks an attached shader and frees it along with its
    // program.
    for (const shader of shaders) gl.deleteShader(shader);
  }
}

export function compileEffectShader(gl: WebGL2RenderingContext, type: number, source: string): WebGLShader {
  const shader = gl.createShader(type);
  if (!shader) throw new Error('无法创建动效着色器。');
  gl.shaderSource(shader, source);
  gl.compileShader(shader);
  if (gl.getShaderParameter(shader, gl.COMPILE_STATUS)) return shader;
  // Read before the shader is deleted, since the log goes with it.
  const log = gl.getShaderInfoLog(shader) ?? '';
  gl.deleteShader(shader);
  throw new Error(`动效着色器编译失败 ${log}`);
}

/**
 * The linker leaves out uniforms that don't affect the result, so callers need not supply those.
 */
function activeUniforms(gl: WebGL2RenderingContext, program: WebGLProgram): GpuUniform[] {
  const count: number = gl.getProgramParameter(program, gl.ACTIVE_UNIFORMS);
  return Array.from({ length: count }, (_, index) => gl.getActiveUniform(program, index)!).flatMap(
    ({ name, type }) => {
      // Members of a uniform block have no location and are left out. The location is asked for by
      // the full name, such as `weights[0]`, but the entry is called `weights`, the name under
      // which a pass gives the value.
      const location = gl.getUniformLocation(program, name);
      // An array is named by its first member.
      return location ? [{ name: name.replace(/\[0\]$/, ''), type, location }] : [];
    },
  );
}

export type UniformValue = number | boolean | ArrayLike<number | boolean>;

export function setUniform(
  gl: WebGL2RenderingContext,
  location: WebGLUniformLocation,
  type: number,
  value: UniformValue,
): void {
  // One flat list for every kind of value: 0.5 becomes [0.5], and [true, false] becomes [1, 0].
  const numbers = typeof value === 'object' ? Array.from(value, Number) : [Number(value)];
  const upload = UPLOADS(gl).get(type);
  if (!upload) throw new Error('着色器参数使用了当前 GPU 通道无法读取的类型。');
  upload(location, numbers);
}

/**
 * `numbers` may hold several members of an array: three `vec2` take six numbers.
 */
type Upload = (location: WebGLUniformLocation, numbers: number[]) => void;

/**
 * Pairs a type with its upload by their place in the row: `FLOAT_VEC3` is third, and so is
 * `uniform3fv`. Types and uploads must therefore keep the same order.
 */
const UPLOADS = (gl: WebGL2RenderingContext): ReadonlyMap<number, Upload> => {
  const floats: Upload[] = [
    (at, numbers) => gl.uniform1fv(at, numbers),
    (at, numbers) => gl.uniform2fv(at, numbers),
    (at, numbers) => gl.uniform3fv(at, numbers),
    (at, numbers) => gl.uniform4fv(at, numbers),
  ];
  const integers: Upload[] = [
    (at, numbers) => gl.uniform1iv(at, numbers),
    (at, numbers) => gl.uniform2iv(at, numbers),
    (at, numbers) => gl.uniform3iv(at, numbers),
    (at, numbers) => gl.uniform4iv(at, numbers),
  ];
  const counts: Upload[] = [
    (at, numbers) => gl.uniform1uiv(at, numbers),
    (at, numbers) => gl.uniform2uiv(at, numbers),
    (at, numbers) => gl.uniform3uiv(at, numbers),
    (at, numbers) => gl.uniform4uiv(at, numbers),
  ];
  // Not transposed, so the numbers are read column by column.
  const matrices: Upload[] = [
    (at, numbers) => gl.uniformMatrix2fv(at, false, numbers),
    (at, numbers) => gl.uniformMatrix3fv(at, false, numbers),
    (at, numbers) => gl.uniformMatrix4fv(at, false, numbers),
  ];
  // Booleans go up as integers. What has no row, such as a matrix that isn't square or a sampler
  // other than `sampler2D`, makes `setUniform` throw.
  const rows: [number[], Upload[]][] = [
    [[gl.FLOAT, gl.FLOAT_VEC2, gl.FLOAT_VEC3, gl.FLOAT_VEC4], floats],
    [[gl.INT, gl.INT_VEC2, gl.INT_VEC3, gl.INT_VEC4], integers],
    [[gl.BOOL, gl.BOOL_VEC2, gl.BOOL_VEC3, gl.BOOL_VEC4], integers],
    [[gl.UNSIGNED_INT, gl.UNSIGNED_INT_VEC2, gl.UNSIGNED_INT_VEC3, gl.UNSIGNED_INT_VEC4], counts],
    [[gl.FLOAT_MAT2, gl.FLOAT_MAT3, gl.FLOAT_MAT4], matrices],
  ];
  return new Map(rows.flatMap(([types, uploads]) => types.map((type, index) => [type, uploads[index]!])));
};
