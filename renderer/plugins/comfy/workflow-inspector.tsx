import { useEffect, useMemo, useRef, useState } from 'react';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { isObject, type JsonObject, parsedJson } from '../../../config/contracts/json-values.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { ComfyNativeFieldInput } from '../../media-actions/workflows/comfy-field-input.tsx';
import { type ComfyNodeField, comfyNodeCatalog } from '../../media-actions/workflows/comfy-node-catalog.ts';
import { updateWorkflowNode } from '../../model-routes/workflow-graph/graph-edits.ts';
import type { WorkflowGraphNode } from '../../model-routes/workflow-graph/workflow-graph.ts';
import { Button } from '../../ui/controls/button.tsx';
import { TextArea } from '../../ui/controls/field.tsx';
import type { ComfyEditor, ComfyEditorState } from './comfy-editor.ts';

interface NodeInspectorProps {
  node: WorkflowGraphNode;
  editor: ComfyEditor;
  state: ComfyEditorState;
  readOnly: boolean;
  /** Told whether something is written that isn't applied. */
  onDraftChange: (isWritten: boolean) => void;
}

const written = (value: unknown) => JSON.stringify(value, null, 2);

/** The parameters of one node: in fields, and as the text that ComfyUI gets. */
export function NodeInspector({ node, editor, state, readOnly, onDraftChange }: NodeInspectorProps) {
  const t = useTranslate();
  const { graph, objectInfo, busy } = state;
  const [parameters, setParameters] = useState(() => written(node.inputs));
  const [widgets, setWidgets] = useState(() => written(node.widgetValues));
  const [problem, setProblem] = useState<Said | null>(null);
  const stored = useRef({ parameters, widgets });
  const hasWidgets = graph.apiProjection !== 'trusted';
  const inputsNow = written(node.inputs);
  const widgetsNow = written(node.widgetValues);
  useEffect(() => {
    // What the user has begun to write stays when others change the node.
    const { current: before } = stored;
    setParameters((text) => (text === before.parameters ? inputsNow : text));
    setWidgets((text) => (text === before.widgets ? widgetsNow : text));
    stored.current = { parameters: inputsNow, widgets: widgetsNow };
  }, [inputsNow, widgetsNow]);
  const isChanged = parameters !== inputsNow || (hasWidgets && widgets !== widgetsNow);
  useEffect(() => {
    onDraftChange(isChanged);
    return () => onDraftChange(false);
  }, [isChanged, onDraftChange]);

  const values = parsedJson(parameters);
  const known = useMemo(() => {
    const definition = objectInfo && { [node.type]: objectInfo[node.type] };
    return new Map(comfyNodeCatalog(definition)[0]?.fields.map((field) => [field.name, field]));
  }, [objectInfo, node.type]);
  const change = (name: string, value: unknown) =>
    setParameters(written({ ...(values as JsonObject), [name]: value }));

  const apply = () => {
    setProblem(null);
    void editor.act('apply', async () => {
      try {
        const inputs = parsedJson(parameters);
        if (!isObject(inputs)) throw failure('comfy_editor_parameters_invalid');
        const widgetValues = hasWidgets ? parsedJson(widgets) : undefined;
        if (hasWidgets && !Array.isArray(widgetValues)) throw failure('comfy_editor_widgets_invalid');
        const patch = { inputs, ...(hasWidgets && { widgetValues: widgetValues as unknown[] }) };
        await editor.saveComfyWorkflow((current) => updateWorkflowNode(current, node.id, patch));
        editor.confirmParameters(false);
      } catch (error) {
        setProblem(failureOf(error));
      }
    });
  };

  return (
    <div className="comfy-node-inspector">
      <h3>{node.title || node.type}</h3>
      {isObject(values) && (
        <div className="comfy-node-fields">
          {Object.entries(values).map(([name, value]) => (
            <ComfyNativeFieldInput
              key={name}
              field={known.get(name) ?? fieldFor(name, value)}
              value={value}
              disabled={readOnly}
              onChange={(next) => change(name, next)}
            />
          ))}
        </div>
      )}
      <details>
        <summary>{t('以 JSON 编辑')}</summary>
        <TextArea
          label="节点参数"
          value={parameters}
          rows={8}
          disabled={readOnly}
          actionId="canvas.comfy-editor.parameters"
          onValueChange={setParameters}
        />
        {hasWidgets && (
          <TextArea
            label="控件值"
            value={widgets}
            rows={5}
            disabled={readOnly}
            actionId="canvas.comfy-editor.widgets"
            onValueChange={setWidgets}
          />
        )}
      </details>
      {problem && <p role="alert">{t(problem)}</p>}
      <Button
        look="primary"
        disabled={readOnly || !isChanged}
        busy={busy === 'apply'}
        actionId="canvas.comfy-editor.apply"
        onClick={apply}
      >
        {t('应用参数')}
      </Button>
    </div>
  );
}

/** Until ComfyUI has told of its inputs, the value says what kind of field it needs. */
function fieldFor(name: string, value: unknown): ComfyNodeField {
  const kinds: Readonly<Record<string, string>> = { string: 'STRING', number: 'FLOAT', boolean: 'BOOLEAN' };
  const isLong = typeof value === 'string' && (value.length > 40 || value.includes('\n'));
  return {
    name,
    kind: kinds[typeof value] ?? 'OTHER',
    required: true,
    widget: true,
    ...(isLong && { multiline: true as const }),
  };
}
