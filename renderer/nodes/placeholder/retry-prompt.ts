// What the agent is asked when nothing came of a result that was awaited.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { putIn } from '../../chat/put-in.ts';
import { CARD_REQUESTS } from '../../chat/text-generation.ts';
import { translateHere } from '../../i18n/translate.ts';

export function retryPrompt(node: Pick<CanvasNode, 'id' | 'type' | 'data'>, failedNow?: string): string {
  const { targetType, errorMessage } = dataOf(node);
  return putIn(
    translateHere('再试一次'),
    `${CARD_REQUESTS.retry} ${node.id} 的生成，并把结果写回该节点。`,
    ...(targetType ? [`目标类型：${targetType}`] : []),
    `失败原因：${errorMessage || failedNow || '生成结果无效'}`,
  );
}
