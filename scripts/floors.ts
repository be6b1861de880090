// The floors of the page and of the services, from the lowest up: each builds on those before it, and rooms of one floor on each
// other. After a change `node scripts/floors.ts` writes the lint rules and the tables of the README anew.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * One step in the order of a building. Its height is nothing but its place in `floors`, so moving
 * an entry changes what it may import and who may import it.
 */
interface Floor {
  /**
   * Folder names directly below the building's folder. They go as they stand into file patterns,
   * import patterns and the README.
   */
  readonly rooms: readonly string[];
  /**
   * Goes unescaped into a cell of the README table, so it has to stay on one line and hold no
   * vertical bar.
   */
  readonly holds: string;
  /** Where else it belongs, for whoever imports something from higher up. */
  readonly hint: string;
  /** What it does without, though that stands lower. */
  readonly without?: readonly string[];
  /** It is loaded once the window stands. */
  readonly isLater?: true;
  /** Folders of a floor that is there at once, which come later themselves: a door (`*-door.tsx`) imports them then. */
  readonly laterFolders?: readonly string[];
}

interface Building {
  readonly folder: string;
  /** What no floor of it imports. */
  readonly outside: readonly string[];
  readonly outsideHint: string;
  /**
   * Lowest first. A new floor goes after all that it imports and before all that import it.
   */
  readonly floors: readonly Floor[];
}

/**
 * The packages themselves, their subpaths such as `react/jsx-runtime`, and the project's own
 * components and hooks, which are known by their file names. The last pattern needs imports that
 * spell out the extension.
 */
const REACT = ['{react,react-dom,lucide-react}', '{react,react-dom}/**', '**/{*.tsx,use-*.ts}'];

/**
 * Order alone would let `model` import `ui`, which stands lower; `without` takes that away.
 * `isLater` doesn't change a height: `shell` may still use `agent`, but outside its later folders
 * only by way of a door.
 */
export const PAGE: Building = {
  folder: 'renderer',
  outside: ['**/{local-backend,server,desktop,motion-runtime}/**', '{node:*,ws}'],
  outsideHint:
    'The page reaches files, services and the system through its backend object (renderer/backend).',
  floors: [
    {
      rooms: ['i18n', 'styles'],
      holds: 'the words in both languages, and the values of the look',
      hint: 'Whoever shows a word hands it in.',
    },
    {
      rooms: ['ui'],
      holds: 'buttons, fields, menus, dialogs and notices, for everything',
      hint: 'Shared pieces know nothing of projects and canvases: hand them what they show.',
    },
    {
      rooms: ['clip-editor'],
      holds: 'the page of the clip editor, which runs in a frame by itself',
      hint: 'It reaches the workspace by messages alone: what answers them belongs in renderer/plugins/clip-studio.',
    },
    {
      rooms: ['persistence'],
      holds: 'who has something to save, and that it is saved before the window goes',
      hint: 'Whoever has something to save registers here.',
    },
    {
      rooms: ['backend'],
      holds: 'the way from the page to its services',
      hint: 'It only carries calls and news: what they mean belongs higher up.',
    },
    {
      rooms: ['settings'],
      holds: 'what this installation and its user have chosen',
      hint: 'These are values: where people change them is renderer/settings-dialog.',
    },
    {
      rooms: ['media', 'chat'],
      holds: 'how files are shown, and what may be handed to a conversation',
      hint: 'What knows models belongs in renderer/model-routes or above, what knows the open canvas in renderer/model or above.',
    },
    {
      rooms: ['downloads'],
      holds: 'models, tools and programs that are fetched once a person agrees',
      hint: 'Whoever needs something fetched offers it here.',
    },
    {
      rooms: ['voices'],
      holds: 'the voices that somebody has collected, and which of them a node speaks with',
      hint: 'What asks a model belongs in renderer/media-generation/voices.',
    },
    {
      rooms: ['media-actions'],
      holds: 'the tools for pictures, films and sounds, and what their models take',
      hint: 'Which model is used is decided in renderer/model-routes, and renderer/media-generation runs it.',
    },
    {
      rooms: ['model-routes'],
      holds: 'which models there are, which one a node uses, and with which values',
      hint: 'What runs a model belongs in renderer/media-generation.',
    },
    {
      rooms: ['media-generation'],
      holds: 'how a picture, a film or a sound is made, by whichever model',
      hint: 'It makes media for whoever asks: what puts them on cards belongs in renderer/generation.',
    },
    {
      rooms: ['model'],
      holds: "the page's working copy of a project, and how it is saved; no React",
      hint: 'It keeps the working copy and saves it: gestures belong in renderer/canvas-engine, components in renderer/canvas-view.',
      without: ['ui', ...REACT, 'zustand'],
    },
    {
      rooms: ['canvas-engine'],
      holds: 'gestures, camera and drawing; no React',
      hint: 'It works without React: components belong in renderer/canvas-view, which also hands the engine its words, pictures and menus.',
      without: ['ui', 'i18n', 'settings', 'persistence', 'chat', '**/messages/**', ...REACT, 'zustand'],
    },
    {
      rooms: ['canvas-view'],
      holds: 'the canvas in React: surface, tools and menus',
      hint: 'It knows no kind of node and no workspace: what a card shows belongs in renderer/nodes, what surrounds the canvas in renderer/shell; both are handed in.',
    },
    {
      rooms: ['drawing'],
      holds: 'how a drawing is shown, heard and edited',
      hint: 'A drawing is edited apart from its card: what opens it belongs in renderer/nodes or renderer/shell.',
    },
    {
      rooms: ['plugins'],
      holds: 'the editors of plug-ins over the canvas: clips, ComfyUI workflows, the 3D stage',
      hint: 'Editors know the canvas and their own card: what opens them belongs in renderer/nodes or renderer/shell, and agents call them through the host of open editors.',
    },
    {
      rooms: ['nodes'],
      holds: 'the cards, a folder for each kind of node',
      hint: 'Cards know the canvas, not what surrounds it: renderer/shell hands them what they need of it.',
    },
    {
      rooms: ['dialogue'],
      holds: 'dialogues of several voices: their script, speech, timeline and mix',
      hint: 'Dialogues are edited above the canvas, whatever surrounds it: renderer/shell hands them what they need of it.',
      isLater: true,
    },
    {
      rooms: ['agent'],
      holds: "the agent's conversations, turns and tools; no React",
      hint: 'It works without React: what draws its conversation belongs in renderer/agent-chat, which hands it what it needs of the page.',
      isLater: true,
      without: ['canvas-view', 'nodes', 'dialogue', ...REACT],
    },
    {
      rooms: ['agent-chat'],
      holds: 'the conversation as people see it',
      hint: 'It draws a conversation, whatever surrounds it: rules belong in renderer/agent, the column beside the canvas in renderer/shell.',
      isLater: true,
    },
    {
      rooms: ['generation'],
      holds: 'what the open canvas has in the making: runs, their results on its cards, lists of shots',
      hint: 'It works for one canvas, whatever surrounds it: renderer/shell hands it what it needs.',
    },
    {
      rooms: ['settings-dialog'],
      holds: 'where people change the settings',
      hint: 'Sections about the workspace belong in renderer/shell, which puts the dialog together.',
      isLater: true,
    },
    {
      rooms: ['shell'],
      holds: 'the window around the canvas: sidebar, projects, stage',
      hint: 'The phone has a window of its own: what both show belongs in renderer/shell.',
      laterFolders: ['catalog', 'conversations', 'home', 'model-files', 'project-detail', 'settings'],
    },
    {
      rooms: ['mobile'],
      holds: 'the same project on a paired phone',
      hint: 'Pages begin in renderer/boot, and nobody imports them.',
    },
    {
      rooms: ['boot', 'gallery'],
      holds: 'how the page begins, and a page of all shared pieces, on which their look is checked',
      hint: 'Nothing stands above it.',
    },
  ],
};

/**
 * No floor here has `without` or comes later, so order alone decides: `files` may import no other
 * room but `processes` beside it, `agents` all but `services`, and `services` any.
 */
export const SERVICES: Building = {
  folder: 'local-backend',
  outside: [
    '**/{server,window-bridge,desktop,renderer,motion-runtime}/**',
    '{react,react-dom,zustand,lucide-react}',
    '{react,react-dom}/**',
  ],
  outsideHint:
    'The services know neither the server, the desktop nor the page: hand them what they need, or let them tell it as an event.',
  floors: [
    {
      rooms: ['files', 'processes'],
      holds: 'safe writes, paths that stay inside a folder, child processes',
      hint: 'They serve every floor of the services: what knows projects, models or media belongs higher up.',
    },
    {
      rooms: ['network', 'text', 'assets', 'inference'],
      holds: 'guarded fetching, edits of texts, what a media file is, which models are at work',
      hint: 'They serve every floor of the services: what knows projects, models or media belongs higher up.',
    },
    {
      rooms: ['workspace-access'],
      holds: 'what an agent may do with files and commands of this machine, whoever it is',
      hint: "It knows files, processes and the user's rules: what depends on the agent belongs in local-backend/agents.",
    },
    {
      rooms: ['repositories'],
      holds: 'what a project keeps, and every change to it',
      hint: 'It is kept without knowing who made it: what makes media or runs a model calls the repositories, never the other way round.',
    },
    {
      rooms: ['runtime'],
      holds: 'how programs are found, started and watched',
      hint: 'It knows processes, not what runs in them: the rules of one program come in as its adapter.',
    },
    {
      rooms: ['comfy'],
      holds: 'the same for ComfyUI: its folders, settings, models and state',
      hint: 'What is made with ComfyUI belongs in local-backend/media or above.',
    },
    {
      rooms: ['media'],
      holds: 'how pictures, films and sounds are looked at, edited and rendered on this machine',
      hint: 'What knows which models are installed belongs in local-backend/models.',
    },
    {
      rooms: ['models'],
      holds: 'the models of this machine: found, fetched, checked and run',
      hint: 'Agents and requests use the models, never the other way round.',
    },
    {
      rooms: ['agents'],
      holds: 'the programs and services that answer as an agent, and what they are given',
      hint: 'What a request asks for is put together in local-backend/services.',
    },
    {
      rooms: ['services'],
      holds: 'what a request asks for, put together from all of these',
      hint: 'Nothing stands above it.',
    },
  ],
};

/** Folders below a room. What is imported is told by the steps up, so that each depth has a rule of its own. */
const DEEPEST = 4;

const LATER =
  'This is loaded once the window stands, and would come with it again: load it by import() in a file that is called *-door.tsx.';

/**
 * A single name stays bare and several become a brace group: `services` for what is closed to
 * `agents`, `{mobile,boot,gallery}` for `shell`. An empty list would give `{}`, so `group` below
 * checks for that first.
 */
const among = (rooms: readonly string[]) => (rooms.length === 1 ? rooms[0] : `{${rooms.join(',')}}`);

/**
 * Turns a building into lint overrides: one for its whole folder, then for each floor one per
 * depth of folders, or two where the floor has `laterFolders`. The file pattern and the import
 * pattern of a rule come from the same depth and have to change together.
 */
function rulesOf({ folder, outside, outsideHint, floors }: Building) {
  const forbid = (
    includes: readonly string[],
    patterns: readonly { group: readonly string[]; message: string }[],
  ) => ({
    includes,
    linter: {
      rules: { style: { noRestrictedImports: { level: 'error', options: { patterns } } } },
    },
  });
  // Repeated in the rules of each floor besides the general one, so that each rule is complete by
  // itself.
  const everywhere = { group: outside, message: outsideHint };
  const laterRooms = floors.filter(({ isLater }) => isLater).flatMap(({ rooms }) => rooms);
  const ofFloor = ({ rooms, hint, without = [], laterFolders }: Floor, index: number) => {
    // Tells apart the two kinds of names in `without`. A name that no floor of this building has,
    // a misspelt room too, is taken for an import pattern instead.
    const isRoom = (name: string) => floors.some((floor) => floor.rooms.includes(name));
    // All rooms higher up, then the lower ones that the floor does without: for `canvas-engine`
    // these are `ui`, `i18n`, `settings`, `persistence` and `chat`. Rooms of its own floor are in
    // neither part and stay open to each other.
    const closed = [...floors.slice(index + 1).flatMap((floor) => floor.rooms), ...without.filter(isRoom)];
    const packages = without.filter((name) => !isRoom(name));
    // With `DEEPEST` at 4 this covers depths 0 to 4. A file five folders below its room meets only
    // the general rule, so `DEEPEST` has to keep up with the folders.
    return Array.from({ length: DEEPEST + 1 }, (_, depth) => {
      const room = '../'.repeat(depth);
      const group = [...(closed.length > 0 ? [`${room}../${among(closed)}/**`] : []), ...packages];
      const files = `${folder}/${among(rooms)}/${'*/'.repeat(depth)}*`;
      const usual = [everywhere, ...(group.length > 0 ? [{ group, message: hint }] : [])];
      if (!laterFolders) return [forbid([files], usual)];
      // The later rooms stand lower than `shell`, so the usual rule lets them through. At depth 0
      // the later folders lie beside the importing file, hence the `./` in place of no steps at
      // all. The last pattern lets doors be imported from anywhere.
      const later = [
        `${room}../${among(laterRooms)}/**`,
        `${room || './'}${among(laterFolders)}/**`,
        `!**/*-door.tsx`,
      ];
      // Left out of the stricter rule are the later folders, which are loaded late anyway and may
      // import each other, and the doors, which hold the `import()`.
      const except = [`${among(laterFolders)}/**`, '**/*-door.tsx'].map(
        (path) => `!${folder}/${among(rooms)}/${path}`,
      );
      return [
        forbid([files], usual),
        forbid([files, ...except], [...usual, { group: later, message: LATER }]),
      ];
    }).flat();
  };
  return [forbid([`${folder}/**`], [everywhere]), ...floors.flatMap(ofFloor)];
}

const ROOT = join(import.meta.dirname, '..');
/**
 * It finds the tables in the README and is written back there, so it has to match that text to the
 * character, line ends included. Change both at once.
 */
const HEAD = '| floor | what lives there |\n|---|---|\n';

/**
 * Each row begins with a bar and ends with a line break, by which the next run recognizes the old
 * rows.
 */
const tableOf = ({ floors }: Building) =>
  floors
    .map(({ rooms, holds }) => `| ${rooms.map((room) => `\`${room}\``).join(' ')} | ${holds} |\n`)
    .join('');

/** What the list says, as each file should have it. */
export function writtenFloors(): Record<string, string> {
  const readme = readFileSync(join(ROOT, 'README.md'), 'utf8');
  // The README has to hold the heading twice, the page's table first. If one is missing,
  // `parts[index]` is undefined and this throws before anything is written.
  const [before, ...parts] = readme.split(HEAD);
  // Drops only the unbroken run of rows right after the heading, since the expression is anchored
  // to the start of the part: text behind the table stays, and a second run gives the same README.
  const tables = [PAGE, SERVICES].map(
    (building, index) => HEAD + tableOf(building) + parts[index]!.replace(/^(?:\|.*\n)*/, ''),
  );
  const overrides = [PAGE, SERVICES].flatMap(rulesOf);
  return {
    'README.md': before + tables.join(''),
    'scripts/floors.json': `{ "overrides": [\n${overrides.map((rule) => JSON.stringify(rule)).join(',\n')}\n] }\n`,
  };
}

// An import gets the lists and `writtenFloors` without changing a file. When run directly, both
// texts are complete before the first is written.
if (import.meta.main) {
  for (const [file, text] of Object.entries(writtenFloors())) writeFileSync(join(ROOT, file), text);
}
