/** Every project that was made from the sample has an id that begins so. */
export const SAMPLE_PROJECT_PREFIX = 'nimbra-playground-';
