// What the canvas model knows of one kind of node. Each kind has a file here that says it all; `kinds.ts` lists them.
import type { CanvasMode, CanvasNode, Size } from '../../contracts/canvas-document.ts';
import type { JsonObject } from '../../contracts/json-values.ts';
import type { NodeData } from '../../contracts/node-data/node-data.ts';

export type MediaKind = 'image' | 'video' | 'audio' | 'file';
export type NodeMenuCategory = 'content' | 'structure' | 'modeling' | 'plugin';

export interface NodePortDefinition {
  id: string;
  name: string;
  dataType: string;
  description: string;
}

export interface NodePorts {
  inputs: readonly NodePortDefinition[];
  outputs: readonly NodePortDefinition[];
}

export interface AutoSizeOptions {
  mode?: CanvasMode;
  mediaWidth?: number;
  mediaHeight?: number;
  contentHeight?: number;
}

/** What of a node can be read on its picture. */
export type ReadableContent =
  { text: string; notes?: number } | { columns: readonly unknown[]; rows: readonly unknown[] };

export interface NodeKind {
  id: string;
  /** Its place in the catalogue of what a person can add; kinds of earlier versions have none. */
  catalog?: {
    label: string;
    category: NodeMenuCategory;
    acceptsFiles?: true;
    createsAsset?: true;
    /** False keeps it out of the add menu; the kind still exists. */
    showInAddMenu?: false;
    /** False for what can't be made at the end of a link. */
    continuesLinks?: false;
  };

  /** The plug-in that is put on the canvas instead. */
  pluginId?: string;

  /** The data of a new node. */
  newData?: () => JsonObject;
  /** What the data must hold before it is stored; without a rule it is stored as it is. */
  isValidData?: (data: JsonObject) => boolean;

  /** The size before the content says otherwise. */
  size?: Size;
  /** The size that the content asks for; without a rule the node keeps its size. */
  autoSize?: (data: NodeData, options: AutoSizeOptions, node: CanvasNode) => Size;
  /** A size that follows from the data alone and stands for the stored one, until a person sets another. */
  sizeByData?: (data: NodeData) => Size | undefined;

  /** Typed ports; every node also has the generic pair, which needs no declaration. */
  ports?: NodePorts | ((data: NodeData) => NodePorts);
  /** "incoming" for a kind that starts no link, "none" for one that takes part in none. */
  links?: 'incoming' | 'none';

  /** The medium that the node holds. */
  media?: {
    kind: MediaKind;
    /** Where the node shows the address of its own medium, beside `url`. */
    addressField?: string;
    readyStatus?: 'completed';
    missingStatus?: string;
  };
  /** Its content names no project media, whatever it looks like. */
  isFreeOfMedia?: true;
  /** The progress of a generation shows on it, so lists of tasks name it. */
  showsGenerations?: true;

  /** The fields whose text reaches the nodes after it, or a way to put that text together. */
  text?: readonly (keyof NodeData)[] | ((data: NodeData) => string);
  /** A person writes in it in place. What is typed when a text is made becomes its title and text. */
  isWrittenInPlace?: true;
  readable?: (data: NodeData) => ReadableContent | undefined;
  /** What language models and agent tools are told beyond the node itself. */
  detail?: (node: CanvasNode, nodes: readonly CanvasNode[]) => JsonObject;
}

export const NODE_WIDTH = 350;

export function port(id: string, name: string, dataType: string): NodePortDefinition {
  return { id, name, dataType, description: '' };
}
