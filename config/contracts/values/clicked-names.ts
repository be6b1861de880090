// Names of files with which a system does something by itself: mostly, a double click runs them.

const PROGRAM =
  /\.(?:appimage|appinstaller|application|appref-ms|appx|bat|chm|cmd|com|cpl|desktop|diagcab|exe|hta|inf|jar|jnlp|jse|ms[cipu]|msix|pif|rdp|reg|sc[rt]|settingcontent-ms|vb[es]?|ws[cfh]?|xll)[. ]*$/i;
const SCRIPT = /\.(?:jsx?|mjs|ps1|pyw?|sh)[. ]*$/i;
const SHOWS_FETCHED =
  /(?:^|[\\/])(?:desktop\.ini|autorun\.inf|[^\\/]+\.(?:url|lnk|scf|theme|library-ms|search-ms|searchConnector-ms|website))[. ]*$/i;
const LIKE_MEDIUM =
  /\.(?:mp[34]|m4[av]|mov|webm|avi|mkv|wav|flac|ogg|aac|png|jpe?g|gif|webp|avif|hei[cf]|tiff?|pdf|docx?|xlsx?)\s*\.[^\\/]*$/i;

export const isProgramName = (name: string): boolean => PROGRAM.test(name);

/** In any folder: as soon as it is shown, pictures that these name are fetched from wherever they lie. */
export const isShownFetched = (path: string): boolean => SHOWS_FETCHED.test(path);

/** Windows runs them, and hides their endings: one looks like the film beside it. */
export const isScriptName = (name: string): boolean => SCRIPT.test(name);

/** Without its last ending. */
export const isLikeMedium = (name: string): boolean => LIKE_MEDIUM.test(name);
