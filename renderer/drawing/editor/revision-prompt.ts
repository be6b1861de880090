// The request that an agent gets for the marks on a drawing.
import { IDENTIFIER } from '../../../config/contracts/identifiers.ts';
import type { DrawingMarkDraft, DrawingRevisionMark } from './revision-marks.ts';

/** The film that a drawing is laid over, and the time in it at which the drawing begins. */
export interface RevisionSourceVideo {
  videoAssetId: string;
  start: number;
}

const isPoint = ({ start, end }: DrawingMarkDraft): boolean => start.x === end.x && start.y === end.y;

export function drawingRevisionPrompt(
  nodeId: string,
  marks: readonly DrawingRevisionMark[],
  film?: RevisionSourceVideo,
): string {
  // Its user says all of this, and whoever has sent him the drawing may have written a sentence there.
  const source = film && IDENTIFIER.test(film.videoAssetId) ? film : undefined;
  const requests = marks.flatMap((mark, index) => {
    const { start, end, time, frame, layerId, note } = mark;
    const inSource = source ? `，原片 ${(source.start + time).toFixed(3)} 秒` : '';
    const [left, right] = [Math.min(start.x, end.x), Math.max(start.x, end.x)];
    const [top, bottom] = [Math.min(start.y, end.y), Math.max(start.y, end.y)];
    const place = isPoint(mark)
      ? `标记点 (${start.x}, ${start.y})`
      : `选区左上 (${left}, ${top})，右下 (${right}, ${bottom})`;
    return [
      `${index + 1}. 合成 ${time.toFixed(3)} 秒（第 ${frame + 1} 帧）${inSource}，${place}。`,
      ...(layerId ? [`标记指向图层 ID ${layerId}。`] : []),
      `修改要求：${note.trim()}`,
    ];
  });
  return [
    `请修改当前画布中已有的绘图动画节点 ${nodeId}。`,
    ...(source ? [`口播原片素材 ID ${source.videoAssetId}。原片时间和合成时间分别列出。`] : []),
    '坐标使用合成画面的像素，原点在左上。请逐项处理以下改稿。',
    ...requests,
    '先通过 canvas.get 读取该节点最新的 drawingScene，再用 canvas.edit 更新同一节点。保留未被要求修改的图层、项目素材和关键帧。完成后读回该节点，说明实际改动。',
  ].join('\n');
}
