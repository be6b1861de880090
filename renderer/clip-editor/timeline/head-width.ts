/** Of the column with the names of the tracks, in pixels. */
export const HEAD = 132;
