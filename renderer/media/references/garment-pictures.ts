// The pictures of garments that come with the program, each read when it is first shown.
const PICTURES = import.meta.glob<string>('./referenceCatalogs/*.webp', {
  query: '?inline',
  import: 'default',
});

export const garmentPicture = (code: string): Promise<string> =>
  PICTURES[`./referenceCatalogs/${code}.webp`]!();
