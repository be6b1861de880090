// The skills that agents can take up: their catalogue, their files, and packages of new ones.
import { SKILL_PACKAGE_LIMITS } from '../../../config/contracts/agents/skill-catalog.ts';
import { trustChanges } from '../../../config/contracts/agents/trust-changes.ts';
import {
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  pick,
  textOf,
} from '../../../config/contracts/json-values.ts';
import {
  closed,
  count,
  flag,
  list,
  optional,
  textUpTo,
  wholeBetween,
} from '../../../config/contracts/schema.ts';
import { catalogName, catalogRelativePath } from '../../../config/contracts/values/catalog-names.ts';
import { utf8Length } from '../../../config/contracts/values/utf8-length.ts';
import { toBase64 } from '../../backend/binary-read.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { SKILLS_CHANGED } from '../skills/skills-changed.ts';
import { invalidParam } from './agent-method.ts';
import { changing, reading } from './method-rows.ts';
import { TEXT_WINDOW, textWindow } from './text-window.ts';

const NAME = textUpTo(64, 1);
/**
 * Bounds the query in the schema and again where it is cut before ranking.
 */
const MAX_QUERY = 200;

/**
 * Callers await the backend inside the argument list, so the event goes out only after the answer
 * is there, and not at all if the backend call rejects. The answer is passed through unchanged.
 */
function told(action: string, detail: JsonObject, answer: unknown): unknown {
  window.dispatchEvent(new CustomEvent(SKILLS_CHANGED, { detail: { action, ...detail } }));
  return answer;
}

/**
 * Each change runs the name through here in its check, so that the backend, the event and the
 * comparisons by name all get the form that catalogName gives.
 */
const nameOf = ({ name }: JsonObject) => ({ name: catalogName(name) });

/** The best first; those that have nothing of it are left out. */
export function rankSkillsForQuery(skills: readonly JsonObject[], query: string): JsonObject[] {
  // Splits at spaces, commas of both scripts, the enumeration comma and slashes: "Poster,
  // red/blue" becomes poster, red and blue.
  const terms = query
    .toLowerCase()
    .split(/[\s,，、/]+/)
    .filter(Boolean);
  // A query of separators alone, such as ", /", asks for nothing, so all skills come back in their
  // given order, as a new array.
  if (terms.length === 0) return [...skills];
  // Each term counts 3 if the name contains it and 1 if summary or title does, and terms add up.
  // For "poster red", a skill named red-poster with the summary "Posters" gets 3 + 1 for poster
  // and 3 for red, so 7. Parts of words count too, and one matching term is enough to stay in.
  const scoreOf = ({ name, summary, title }: JsonObject) => {
    const [own, about] = [textOf(name).toLowerCase(), `${textOf(summary)} ${textOf(title)}`.toLowerCase()];
    return terms.reduce(
      (score, term) => score + (own.includes(term) ? 3 : 0) + (about.includes(term) ? 1 : 0),
      0,
    );
  };
  // Equal scores are ordered by name, so that the result doesn't depend on the catalogue's order.
  return skills
    .map((skill) => ({ skill, score: scoreOf(skill) }))
    .filter(({ score }) => score > 0)
    .sort(
      (one, other) =>
        other.score - one.score || textOf(one.skill.name).localeCompare(textOf(other.skill.name)),
    )
    .map(({ skill }) => skill);
}

export interface SkillFiles {
  readonly name: string;
  readonly files: readonly { readonly path: string; readonly content: string }[];
}

/**
 * Refuses the package as a whole at the first rule it breaks. The count of files comes first, then
 * each path, then doubles, and the sizes last. What passes has between one file and the limit, no
 * path twice, and a SKILL.md.
 */
export function checkSkillPackage(params: JsonObject): SkillFiles & { bytes: number } {
  const { name } = nameOf(params);
  const given = listOf(params.files);
  if (given.length < 1 || given.length > SKILL_PACKAGE_LIMITS.files) throw invalidParam('files');
  const files = given.map((file) => {
    if (!isObject(file)) throw invalidParam('files.path');
    return { path: pathOf(file.path), content: textOf(file.content) };
  });
  // Compared as pathOf returns them, since those are the paths that get installed. Two files with
  // one path would leave it open which content counts.
  const paths = new Set(files.map(({ path }) => path));
  if (paths.size < files.length) throw invalidParam('files.path');
  // Limits are in bytes, not characters: "中文" has a length of 2 but counts 6.
  const sizes = files.map(({ content }) => utf8Length(content));
  const bytes = sizes.reduce((sum, size) => sum + size, 0);
  // The name must match exactly and lie at the top: "skill.md" or "more/SKILL.md" doesn't do.
  const isSound =
    paths.has('SKILL.md') &&
    bytes <= SKILL_PACKAGE_LIMITS.totalBytes &&
    sizes.every((size) => size <= SKILL_PACKAGE_LIMITS.fileBytes);
  if (!isSound) throw invalidParam('skill_package');
  return { name, files, bytes };
}

/**
 * Whatever catalogRelativePath throws, the agent gets the same kind of error as for its other
 * parameters, naming the field at fault.
 */
function pathOf(given: unknown): string {
  try {
    return catalogRelativePath(given);
  } catch {
    throw invalidParam('files.path');
  }
}

export async function installSkill({ name, files }: SkillFiles, backend: LocalBackend): Promise<JsonObject> {
  const install = backend.skillImport;
  // Everything is encoded before anything is sent, so a file that fails to encode stops the
  // install before the backend hears of it. Promise.all keeps the order of the files.
  const sent = await Promise.all(
    files.map(async ({ path, content }) => ({ path, dataBase64: await toBase64(content) })),
  );
  const answer = await install({ name, files: sent });
  return objectOf(told('install', { name }, answer));
}

/**
 * The whole list is saved each time, so the present one is read first and only this name changes
 * in it.
 */
async function hide({ name, hidden }: { name: string; hidden: boolean }, backend: LocalBackend) {
  const read = objectOf(await backend.skillCatalogOperations());
  // The name is taken out in either case, then put back at the end if it is to be hidden. From [a,
  // b], hiding a gives [b, a] without a double, and showing a gives [b].
  const others = listOf(read.hidden)
    .map(String)
    .filter((each) => each !== name);
  // The order of the skills is saved in the same object, so it is sent along as it was read.
  const next = { hidden: hidden ? [...others, name] : others, order: listOf(read.order).map(String) };
  const answer = await backend.skillCatalogSaveOperations(next);
  return told('hide', { name, hidden }, answer);
}

/** One that came along with somebody's projects tells agents nothing until then: whoever switches it on reads what it says. */
async function shownSkill(params: { name: string; enabled: boolean }, backend: LocalBackend) {
  const { name } = params;
  // Switching off never asks for the catalogue: no skills are found in a false, and the function
  // ends below with nothing to show.
  const { skills } = objectOf(params.enabled && (await backend.skillCatalog()));
  const isOfUser = listOf(skills)
    .map(objectOf)
    .some((skill) => skill.name === name && skill.source === 'user');
  if (!isOfUser) return {};
  // Files are listed only for a skill of the user that is being switched on, which spares the
  // reads in all other cases.
  const paths = listOf(objectOf(await backend.skillFiles({ name })).files).map(textOf);
  const texts = await Promise.all(
    paths.map(async (path) => {
      // A picture tells nothing here.
      const read = await backend.skillFileContent({ name, path }).catch(() => undefined);
      // A file that couldn't be read, or is empty, is still listed by its path alone, so that the
      // user sees that it is there.
      return { id: path, title: [path, textOf(objectOf(read).content)].filter(Boolean).join('\n') };
    }),
  );
  // The change itself comes first, then the files in the order in which the backend lists them.
  return { targets: [...trustChanges('skill.toggle', params), ...texts] };
}

export const SKILL_METHODS = [
  reading({
    method: 'skill.catalog',
    description: 'List the skills that are there, or those that fit a query. skill.read_file reads one.',
    parameters: { query: optional(textUpTo(MAX_QUERY)) },
    async read({ query: given }, { backend }) {
      const catalog = objectOf(await backend.skillCatalog());
      // What each is for, its user has read before he installed it. Only their files are words of others.
      const skills = listOf(catalog.skills)
        .map(objectOf)
        .map((skill): JsonObject => ({ ...skill, ofOthers: skill.isForeign || skill.isUnread }));
      // Without a query the catalogue's other fields stay and all skills are given, without query
      // or totalAvailable.
      if (!isNonBlank(given)) return { ...catalog, skills };
      // Trimmed before it is cut, so that leading blanks don't use up its length.
      const query = given.trim().slice(0, MAX_QUERY);
      return {
        ...catalog,
        skills: rankSkillsForQuery(skills, query),
        query,
        totalAvailable: skills.length,
      };
    },
  }),
  reading({
    method: 'skill.read_file',
    description: 'Read a file of a skill; "SKILL.md" says how it is used. Read on at nextOffset.',
    parameters: {
      name: NAME,
      path: textUpTo(1024, 1),
      offset: optional(count),
      length: optional(wholeBetween(1, TEXT_WINDOW)),
    },
    async read(params, { backend }) {
      const file = { ...nameOf(params), path: params.path };
      // Only these three fields go on to the agent. The marks about the origin must stay among
      // them, or the text would no longer be known as words of others.
      const read = objectOf(await backend.skillFileContent(file));
      const found = pick(read, ['content', 'ofOthers', 'isImported']);
      const window = textWindow({ ...file, ...found }, 'content', params);
      // The params can be sent as they are. The length is not carried over, so the next window has
      // the default size: a plain text of 25,000 characters, read from the start, goes on at
      // 10,000 and 20,000, and the third answer has no nextRead.
      const nextRead = { method: 'skill.read_file', params: { ...file, offset: window.nextOffset } };
      return { ...window, ...(window.truncated && { nextRead }) };
    },
  }),
  changing({
    method: 'skill.install_package',
    description: 'Install a skill from its files. One of them is "SKILL.md", with the skill’s name on top.',
    parameters: {
      name: NAME,
      files: list(
        closed({ path: textUpTo(1024, 1), content: textUpTo(SKILL_PACKAGE_LIMITS.fileBytes) }),
        1,
        SKILL_PACKAGE_LIMITS.files,
      ),
    },
    check: checkSkillPackage,
    // The sizes were checked before; the byte count that check adds is not sent on.
    change: (skill, { backend }) => installSkill(skill, backend),
  }),
  changing({
    method: 'skill.remove',
    description: 'Remove a skill. One that came with the application is only put out of sight.',
    parameters: { name: NAME },
    check: nameOf,
    change: async (one, { backend }) => told('remove', one, await backend.skillRemove(one)),
  }),
  changing({
    method: 'skill.toggle',
    description: 'Use a skill or leave it aside.',
    parameters: { name: NAME, enabled: flag },
    // nameOf comes last, so that its name replaces the one that was given.
    check: (params) => ({ ...params, ...nameOf(params) }),
    shown: (params, { backend }) => shownSkill(params, backend),
    change: async (change, { backend }) =>
      told('toggle', change, await backend.skillToggle({ ...change, isRead: true })),
  }),
  changing({
    method: 'skill.hide',
    description: 'Hide a skill from the library, or show it again.',
    parameters: { name: NAME, hidden: flag },
    check: (params) => ({ ...params, ...nameOf(params) }),
    change: (change, { backend }) => hide(change, backend),
  }),
];
