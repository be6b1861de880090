// What the image tool of a command-line agent can do.

export interface NativeImageModel {
  readonly id: string;
  readonly label?: string;
  readonly available: boolean;
  readonly operations: readonly string[];
  /** Earlier ids under which it was stored. */
  readonly compatibilityModelIds: readonly string[];
}

export interface NativeImageCatalog {
  readonly nativeImageGeneration?: boolean;
  readonly models: readonly NativeImageModel[];
}
