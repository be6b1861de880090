// What the clip editor shows and what its user has done. Others may change the same film at any time: the playhead, the choice of
// clips, an edit under way and what can be taken back outlive that.
import { createStore, type StoreApi } from 'zustand/vanilla';
import { equalJson, type JsonObject } from '../../config/contracts/json-values.ts';
import {
  type FrameSize,
  frameOf,
  frameRateOf,
} from '../../config/contracts/plugins/clip-project/editor-records.ts';
import { mergedProjects } from '../../config/contracts/plugins/clip-project/merged-projects.ts';
import { within } from '../../config/contracts/values/number-grid.ts';
import { clipIn, type Film, type FilmEdit, filmOf, lengthOf, withFilm } from './film/film.ts';
import { onFrame } from './film/placing.ts';

interface Step {
  readonly before: JsonObject;
  readonly after: JsonObject;
}

export interface EditorView {
  readonly project: JsonObject;
  /** With the edit under way. */
  readonly film: Film;
  readonly chosen: ReadonlySet<string>;
  readonly isReadOnly: boolean;
  readonly canUndo: boolean;
  readonly canRedo: boolean;
  /** The caption whose text is being written. */
  readonly writing: string | undefined;
  /** The edit under way is being typed, in the picture or beside it. */
  readonly isTyping: boolean;
}

export interface ClipEditor {
  readonly view: StoreApi<EditorView>;
  /** In seconds; by itself, since it moves with each picture. */
  readonly playhead: StoreApi<number>;
  frame(): FrameSize;
  frameRate(): number;
  /** Shows an edit while it goes on; nothing puts the film back. */
  draft(edit: FilmEdit | undefined, isTyping?: boolean): void;
  /** One step, which is told at once. */
  edit(edit: FilmEdit): void;
  /** The same for what isn't on the timeline. */
  change(change: (project: JsonObject) => JsonObject): void;
  undo(): void;
  redo(): void;
  choose(ids: Iterable<string>): void;
  write(id: string | undefined): void;
  seek(time: number): void;
  /** Others have changed the film. `known` is what they had of it: what was done since stays, and the answer tells whether there is any. */
  load(project: JsonObject, known: JsonObject | undefined, isReadOnly: boolean): boolean;
}

const MOST_STEPS = 200;

export function createClipEditor(onEdit: (project: JsonObject) => void): ClipEditor {
  const view = createStore<EditorView>(() => ({
    project: {},
    film: [],
    chosen: new Set(),
    isReadOnly: true,
    canUndo: false,
    canRedo: false,
    writing: undefined,
    isTyping: false,
  }));
  const playhead = createStore<number>(() => 0);
  let undoing: Step[] = [];
  let redoing: Step[] = [];
  let drafted: FilmEdit | undefined;

  function show(project: JsonObject, more: Partial<EditorView> = {}): void {
    const film = filmOf(project);
    const { chosen, writing } = view.getState();
    const left = [...chosen].filter((id) => clipIn(film, id));
    view.setState({
      project,
      film: drafted ? drafted(film) : film,
      ...(left.length < chosen.size && { chosen: new Set(left) }),
      ...(writing !== undefined && !clipIn(film, writing) && { writing: undefined }),
      canUndo: undoing.length > 0,
      canRedo: redoing.length > 0,
      ...more,
    });
  }

  function change(edit: (project: JsonObject) => JsonObject): void {
    drafted = undefined;
    const { project: before, isReadOnly } = view.getState();
    const after = isReadOnly ? before : edit(before);
    if (after !== before) {
      undoing = [...undoing, { before, after }].slice(-MOST_STEPS);
      redoing = [];
    }
    show(after, { isTyping: false });
    if (after !== before) onEdit(after);
  }

  /** Only what the step itself has changed, and nobody since. */
  function step(from: JsonObject, to: JsonObject): void {
    const { project } = view.getState();
    const next = project === from ? to : mergedProjects(from, project, to);
    show(next);
    onEdit(next);
  }

  return Object.freeze<ClipEditor>({
    view,
    playhead,
    frame: () => frameOf(view.getState().project),
    frameRate: () => frameRateOf(view.getState().project),
    draft(edit, isTyping = false) {
      if (view.getState().isReadOnly) return;
      drafted = edit;
      const film = filmOf(view.getState().project);
      view.setState({ film: edit ? edit(film) : film, isTyping });
    },
    edit: (edit) =>
      change((project) => {
        const film = filmOf(project);
        const next = edit(film);
        return next === film || equalJson(next, film) ? project : withFilm(project, next);
      }),
    change,
    undo() {
      const last = undoing.at(-1);
      if (!last || view.getState().isReadOnly) return;
      undoing = undoing.slice(0, -1);
      redoing = [...redoing, last];
      step(last.after, last.before);
    },
    redo() {
      const next = redoing.at(-1);
      if (!next || view.getState().isReadOnly) return;
      redoing = redoing.slice(0, -1);
      undoing = [...undoing, next];
      step(next.before, next.after);
    },
    choose: (ids) => view.setState({ chosen: new Set(ids) }),
    write: (writing) => view.setState({ writing }),
    seek(time) {
      const rate = frameRateOf(view.getState().project);
      playhead.setState(onFrame(within(time, 0, lengthOf(view.getState().film)), rate), true);
    },
    load(given, known, isReadOnly) {
      const { project } = view.getState();
      const next = known && known !== project ? mergedProjects(known, project, given) : given;
      show(equalJson(next, project) ? project : next, { isReadOnly });
      return next !== given && !equalJson(next, given);
    },
  });
}
