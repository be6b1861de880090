// The folders of an archive, from a flat list of its entries.
import type { ZipEntry } from './zip-directory.ts';

export interface ZipTreeNode {
  name: string;
  path: string;
  isFolder: boolean;
  size: number;
  children: ZipTreeNode[];
}

const order = new Intl.Collator('zh', { numeric: true, sensitivity: 'base' });

/** What lies deeper keeps the rest of its path as its name: a hostile archive has folders without end. */
const MAX_DEPTH = 32;

/** Folders that only a path names are there too. */
export function buildZipTree(entries: readonly ZipEntry[]): ZipTreeNode[] {
  const root: ZipTreeNode = { name: '', path: '', isFolder: true, size: 0, children: [] };
  const childrenByName = new Map<ZipTreeNode, Map<string, ZipTreeNode>>();
  for (const { path, isFolder, size } of entries) {
    const names = namesOf(path);
    let parent = root;
    for (const [index, name] of names.entries()) {
      const isFile = !isFolder && index === names.length - 1;
      const siblings = childrenByName.get(parent) ?? new Map<string, ZipTreeNode>();
      let node = siblings.get(name);
      if (!node) {
        const ownPath = parent === root ? name : `${parent.path}/${name}`;
        node = { name, path: ownPath, isFolder: !isFile, size: isFile ? size : 0, children: [] };
        childrenByName.set(parent, siblings.set(name, node));
        parent.children.push(node);
      } else if (isFile) {
        node.isFolder = false;
        node.size = size;
      }
      parent = node;
    }
  }
  for (const { children } of childrenByName.keys()) {
    children.sort(
      (one, other) => Number(other.isFolder) - Number(one.isFolder) || order.compare(one.name, other.name),
    );
  }
  return root.children;
}

function namesOf(path: string): string[] {
  const names = path.split('/').filter((name) => name !== '');
  if (names.length <= MAX_DEPTH) return names;
  return [...names.slice(0, MAX_DEPTH - 1), names.slice(MAX_DEPTH - 1).join('/')];
}

export const countZipItems = (nodes: readonly ZipTreeNode[]): number =>
  nodes.reduce((sum, { children }) => sum + 1 + countZipItems(children), 0);
