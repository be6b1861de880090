// The bus of the desktop's session. It may be gone, or stay silent: nobody waits for it longer than a few seconds.
import { type Message, type MessageBus, sessionBus } from '@jellybrick/dbus-next';

const PATIENCE_MS = 5000;

export interface SessionBus {
  readonly bus: MessageBus;
  /** Rejects when the bus is gone, or doesn't answer in time. */
  inTime<Answer>(answer: Promise<Answer>): Promise<Answer>;
  call(message: Message): Promise<unknown[]>;
}

/** Nothing without a session: a server has no panels. */
export function openSessionBus(): SessionBus | null {
  if (!process.env.DBUS_SESSION_BUS_ADDRESS) return null;
  let bus: MessageBus;
  try {
    bus = sessionBus();
  } catch {
    return null;
  }
  // A bus that goes takes with it what was on it, not the host.
  const gone = new Promise<never>((_, reject) => bus.on('error', reject));
  gone.catch(() => {});
  async function inTime<Answer>(answer: Promise<Answer>): Promise<Answer> {
    answer.catch(() => {});
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<never>((_, reject) => {
      timer = setTimeout(() => reject(new Error('The session bus does not answer')), PATIENCE_MS);
    });
    try {
      return await Promise.race([answer, gone, late]);
    } finally {
      clearTimeout(timer);
    }
  }
  return { bus, inTime, call: async (message) => (await inTime(bus.call(message)))?.body ?? [] };
}
