// A film has a track of captions for each language. One is seen, and the others are hidden meanwhile.

export interface CaptionTrack {
  readonly key: string;
  readonly isHidden: boolean;
  /** When its captions begin. */
  readonly starts: readonly unknown[];
}

/** The tracks that are seen in place of hidden ones, with those: most of their captions begin at the same moments. */
export function shownVersions<Track extends CaptionTrack>(
  tracks: readonly Track[],
): { readonly shown: Track; readonly instead: readonly Track[] }[] {
  return tracks
    .filter(({ isHidden }) => !isHidden)
    .map((shown) => {
      const moments = new Set(shown.starts);
      const instead = tracks.filter(
        ({ isHidden, starts }) =>
          isHidden && starts.filter((start) => moments.has(start)).length > starts.length / 2,
      );
      return { shown, instead };
    })
    .filter(({ instead }) => instead.length > 0);
}
