// "Test connection": calls something harmless of a connector. What changes anything is never called.
import type { ConnectorSummary } from '../../../../../config/contracts/agents/connector-answers.ts';
import { failureOf } from '../../../../../config/contracts/failure.ts';
import { listOf } from '../../../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../../backend/local-backend.ts';

/**
 * What a card shows of a trial: testing while it runs, then one of the other three as its result.
 */
export interface ConnectorTest {
  state: 'testing' | 'success' | 'authorization' | 'error';
  message: string;
}

const TEST_MS = 15_000;
/**
 * Tested against both code and text of a failure, so connector_approval_required counts as a need
 * for consent and not as a broken connection.
 */
const NEEDS_WORD = /approv|required|authori[sz]/i;

/**
 * Prefers a tool without required inputs, because the trial sends empty arguments. If each one
 * requires something, the first harmless one is taken; with none, the answer is undefined.
 */
function harmlessTool({ methods }: ConnectorSummary): string | undefined {
  const harmless = methods.filter(({ mutates }) => !mutates);
  // Nothing is known that it could be given.
  const found = harmless.find((each) => listOf(each.inputSchema?.required).length === 0) ?? harmless[0];
  return found?.name;
}

/**
 * The optional refused is the method that an earlier round tried. Once it is set the list isn't
 * asked for again, so there are two rounds at most.
 */
export async function triedConnector(
  backend: Pick<LocalBackend, 'connectorInvoke' | 'connectorList'>,
  connector: ConnectorSummary,
  refused?: string,
): Promise<ConnectorTest> {
  const { id } = connector;
  const method = harmlessTool(connector);
  if (!method) {
    return { state: 'authorization', message: '此连接器只有写入操作，需要在具体任务中确认后使用。' };
  }
  try {
    const request = { connectorId: id, method, arguments: {}, timeoutMs: TEST_MS, isTrial: true };
    const answer = await backend.connectorInvoke(request);
    // An answer without ok set to true counts as a failure and goes through the same catch as a
    // thrown one.
    if ((answer as { ok?: boolean } | undefined)?.ok !== true) throw new Error('connector_probe_unconfirmed');
    return { state: 'success', message: '连接测试成功，可以在 Agent 任务中使用。' };
  } catch (error) {
    const { code, values } = failureOf(error);
    if (!NEEDS_WORD.test(`${code} ${values.text ?? ''}`)) {
      const message = '连接测试失败；其他连接器不受影响。可重新测试或前往设置检查路径。';
      return { state: 'error', message };
    }
    // Only a file may have called it harmless. By now its server has said which of its tools are.
    const heard = refused === undefined ? await toldAnew(backend, id) : undefined;
    // If the fresh list leads to the same method, another call would only be refused again.
    if (heard && harmlessTool(heard) !== method) return triedConnector(backend, heard, method);
    return { state: 'authorization', message: '此操作需要你的确认，请在具体任务中继续。' };
  }
}

/**
 * A list that can't be read gives undefined, so the first refusal stands.
 */
async function toldAnew(backend: Pick<LocalBackend, 'connectorList'>, id: string) {
  const answer = await backend.connectorList().catch(() => undefined);
  return listOf((answer as { connectors?: unknown } | undefined)?.connectors)
    .map((each) => each as ConnectorSummary)
    .find((each) => each.id === id);
}
