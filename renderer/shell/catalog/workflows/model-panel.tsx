/*
 * Lets the user swap the model files a workflow names and writes the changed graph back. Loading
 * brings the graph, its digest and the slots found in it into state; a choice only lands in a map
 * under the key of its slot, and the loaded graph stays as it was. Saving builds a new graph from
 * both and sends it with the digest, then compares what comes back with what was sent before the
 * parent hears of it.
 */
import { useEffect, useState } from 'react';
import type { WorkflowDetail } from '../../../../config/contracts/agents/workflow-catalog.ts';
import { failureOf, thrown } from '../../../../config/contracts/failure.ts';
import { type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import type { Said } from '../../../../config/contracts/messages/said.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { readComfyNodes } from '../../../model-routes/comfy-nodes.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { SettingsSelect } from '../../../ui/controls/select.tsx';
import { PageMessages } from '../catalog-page.tsx';
import { usePageAction } from '../page-action.ts';
import { type ModelSlot, modelNodeTypes, modelSlots, slotKey, withModels } from './model-slots.ts';

interface Loaded {
  graph: JsonObject;
  /**
   * Names the state of the source that the graph was read from; saving sends it back as the
   * expected one.
   */
  digest: string;
  slots: readonly ModelSlot[];
}

/** Puts other model files into a workflow of the user. Who changed it meanwhile keeps that change. */
export function ModelPanel({ workflowId, onSaved }: { workflowId: string; onSaved(): void }) {
  const t = useTranslate();
  const action = usePageAction();
  const { run } = action;
  const [loaded, setLoaded] = useState<Loaded | null>(null);
  const [chosen, setChosen] = useState<Readonly<Record<string, string>>>({});
  // Choices go together with the graph: a slot key holds only node id and input name, so the same
  // key may occur in two workflows. The flag drops an answer that arrives after a change of
  // workflow or after unmounting.
  useEffect(() => {
    let isOver = false;
    setLoaded(null);
    setChosen({});
    void run('load', async () => {
      const found = await load(workflowId);
      if (!isOver) setLoaded(found);
      return undefined;
    });
    return () => {
      isOver = true;
    };
  }, [workflowId, run]);

  const save = () =>
    run(
      'save',
      async () => {
        // Set by now: only loaded slots can be chosen from, and the button stays disabled while
        // nothing is chosen.
        const { graph, digest, slots } = loaded!;
        if (!getLocalBackend().offers('workflowUpdateGraph')) throw new Error('workflow_saving_unavailable');
        const next = withModels(graph, slots, chosen);
        const answer = objectOf(
          await getLocalBackend().workflowUpdateGraph({
            id: workflowId,
            expectedSourceSha256: digest,
            graph: next,
          }),
        );
        // A refusal may come as an answer instead of a rejection; thrown here, it reaches
        // `explained` like other failures.
        if (answer.ok === false) throw thrown(answer);
        const saved = objectOf(answer.workflow);
        // Compares the serialised text, so the order of keys counts as well as the values.
        const isConfirmed = saved.id === workflowId && JSON.stringify(saved.graph) === JSON.stringify(next);
        if (!isConfirmed) throw new Error('workflow_saving_unconfirmed');
        return undefined;
      },
      explained,
    ).then((isDone) => isDone && onSaved());

  const isLoading = action.busy === 'load';
  return (
    <div className="catalog-form workflow-models">
      {loaded?.slots.map((slot) => (
        <div key={slotKey(slot)} className="ui-field">
          <span className="ui-field-label">{slot.label}</span>
          <SettingsSelect
            label={slot.label}
            value={chosen[slotKey(slot)] ?? slot.value}
            disabled={action.busy !== ''}
            options={[
              ...(slot.choices.includes(slot.value)
                ? []
                : [{ value: slot.value, label: slot.value, disabled: true }]),
              ...slot.choices.map((choice) => ({ value: choice, label: choice })),
            ]}
            actionUiId="catalog.workflow.model"
            onChange={(value) => setChosen((now) => ({ ...now, [slotKey(slot)]: value }))}
          />
        </div>
      ))}
      {isLoading && <p role="status">{t('正在读取工作流的模型选项…')}</p>}
      {loaded?.slots.length === 0 && <p>{t('当前工作流没有可更换的 API 模型输入。')}</p>}
      <Button
        look="primary"
        busy={action.busy === 'save'}
        disabled={action.busy !== '' || Object.keys(chosen).length === 0}
        actionId="catalog.workflow.save-models"
        onClick={() => void save()}
      >
        {t(action.busy === 'save' ? '保存中…' : '保存模型选择')}
      </Button>
      <PageMessages action={action} />
    </div>
  );
}

/**
 * Searches within the code, so a conflict is also recognised when its name is only part of a
 * longer code.
 */
const explained = (error: unknown): Said =>
  failureOf(error).code.includes('workflow_source_conflict')
    ? { code: 'workflow_edited_elsewhere', values: {} }
    : failureOf(error);

async function load(workflowId: string): Promise<Loaded> {
  const backend = getLocalBackend();
  // Saving is asked for here already, so nobody picks files that could not be stored afterwards.
  if (!backend.offers('workflowDetail', 'comfyProxyRequest', 'workflowUpdateGraph'))
    throw new Error('workflow_models_unavailable');
  const detail = (await backend.workflowDetail({ id: workflowId, includeGraph: true })) as WorkflowDetail;
  const { source, source_sha256: digest, graph } = detail;
  // The dialog offers this panel for bundled workflows too; here they are turned away. Without a
  // digest, saving could not say which state it replaces.
  if (source !== 'user' || !digest || !graph) throw new Error('workflow_not_own');
  const { nodes } = await readComfyNodes(backend, { nodeTypes: modelNodeTypes(graph) });
  if (!nodes) throw new Error('workflow_model_options_missing');
  return { graph, digest, slots: modelSlots(graph, nodes) };
}
