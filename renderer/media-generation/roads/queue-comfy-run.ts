// Somebody presses a card: where it runs code that came with the project or from a phone, he reads that first.
import type { ComfyRunQueued, ComfyRunRequest } from '../../../config/contracts/comfy/run-requests.ts';
import { finding } from '../../../config/contracts/failure.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { typedTexts } from '../../ui/controls/typed-texts.ts';
import { confirmAction } from '../../ui/notices/alerts.ts';

export async function queueComfyRun(
  { comfyRunQueue }: Pick<LocalBackend, 'comfyRunQueue'>,
  request: ComfyRunRequest,
): Promise<ComfyRunQueued> {
  // Nobody is there to read it.
  if (request.forPhone || request.agentRequestId) return comfyRunQueue(request);
  const readCode: string[] = [];
  for (;;) {
    const queued = await comfyRunQueue({ ...request, readCode });
    if (queued.ok || queued.code !== 'comfy_code_unread') return queued;
    const { node = '', input = '', code, digest } = queued.values ?? {};
    const quoted = textOf(code);
    const isAgreed =
      typedTexts.has(quoted) ||
      (await confirmAction({
        title: '运行这段内容？',
        text: finding('comfy_code_to_read', { node, input }),
        quoted,
        confirmLabel: '运行',
      }));
    if (!isAgreed) return queued;
    readCode.push(textOf(digest));
  }
}
