// Names of files with which a system does something by itself: mostly, a double click runs them.

const PROGRAM =
  /\.(?:apk|appimage|appinstaller|application|appref-ms|(?:appx|msix)(?:bundle)?|bat|chm|cmd|com|command|cpl|desktop|diag(?:cab|cfg|pkg)|exe|flatpakref|gadget|hlp|hta|inf|iso|jar|jnlp|jse|ms[cipu]|pif|rdp|reg|run|sc[rt]|settingcontent-ms|terminal|vb[es]?|vhdx?|workflow|ws[bcfh]?|xbap|xll)[. ]*$/i;
const SCRIPT = /\.(?:jsx?|mjs|ps1|py[wz]?|pyzw|scpt|sh)[. ]*$/i;
const SHOWS_FETCHED =
  /(?:^|[\\/])(?:desktop\.ini|autorun\.inf|[^\\/]+\.(?:url|lnk|osdx|scf|(?:desk)?theme(?:pack)?|library-ms|search-ms|searchConnector-ms|web(?:loc|site)|inetloc|fileloc))[. ]*$/i;
const LIKE_MEDIUM =
  /\.(?:mp[34]|m4[av]|mov|webm|avi|mkv|wmv|mts|wav|flac|ogg|opus|aac|png|jpe?g|jfif|gif|webp|avif|hei[cf]|tiff?|bmp|svg|psd|pdf|txt|rtf|csv|docx?|xlsx?|pptx?|od[pst]|zip)[^\p{L}\p{N}\\/]*\.[^\\/]*$/iu;
/** Signs that nobody sees; some of them turn the letters behind them round, and "gpj.js" reads like a picture. */
const DISGUISED = /[\p{Default_Ignorable_Code_Point}\p{Cf}\u2800][^\\/]*$/u;

export const isProgramName = (name: string): boolean => PROGRAM.test(name);

/** In any folder: as soon as it is shown, pictures that these name are fetched from wherever they lie. */
export const isShownFetched = (path: string): boolean => SHOWS_FETCHED.test(path);

/** Windows runs them, and hides their endings: one looks like the film beside it. */
export const isScriptName = (name: string): boolean => SCRIPT.test(name);

/** As people see it, without its last ending. */
export const isLikeMedium = (name: string): boolean => LIKE_MEDIUM.test(name) || DISGUISED.test(name);

/** Whether a system does something by itself with a file of this name, wherever it lies. */
export const isClicked = (name: string): boolean =>
  isProgramName(name) || isShownFetched(name) || isScriptName(name);

const ENDING = /\.[a-z][^.\s\\/]*$/i;
/** With this behind its name a file is only read, whatever else that says. */
export const READ = '.txt';

/** Where nobody has brought a program, whoever has given the name. */
export const asRead = (name: string): string => (isClicked(name) ? name + READ : name);

/** Whoever has named a file may have called a text like a program: one stays one only where its user has brought it as one. */
export function nameByFile(name: string, keptPath: string): string {
  // Windows hides the last ending.
  if (isClicked(name) && isLikeMedium(name)) return name + READ;
  const [ending = isClicked(name) ? READ : ''] = ENDING.exec(keptPath) ?? [];
  return name.toLowerCase().endsWith(ending.toLowerCase()) ? name : name + ending;
}

/** Of a name that goes with its file to another place. */
export const calmName = (name: string, keptPath: string): string =>
  isClicked(name) ? nameByFile(name, keptPath) : name;
