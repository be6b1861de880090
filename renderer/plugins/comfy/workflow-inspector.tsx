/*
 * Lets a user change one node's parameters through fields or raw JSON, both of them views of one
 * text kept here. Each change goes to the editor's store of written parameters, which saves it
 * later, and the saved node comes back through the props. An effect then brings the text up to
 * date unless the user has written something else. The button doesn't save this node alone: it
 * asks the store to settle everything that waits.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import { equalJson, isObject, type JsonObject, parsedJson } from '../../../config/contracts/json-values.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { ComfyNativeFieldInput } from '../../media-actions/workflows/comfy-field-input.tsx';
import { type ComfyNodeField, comfyNodeCatalog } from '../../media-actions/workflows/comfy-node-catalog.ts';
import type { WorkflowGraphNode } from '../../model-routes/workflow-graph/graph-parts.ts';
import { Button } from '../../ui/controls/button.tsx';
import { TextArea } from '../../ui/controls/field.tsx';
import type { ComfyEditor, ComfyEditorState } from './comfy-editor.ts';
import type { WrittenParameters } from './written-parameters.ts';

interface NodeInspectorProps {
  node: WorkflowGraphNode;
  editor: ComfyEditor;
  state: ComfyEditorState;
  readOnly: boolean;
}

/**
 * Also gives the strings that the effect depends on, so a new object with the same content in the
 * same order doesn't set it off.
 */
const written = (value: unknown) => JSON.stringify(value, null, 2);

/** The parameters of one node: in fields, and as the text that ComfyUI gets. */
export function NodeInspector({ node, editor, state, readOnly }: NodeInspectorProps) {
  const t = useTranslate();
  const { graph, objectInfo, busy } = state;
  const hasWidgets = graph.apiProjection !== 'trusted';
  const inputsNow = written(node.inputs);
  const widgetsNow = written(node.widgetValues);
  // Text still waiting from an earlier look goes over what the node holds; if only parameters
  // wait, the widgets come from the node. This is read once, at mounting, so another node needs a
  // fresh mount.
  const [text, setText] = useState<Required<WrittenParameters>>(() => ({
    parameters: inputsNow,
    widgets: widgetsNow,
    ...editor.written.waitingOf(node.id),
  }));
  const [isTouched, setTouched] = useState(false);
  const [problem, setProblem] = useState<Said | null>(null);
  const stored = useRef({ parameters: inputsNow, widgets: widgetsNow });
  useEffect(() => {
    // What the user has begun to write stays when others change the node.
    const { current: before } = stored;
    // Each text is judged by itself. If the node goes from 20 steps to 30, a text that still says
    // 20 follows, and one in which the user wrote 25 stays. The old texts are taken out of the ref
    // beforehand, as this function may run after the ref has moved on.
    setText(({ parameters, widgets }) => ({
      parameters: saysSame(parameters, before.parameters) ? inputsNow : parameters,
      widgets: saysSame(widgets, before.widgets) ? widgetsNow : widgets,
    }));
    stored.current = { parameters: inputsNow, widgets: widgetsNow };
  }, [inputsNow, widgetsNow]);
  const { parameters, widgets } = text;
  // Widgets count only where they are shown; otherwise a text nobody can see would keep the button
  // open.
  const isHalfWritten =
    parsedJson(parameters) === undefined || (hasWidgets && parsedJson(widgets) === undefined);
  // Where there are no fields, the text is what is left to look at.
  const [wasHalfWritten] = useState(isHalfWritten);
  const write = (change: Partial<WrittenParameters>) => {
    const next = { ...text, ...change };
    setText(next);
    setTouched(true);
    setProblem(null);
    // Without widgets the key is left out altogether, since patchOf asks for a list as soon as
    // there is one.
    editor.written.write(node.id, hasWidgets ? next : { parameters: next.parameters });
  };

  const values = parsedJson(parameters);
  // The catalogue is asked about this node's type alone, so its first entry is the right one.
  // Without object info the map is empty and fieldFor steps in.
  const known = useMemo(() => {
    const definition = objectInfo && { [node.type]: objectInfo[node.type] };
    return new Map(comfyNodeCatalog(definition)[0]?.fields.map((field) => [field.name, field]));
  }, [objectInfo, node.type]);
  // Starts from the text and not from node.inputs, so that earlier changes which aren't saved yet
  // survive. Fields are drawn only when the text holds an object, which makes the cast hold.
  const change = (name: string, value: unknown) =>
    write({ parameters: written({ ...(values as JsonObject), [name]: value }) });

  const apply = () => {
    setProblem(null);
    void editor.act('apply', async () => {
      try {
        // Throws at the first text that can't be read or saved, also when it belongs to another
        // node. The confirmation is then not withdrawn here, and the button stays open for another
        // try.
        await editor.written.settle();
        editor.confirmParameters(false);
        setTouched(false);
      } catch (error) {
        // Caught here so that the problem stands beside the node.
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
      <details open={wasHalfWritten}>
        <summary>{t('以 JSON 编辑')}</summary>
        <TextArea
          label="节点参数"
          value={parameters}
          rows={8}
          disabled={readOnly}
          actionId="canvas.comfy-editor.parameters"
          onValueChange={(next) => write({ parameters: next })}
        />
        {hasWidgets && (
          <TextArea
            label="控件值"
            value={widgets}
            rows={5}
            disabled={readOnly}
            actionId="canvas.comfy-editor.widgets"
            onValueChange={(next) => write({ widgets: next })}
          />
        )}
      </details>
      {problem && <p role="alert">{t(problem)}</p>}
      <Button
        look="primary"
        disabled={readOnly || !(isTouched || isHalfWritten)}
        busy={busy.has('apply')}
        actionId="canvas.comfy-editor.apply"
        onClick={apply}
      >
        {t('应用参数')}
      </Button>
    </div>
  );
}

/** Also when one is laid out in another way. */
function saysSame(one: string, other: string): boolean {
  // '{"a":1}' and '{ "a": 1 }' are the same. A text that doesn't parse equals nothing, not even
  // itself, and so a half-written one is never replaced.
  const [first, second] = [parsedJson(one), parsedJson(other)];
  return first !== undefined && second !== undefined && equalJson(first, second);
}

/** Until ComfyUI has told of its inputs, the value says what kind of field it needs. */
function fieldFor(name: string, value: unknown): ComfyNodeField {
  // Lists, objects and null have no entry and become 'OTHER'.
  const kinds: Readonly<Record<string, string>> = { string: 'STRING', number: 'FLOAT', boolean: 'BOOLEAN' };
  // 40 characters still fit one line, 41 don't; a line break makes a text long at any length.
  const isLong = typeof value === 'string' && (value.length > 40 || value.includes('\n'));
  return {
    name,
    kind: kinds[typeof value] ?? 'OTHER',
    required: true,
    widget: true,
    ...(isLong && { multiline: true as const }),
  };
}
