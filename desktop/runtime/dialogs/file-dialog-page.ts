// The page of the file dialogs: places at the left, the folder in the middle, the answer below.

import type { PageBridge } from '../page-script.ts';
import type { DialogParts } from './dialog-parts.ts';
import type { DialogTexts } from './dialog-texts.ts';
import type { FileFilter, ListedFile, ListedFolder, Place } from './file-listing.ts';

export interface FileDialogOptions {
  title: string;
  /** Where to start: a folder, or when saving the proposed file. */
  path?: string;
  filters?: readonly FileFilter[];
  /** The label of the main button, in place of the usual one. */
  accept?: string;
}

export type FileDialogKind = 'files' | 'file' | 'folder' | 'save';

/** Handed over as text: it uses nothing from outside itself. */
export function fileDialogPage(bridge: PageBridge, { element, icon, show, seen }: DialogParts): void {
  const { kind, options, proposed, folder, places, texts } = bridge.values as unknown as {
    kind: FileDialogKind;
    options: FileDialogOptions;
    proposed: string;
    folder: string;
    places: Place[];
    texts: DialogTexts;
  };
  const filters: FileFilter[] = options.filters?.length
    ? [...options.filters]
    : [{ name: texts.allFiles, extensions: ['*'] }];
  const day = new Intl.DateTimeFormat(texts.language, { dateStyle: 'medium' });
  // The listing on screen. `open` replaces it as a whole once the host has answered, and the rows,
  // the choice and the answer are all worked out from it.
  let shown: ListedFolder = { path: folder, trail: [], files: [] };
  // Holds paths, whereas `current` is an index into `visible()`, with -1 for no row. Both belong
  // to one listing, so `open` resets them together.
  let chosen = new Set<string>();
  let current = -1;
  let typed = { text: '', at: 0 };

  const size = (bytes: number) => {
    // Zero bytes count as 1 here, because the logarithm of 0 is minus infinity. 1536 bytes give
    // step 1 and "1.5 KB", 20480 give "20 KB", and 0 gives "0 B". The cap of 4 keeps larger sizes
    // in TB.
    const step = Math.min(4, Math.floor(Math.log(Math.max(bytes, 1)) / Math.log(1024)));
    const value = bytes / 1024 ** step;
    return `${value.toFixed(step && value < 10 ? 1 : 0)} ${['B', 'KB', 'MB', 'GB', 'TB'][step]}`;
  };

  const trail = element('nav', { class: 'files-trail' });
  const list = element('ul', {
    class: 'files-list',
    role: 'listbox',
    tabindex: '0',
    'aria-label': options.title,
    'aria-multiselectable': kind === 'files' && 'true',
  });
  const notice = element('p', { class: 'files-notice', role: 'alert' });
  const name = element('input', {
    class: 'field',
    type: 'text',
    value: proposed,
    'aria-label': texts.fileName,
    spellcheck: 'false',
  });
  const filter = element('select', { class: 'field', 'aria-label': texts.allFiles });
  filter.append(...filters.map((each) => element('option', {}, each.name)));
  const accept = element(
    'button',
    { type: 'button', class: 'button', 'data-look': 'primary' },
    options.accept ?? { file: texts.open, files: texts.open, folder: texts.choose, save: texts.save }[kind],
  );
  const cancel = element('button', { type: 'button', class: 'button' }, texts.cancel);
  const upwards = element('button', { type: 'button', class: 'files-tool', title: texts.up }, icon('up'));
  const newFolder = element('button', { type: 'button', class: 'files-tool' }, texts.newFolder);
  // The buttons keep the order of `places`, by which `open` finds the place that belongs to a
  // button when it marks the current one.
  const side = places.map((place) => {
    const button = element(
      'button',
      { type: 'button', class: 'files-place' },
      icon('folder'),
      texts.places[place.name],
    );
    button.addEventListener('click', () => open(place.path));
    return button;
  });

  const extensions = () => (kind === 'folder' ? [] : (filters[filter.selectedIndex]?.extensions ?? []));
  const selectable = (file: ListedFile) => (kind === 'folder' ? file.isFolder : true);
  const visible = () => shown.files.filter((file) => kind !== 'folder' || file.isFolder);

  // The state changes after the listing has arrived: when it fails, the old folder stays usable
  // and the message appears below it. The error is caught here, so callers can wait for this
  // without handling a rejection.
  async function open(path: string): Promise<void> {
    try {
      shown = (await bridge.invoke('list', path, extensions())) as ListedFolder;
    } catch (error) {
      notice.textContent = (error as Error).message;
      return;
    }
    notice.textContent = '';
    chosen = new Set();
    current = -1;
    typed = { text: '', at: 0 };
    trail.replaceChildren(
      ...shown.trail.map((part) => {
        const button = element('button', { type: 'button' }, part.name);
        button.addEventListener('click', () => open(part.path));
        return button;
      }),
    );
    // A long trail is scrolled to its end, where the deepest folder stands.
    trail.scrollLeft = trail.scrollWidth;
    for (const [index, button] of side.entries()) {
      button.toggleAttribute('data-here', places[index]?.path === shown.path);
    }
    // Rows stand in the order of `visible()`. `choose` and `update` count on that when they reach
    // a row through `list.children[index]`; the line for an empty folder is added when there are
    // no rows to miscount.
    list.replaceChildren(...visible().map(row));
    if (!visible().length) {
      list.append(element('li', { class: 'files-empty', role: 'presentation' }, texts.emptyFolder));
    }
    list.scrollTop = 0;
    update();
  }

  function row(file: ListedFile, index: number): HTMLElement {
    const item = element(
      'li',
      { role: 'option', id: `file-${index}`, 'data-folder': file.isFolder },
      icon(file.isFolder ? 'folder' : 'file'),
      element('span', { class: 'files-name', title: file.name }, file.name),
      element('span', {}, day.format(file.modified)),
      element('span', {}, file.isFolder ? '' : size(file.size)),
    );
    item.addEventListener('click', (event) => choose(index, event.ctrlKey || event.metaKey, event.shiftKey));
    item.addEventListener('dblclick', () => enter(file));
    return item;
  }

  function choose(index: number, adds: boolean, extends_: boolean): void {
    const files = visible();
    const file = files[index];
    if (!file) return;
    const many = kind === 'files';
    // A range runs from `current`, which stays where it is as the anchor. With `current` at 2, a
    // shift-click on row 5 takes rows 2 to 5, and a further one on row 0 takes rows 0 to 2.
    if (many && extends_ && current >= 0) {
      const [from, to] = [Math.min(current, index), Math.max(current, index)];
      chosen = new Set(files.slice(from, to + 1).map((each) => each.path));
    } else {
      // Without the adding key the set is emptied first, so the next lines can but add. With it,
      // in a dialog for several files, a second click on a chosen row takes it out again.
      if (!(many && adds)) chosen = new Set();
      if (chosen.has(file.path)) chosen.delete(file.path);
      else if (selectable(file)) chosen.add(file.path);
      current = index;
    }
    if (kind === 'save' && !file.isFolder) name.value = file.name;
    list.setAttribute('aria-activedescendant', `file-${index}`);
    list.children[index]?.scrollIntoView({ block: 'nearest' });
    update();
  }

  // Has to run after each change of the choice or the name. `finish` reads the disabled state of
  // the main button, so this also decides whether Enter and a double click count.
  function update(): void {
    for (const [index, file] of visible().entries()) {
      list.children[index]?.setAttribute('aria-selected', String(chosen.has(file.path)));
    }
    const takes = {
      save: name.value.trim() !== '',
      folder: true,
      file: chosen.size > 0,
      files: chosen.size > 0,
    };
    accept.disabled = !takes[kind];
  }

  function enter(file: ListedFile): void {
    if (file.isFolder) open(file.path);
    else finish();
  }

  // For saving, the host's answer steers what follows: a non-empty string is the name to ask
  // about, and comes back as `replaced` once the user agrees; an empty one selects the name for
  // another try.
  async function finish(replaced = ''): Promise<void> {
    if (!seen() || accept.disabled) return;
    if (kind === 'save') {
      // The first real ending of the filter goes along with the name; a filter of "*" alone gives
      // undefined.
      const extension = extensions().find((each) => each !== '*');
      const answer = await bridge.invoke('save', shown.path, name.value, extension, replaced);
      if (typeof answer === 'string' && answer) askReplace(answer);
      else if (answer === '') name.select();
      return;
    }
    // No choice means the shown folder itself, which happens when choosing a folder, since the
    // other kinds keep the button disabled until something is chosen.
    const paths = chosen.size ? [...chosen] : [shown.path];
    // Looked up before the wait, because the listing may have changed by the time the host
    // answers. If the host turns the paths down and the first is a folder in the list, that folder
    // is opened instead.
    const only = visible().find((file) => file.path === paths[0]);
    if (!(await bridge.invoke('accept', paths)) && only?.isFolder) open(only.path);
  }

  function askReplace(file: string): void {
    const replace = element('button', { type: 'button', class: 'files-tool' }, texts.replace);
    replace.addEventListener('click', () => finish(file));
    notice.replaceChildren(texts.replaceQuestion.replace('{name}', file), replace);
    // Enter now presses this button. The window's own Enter handling leaves it alone, as it looks
    // at the list and the name field.
    replace.focus();
  }

  function askFolderName(): void {
    const field = element('input', { class: 'field', type: 'text', 'aria-label': texts.newFolderName });
    const create = element('button', { type: 'button', class: 'files-tool' }, texts.create);
    const trouble = element('span', {});
    const make = async () => {
      try {
        // The new folder is opened at once, and that clears the notice with this form in it. If
        // creating fails, the form stays, with the reason beside it and the name selected.
        await open(String(await bridge.invoke('create-folder', shown.path, field.value)));
        list.focus();
      } catch (error) {
        trouble.textContent = (error as Error).message;
        field.select();
      }
    };
    create.addEventListener('click', make);
    field.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter') return;
      event.stopPropagation();
      make();
    });
    field.value = texts.newFolderName;
    notice.replaceChildren(field, create, trouble);
    field.select();
  }

  list.addEventListener('keydown', (event) => {
    const files = visible();
    const last = files.length - 1;
    // All targets are worked out for each key and kept within the list. From -1, ArrowDown and
    // ArrowUp both lead to row 0; from row 25 of 30, PageDown stops at 29. In an empty folder the
    // target has no row and `choose` returns.
    const steps: Record<string, number> = {
      ArrowDown: Math.min(last, current + 1),
      ArrowUp: Math.max(0, current - 1),
      PageDown: Math.min(last, current + 12),
      PageUp: Math.max(0, current - 12),
      Home: 0,
      End: last,
    };
    // Alt is left out so that Alt+ArrowUp goes through to the window's listener, which opens the
    // parent folder.
    const next = event.altKey ? undefined : steps[event.key];
    if (next !== undefined) {
      event.preventDefault();
      choose(next, false, event.shiftKey);
    } else if (event.key === 'a' && (event.ctrlKey || event.metaKey) && kind === 'files') {
      event.preventDefault();
      // Selecting everything passes over the folders, so the answer consists of files.
      chosen = new Set(files.filter((file) => !file.isFolder).map((file) => file.path));
      update();
    } else if (event.key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey) {
      // Typing goes to the first name that begins so.
      typed = {
        text: event.timeStamp - typed.at < 900 ? typed.text + event.key : event.key,
        at: event.timeStamp,
      };
      // "r" and "e" typed 300 ms apart look for "re"; after a pause of 900 ms or more the search
      // starts anew. Without a match the choice stays as it was.
      const at = files.findIndex((file) => file.name.toLowerCase().startsWith(typed.text.toLowerCase()));
      if (at >= 0) choose(at, false, false);
    }
  });
  addEventListener('keydown', (event) => {
    // In a text field Backspace has to delete a character, not leave the folder.
    const inField = event.target instanceof HTMLInputElement;
    if (event.key === 'Escape') bridge.invoke('finish', []);
    else if ((event.key === 'Backspace' && !inField) || (event.altKey && event.key === 'ArrowUp')) {
      upwards.click();
    } else if (event.key === 'Enter' && (event.target === list || event.target === name)) {
      // From the name field there is no row, so Enter answers. From the list it opens the current
      // folder, except when a folder is what is wanted: then it takes it.
      const file = event.target === list ? visible()[current] : undefined;
      if (file?.isFolder && kind !== 'folder') open(file.path);
      else finish();
    }
  });
  // The last part of the trail counts as the shown folder, so the one before it is the parent.
  // With a single part or none, the same folder is listed again.
  upwards.addEventListener('click', () => open(shown.trail.at(-2)?.path ?? shown.path));
  newFolder.addEventListener('click', askFolderName);
  // The host does the filtering, so another filter needs a new listing, which also drops the
  // choice.
  filter.addEventListener('change', () => open(shown.path));
  name.addEventListener('input', update);
  // Wrapped, because the click event would otherwise arrive as `replaced`.
  accept.addEventListener('click', () => finish());
  // An empty list is the answer for cancelling, here as with Escape; the callers for a single path
  // turn it into null.
  cancel.addEventListener('click', () => bridge.invoke('finish', []));

  const writes = kind === 'save' || kind === 'folder';
  // Controls that a kind doesn't need stay out of the page but still exist, so `update` and
  // `extensions` can read them in every kind.
  const page = element(
    'main',
    { class: 'files' },
    element('aside', {}, ...side),
    element('header', {}, upwards, trail, ...(writes ? [newFolder] : [])),
    element('section', {}, list, notice),
    element(
      'footer',
      {},
      ...(kind === 'save' ? [name] : []),
      ...(filters.length > 1 && kind !== 'folder' ? [filter] : []),
      element('div', { class: 'buttons' }, cancel, accept),
    ),
  );
  const takeFocus = () => {
    if (kind !== 'save') return list.focus();
    // The name without its ending is what one wants to change.
    name.focus();
    // "report.tar.gz" has "report.tar" selected. A name without a dot, or with its only dot in
    // front like ".env", is selected whole.
    const end = proposed.lastIndexOf('.');
    name.setSelectionRange(0, end > 0 ? end : proposed.length);
  };
  // The folder is read before the window appears, so it doesn't come up empty. `show` runs even
  // when that reading fails, and the user then sees the message.
  open(folder).then(() => show(options.title, page, takeFocus));
}
