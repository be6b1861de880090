// What a program of this machine tells in an agent's turn.
import type { Emit } from '../../../config/contracts/agents/turn-events.ts';
import { recordIn } from '../drivers/codex-driver.ts';
import type { ProviderStreamEvent } from '../drivers/provider-driver.ts';

/** A program that only tells that it tries again does nothing. */
export const isSignOfLife = (output: string): boolean =>
  output.split('\n').some((line) => line.trim() !== '' && recordIn(line)?.type !== 'error');

export function tellWords(event: ProviderStreamEvent, emit: Emit): void {
  const { type } = event;
  const replace = type.endsWith('.replaced') && ({ replace: true } as const);
  const completed = type.endsWith('.completed') && ({ completed: true } as const);
  if (type === 'assistant.delta' || type === 'assistant.replaced') {
    emit('chunk', { text: event.text, ...replace });
  } else if (type === 'assistant.reasoning.delta' || type === 'assistant.reasoning.completed') {
    const { type: _, ...told } = event;
    emit('reasoning', { ...told, ...completed });
  } else if ('phase' in event) {
    const { type: _, ...told } = event;
    emit('commentary', { ...told, ...replace, ...completed });
  }
}
