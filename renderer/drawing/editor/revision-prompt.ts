// The request that an agent gets for the marks on a drawing. Its user reads in it what he has written beside them.
import { IDENTIFIER } from '../../../config/contracts/identifiers.ts';
import { putIn } from '../../chat/put-in.ts';
import { translateHere } from '../../i18n/translate.ts';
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
  const places = marks.flatMap((mark, index) => {
    const { start, end, time, frame, layerId } = mark;
    const inSource = source ? `，原片 ${(source.start + time).toFixed(3)} 秒` : '';
    const [left, right] = [Math.min(start.x, end.x), Math.max(start.x, end.x)];
    const [top, bottom] = [Math.min(start.y, end.y), Math.max(start.y, end.y)];
    const place = isPoint(mark)
      ? `标记点 (${start.x}, ${start.y})`
      : `选区左上 (${left}, ${top})，右下 (${right}, ${bottom})`;
    return [
      `${index + 1}. 合成 ${time.toFixed(3)} 秒（第 ${frame + 1} 帧）${inSource}，${place}。`,
      ...(layerId ? [`标记指向图层 ID ${layerId}。`] : []),
    ];
  });
  const added = putIn(
    translateHere('画稿上的标记'),
    `请修改当前画布中已有的绘图动画节点 ${nodeId}。`,
    ...(source ? [`口播原片素材 ID ${source.videoAssetId}。原片时间和合成时间分别列出。`] : []),
    '坐标使用合成画面的像素，原点在左上。标记的位置如下，每处的修改要求在补充之后按编号列出，请逐项处理。',
    ...places,
    '先通过 canvas.get 读取该节点最新的 drawingScene，再用 canvas.edit 更新同一节点。保留未被要求修改的图层、项目素材和关键帧。完成后读回该节点，说明实际改动。',
  );
  const notes = marks.map(({ note }) => note.trim());
  if (notes.length === 1) return `${added} ${notes[0]}`;
  return [added, ...notes.map((note, index) => `${index + 1}. ${note}`)].join('\n');
}
