import { useCallback, useEffect, useState } from 'react';
import type { ConnectorSummary } from '../../../../../config/contracts/agents/connector-answers.ts';
import { failureOf } from '../../../../../config/contracts/failure.ts';
import { listOf } from '../../../../../config/contracts/json-values.ts';
import { CONNECTORS_CHANGED } from '../../../../agent/methods/connector-tools.ts';
import { getLocalBackend } from '../../../../backend/local-backend.ts';
import { pause } from '../../../../persistence/pause.ts';
import { useNewest } from '../../page-action.ts';
import { keepSnapshot, keptSnapshot } from '../capability-snapshot.ts';

export interface HostApplication {
  id: string;
  available: boolean;
  version: string;
  source: string;
  iconDataUrl: string;
}

export interface ConnectorTest {
  state: 'testing' | 'success' | 'authorization' | 'error';
  message: string;
}

interface Listed {
  connectors: readonly ConnectorSummary[];
  applications: readonly HostApplication[];
}

const ATTEMPTS = 3;
const FIRST_PAUSE_MS = 160;
const TEST_MS = 15_000;
const NEEDS_WORD = /approv|required|authori[sz]/i;

export function useConnectors() {
  const [listed, setListed] = useState<Listed | undefined>(() =>
    keptSnapshot<Listed>('capability:connectors'),
  );
  const [message, setMessage] = useState('');
  const [tests, setTests] = useState<Readonly<Record<string, ConnectorTest>>>({});
  const newest = useNewest();

  const read = useCallback(
    async (force = false) => {
      const isNewest = newest();
      setMessage('');
      const backend = getLocalBackend();
      const searching = Promise.resolve(backend.hostApplications({ force }))
        .then((answer) => (answer as { applications?: HostApplication[] } | undefined)?.applications ?? [])
        .catch(() => []);
      let connectors: readonly ConnectorSummary[] | undefined;
      for (let attempt = 1; attempt <= ATTEMPTS && !connectors && isNewest(); attempt += 1) {
        try {
          const answer = await backend.connectorList();
          connectors = (answer as { connectors: ConnectorSummary[] }).connectors;
        } catch (error) {
          if (attempt === ATTEMPTS) console.error('connector catalog unavailable', error);
          else await pause(FIRST_PAUSE_MS * attempt);
        }
      }
      if (!isNewest()) return;
      if (connectors) window.dispatchEvent(new Event(CONNECTORS_CHANGED));
      else setMessage('无法读取连接器列表，请重新检测。');
      setListed((now) => ({ connectors: connectors ?? [], applications: now?.applications ?? [] }));
      const applications = await searching;
      if (!isNewest()) return;
      const found = { connectors: connectors ?? [], applications };
      setListed(found);
      if (connectors) keepSnapshot('capability:connectors', found);
    },
    [newest],
  );
  useEffect(() => void read(), [read]);

  /** Calls something harmless. What changes anything is never called. */
  async function test({ id, methods }: ConnectorSummary): Promise<void> {
    const tell = (state: ConnectorTest['state'], text: string) =>
      setTests((now) => ({ ...now, [id]: { state, message: text } }));
    const harmless = methods.filter(({ mutates }) => !mutates);
    // Nothing is known that it could be given.
    const method = harmless.find((each) => listOf(each.inputSchema?.required).length === 0) ?? harmless[0];
    if (!method) {
      tell('authorization', '此连接器只有写入操作，需要在具体任务中确认后使用。');
      return;
    }
    tell('testing', '正在测试连接…');
    try {
      const answer = await getLocalBackend().connectorInvoke({
        connectorId: id,
        method: method.name,
        arguments: {},
        timeoutMs: TEST_MS,
        isTrial: true,
      });
      if ((answer as { ok?: boolean } | undefined)?.ok !== true)
        throw new Error('connector_probe_unconfirmed');
      tell('success', '连接测试成功，可以在 Agent 任务中使用。');
    } catch (error) {
      const { code, values } = failureOf(error);
      const isHeldBack = NEEDS_WORD.test(`${code} ${values.text ?? ''}`);
      if (isHeldBack) tell('authorization', '此操作需要你的确认，请在具体任务中继续。');
      else tell('error', '连接测试失败；其他连接器不受影响。可重新测试或前往设置检查路径。');
    }
  }

  return { listed, message, tests, read, test };
}
