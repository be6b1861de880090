/*
 * Asks the backend, on a click, how a model product suits this machine, and shows the answer as a
 * table with one row per check. Each row's status is turned into a mark and a word by one of two
 * legends, chosen by the id of the check. A failed request leaves a message above the table and
 * doesn't clear an earlier assessment.
 */
import { useState } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import type { ModelRuntimeAssessment } from '../../../config/contracts/models/runtime/product-runtime.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { SaidText } from '../../ui/text/said-text.tsx';

/**
 * Maps a status to its mark and its word, the word being translated on display. Each legend needs
 * an entry for unknown, since unlisted statuses fall back to it.
 */
type Legend = Readonly<Record<string, readonly [mark: string, label: string]>>;

export const RUNTIME_CHECK_STATUS_LEGEND: Legend = {
  supported: ['\u2705', '支持'],
  unsupported: ['\u274e', '不支持'],
  unknown: ['\u26a0\ufe0f', '待确认'],
};
/**
 * Here unsupported means only that the settings could be better, so it bears a warning and not the
 * mark for a model that can't run.
 */
export const CONFIGURATION_FIT_LEGEND: Legend = {
  supported: ['\u2705', '符合推荐'],
  unsupported: ['\u26a0\ufe0f', '可优化'],
  unknown: ['\u26a0\ufe0f', '资料不足'],
};

/** How well a model suits this machine. It is asked for: looking takes a moment. */
export function ModelProductRuntimeCheck({ productId }: { productId: string }) {
  const t = useTranslate();
  const [assessment, setAssessment] = useState<ModelRuntimeAssessment>();
  const [problem, setProblem] = useState<Said>();
  const [isBusy, setBusy] = useState(false);
  const backend = getLocalBackend();
  // Stands after the hooks, because React needs the same hooks in the same order on each render.
  // Without the service there is no button at all.
  if (!backend.offers('modelProductInspect')) return null;
  async function check(): Promise<void> {
    setBusy(true);
    // Clears the message of the last attempt, so that a success doesn't stand beside an old
    // failure.
    setProblem(undefined);
    try {
      // Only the runtime assessment is kept of the answer. If it has none, the table goes away.
      setAssessment((await backend.modelProductInspect({ productId, runtimeCheck: true })).runtimeAssessment);
    } catch (error) {
      setProblem(failureOf(error));
    }
    // Reached after a failure as well, since the catch above doesn't throw on.
    setBusy(false);
  }
  return (
    <div className="model-check">
      <Button
        size="s"
        busy={isBusy}
        disabled={isBusy}
        actionId="model-product.check"
        onClick={() => void check()}
      >
        {t('检查能否在此电脑上运行')}
      </Button>
      {problem && (
        <p role="alert">
          <SaidText said={problem} />
        </p>
      )}
      {assessment && (
        <table>
          <tbody>
            {assessment.checks.map(({ id, label, status, message }) => {
              // The prefix of the id decides: an unsupported check whose id starts with
              // 'configuration-fit' reads '可优化', while another one reads '不支持'.
              const legend = id.startsWith('configuration-fit')
                ? CONFIGURATION_FIT_LEGEND
                : RUNTIME_CHECK_STATUS_LEGEND;
              // A status that the legend doesn't list is shown as unknown instead of breaking the
              // table.
              const [mark, word] = legend[status] ?? legend.unknown!;
              return (
                <tr key={id}>
                  <th scope="row">{t(label)}</th>
                  <td>
                    {mark} {t(word)}
                  </td>
                  <td>{t(message)}</td>
                </tr>
              );
            })}
          </tbody>
        </table>
      )}
    </div>
  );
}
