// Part of the check of a release: a project is created in its page as a person would do it, and the controls of its canvas
// are there. Elements are found by the names of their actions, which no language changes.
import type { AppWindow } from '../runtime/desktop-runtime.ts';

/**
 * What the page sends back. It crosses over as plain data, so it holds texts, numbers and lists
 * but no elements.
 */
export interface RendererInteractionProbe {
  projectCreated: boolean;
  projectId?: string;
  alertText: string;
  /** What the page shows, where it did nothing. */
  bodyText?: string;
  controlCount: number;
  groupBorderRadius?: string;
  buttonStyles: readonly { borderWidth: string; appearance: string; borderRadius: string }[];
}

const PROBE_TIMEOUT_MS = 12_000;
const POLL_MS = 50;
/**
 * Letters, digits, hyphen and underscore only, so an id with a slash or a dot is refused.
 */
const SAFE_ID = /^[a-zA-Z0-9_-]+$/;

export async function runRendererInteractionSmoke(
  window: Pick<AppWindow, 'page'>,
): Promise<RendererInteractionProbe> {
  // The function is sent as its source text and called in the page. It can therefore use no
  // constant or import of this module, and gets the times as arguments.
  const probe = await window.page.evaluate(`(${interact})(${PROBE_TIMEOUT_MS}, ${POLL_MS})`);
  return validateRendererInteractionProbe(probe as RendererInteractionProbe | undefined);
}

/**
 * Returns the same probe, or throws the first problem in the order of the table. The alert stands
 * first because an error shown by the page explains why everything after it is missing.
 */
export function validateRendererInteractionProbe(
  probe: RendererInteractionProbe | undefined,
): RendererInteractionProbe {
  if (!probe) throw new Error('release smoke did not return a renderer interaction probe');
  const { alertText, bodyText, projectId, groupBorderRadius, buttonStyles } = probe;
  // Each row is a condition and its message. The count is tested as "not at least 7", so that a
  // missing number fails as well. An empty list of styles passes its own row, but has then failed
  // by the count.
  const problem = [
    [alertText !== '', `renderer interaction failed: ${alertText}`],
    [
      !probe.projectCreated,
      `release smoke did not create a canvas project: ${bodyText || 'no renderer diagnostics'}`,
    ],
    [
      !projectId || !SAFE_ID.test(projectId),
      `release smoke received an invalid project id: ${projectId || 'empty'}`,
    ],
    [!(probe.controlCount >= 7), 'canvas viewport controls did not render'],
    [groupBorderRadius !== '8px', `canvas viewport control radius drifted: ${groupBorderRadius}`],
    [
      !Array.isArray(buttonStyles) ||
        buttonStyles.some(({ borderWidth, appearance }) => borderWidth !== '0px' || appearance !== 'none'),
      `canvas viewport controls fell back to browser button chrome: ${JSON.stringify(buttonStyles)}`,
    ],
  ].find(([isBroken]) => isBroken);
  if (problem) throw new Error(String(problem[1]));
  return probe;
}

/** Runs in the page, and takes nothing along. */
async function interact(timeoutMs: number, pollMs: number): Promise<RendererInteractionProbe> {
  const newProject = () =>
    document.querySelector<HTMLElement>('[data-action-ui-id="shell.sidebar.new-project"]');
  const controls = () => document.querySelector('.canvas-viewport-controls-group');
  const problem = () => document.querySelector('.ui-toast[data-tone="error"]')?.textContent?.trim() ?? '';
  const active = () => localStorage.getItem('quillion:active-project') ?? '';
  // Fills the fields that can't be measured when no canvas came up.
  const none = { controlCount: 0, buttonStyles: [] };

  // Looks at least once, and answers false after the deadline instead of throwing, so each caller
  // decides what a timeout means.
  async function waited(holds: () => unknown): Promise<boolean> {
    const deadline = performance.now() + timeoutMs;
    while (!holds()) {
      if (performance.now() > deadline) return false;
      await new Promise((resolve) => setTimeout(resolve, pollMs));
    }
    return true;
  }

  // The first one is noted once it is drawn.
  if (!(await waited(() => newProject() && active())))
    throw new Error('renderer interaction probe timed out');
  // The new project is recognised only by an id that differs from this one, so it has to be read
  // before the click.
  const before = active();
  newProject()!.click();
  const isDone = await waited(() => problem() || (controls() && active() && active() !== before));
  // Asked before isDone, because an error also ends the wait with true.
  if (problem()) return { projectCreated: false, alertText: problem(), ...none };
  if (!isDone) {
    // biome-ignore lint/performance/useDomNodeTextContent: what a person sees of it
    const bodyText = document.body.innerText.trim().slice(0, 500);
    return { projectCreated: false, projectId: active(), alertText: '', bodyText, ...none };
  }
  const buttons = [...controls()!.querySelectorAll('button')];
  return {
    projectCreated: true,
    projectId: active(),
    alertText: '',
    controlCount: buttons.length,
    groupBorderRadius: getComputedStyle(controls()!).borderRadius,
    buttonStyles: buttons.map((button) => {
      // The width of the top border stands for all four sides.
      const { borderTopWidth: borderWidth, appearance, borderRadius } = getComputedStyle(button);
      return { borderWidth, appearance, borderRadius };
    }),
  };
}
