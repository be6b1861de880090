// What people's devices bring, but no page can show or play. On its way into a project it becomes what pages can.

type Kind = 'image' | 'audio' | 'video';

/** By what their files end with, without the dot. */
export const MADE_ANEW: Readonly<Record<Kind, readonly string[]>> = {
  image: ['heic', 'heif', 'hif', 'tif', 'tiff', 'jxl'],
  audio: ['aac', 'opus', 'aif', 'aiff', 'caf', 'amr', 'wma'],
  video: ['m4v', '3gp', 'mts', 'm2ts', 'avi', 'mpg', 'mpeg', 'wmv'],
};

export function kindMadeAnew(name: string): Kind | undefined {
  const extension = name.split('.').at(-1)!.toLowerCase();
  return (Object.keys(MADE_ANEW) as Kind[]).find((kind) => MADE_ANEW[kind].includes(extension));
}
