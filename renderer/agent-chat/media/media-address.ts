// Whether an address shows a picture or a film, as far as it tells.

export const isPictureAddress = (address: string): boolean =>
  /^data:image\/|\.(?:png|jpe?g|webp|gif|avif)(?:$|[?#])/i.test(address);

export const isFilmAddress = (address: string): boolean =>
  /^data:video\/|\.(?:mp4|webm|mov)(?:$|[?#])/i.test(address);
