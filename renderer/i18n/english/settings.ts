/** Settings pages, and the choices they offer. */
export const SETTINGS_ENGLISH: Readonly<Record<string, string>> = {
  通用: 'General',
};
