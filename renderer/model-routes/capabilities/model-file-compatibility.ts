// What a model file on this machine is good for.
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { LOCAL_MEDIA_PRODUCT_BUNDLES } from '../../media-actions/workflows/media-product-bundles.ts';
import type { LocalModelRecord } from '../catalog/local-model-scanner.ts';
import { weightFileName } from './weight-file-name.ts';

/**
 * `label` and `detail` may hold places such as {family}; they stay unfilled here, so that the text
 * can be translated before `values` goes in.
 */
export interface ModelFileCompatibilityLabel {
  readonly state: 'product-dependency' | 'recognized-not-runnable' | 'runtime-configured' | 'unrecognized';
  readonly label: string;
  readonly detail: string;
  /** For the places in both: words, or several with "、" between them. */
  readonly values?: Readonly<Record<string, string>>;
}

/**
 * Whole phrases for a label of its own; `KINDS` below has the bare words, which can be joined into
 * a list.
 */
const MAKES: Readonly<Record<CloudMediaKind, string>> = {
  image: '图像生成',
  video: '视频生成',
  audio: '音频生成',
  '3d': '3D生成',
};
const KINDS: Readonly<Record<string, string>> = { image: '图像', video: '视频', audio: '音频', '3d': '3D' };

/**
 * Takes the first of the three that isn't empty; a record without any gives `weightFileName` an
 * empty string.
 */
const fileNameOf = ({ name, relativePath, filePath }: LocalModelRecord): string =>
  weightFileName(name || relativePath || filePath || '');

/**
 * The order of the checks decides, since a file can fit several: one that belongs to a shipped
 * product is shown as its dependency even if an adapter is configured for it. A record without
 * `compatibility` starts as unrecognized, yet can still be found by its file name.
 */
export function modelFileCompatibilityLabel(model: LocalModelRecord): ModelFileCompatibilityLabel {
  const { compatibility = { status: 'unrecognized' } } = model;
  const { kind, status, adapterId, familyId, packageDependency, runtimeEngine } = compatibility;
  const family = compatibility.familyLabel || familyId;
  if (packageDependency) {
    return {
      state: 'product-dependency',
      label: '完整模型组成文件',
      detail: '由已配置运行时的模型包共同使用，不作为独立发声或生成模型启动适配。',
    };
  }
  // Must come before the lines that use `MAKES`, which has no entry for 'llm'.
  if (kind === 'llm') {
    return {
      state: 'recognized-not-runnable',
      label: '语言模型',
      detail: '已识别为 {family}；语言模型不参与图像/视频/音频/3D 生成。',
      values: { family: family || '语言模型' },
    };
  }
  const file = fileNameOf(model);
  const users = LOCAL_MEDIA_PRODUCT_BUNDLES.filter(({ dependencies }) =>
    dependencies.some((name) => weightFileName(name) === file),
  );
  if (users.length > 0) {
    // A set, since several products may share a file: two for images and one for video give
    // '图像、视频', while all three are named in `products`.
    const kinds = new Set(users.map((product) => KINDS[product.kind]));
    const products = users.map(({ label }) => label).join('、');
    return {
      state: 'product-dependency',
      label: '{kinds}生成依赖',
      detail: '{products} 的组成文件；必须与完整工作流和其余依赖一起使用，不能单独当作生成模型。',
      values: { kinds: [...kinds].join('、'), products },
    };
  }
  if (runtimeEngine === 'comfyui-library') {
    return {
      state: 'product-dependency',
      label: 'ComfyUI 工作流依赖',
      detail: '此运行方式使用 ComfyUI 组件。请在本地或远程 ComfyUI 服务中选择完整工作流运行。',
    };
  }
  if (!kind) {
    return {
      state: 'unrecognized',
      label: '用途未确认',
      detail: '只确认这是模型文件；尚不能确认产品用途或执行方式，需要 Agent 检查并建立受限适配器。',
    };
  }
  // Without an adapter id the status isn't enough: the model then ends below as recognized but not
  // runnable.
  if (status === 'runtime-configured' && adapterId) {
    const name = family || model.name || model.id;
    const detail = '{name}；已登记运行时适配器 {adapter}，执行前仍会实时探测。';
    return { state: 'runtime-configured', label: MAKES[kind], detail, values: { name, adapter: adapterId } };
  }
  const detail = '已识别为 {family}，但尚无可验证运行时；当前不能用于生成。';
  return {
    state: 'recognized-not-runnable',
    label: MAKES[kind],
    detail,
    values: { family: family || MAKES[kind] },
  };
}
