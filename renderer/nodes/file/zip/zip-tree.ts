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

/** Folders that only a path names are there too. */
export function buildZipTree(entries: readonly ZipEntry[]): ZipTreeNode[] {
  const root: ZipTreeNode = { name: '', path: '', isFolder: true, size: 0, children: [] };
  const byPath = new Map([['', root]]);
  for (const { path, isFolder, size } of entries) {
    const names = path.split('/').filter((name) => name !== '');
    let parent = root;
    for (const [index, name] of names.entries()) {
      const isFile = !isFolder && index === names.length - 1;
      const ownPath = names.slice(0, index + 1).join('/');
      let node = byPath.get(ownPath);
      if (!node) {
        node = { name, path: ownPath, isFolder: !isFile, size: isFile ? size : 0, children: [] };
        byPath.set(ownPath, node);
        parent.children.push(node);
      } else if (isFile) {
        node.isFolder = false;
        node.size = size;
      }
      parent = node;
    }
  }
  for (const { children } of byPath.values()) {
    children.sort(
      (one, other) => Number(other.isFolder) - Number(one.isFolder) || order.compare(one.name, other.name),
    );
  }
  return root.children;
}

export const countZipItems = (nodes: readonly ZipTreeNode[]): number =>
  nodes.reduce((sum, { children }) => sum + 1 + countZipItems(children), 0);
