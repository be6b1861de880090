// How much the back end takes. The page holds to the same figures, so that it can tell before it sends anything.
const MIB = 1024 ** 2;

export const MAX_PROJECT_FILE_BYTES = 32 * MIB;
/** Of one file that a page brings into a project. */
export const MAX_UPLOAD_BYTES = 32 * MIB;
export const MAX_UPLOAD_ITEMS = 30;
/** Of a file that is read whole; a larger one comes as a stream. */
export const MAX_WHOLE_ASSET_BYTES = 20 * MIB;
/** Of a picture that is laid over a film or into a drawing. */
export const MAX_LAYER_PICTURE_BYTES = 32 * MIB;
export const MAX_LUT_BYTES = 4 * MIB;
/** Nodes that are copied at once. */
export const MAX_CLONES = 100;
export const MAX_GROUP_NAME_LENGTH = 80;
