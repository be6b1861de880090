// How tall a turn will be, as long as nobody has measured it.
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';

const LEAST_PX = 72;
const LINE_PX = 22;
const AROUND_PX = 32;
const LINE_CHARACTERS = 12;

/** Only what the user said tells it in advance. */
export function turnHeight(message: Pick<AgentChatMessage, 'role' | 'text'> | undefined): number {
  if (message?.role !== 'user') return LEAST_PX;
  const lines = message.text.split(/\r\n|\r|\n/);
  const rows = lines.map((line) => Math.max(1, Math.ceil([...line].length / LINE_CHARACTERS)));
  return Math.max(LEAST_PX, rows.reduce((sum, each) => sum + each, 0) * LINE_PX + AROUND_PX);
}
