// The poses and garments that a person in a picture can take over, and how they are found.
import { DIRECTOR_POSE_IDS } from '../../../config/contracts/directorPoseBaselines.ts';
import { failure } from '../../../config/contracts/failure.ts';
import libraries from '../../../config/reference-libraries.json' with { type: 'json' };
import { FIGURE_JOINTS } from './human-figure.ts';

export type ReferenceKind = 'pose' | 'clothing';

interface Entry {
  readonly id: string;
  readonly name: string;
  readonly category: string;
  readonly keywords?: string;
}
/**
 * Which of the two forms it is shows in the key present: a named pose has its joints worked out,
 * captured ones are read as they are.
 */
export type PoseReferenceEntry = Entry & { /** In radians. */ readonly angle: number } & (
    | { readonly pose: string }
    /** Three numbers for each joint, in hundredths. */
    | { readonly joints: readonly number[] }
  );
export interface ClothingReferenceEntry extends Entry {
  readonly collection?: string;
  readonly url: string;
  readonly thumbnail?: string;
  /** Comes with the program. */
  readonly inlineImage?: () => Promise<string>;
}
export type ReferenceEntry = PoseReferenceEntry | ClothingReferenceEntry;

export const REFERENCE_KINDS: Readonly<Record<ReferenceKind, string>> = { pose: '姿势', clothing: '服装' };

/**
 * The position here becomes the number in a pose's id, as stand-1 for the second view. Reordering
 * them would make ids kept in drafts name another view.
 */
export const POSE_ANGLES = [
  { label: '正面', angle: 0 },
  { label: '斜侧', angle: Math.PI / 4 },
  { label: '侧面', angle: Math.PI / 2 },
] as const;

const POSE_LABELS: Readonly<Record<string, string>> = {
  stand: '站立',
  tpose: '双臂平举',
  walk: '行走',
  run: '跑步',
  jump: '跳跃',
  sit: '坐姿',
  squat: '下蹲',
  kneel: '跪姿',
  lie: '躺卧',
  drive: '驾驶',
  wave: '挥手',
  hands_up: '双手举起',
  bow: '鞠躬',
  akimbo: '叉腰',
  think: '思考',
  fight: '格斗',
  aim: '瞄准',
  sword: '持剑',
  spell: '施法',
};
/**
 * A code listed here needs its picture in referenceCatalogs and a season for its first three
 * letters. A realistic garment of the catalog with the same code takes its name and local picture
 * from here.
 */
const GARMENTS: Readonly<Record<string, string>> = {
  'SPR-0001': '针织衫与牛仔短裙',
  'SPR-0002': '碎花吊带与百褶裙',
  'SPR-0003': '蝴蝶结衬衫',
  'SPR-0004': '米色短裙套装',
  'SPR-0005': '碎花中长裙',
  'SUM-0162': '黑白衬衫短裤',
  'SUM-0163': '棕色针织连衣裙',
  'SUM-0164': '蓝色衬衫裙',
  'SUM-0165': '黑白中长裙',
  'SUM-0166': '灰色针织短裙',
  'AUT-0001': '酒红衬衫与棕裤',
  'AUT-0003': '橄榄绿针织与皮裙',
  'AUT-0004': '蕾丝上衣与麂皮裙',
  'AUT-0005': '棕色短衬衫裙',
  'AUT-0006': '卡其开衫百褶裙',
  'WIN-0001': '毛绒外套与灯芯绒裙',
  'WIN-0003': '奶白针织与皮裙',
  'WIN-0004': '象牙白针织裙',
  'WIN-0005': '米色针织与红裤',
  'PTY-0001': '红色礼服裙',
  'PTY-0004': '粉色缎面礼服',
  'PTY-0005': '蓝色缎面礼服',
};
const SEASONS: Readonly<Record<string, string>> = {
  SPR: '春季',
  SUM: '夏季',
  AUT: '秋季',
  WIN: '冬季',
  PTY: '礼服',
};
/** The picture store has names of its own. */
const CATEGORIES: ReadonlyMap<string, string> = new Map(Object.entries(libraries.categories));
/**
 * Looked up with lower-case words and compared with lower-case text, so both keys and values have
 * to be in lower case to be found.
 */
const SYNONYMS: ReadonlyMap<string, string> = new Map(Object.entries(libraries.synonyms));

const localPicture = (code: string) => async () =>
  (await import('./garment-pictures.ts')).garmentPicture(code);

/**
 * Available without loading a catalog. poseEntries puts these poses ahead of the captured ones,
 * while clothingEntries builds its list from the catalog alone.
 */
export const imageReferenceLibrary: {
  readonly pose: readonly PoseReferenceEntry[];
  readonly clothing: readonly ClothingReferenceEntry[];
} = {
  pose: DIRECTOR_POSE_IDS.flatMap((pose) =>
    POSE_ANGLES.map(({ label, angle }, index) => ({
      id: `${pose}-${index}`,
      name: `${POSE_LABELS[pose]} · ${label}`,
      category: label,
      pose,
      angle,
    })),
  ),
  clothing: Object.entries(GARMENTS).map(([code, name]) => ({
    id: code,
    name,
    category: SEASONS[code.slice(0, 3)]!,
    url: '',
    inlineImage: localPicture(code),
  })),
};

export interface PoseCatalog {
  joints: readonly string[];
  /** Category and keywords. */
  clips: Readonly<Record<string, readonly [string, string]>>;
  poses: readonly (readonly [clip: string, frame: number, joints: readonly number[]])[];
}
type Garment = readonly [code: string, category: string, keywords: string];
export interface ClothingCatalog {
  /** Of the picture store. */
  commit: string;
  realistic: readonly Garment[];
  anime: readonly Garment[];
}

export function poseEntries({ joints, clips, poses }: PoseCatalog): readonly PoseReferenceEntry[] {
  // The captured numbers carry no joint names, so length and order have to agree exactly;
  // otherwise an elbow could be drawn as a knee without any error.
  const isSame =
    joints.length === FIGURE_JOINTS.length && joints.every((joint, at) => joint === FIGURE_JOINTS[at]);
  if (!isSame) throw failure('pose_library_mismatch');
  const captured = poses.map(([clip, frame, places]) => {
    // Each clip used by a pose needs its entry, or taking it apart throws and no pose loads.
    const [category, keywords] = clips[clip]!;
    const name = `${category} · ${clip} / ${frame}`;
    return { id: `cmu-${clip}-${frame}`, category, name, keywords, angle: Math.PI / 6, joints: places };
  });
  return [...imageReferenceLibrary.pose, ...captured];
}

export function clothingEntries(
  { commit, realistic, anime }: ClothingCatalog,
  store: string = libraries.clothingPictureStore,
): ClothingReferenceEntry[] {
  // Becomes a part of the picture addresses, so a full hash of 40 lower-case hex digits is
  // required.
  if (!/^[a-f0-9]{40}$/.test(commit)) throw failure('clothes_library_unreadable');
  const entryOf = ([code, category, keywords]: Garment, isAnime: boolean): ClothingReferenceEntry => {
    // One bad code refuses the whole library rather than leaving a gap.
    if (!/^[A-Z]{3}-\d{4}$/.test(code)) throw failure('clothes_library_entry_invalid');
    const folder = `${store}${commit}/assets/${isAnime ? 'anime/' : ''}`;
    // Should an anime garment share its code with a realistic one, it doesn't take over the local
    // name or picture, and its prefixed id stays distinct.
    const local = isAnime || !Object.hasOwn(GARMENTS, code) ? undefined : GARMENTS[code];
    // Without a local name the first five keywords serve: "red silk party long dress hat" becomes
    // "red silk party long dress".
    return {
      id: isAnime ? `anime-${code}` : code,
      name: local ?? keywords.split(' ').slice(0, 5).join(' '),
      category: CATEGORIES.get(category) ?? category,
      keywords,
      collection: isAnime ? '动漫' : '写实',
      url: `${folder}img/${code}.webp`,
      ...(local ? { inlineImage: localPicture(code) } : { thumbnail: `${folder}thumbs/${code}.webp` }),
    };
  };
  return [
    ...realistic.map((garment) => entryOf(garment, false)),
    ...anime.map((garment) => entryOf(garment, true)),
  ];
}

const LOADERS: Readonly<Record<ReferenceKind, () => Promise<readonly ReferenceEntry[]>>> = {
  pose: async () => poseEntries((await import('./referenceCatalogs/poses.ts')).default),
  clothing: async () => {
    const { default: catalog } = await import('./referenceCatalogs/clothing.json', {
      with: { type: 'json' },
    });
    return clothingEntries(catalog as unknown as ClothingCatalog);
  },
};
const loading = new Map<ReferenceKind, Promise<readonly ReferenceEntry[]>>();

/** Read once; what fails is tried again by the next who asks. */
export function loadImageReferenceCatalog(kind: ReferenceKind): Promise<readonly ReferenceEntry[]> {
  const known = loading.get(kind);
  if (known) return known;
  const entries = LOADERS[kind]();
  // Stored before it settles, so that callers at the same time share one load.
  loading.set(kind, entries);
  // Forgets a failed load. The caller still gets the rejection through `entries`; this handler
  // sits on a branch of its own.
  entries.catch(() => loading.delete(kind));
  return entries;
}

export function imageReferenceMatches(entry: ReferenceEntry, query: string): boolean {
  const { name, category, keywords = '', id } = entry;
  const collection = 'url' in entry ? (entry.collection ?? '') : '';
  const text = [name, category, collection, keywords, id].join(' ').toLocaleLowerCase();
  // An empty query leaves no terms, and `every` on none is true, so it finds everything.
  const terms = query.toLocaleLowerCase().trim().split(/\s+/).filter(Boolean);
  // Each term has to be found, itself or through one of its synonyms. If "裙" stands for "dress",
  // "裙 knit" matches a red silk dress on its first term but fails on the second.
  return terms.every(
    (term) =>
      text.includes(term) ||
      SYNONYMS.get(term)
        ?.split(' ')
        .some((word) => text.includes(word)),
  );
}

/** What a draft keeps of a pose may say more behind an "@". */
export async function imageReferenceCatalogName(
  kind: ReferenceKind,
  id: string | undefined,
): Promise<string | undefined> {
  if (!id) return undefined;
  // "stand-0@x" is looked up as "stand-0". An id that no entry has gives undefined, whereas a
  // catalog that can't load rejects.
  const wanted = kind === 'pose' ? id.split('@')[0] : id;
  return (await loadImageReferenceCatalog(kind)).find((entry) => entry.id === wanted)?.name;
}
