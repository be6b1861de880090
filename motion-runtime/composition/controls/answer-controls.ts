// Answers what the workspace asks of a composition's controls: how they look, and what an edit or a button changes.
import type {
  ProControlNode,
  ProControlRequest,
  ProControlsResult,
} from '../../../config/contracts/motion/pro-controls.ts';
import type { MotionProDocument } from '../../../config/contracts/motion/pro-document.ts';
import type { InstanceBinding } from '../instances/component-definition.ts';
import { type ControlValues, settingOf } from '../instances/parameter-sampling.ts';
import { applyControlCommands } from './control-commands.ts';
import { commandContext, createInstances, type DocumentInstances } from './control-instances.ts';
import { controlField, fieldKind, fieldValue, labelOf, scanControlLayout } from './control-layout.ts';
import { type ControlSession, type DrawnPanel, type FieldSlot, instanceIdOf } from './control-session.ts';
import { completeDocument, type DocumentSource } from './saved-instances.ts';

const NO_VALUES: ControlValues = new Map();

export interface ControlledScene extends DocumentSource {
  /** Draws the composition with its panels, and waits until it stands. */
  draw(
    time: number,
    session: ControlSession,
    state: Pick<DocumentSource, 'document' | 'controlValues'>,
  ): Promise<void>;
}

interface ReadPanel extends DrawnPanel {
  children: ProControlNode[];
  buttons: HTMLButtonElement[];
}

export async function answerControls(
  scene: ControlledScene,
  request: ProControlRequest,
): Promise<ProControlsResult> {
  const { time = 0 } = request;
  const { component } = scene;
  let { document, controlValues } = scene;
  let unsaved: unknown;
  let focus: ProControlsResult['focus'];
  let changed = request.type === 'migrate';
  let failed: { error: unknown } | undefined;
  try {
    document = completeDocument(scene);
    controlValues = NO_VALUES;
  } catch (error) {
    // It can be looked at all the same.
    unsaved = error;
  }
  if (changed && unsaved) throw unsaved;

  const session: ControlSession = {
    panels: new Map(),
    apply(owner, batch) {
      try {
        if (unsaved || !document) throw unsaved;
        const next = structuredClone(document);
        const instances = createInstances(component, next, NO_VALUES, time);
        applyControlCommands(next, batch, commandContext(instances, owner, time));
        document = next;
        changed ||= batch.length > 0;
      } catch (error) {
        failed ??= { error };
        throw error;
      }
    },
    open(reference, parameter) {
      focus = { instance: instanceIdOf(reference), parameter };
    },
  };

  async function panels(): Promise<ReadPanel[]> {
    await scene.draw(time, session, { document, controlValues });
    const instances = createInstances(component, document, controlValues, time);
    const taken = new Map<string, number>();
    return [...session.panels].map(([element, panel]) => {
      const buttons: HTMLButtonElement[] = [];
      const fields = panel.fields.map((slot, index) => fieldOf(slot, index, instances));
      const children = scanControlLayout(element, fields, buttons);
      const before = taken.get(panel.id) ?? 0;
      taken.set(panel.id, before + 1);
      const id = before === 0 ? panel.id : `${panel.id}:${before}`;
      return { ...panel, id, children, buttons };
    });
  }

  let drawn = await panels();
  if (request.type === 'press' || request.type === 'change') {
    const panel = drawn.find(({ id }) => id === request.control);
    if (!panel) throw new Error('控件面板已不存在。');
    if (request.type === 'press') {
      const button = panel.buttons[request.button];
      if (!button) throw new Error('控件按钮已不存在。');
      await pressed(button);
    } else {
      const slot = panel.fields[request.field];
      if (!slot) throw new Error('控件字段已不存在。');
      session.apply(instanceIdOf(slot.reference), [changeOf(slot, request.value)]);
    }
    if (failed) throw failed.error;
    drawn = await panels();
  }
  return {
    changed,
    panels: drawn.map(({ id, label, children }) => ({ id, label: labelOf(label, id), children })),
    ...(changed && document && { document: edited(document, scene.document) }),
    ...(focus && { focus }),
  };

  /** An edit without a time: only what moves already gets a keyframe. */
  function changeOf({ reference, parameter }: FieldSlot, given: unknown): object {
    const instances = createInstances(component, document, controlValues, time);
    const setting = settingOf(instances.bindingOf(instanceIdOf(reference)), parameter);
    const value = setting && fieldValue(setting, given);
    return { type: 'edit', parameter, value };
  }
}

const edited = (document: MotionProDocument, before: MotionProDocument | undefined): MotionProDocument => ({
  ...document,
  revision: (before?.revision ?? 0) + 1,
});

function fieldOf(
  { reference, parameter, label, readOnly = false }: FieldSlot,
  index: number,
  instances: DocumentInstances,
) {
  const id = instanceIdOf(reference);
  const instance = instances.lookup(id);
  const binding: InstanceBinding = instances.bindingOf(id);
  const setting = settingOf(binding, parameter);
  if (!setting) throw new Error(`控件参数不存在 ${parameter}`);
  const descriptor = { instance, parameter, setting, kind: fieldKind(setting) };
  return controlField(descriptor, index, label, readOnly || !binding.definition.id);
}

/** What its handler throws is otherwise told to the page only. */
async function pressed(button: HTMLButtonElement): Promise<void> {
  const heard = new AbortController();
  const { signal } = heard;
  let failed: { error: unknown } | undefined;
  const fail = (event: Event, error: unknown) => {
    event.preventDefault();
    failed ??= { error };
  };
  window.addEventListener('error', (event) => fail(event, event.error), { signal });
  window.addEventListener('unhandledrejection', (event) => fail(event, event.reason), { signal });
  button.click();
  // A handler may do its work behind a promise.
  await new Promise((resolve) => setTimeout(resolve));
  heard.abort();
  if (failed) throw failed.error;
}
