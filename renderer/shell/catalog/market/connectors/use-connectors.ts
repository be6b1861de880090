/*
 * Holds the list of connectors, the host applications that belong to them and the results of
 * trials. It starts from a kept snapshot, reads afresh on mount, and hands out read for another
 * go. Connectors and applications are fetched side by side, and the connectors are shown as soon
 * as they are there.
 */
import { useCallback, useEffect, useState } from 'react';
import type { ConnectorSummary } from '../../../../../config/contracts/agents/connector-answers.ts';
import { CONNECTORS_CHANGED } from '../../../../agent/methods/connector-tools.ts';
import { getLocalBackend } from '../../../../backend/local-backend.ts';
import { pause } from '../../../../persistence/pause.ts';
import { useNewest } from '../../page-action.ts';
import { keepSnapshot, keptSnapshot } from '../capability-snapshot.ts';
import { type ConnectorTest, triedConnector } from './connector-trial.ts';

export interface HostApplication {
  id: string;
  available: boolean;
  version: string;
  source: string;
  iconDataUrl: string;
}

interface Listed {
  connectors: readonly ConnectorSummary[];
  applications: readonly HostApplication[];
}

/**
 * Between the attempts it waits 160 and then 320 ms; the third failure is logged and ends the
 * loop.
 */
const ATTEMPTS = 3;
const FIRST_PAUSE_MS = 160;

export function useConnectors() {
  // Undefined means that nothing was read or kept yet, which the tab shows as loading, unlike an
  // empty list.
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
      // Started before the list is awaited, so both run at once. A failed search counts as no
      // applications.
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
      // Asked again after the waits, so a read that was overtaken doesn't write over the newer
      // one.
      if (!isNewest()) return;
      if (connectors) window.dispatchEvent(new Event(CONNECTORS_CHANGED));
      else setMessage('无法读取连接器列表，请重新检测。');
      // Keeps the applications from before until the search is done, so ready cards don't turn
      // unready meanwhile.
      setListed((now) => ({ connectors: connectors ?? [], applications: now?.applications ?? [] }));
      const applications = await searching;
      if (!isNewest()) return;
      const found = { connectors: connectors ?? [], applications };
      setListed(found);
      // A failed read isn't kept, so the last good snapshot stays for the next start.
      if (connectors) keepSnapshot('capability:connectors', found);
    },
    [newest],
  );
  useEffect(() => void read(), [read]);

  async function test(connector: ConnectorSummary): Promise<void> {
    // Merges into the newest results, so trials of several connectors can run at once.
    const tell = (told: ConnectorTest) => setTests((now) => ({ ...now, [connector.id]: told }));
    tell({ state: 'testing', message: '正在测试连接…' });
    tell(await triedConnector(getLocalBackend(), connector));
  }

  return { listed, message, tests, read, test };
}
