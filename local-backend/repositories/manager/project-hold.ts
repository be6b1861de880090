// What a method of the manager needs of its project while it runs. Most write, and hold the project's lock.
const HOLD = Symbol('hold');

type Hold = 'reading' | 'removing' | 'none' | 'both projects';
type Marked = (...args: never[]) => unknown;

const holding =
  (hold: Hold) =>
  <Method extends Marked>(method: Method): Method =>
    Object.assign(method, { [HOLD]: hold });

/** Only reads: where no marker can be written, on a full disk or in a folder without rights, it needs no lock. */
export const reads = holding('reading');
/** Makes room: on a full disk, what the project can do without gives way to its marker. */
export const removes = holding('removing');
/** Neither opens the project nor keeps it in memory, like a look at its card. */
export const looks = holding('none');
/** Works on the project of its second argument too. */
export const joins = holding('both projects');

export const holdOf = (method: object): Hold | undefined => (method as { [HOLD]?: Hold })[HOLD];
