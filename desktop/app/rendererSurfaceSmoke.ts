// Part of the check of a release: every page and every section of the settings is visited as a person would do it, and
// measured. Elements are found by the names of their actions, which no language changes.
import type { AppWindow } from '../runtime/desktop-runtime.ts';

/**
 * Measurements of one view. The validator judges only some of them; the others, such as the
 * overflowing elements and the font, are there to explain a failure.
 */
export interface SurfaceCapture {
  id: string;
  viewportWidth: number;
  viewportScrollX: number;
  shellBodyLeft: number;
  documentScrollWidth: number;
  bodyMargin: string;
  horizontalOverflow: number;
  overflowElements: readonly {
    tag: string;
    className: string;
    left: number;
    right: number;
    width: number;
  }[];
  /** Buttons in the look of the browser. */
  uaOutsetButtons: number;
  brokenImages: number;
  rootBackgroundTransparent: boolean;
  fontFamily: string;
  motionFast: string;
  visibleButtons: number;
}

/**
 * The check wants the first to be true and the second to be false.
 */
interface LocalModelFacts {
  folderPicker: boolean;
  localApiKeyVisible: boolean;
}

export interface RendererSurfaceProbe {
  surfaces: readonly SurfaceCapture[];
  motion: {
    reduced: boolean;
    motionPreference: string;
    transitionDurationMs: number;
    transitionEvents: number;
    runningAnimations: number;
    opacityStart: string;
    opacityMid: string;
    opacityEnd: string;
    opacityChanged: boolean;
  };
  localModelSettings: LocalModelFacts & {
    emptyModelMessage: boolean;
    /**
     * Keyed by the label that visit gives each kind, not by the word in its action.
     */
    kinds: Readonly<Record<string, LocalModelFacts>>;
  };
  themeSwitch: {
    darkApplied: boolean;
    lightRestored: boolean;
    darkBackground: string;
    lightBackground: string;
  };
}

/**
 * With a look every 40 ms, 8000 ms come to 201 looks, the first of them at once.
 */
const SURFACE_TIMEOUT_MS = 8000;
const POLL_MS = 40;
/**
 * The canvas, six pages and the connectors make eight captures, so at least two sections of the
 * settings have to follow.
 */
const LEAST_SURFACES = 10;

export async function runRendererSurfaceSmoke(
  window: Pick<AppWindow, 'page'>,
): Promise<RendererSurfaceProbe> {
  // The function travels as source text, so everything it uses must stand inside it or come in as
  // an argument.
  const probe = await window.page.evaluate(`(${visit})(${SURFACE_TIMEOUT_MS}, ${POLL_MS})`);
  return validateRendererSurfaceProbe(probe as RendererSurfaceProbe);
}

/**
 * Throws at the first group of facts that fails, with the measured values in the message, and
 * otherwise returns the probe unchanged.
 */
export function validateRendererSurfaceProbe(probe: RendererSurfaceProbe): RendererSurfaceProbe {
  const { surfaces, localModelSettings, themeSwitch, motion } = probe;
  const problem = (text: string, shown?: unknown) => {
    throw new Error(shown === undefined ? text : `${text}:${JSON.stringify(shown)}`);
  };
  if (!Array.isArray(surfaces) || surfaces.length < LEAST_SURFACES) {
    problem('packaged surface matrix incomplete');
  }
  // One bad view is enough. A pixel of overflow is tolerated for rounding, while scroll position,
  // left edge and body margin have to be exactly zero.
  const broken = surfaces.filter(
    (surface) =>
      surface.horizontalOverflow > 1 ||
      surface.viewportScrollX !== 0 ||
      surface.shellBodyLeft !== 0 ||
      surface.uaOutsetButtons > 0 ||
      surface.brokenImages > 0 ||
      !surface.motionFast ||
      surface.bodyMargin !== '0px',
  );
  // Only the first four go into the message, to keep it readable.
  if (broken.length > 0) problem('packaged surface style regression', broken.slice(0, 4));
  // The facts taken last and those of each kind have to meet the same demand.
  const models = [localModelSettings, ...Object.values(localModelSettings.kinds)];
  if (models.some(({ folderPicker, localApiKeyVisible }) => !folderPicker || localApiKeyVisible)) {
    problem('local model settings contract is not visible in packaged renderer', localModelSettings);
  }
  const { darkApplied, lightRestored, darkBackground, lightBackground } = themeSwitch;
  // The switch also has to be visible: two themes with the same background count as no switch.
  if (!darkApplied || !lightRestored || darkBackground === lightBackground) {
    problem('packaged theme switch is inactive', themeSwitch);
  }
  if (motion.motionPreference !== 'full') {
    problem('packaged renderer did not start with the product motion default', motion);
  }
  // Any one sign is enough, since a short transition can be over between two samples.
  const hasMoved = motion.transitionEvents > 0 || motion.runningAnimations > 0 || motion.opacityChanged;
  // Written as a negation so that NaN, from a duration that couldn't be parsed, fails too.
  if (!(motion.transitionDurationMs > 0) || !hasMoved) {
    problem('packaged renderer motion is inactive', motion);
  }
  return probe;
}

/** Runs in the page, and takes nothing along. */
async function visit(timeoutMs: number, pollMs: number): Promise<RendererSurfaceProbe> {
  const surfaces: SurfaceCapture[] = [];
  const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  // Goes by size alone: an element that is transparent but takes up room counts as visible.
  const isVisible = (element: Element) => {
    const { width, height } = element.getBoundingClientRect();
    return width > 0 && height > 0;
  };
  const allVisible = (selector: string) =>
    [...document.querySelectorAll<HTMLElement>(selector)].filter(isVisible);
  const action = (id: string) => allVisible(`[data-action-ui-id="${id}"]`)[0];
  const shell = () => document.querySelector<HTMLElement>('.shell-root');
  const background = () => getComputedStyle(shell()!).backgroundColor;
  const dialog = () => document.querySelector('.settings-dialog');

  async function until<Found>(look: () => Found | undefined | null | false): Promise<Found> {
    // By looks, not by the clock: on a busy machine the page has had no more time than it was looked at.
    for (let looks = 0; looks <= timeoutMs / pollMs; looks += 1) {
      const found = look();
      if (found) return found;
      await pause(pollMs);
    }
    throw new Error('packaged surface probe timed out');
  }
  /** Nobody can press what isn't offered yet. */
  const press = async (id: string) =>
    (await until(() => allVisible(`[data-action-ui-id="${id}"]:enabled`)[0])).click();

  // Measures what is on the page at this moment and adds it to surfaces. It waits for nothing
  // itself, so the caller has to let the view settle first.
  function capture(id: string): void {
    const { clientWidth, scrollWidth } = document.documentElement;
    const body = getComputedStyle(document.body);
    // A pixel is allowed on both sides. In a page 1000 wide, an element that ends at 1001 is fine
    // and one that ends at 1002 is listed.
    const overflowing = allVisible('body *').filter((element) => {
      const { left, right } = element.getBoundingClientRect();
      return left < -1 || right > clientWidth + 1;
    });
    const buttons = allVisible('button');
    // An image counts as broken only when loading has ended without a width. One that is still
    // loading is not held against the view.
    const images = [...document.querySelectorAll('img')].filter(isVisible);
    surfaces.push({
      id,
      viewportWidth: clientWidth,
      viewportScrollX: window.scrollX,
      shellBodyLeft: Math.round(document.querySelector('.shell-body')?.getBoundingClientRect().left ?? 0),
      documentScrollWidth: scrollWidth,
      bodyMargin: body.margin,
      horizontalOverflow: Math.max(0, scrollWidth - clientWidth),
      overflowElements: overflowing.slice(0, 6).map((element) => {
        const { left, right, width } = element.getBoundingClientRect();
        // The className of an SVG element is an object and not text, so it is left empty.
        const className = typeof element.className === 'string' ? element.className.slice(0, 80) : '';
        // Array.map passes the index along too, which Math.round ignores.
        const [from, to, size] = [left, right, width].map(Math.round) as [number, number, number];
        return { tag: element.tagName.toLowerCase(), className, left: from, right: to, width: size };
      }),
      uaOutsetButtons: buttons.filter((button) => getComputedStyle(button).borderStyle === 'outset').length,
      brokenImages: images.filter(({ complete, naturalWidth }) => complete && naturalWidth === 0).length,
      rootBackgroundTransparent: body.backgroundColor === 'rgba(0, 0, 0, 0)',
      fontFamily: getComputedStyle(shell()!).fontFamily,
      motionFast: getComputedStyle(document.documentElement).getPropertyValue('--motion-fast').trim(),
      visibleButtons: buttons.length,
    });
  }

  async function measureMotion(): Promise<RendererSurfaceProbe['motion']> {
    // Lets transitions of the first drawing run out, so that they aren't counted as those of the
    // menu.
    await pause(180);
    for (let frame = 0; frame < 2; frame += 1) await new Promise(requestAnimationFrame);
    let transitionEvents = 0;
    const count = () => {
      transitionEvents += 1;
    };
    // Listens on the document in the capture phase, and so hears transitions of any element, also
    // of the menu that doesn't exist yet.
    document.addEventListener('transitionrun', count, true);
    const trigger = document.querySelector<HTMLElement>('.canvas-zoom-trigger');
    if (!trigger) throw new Error('zoom motion trigger missing');
    const menu = () => document.querySelector<HTMLElement>('.canvas-zoom-menu');
    // The trigger toggles. If the menu stands open, the click below would close it, and there
    // would be nothing to measure.
    if (menu()) {
      trigger.click();
      await until(() => !menu());
      await pause(180);
    }
    trigger.click();
    const opened = await until(menu);
    const opacity = () => getComputedStyle(opened).opacity;
    // Three samples: as soon as the menu is found, about 60 ms later, and after another 180 ms.
    // Any difference between neighbours counts as movement.
    const opacityStart = opacity();
    await pause(60);
    const opacityMid = opacity();
    // The style lists several durations, separated by commas, and the longest is reported.
    const durations = getComputedStyle(opened).transitionDuration.split(',');
    const runningAnimations = opened
      .getAnimations({ subtree: true })
      .filter(({ playState }) => playState === 'running').length;
    await pause(180);
    const opacityEnd = opacity();
    // Closes the menu again, so that it doesn't lie over the pages visited next.
    trigger.click();
    document.removeEventListener('transitionrun', count, true);
    // Brings both units to milliseconds: "0.18s" gives 180 and "120ms" gives 120.
    const inMs = (text: string) => Number.parseFloat(text) * (text.trim().endsWith('ms') ? 1 : 1000);
    return {
      reduced: matchMedia('(prefers-reduced-motion: reduce)').matches,
      motionPreference: document.documentElement.dataset.motionPreference ?? 'full',
      transitionDurationMs: Math.max(...durations.map(inMs)),
      transitionEvents,
      runningAnimations,
      opacityStart,
      opacityMid,
      opacityEnd,
      opacityChanged: opacityStart !== opacityMid || opacityMid !== opacityEnd,
    };
  }

  // Reads the section that is open, so the dialog must be there. A folder button that never comes
  // is reported as false after the full wait, and the validator can then name the problem instead
  // of a bare timeout.
  const modelFacts = async (): Promise<LocalModelFacts> => {
    // What can be fetched stands above it, and is asked for first.
    const folderPicker = await until(() => action('settings.model.add-folder')).then(
      () => true,
      () => false,
    );
    // A key field is recognised by its type, password, whatever its label says.
    const fields = [...dialog()!.querySelectorAll('input')].filter(isVisible);
    return {
      folderPicker,
      localApiKeyVisible: fields.some(({ type }) => type === 'password'),
    };
  };

  async function openSettings(section: string): Promise<void> {
    // The dialog is opened only if it isn't there, so sections can be changed without closing it.
    if (!dialog()) await press('shell.sidebar.settings');
    await until(dialog);
    await press(`settings-${section}`);
    await pause(50);
  }

  // Chooses, saves and waits until the page has taken the theme over, then answers the background
  // it shows. The dialog is closed afterwards, and openSettings opens it again for the next
  // choice.
  async function chooseTheme(theme: string, holds: () => boolean): Promise<string> {
    await openSettings('general');
    await press(`settings-general-theme.${theme}`);
    await pause(80);
    await press('settings.save');
    // It closes when all is stored. What is opened before then closes with it.
    await until(() => !dialog());
    // The closed dialog alone doesn't prove that the new look is applied, so the page itself is
    // asked.
    await until(holds);
    return background();
  }

  capture('canvas');
  const motion = await measureMotion();
  // Each row is the name of the capture and the actions that lead there, pressed in order. The
  // last one goes through the home page, because its button is found there.
  const pages: [id: string, ...way: string[]][] = [
    ['开始创作', 'shell.sidebar.home'],
    ['项目库', 'shell.sidebar.projects'],
    ['资产中心', 'shell.sidebar.assets'],
    ['Skill', 'shell.sidebar.skills'],
    ['ComfyUI 工作流', 'shell.sidebar.workflows'],
    ['查看全部创作', 'shell.sidebar.home', 'home.creations'],
  ];
  for (const [id, ...way] of pages) {
    for (const step of way) await press(step);
    await pause(260);
    capture(id);
    // This page has a second view, the connectors, which gets a capture of its own.
    if (id !== 'Skill') continue;
    document.querySelector<HTMLElement>('[data-action-ui-id="catalog.market.connectors"]')?.click();
    await pause(100);
    capture('连接器');
  }

  await openSettings('general');
  // The sections are read from the dialog, so a new one is visited without a change here. Their
  // action ids serve both for pressing and as names of the captures.
  const sections = [...document.querySelectorAll('.settings-sections .settings-section')];
  for (const section of sections) {
    const id = section.getAttribute('data-action-ui-id')!;
    await press(id);
    await pause(50);
    capture(id);
  }

  await openSettings('generationModels');
  const kinds: Record<string, LocalModelFacts> = {};
  for (const [label, kind] of [
    ['图像', 'image'],
    ['视频', 'video'],
    ['音频', 'audio'],
    ['3D', '3d'],
  ] as const) {
    // Each kind is pressed before its facts are read, as modelFacts sees only what is shown at the
    // time.
    await press(`settings.model-kind.${kind}`);
    await pause(80);
    kinds[label] = await modelFacts();
  }
  // Asked once more while the kind pressed last is still chosen. Whether the message about no
  // chosen model appears is recorded but not judged.
  const localModelSettings = {
    ...(await modelFacts()),
    emptyModelMessage: (dialog()?.textContent ?? '').includes('尚未选择模型'),
    kinds,
  };

  // Taken before the first switch, to compare the dark look with. The start must not be dark
  // already, or the wait below can't end.
  const usual = background();
  const theme = () => shell()!.dataset.theme;
  const darkBackground = await chooseTheme('dark', () => theme() === 'dark' && background() !== usual);
  // Here the name of the theme is enough, because the validator compares the two backgrounds
  // afterwards.
  const lightBackground = await chooseTheme('light', () => theme() === 'light');
  return {
    surfaces,
    motion,
    localModelSettings,
    // Without both the page would have waited in vain.
    themeSwitch: { darkApplied: true, lightRestored: true, darkBackground, lightBackground },
  };
}
