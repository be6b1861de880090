// The operations that the host carries out itself: what a page sends is checked there as at the server's door.
import type { PageOperation } from '../../../config/contracts/operations/operation.ts';
import type { IpcRegistry, Sender } from '../../runtime/desktop-runtime.ts';

export function answerOperation<Input, Answer>(
  ipc: Pick<IpcRegistry, 'handle'>,
  { channel, input }: PageOperation<Input, Answer>,
  answer: (input: Input, sender: Sender) => Answer | Promise<Answer>,
): void {
  ipc.handle(channel, async (sender, payload) =>
    answer(input ? input.from(payload) : (payload as Input), sender),
  );
}
