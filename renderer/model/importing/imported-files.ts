// Files on their way from the user's hand into the project: what becomes of each, and how it travels.
import { gridOf } from '../../../config/canvas-model/edits/tidy-layout.ts';
import { fileCardSize } from '../../../config/canvas-model/kinds/file.ts';
import type {
  AssetsImported,
  ImportKind,
  UploadCommitReceipt,
} from '../../../config/contracts/asset-operations.ts';
import type { CanvasNode, Point, Size } from '../../../config/contracts/canvas-document.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { MADE_ANEW } from '../../../config/contracts/media/made-anew.ts';
import type { RevisionConflict } from '../../../config/contracts/project-answers.ts';
import { toBase64 } from '../../backend/binary-read.ts';

export interface ImportedFile {
  file: File;
  kind: ImportKind;
  assetId: string;
  nodeId: string;
  position: Point;
  size?: Size;
  /** The node is there already and takes the file in. */
  replaceEmptyNode?: true;
  /** It becomes the film of its shot, whatever that showed. */
  bindGeneratedClip?: true;
  /** The project gets the file, the canvas no node. */
  attachOnly?: true;
  /** Kept with the asset, and in the data of its node. */
  metadata?: Record<string, unknown>;
  /** What its node is called; its file's name when absent. */
  label?: string;
  /** The node that it was made at. */
  sourceNodeId?: string;
  /** Stores the content again although the project has it. */
  forceCopy?: true;
}

export interface ImportBasis {
  projectId: string;
  /** Files that get no node need none. */
  canvasId?: string;
  expectedRevision: number;
  /** Only for files that get no node. */
  onAnyRevision?: true;
  /** Undo takes the cards away again. */
  isStep?: true;
}

/** What the store takes of each kind. */
const EXTENSIONS: Readonly<Record<Exclude<ImportKind, 'file'>, readonly string[]>> = {
  image: ['png', 'jpg', 'jpeg', 'webp', 'gif', 'avif', 'bmp', ...MADE_ANEW.image],
  video: ['mp4', 'webm', 'mov', 'mkv', ...MADE_ANEW.video],
  audio: ['mp3', 'wav', 'm4a', 'ogg', 'flac', ...MADE_ANEW.audio],
};
export const ACCEPTED_FILES = {
  image: accepted('image'),
  video: accepted('video'),
  audio: accepted('audio'),
  file: '.glb,.gltf',
};
const LEAST_COLUMNS = 5;
/** Of what doesn't tell how large it will be. */
const UNKNOWN_SIZE: Size = { width: 350, height: 360 };
const USUAL_SIZE: Size = { width: 350, height: 280 };
/** Many files take the form of a window, not of a tower. */
const ROOM_RATIO = 1.6;

function accepted(kind: keyof typeof EXTENSIONS): string {
  return EXTENSIONS[kind].map((extension) => `.${extension}`).join(',');
}

export function kindOfFile({ name }: Pick<File, 'name'>): ImportKind {
  const extension = name.split('.').at(-1)!.toLowerCase();
  const kinds = Object.keys(EXTENSIONS) as (keyof typeof EXTENSIONS)[];
  return kinds.find((kind) => EXTENSIONS[kind].includes(extension)) ?? 'file';
}

/** Side by side from one place on, as a tidied grid lies. */
export function filesAt(
  files: readonly File[],
  at: Point,
  time = Date.now(),
  media: readonly (Size | undefined)[] = [],
): ImportedFile[] {
  const cards = files.map(sizeOfCard);
  const kinds = files.map(kindOfFile);
  const sized = kinds.map((type, index) => ({
    node: { type },
    size: cards[index] ?? media[index] ?? UNKNOWN_SIZE,
  }));
  const places = gridOf(sized, at, columnsOf(files.length));
  return files.map((file, index) => {
    const stem = `${stemOf(file.name)}_${time}_${index}`;
    return {
      file,
      kind: kinds[index]!,
      assetId: `asset:${stem}`,
      nodeId: `import_${stem}`,
      position: places[index]!,
      // A node may be called anything; what its file is, the name of the file tells.
      ...(cards[index] && { size: cards[index], metadata: { name: file.name } }),
      // Seen from afar, a card doesn't measure its media yet.
      ...(media[index] && { size: media[index] }),
    };
  });
}

/** The room that they take together, as far as sizes are known. */
export function roomFor(files: readonly File[], media: readonly (Size | undefined)[] = []): Size {
  const ends = filesAt(files, { x: 0, y: 0 }, 0, media).map(({ position, size = USUAL_SIZE }) => ({
    width: position.x + size.width,
    height: position.y + size.height,
  }));
  return {
    width: Math.max(...ends.map(({ width }) => width)),
    height: Math.max(...ends.map(({ height }) => height)),
  };
}

const columnsOf = (count: number): number =>
  Math.max(LEAST_COLUMNS, Math.ceil(Math.sqrt(count * ROOM_RATIO)));

/** Media say themselves how large they are. */
const sizeOfCard = (file: File): Size | undefined =>
  kindOfFile(file) === 'file' ? fileCardSize({ title: file.name }) : undefined;

export function fillEmptyNode(
  { id, position, size }: CanvasNode,
  kind: ImportKind,
  file: File,
  time = Date.now(),
): ImportedFile {
  const assetId = `asset:${stemOf(file.name)}_${time}`;
  return { file, kind, assetId, nodeId: id, position, size, replaceEmptyNode: true };
}

/** A film of one's own in place of the one that a shot shows, or is still to get. */
export function filmForShot(shot: CanvasNode, file: File, seconds: number | undefined): ImportedFile {
  const { replaceEmptyNode: _, ...item } = fillEmptyNode(shot, 'video', file);
  const metadata = seconds === undefined ? {} : { duration: seconds };
  return { ...item, bindGeneratedClip: true, sourceNodeId: shot.id, label: file.name, metadata };
}

/** A file with a node of its own, where another node stands. A node of a user's own kind is one of a file, also of a picture. */
export function fileInPlaceOf({ position, size, data }: CanvasNode, file: File): ImportedFile {
  const isOwnKind = Boolean(data.customNodeTypeId);
  return {
    ...filesAt([file], position)[0]!,
    size,
    ...(isOwnKind && { kind: 'file' as const, metadata: { name: file.name } }),
  };
}

/** An id begins with a letter or digit, also when the name is Chinese. */
const stemOf = (name: string): string =>
  name
    .replaceAll(/[^A-Za-z0-9_-]/g, '_')
    .replace(/^[_-]+/, '')
    .slice(0, 70) || 'asset';

/** A file of this machine is read by the store itself; what only the page holds is sent to it. */
export async function sendFiles(
  backend: LocalBackend,
  basis: ImportBasis,
  files: readonly ImportedFile[],
): Promise<AssetsImported | RevisionConflict> {
  type Answer = AssetsImported | RevisionConflict;
  if (backend.runtimeKind === 'web-local-backend' && backend.offers('projectImportWebFiles')) {
    const answer = (await backend.projectImportWebFiles({ ...basis, items: files })) as Answer &
      Pick<UploadCommitReceipt, 'committed'>;
    // A commit that was answered again tells less.
    return answer.ok && !answer.placements ? { ...answer, placements: answer.committed } : answer;
  }
  const isLocal = backend.offers('projectImportAssets', 'resolveSelectedFilePath');
  const paths = await Promise.all(
    isLocal ? files.map(({ file }) => backend.resolveSelectedFilePath(file)) : [],
  );
  if (isLocal && paths.every(Boolean)) {
    const items = files.map(({ file, ...item }, index) => ({
      ...item,
      sourcePath: paths[index]!,
      label: item.label ?? file.name,
    }));
    return backend.projectImportAssets({ ...basis, items });
  }
  if (!backend.offers('projectImportAssetsBytes')) throw new Error('asset_import_source_missing');
  const items = await Promise.all(
    files.map(async ({ file, ...item }) => ({
      ...item,
      name: file.name,
      label: item.label ?? file.name,
      dataBase64: await toBase64(file),
    })),
  );
  return (await backend.projectImportAssetsBytes({ ...basis, items })) as Answer;
}
