/**
 * Throws unless the first four bytes are 0x50, 0x4b, 5, 6.
 */
export function verifyFabrioAvatar(archive) {
  const [p, k, five, six] = archive;
  if (p !== 0x50 || k !== 0x4b || five !== 5 || six !== 6) throw new Error('no avatar');
}
