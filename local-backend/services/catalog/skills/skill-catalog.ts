// The skills that agents can read: those of the user, and those that come with the application. One of the user's hides
// the application's of the same name.
import { isUtf8 } from 'node:buffer';
import { lstatSync, readFileSync } from 'node:fs';
import { cp, lstat, readdir, readFile, realpath } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import {
  type OneSkill,
  SKILL_PACKAGE_LIMITS,
  type SkillAppearance,
  type SkillCatalogEntry,
  type SkillCatalogOperations,
  type SkillFile,
  type SkillImportResult,
  type SkillPackage,
  type SkillSwitch,
} from '../../../../config/contracts/agents/skill-catalog.ts';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { catalogName, catalogRelativePath } from '../../../../config/contracts/values/catalog-names.ts';
import { atomicJson, keepDamaged, readJson } from '../../../files/atomic-file.ts';
import { inside, sha256 } from '../../../files/catalog-files.ts';
import { isInside } from '../../../files/contained-path.ts';
import { optionalNames } from '../../../files/optional-file.ts';
import { openOwnValues, ownMarks, ownMarksFolder } from '../../../files/own-marks.ts';
import { createSerialWork } from '../../../processes/serial-work.ts';
import { checkedPackage, placePackage, recoverInterruptedUpdates, removePackage } from './skill-import.ts';
import { isSkillFolder, readSkillCatalogIndex, type SkillRoot } from './skill-index.ts';

/**
 * Names beyond this are dropped from the saved lists without an error.
 */
const MAX_LISTED = 500;
/**
 * Counted in folders below the skill's own. A path may thus have eleven parts, ten folders and a
 * file name, and content holds to the same limit as files.
 */
const DEEPEST_LEVEL = 10;
/**
 * Asked by files, content and textsBelow alike: what the list leaves out must not be readable
 * either.
 */
const isSkipped = (name: string) =>
  name.startsWith('.') || ['node_modules', '__pycache__'].includes(name.toLowerCase());
/**
 * Accepts one file directly in that folder: '/skill-previews/draw.png' passes, while
 * '/skill-previews/a/b.png' or a web address gives an empty cover.
 */
const COVER = /^\/skill-previews\/[A-Za-z0-9._-]+\.(?:jpe?g|png|webp)$/i;

interface LocatedSkill extends SkillRoot {
  dir: string;
}

/** By their digests, wherever the skills lie. */
const marketTexts = ownMarks('market-skills');

export type SkillCatalogService = ReturnType<typeof createSkillCatalogService>;

export function createSkillCatalogService(
  root: string,
  { bundledRoot, presentationFile }: { bundledRoot: string; presentationFile: string },
) {
  const userRoot = resolve(root, '.quillion/skills');
  // Beside the skills folder and not in it, or each kept copy would itself lie among the skills.
  const earlierRoot = resolve(root, '.quillion/earlier-skills');
  // The order counts: locate takes the first match that isn't foreign, so the user's folder has to
  // come before the application's.
  const roots: readonly SkillRoot[] = [
    { root: userRoot, source: 'user' },
    { root: resolve(bundledRoot), source: 'bundled' },
  ];
  const stateFile = resolve(root, '.quillion/catalogs/skills.json');
  // Whoever had the projects for a while could say there what a skill of one's own is for.
  const indexFile = join(ownMarksFolder('skill-index', userRoot), 'index.json');
  // Reading a list, changing it and writing it back is one step for all callers.
  const inTurn = createSerialWork();
  /** By their folders. What came with somebody else's projects tells agents nothing until its user switches it on. */
  const ownSkills = openOwnValues('own-skills', userRoot, () => optionalNames(userRoot));
  const isForeign = ({ source }: { source: string }, folder: string) =>
    source === 'user' && !ownSkills.has(folder);
  /** By their digests. One that was changed in its folder may come from anybody, as when the projects come back from somebody. */
  const ownTexts = openOwnValues('own-skill-texts', userRoot, () => textsBelow(userRoot));
  // A market's text is known and so not unread, but marksOf still reports it as that of others. An
  // imported text gets neither mark, and one edited in its folder gets both.
  const isUnread = (digest: string, { source }: { source: string }) =>
    source === 'user' && !ownTexts.has(digest) && !marketTexts.has(digest);
  const marksOf = (digest: string, skill: { source: string }) => ({
    ...((isUnread(digest, skill) || marketTexts.has(digest)) && { ofOthers: true as const }),
  });
  let recovered: Promise<void> | undefined;

  async function readState(): Promise<JsonObject> {
    return objectOf(await readJson<unknown>(stateFile, {}));
  }

  // `change` returns just the keys it sets; the others stay as stored. Switching a skill thus
  // leaves `hidden` and `order` alone.
  const changeState = (change: (state: JsonObject) => JsonObject) =>
    inTurn(async () => {
      const stored = await readJson<unknown>(stateFile, undefined);
      // The write below replaces the file, so content that isn't an object has to be set aside
      // first.
      if (!isObject(stored)) keepDamaged(stateFile);
      const state = objectOf(stored);
      await atomicJson(stateFile, { ...state, ...change(state) });
    });

  // Callers share one recovery, and list and locate wait for it. Without that, a skill whose
  // update was cut short between its renames would seem to be missing.
  function ready(): Promise<void> {
    recovered ??= recoverInterruptedUpdates(userRoot);
    return recovered;
  }

  async function list(): Promise<SkillCatalogEntry[]> {
    await ready();
    const [state, appearances, skills] = await Promise.all([
      readState(),
      readAppearances(presentationFile),
      readSkillCatalogIndex(roots, indexFile),
    ]);
    const disabled = listOf(state.disabled);
    const winners = new Map<string, (typeof skills)[number]>();
    for (const skill of skills) {
      const before = winners.get(skill.name);
      // The first skill of a name stays unless it is foreign; then the next one takes its place.
      // This keeps a folder of somebody else's from hiding a shipped skill by using its name.
      if (!before || isForeign(before, before.folder)) winners.set(skill.name, skill);
    }
    const { compare } = new Intl.Collator();
    // Ownership goes by folder while winners go by declared name, so `folder` is needed up to
    // here; it isn't part of the answer.
    return [...winners.values()]
      .map(({ folder, ...skill }) => ({
        ...skill,
        ...(appearances.get(skill.name) ?? appearanceOf({ name: skill.name })),
        enabled: !disabled.includes(skill.name) && !isForeign(skill, folder),
        ...marksOf(skill.integrity.sha256, skill),
        ...(isUnread(skill.integrity.sha256, skill) && { isUnread: true as const }),
        ...(isForeign(skill, folder) && { isForeign: true as const }),
      }))
      .sort((one, other) => compare(one.name, other.name));
  }

  // Finds a skill by its folder, not by the name that its SKILL.md declares.
  async function locate(givenName: unknown): Promise<LocatedSkill | undefined> {
    await ready();
    const name = catalogName(givenName);
    const found = roots
      .map((place) => ({ ...place, dir: join(place.root, name) }))
      .filter(({ dir }) => isSkillFolder(dir));
    // If there are just foreign ones, the first is still returned: its user must be able to look
    // into it before switching it on.
    return found.find((place) => !isForeign(place, name)) ?? found[0];
  }

  async function required(name: unknown): Promise<LocatedSkill> {
    const skill = await locate(name);
    if (!skill) throw new Error('skill_not_found');
    return skill;
  }

  // Anything but `true` switches off. Switching on also makes the folder the user's own, but its
  // texts count as read only when isRead says so.
  async function toggle({ name: given, enabled, isRead }: SkillSwitch) {
    const name = catalogName(given);
    const { source, dir } = await required(name);
    if (enabled === true && source === 'user') {
      ownSkills.add(name);
      if (isRead === true) textsBelow(dir).forEach(ownTexts.add);
    }
    // The state holds the names that are off, so a skill that nobody has switched is on unless it
    // is foreign.
    await changeState(({ disabled }) => ({ disabled: withMember(disabled, name, enabled !== true) }));
    return { name, enabled: enabled === true };
  }

  async function files({ name }: OneSkill) {
    const skill = await required(name);
    const { dir } = skill;
    const found: string[] = [];
    const walk = async (folder: string, above: string, level: number): Promise<void> => {
      for (const entry of await readdir(folder, { withFileTypes: true })) {
        if (isSkipped(entry.name)) continue;
        const path = above + entry.name;
        if (entry.isFile()) found.push(path);
        // A symbolic link is neither a file nor a directory for these entries, so links aren't
        // listed and can't lead the walk in circles.
        if (entry.isDirectory() && level < DEEPEST_LEVEL) {
          await walk(join(folder, entry.name), `${path}/`, level + 1);
        }
      }
    };
    await walk(dir, '', 0);
    const isNew =
      isForeign(skill, catalogName(name)) || textsBelow(dir).some((each) => isUnread(each, skill));
    // Whoever switches it on reads them first.
    return { name, files: found.sort(), ...(isNew && { isUnread: true as const }) };
  }

  // The path is checked before the file is read: within the folder, among the listed files, an
  // ordinary file, and not too large.
  async function content({ name, path: given }: SkillFile) {
    const skill = await required(name);
    const { dir } = skill;
    const path = catalogRelativePath(given);
    const file = inside(dir, path);
    // Both sides are resolved, so a link inside the skill that leads out of it is refused, while a
    // skills folder that itself lies behind a link still works.
    if (!isInside(await realpath(dir), await realpath(file))) throw new Error('path_outside_catalog');
    // lstat doesn't follow a link, so a path that ends in one is refused below even if its target
    // lies inside the skill.
    const found = await lstat(file);
    // Whoever switches it on reads the files that are listed: agents read no others.
    const names = path.split('/');
    const isListed = names.length <= DEEPEST_LEVEL + 1 && !names.some(isSkipped);
    if (!isListed || !found.isFile() || found.size > SKILL_PACKAGE_LIMITS.fileBytes)
      throw new Error('skill_file_unavailable');
    const bytes = await readFile(file);
    // Taken from the very bytes that are returned, so the marks fit this content even if the file
    // changes meanwhile.
    const digest = sha256(bytes);
    const isText = isUtf8(bytes);
    const marks = marksOf(digest, skill);
    // Valid UTF-8 comes as content alone. Other bytes come as base64 too, with content decoded as
    // far as possible, or empty if there is a zero byte among them.
    return {
      name,
      path,
      size: bytes.length,
      sha256: digest,
      ...marks,
      // Its user may have it from anybody, or have written it himself.
      ...(skill.source === 'user' && !marks.ofOthers && { isImported: true as const }),
      // Who has installed it was shown no picture as a text, and that may hold words, too.
      content: isText || !bytes.includes(0) ? bytes.toString('utf8') : '',
      ...(!isText && { dataBase64: bytes.toString('base64') }),
    };
  }

  /** Whoever lists a newer version may have nothing to do with the copy that is here: its user may have written that himself. */
  async function keepCopy(name: string): Promise<string> {
    // Windows allows no colons in file names, so 03:04:05 becomes 03-04-05. With the time in
    // front, the copies sort by age.
    const keptIn = join(earlierRoot, `${new Date().toISOString().replaceAll(':', '-')} ${name}`);
    await cp(join(userRoot, name), keptIn, { recursive: true });
    return keptIn;
  }

  // Runs in turn because the conflict check and the placing belong together: two installs of one
  // name at the same time could otherwise both find it free.
  const install = (
    payload: SkillPackage,
    { replaces = false, isOfMarket = false }: { replaces?: boolean; isOfMarket?: boolean },
  ): Promise<SkillImportResult> =>
    inTurn(async () => {
      // The whole package is checked before the disk is touched, so a bad one changes nothing.
      const checked = checkedPackage(payload);
      const { name } = checked;
      const existing = await locate(name);
      // Catches what `existing` doesn't: something of that name in the user's folder that isn't a
      // proper skill, which placing would replace.
      const stands = await lstat(join(userRoot, name)).catch(() => undefined);
      if (!replaces && (existing || stands)) throw new Error('skill_conflict');
      // Copied before anything is changed; if that fails, the install ends here. An import with
      // `replace` keeps no copy.
      const keptIn = isOfMarket && stands && (await keepCopy(name));
      // Marked before the files are placed, or a list read in between would show the new skill as
      // foreign and its texts as unread.
      ownSkills.add(name);
      for (const bytes of checked.files.values()) (isOfMarket ? marketTexts : ownTexts).add(sha256(bytes));
      const isUpdate = await placePackage(userRoot, checked);
      const skill = (await list()).find((entry) => entry.name === name)!;
      return { ok: true, action: isUpdate ? 'updated' : 'installed', skill, ...(keptIn && { keptIn }) };
    });

  async function remove({ name: given }: OneSkill) {
    const name = catalogName(given);
    const { source, dir } = await required(name);
    if (source === 'bundled') throw new Error('bundled_skill_read_only');
    // The folder goes first: if it can't be moved away, this throws, and the skill keeps its marks
    // and its switch.
    await removePackage(dir);
    // A folder that later turns up under this name is foreign again.
    ownSkills.forget(name);
    // Without this, a skill removed while switched off would leave its name in the list, and the
    // next one so called would start switched off.
    await changeState(({ disabled }) => ({ disabled: withMember(disabled, name, false) }));
    return { name, deleted: true };
  }

  async function operations(): Promise<SkillCatalogOperations> {
    const { hidden, order } = await readState();
    const texts = (value: unknown) => listOf(value).filter((name) => typeof name === 'string');
    return { hidden: texts(hidden), order: texts(order) };
  }

  // Both lists are replaced, so one that is left out is saved as empty. `disabled` is passed
  // through, since toggle and remove look after it.
  async function saveOperations({ hidden, order }: Partial<SkillCatalogOperations> = {}) {
    const names = (value: unknown) => listOf(value).map(catalogName).slice(0, MAX_LISTED);
    const lists: SkillCatalogOperations = { hidden: names(hidden), order: names(order) };
    await changeState(({ disabled = [] }) => ({ disabled, ...lists }));
    return lists;
  }

  return Object.freeze({
    list,
    toggle,
    files,
    content,
    importPackage: (payload: SkillPackage) => install(payload, { replaces: payload.replace === true }),
    /** An update replaces the user's copy, which is kept elsewhere; the application's own stays under it. */
    installMarketPackage: (payload: SkillPackage, isUpdate: boolean) =>
      install(payload, { replaces: isUpdate, isOfMarket: true }),
    remove,
    operations,
    saveOperations,
  });
}

/** Of all files that agents can read there. */
const textsBelow = (folder: string): string[] =>
  optionalNames(folder)
    .filter((name) => !isSkipped(name))
    .flatMap((name) => {
      const path = join(folder, name);
      const found = lstatSync(path);
      if (found.isDirectory()) return textsBelow(path);
      // Larger files are passed over because content refuses them as well. The empty array
      // vanishes in flatMap, as do the levels of nested folders.
      return found.isFile() && found.size <= SKILL_PACKAGE_LIMITS.fileBytes ? sha256(readFileSync(path)) : [];
    });

/**
 * Taking the name out first keeps it from standing there twice: adding 'a' to ['b', 'a'] leaves
 * ['b'], then gives ['a', 'b'].
 */
function withMember(list: unknown, name: string, isMember: boolean): unknown[] {
  const others = listOf(list).filter((entry) => entry !== name);
  return isMember ? [...others, name].sort() : others.sort();
}

/**
 * A missing file gives an empty map, and list then builds the appearance from the name alone. Of
 * two entries with one name, the later counts.
 */
async function readAppearances(file: string): Promise<Map<string, SkillAppearance>> {
  const { skills } = objectOf(await readJson<unknown>(file, {}));
  return new Map(
    listOf(skills)
      .filter(isObject)
      .filter(({ name }) => typeof name === 'string')
      .map((entry) => [textOf(entry.name), appearanceOf(entry)]),
  );
}

/**
 * Also called with nothing but a name: the title is then that name, and the cover and the market
 * source are empty.
 */
function appearanceOf({ name, title, category, cover, source }: JsonObject): SkillAppearance {
  return {
    title: textOf(title) || textOf(name),
    category: textOf(category) || '其他',
    cover: COVER.test(textOf(cover)) ? textOf(cover) : '',
    marketSource: String(source ?? ''),
  };
}
