// The packaged fonts of a composition, in place before a frame is drawn.
export interface FontFace {
  asset: unknown;
  weight?: number;
  style?: string;
}

export interface FontDefinition {
  family: string;
  faces: readonly FontFace[];
  cssVariable?: string;
}

export interface FontRegistry {
  register(font: FontDefinition, resolveSceneAsset: (path: string) => string): void;
  dispose(): void;
}
