// Words for a picture in which somebody takes over a pose or clothes: each reference is named by its number, with what it is for.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { dataOf, withData } from '../../../config/contracts/node-data/node-data.ts';
import type { ConnectedMediaReference } from '../../media/connected-media-inputs.ts';
import type { ImageReferenceDraft } from '../../media/references/image-reference-draft.ts';
import { imageReferenceCatalogName, type ReferenceKind } from '../../media/references/reference-library.ts';

export interface ReferencePrompt {
  node: CanvasNode;
  references: readonly ConnectedMediaReference[];
}

const REDRESSED =
  '按最终姿势重新绘制服装。领口贴合颈肩，左右衣袖沿各自手臂，腰线和下摆贴合躯干与胯部。衣物层次、褶皱和遮挡符合实际穿着，保持手部和肢体结构完整。若有敞开的外套，前襟从肩部到下摆连续，内搭自然可见。';
const LAYOUT =
  '是空间示意图。主体框仅指出要编辑的人，服装框或旧摆位图中的服装贴图只提示大致位置与范围。姿势以姿势参考为准，摆位图中的原有姿势不影响调整。按身体比例调整穿着，成图不出现框线或贴图痕迹。';

/** Nothing for a node that takes over neither, nor for a tool that changes the picture which came of it. */
export async function composeImageReferencePrompt(node: CanvasNode): Promise<ReferencePrompt | undefined> {
  const { imageReferenceDraft = {}, operation, prompt: own = '' } = dataOf(node);
  const draft = imageReferenceDraft as ImageReferenceDraft;
  const { original, pose, clothing, layout } = draft;
  if ((!pose && !clothing) || operation === 'edit') return undefined;
  const references: ConnectedMediaReference[] = [];
  const lines: string[] = [];
  const add = (assetId: string | undefined, title: string, text: string) => {
    if (!assetId) return;
    if (!references.some((each) => each.assetId === assetId)) {
      references.push({ nodeId: node.id, assetId, title, kind: 'image', role: 'reference' });
    }
    lines.push(`参考图 ${references.findIndex((each) => each.assetId === assetId) + 1} ${text}`);
  };
  const nameOf = (kind: ReferenceKind, id: string | undefined) =>
    draft[kind] ? imageReferenceCatalogName(kind, id).catch(() => undefined) : undefined;
  const [poseName, garment] = await Promise.all([
    nameOf('pose', draft.poseLibraryId),
    nameOf('clothing', draft.clothingLibraryId),
  ]);
  const kept = [clothing ? '' : '保留原有服装和配饰。', pose ? '' : '保留原来的姿势。'].join('');
  add(
    original,
    '原图',
    `是唯一编辑底图。保留目标人物的脸、发型、体型比例、画风、原来的环境和其他人物。${kept}`,
  );
  add(pose, '姿势参考', poseText(poseName));
  if (clothing) {
    add(clothing, '服装参考', clothingText(garment, Boolean(original)));
    lines.push(REDRESSED);
  }
  add(layout, '摆位参考', LAYOUT);
  const parts = [own.trim(), ...lines, '只输出一张完整成图。'];
  const prompt = parts.filter(Boolean).join('\n');
  return { node: withData(node, { prompt }), references };
}

function poseText(name: string | undefined): string {
  const chosen = name ? `所选姿势「${name}」。` : '';
  return `用这张参考重摆目标人物的身体。${chosen}以参考图的左右侧、肘膝弯曲、手脚落点、身体朝向和重心为准。保持人体比例及手、脚的结构，人物保持原图画风，姿势示意图的材质和样式不带入成图。`;
}

function clothingText(name: string | undefined, hasOriginal: boolean): string {
  const piece = name
    ? `优先替换款名「${name}」指明的单品。款名未指明单品时，取参考图的主要服装。`
    : '采用参考图的主要服装。';
  const rest = hasOriginal
    ? '其余穿戴沿用原图，外搭、帽子、包、鞋袜和其他配饰只在正文或款名明确指定时更换。'
    : '外搭、帽子、包、鞋袜和其他配饰以正文或款名明确指定的内容为准。';
  return `只提供所选服装的款式、颜色、图案和材质。${piece}${rest}`;
}
