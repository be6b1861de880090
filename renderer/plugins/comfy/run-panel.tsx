/*
 * Draws what can be done about a run and how it stands, from the editor's state alone. It keeps no
 * state of its own: presses go to the editor, and the outcome comes back as new props. The run's
 * phase and the set of busy actions together decide which buttons can be pressed, so that a check
 * and a run aren't started side by side.
 */
import { Play, ShieldCheck, Square } from 'lucide-react';
import { failureOf } from '../../../config/contracts/failure.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { comfyWorkflowPreflightError } from '../../media-generation/failures/generation-errors.ts';
import { Button } from '../../ui/controls/button.tsx';
import { TaskProgressBar } from '../../ui/controls/task-progress-bar.tsx';
import type { ComfyEditor, ComfyEditorState } from './comfy-editor.ts';
import type { ComfyRunPhase } from './comfy-run-status.ts';

/**
 * The Record type asks for a text for each phase, so a new phase without one fails the type check.
 * The texts are also the keys that go to the translation.
 */
const PHASES: Readonly<Record<ComfyRunPhase, string>> = {
  offline: '未运行',
  ready: '可以运行',
  queued: '排队中',
  running: '运行中',
  cancelling: '正在停止',
  'cancellation-unknown': '停止结果未知',
  'submission-unknown': '提交结果未知',
  completed: '已完成',
  cancelled: '已停止',
  error: '运行失败',
};
/**
 * 'submission-unknown' belongs here because the job may exist: the progress bar stays and the
 * check is blocked, but the run button is left open, to look the job up. 'cancellation-unknown' is
 * not in the list, so from there a new check or run can be started.
 */
const UNDER_WAY: readonly ComfyRunPhase[] = ['queued', 'running', 'cancelling', 'submission-unknown'];

interface RunPanelProps {
  editor: ComfyEditor;
  state: ComfyEditorState;
  /**
   * Blocks the run button only; confirming, checking and stopping stay possible.
   */
  readOnly: boolean;
}

/** Checks the workflow, runs it, and says how that goes. */
export function RunPanel({ editor, state, readOnly }: RunPanelProps) {
  const t = useTranslate();
  const { run, isConfirmed, preflight, busy, error, graph, promoted } = state;
  const isUnderWay = UNDER_WAY.includes(run.phase);
  const hasGraph = graph.nodes.length > 0;
  // While either request is out both buttons are blocked, though only the one that was pressed
  // shows as busy.
  const isAsking = busy.has('preflight') || busy.has('queue');
  return (
    <div className="comfy-run">
      <label className="comfy-confirm">
        <input
          type="checkbox"
          checked={isConfirmed}
          disabled={!hasGraph}
          data-action-ui-id="canvas.comfy-editor.confirm"
          onChange={({ target }) => editor.confirmParameters(target.checked)}
        />
        {t('当前工作流参数已确认')}
      </label>
      <div className="comfy-run-actions">
        <Button
          icon={ShieldCheck}
          disabled={!hasGraph || isUnderWay || isAsking}
          busy={busy.has('preflight')}
          actionId="canvas.comfy-editor.preflight"
          onClick={() => void editor.act('preflight', editor.preflightComfyWorkflow)}
        >
          {t('检查')}
        </Button>
        <Button
          look="primary"
          icon={Play}
          disabled={!hasGraph || readOnly || isAsking || (isUnderWay && run.phase !== 'submission-unknown')}
          busy={busy.has('queue')}
          actionId="canvas.comfy-editor.queue"
          onClick={() => void editor.act('queue', editor.queueComfyWorkflow)}
        >
          {t(run.phase === 'submission-unknown' ? '核对任务' : '运行')}
        </Button>
        {isUnderWay && run.promptId && (
          <Button
            icon={Square}
            busy={busy.has('interrupt') || run.phase === 'cancelling'}
            actionId="canvas.comfy-editor.interrupt"
            onClick={() => void editor.act('interrupt', () => editor.interruptComfyWorkflow())}
          >
            {t('停止')}
          </Button>
        )}
      </div>
      <p className="comfy-run-status" role="status" data-phase={run.phase}>
        {t(PHASES[run.phase])}
        {run.phase === 'completed' && promoted.length > 0 && (
          <> · {t('{count} 个结果已放到画布', { count: promoted.length })}</>
        )}
      </p>
      {isUnderWay && <TaskProgressBar value={run.progress} label={t(PHASES[run.phase])} />}
      {preflight && !preflight.ok && (
        <p role="alert">{t(failureOf(comfyWorkflowPreflightError(preflight.issues)))}</p>
      )}
      {error && <p role="alert">{t(error)}</p>}
    </div>
  );
}
