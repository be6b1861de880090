/** A MIME type without its parameters. */
export const mimeEssence = (mimeType = ''): string => mimeType.split(';', 1)[0]!.trim().toLowerCase();
