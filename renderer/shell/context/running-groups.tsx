import { Square } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { ComfyRunReceipt } from '../../../config/contracts/comfy/comfy-run.ts';
import { thrown } from '../../../config/contracts/failure.ts';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { TaskName } from '../../generation/task-name.tsx';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { showToast } from '../../ui/notices/toasts.ts';
import { type RunningGroup, runningGroups } from './context-lists.ts';

interface RunningGroupsProps {
  projectId: string;
  /** Of the project: its tasks have changed with it. */
  revision: number;
  titleOfNode(nodeId: string): string | undefined;
  onShowNode(nodeId: string): void;
}

/** What was started for a whole group is stopped as a whole. */
export function RunningGroups({ projectId, revision, titleOfNode, onShowNode }: RunningGroupsProps) {
  const t = useTranslate();
  const [groups, setGroups] = useState<readonly RunningGroup[]>([]);
  const [stopping, setStopping] = useState('');
  useEffect(() => {
    // The server may have begun anew since: it puts the groups back together.
    void getLocalBackend()
      .canvasExecutionRecover({ projectId })
      .catch(() => {});
  }, [projectId]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: read anew when the project or what is stopped changes
  useEffect(() => {
    let isWanted = true;
    const read = async () => {
      const { runs } = objectOf(await getLocalBackend().comfyRunList({ projectId }));
      if (isWanted) setGroups(runningGroups(listOf(runs) as ComfyRunReceipt[]));
    };
    read().catch(() => {});
    return () => {
      isWanted = false;
    };
  }, [projectId, revision, stopping]);

  async function stop(executionId: string): Promise<void> {
    setStopping(executionId);
    try {
      // Also the one that ComfyUI is at.
      const request = { projectId, executionId, allowGlobalInterrupt: true };
      await getLocalBackend().canvasExecutionCancel(request);
    } catch (error) {
      showToast(thrown(error), { tone: 'error' });
    }
    setStopping('');
  }

  if (groups.length === 0) return null;
  return (
    <ul className="context-tasks">
      {groups.map(({ executionId, groupId, count }) => (
        <li key={executionId} data-status="running">
          <TaskName title={titleOfNode(groupId) || t('分组')} nodeId={groupId} onShow={onShowNode} />
          <small>{t('{count} 个任务进行中', { count })}</small>
          <Button
            size="s"
            icon={Square}
            busy={stopping === executionId}
            disabled={stopping !== ''}
            actionId="shell.tasks.stop-group"
            onClick={() => void stop(executionId)}
          >
            {t('全部停止')}
          </Button>
        </li>
      ))}
    </ul>
  );
}
