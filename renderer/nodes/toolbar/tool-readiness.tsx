import { TriangleAlert } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { Failure } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { askAnew } from '../../backend/asked-anew.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { DownloadAgainst } from '../../downloads/download-control.tsx';
import { MODEL_CATALOG_CHANGED_EVENT } from '../../settings/model-catalog-event.ts';
import { Icon } from '../../ui/controls/icon.tsx';
import { SaidText } from '../../ui/text/said-text.tsx';
import './tool-readiness.css';

const READY = { problem: null };

/** Why a tool couldn't begin with these settings on this machine; asked anew when models come or go. */
export function useToolReadiness(actionId: string, settings: JsonObject = {}): { problem: Failure | null } {
  const [readiness, setReadiness] = useState<{ problem: Failure | null }>(READY);
  const asked = JSON.stringify(settings);
  useEffect(
    () =>
      askAnew({
        event: MODEL_CATALOG_CHANGED_EVENT,
        async ask() {
          try {
            return await getLocalBackend().mediaToolReadiness({ actionId, settings: JSON.parse(asked) });
          } catch {
            // Whoever can't tell lets it begin: the run says itself what it lacks.
            return undefined;
          }
        },
        take: (found) => setReadiness(found ?? READY),
      }),
    [actionId, asked],
  );
  return readiness;
}

/** Stands above the button that it keeps from being pressed. */
export function ToolProblem({ problem }: { problem: Failure | string | null }) {
  if (!problem) return null;
  return (
    <div className="tool-problem" role="status">
      <Icon icon={TriangleAlert} />
      <p>
        <SaidText said={problem} />
      </p>
      <DownloadAgainst problem={problem} />
    </div>
  );
}
