import { failureOf } from '../../../config/contracts/failure.ts';
import { pause } from '../../persistence/pause.ts';

const REST_MS = 2000;
/** Some minutes: the server may have died, and is started anew. */
const MOST_RESTS = 60;
const SERVER_AWAY = /^(?:local_backend_(?:unreachable|timeout)|AGENT_BRIDGE_|ECONN)/;

/** For calls that may be repeated: whatever they ask for is done once. */
export async function untilAnswered<Answer>(call: () => Promise<Answer>): Promise<Answer> {
  for (let rests = 0; ; rests += 1) {
    try {
      return await call();
    } catch (error) {
      if (!SERVER_AWAY.test(failureOf(error).code) || rests >= MOST_RESTS) throw error;
    }
    await pause(REST_MS);
  }
}
