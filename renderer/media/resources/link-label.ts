// Whether a link says that it leads to one site, and leads to another.

/** A bare name counts with the endings that people know as such: others are files, and programs. */
const NAMED =
  /(?:https?:\/\/|\bwww\.)[^\s/?#]*[\p{L}\p{N}]|(?<![\w@.-])(?:[\w-]+\.)+(?:com|org|gov|edu|eu|cn|hk|tw|jp|kr|de|at|ch|fr|es|it|nl|uk|au|ca|br|ru)(?![\w.-])/giu;

/** As it is read: signs that nobody sees stand in no name. */
const shown = (label: string): string =>
  label
    .normalize('NFKC')
    .replaceAll(/\p{Default_Ignorable_Code_Point}/gu, '')
    .replaceAll(/。(?=\w)/g, '.');

const hostOf = (address: string): string =>
  (URL.parse(address.includes('://') ? address : `https://${address}`)?.hostname ?? '').replace(/^www\./, '');

/** Parts of one site are one. */
export function namesAnother(label: string, address: string): boolean {
  const host = hostOf(address);
  const isSame = (named: string) =>
    named === host || named.endsWith(`.${host}`) || host.endsWith(`.${named}`);
  return (shown(label).match(NAMED) ?? []).map(hostOf).some((named) => named !== '' && !isSame(named));
}
