/** What the service's address of a result says about its kind. */

export const isVideoFile = (address: string): boolean => /\.(?:mp4|mov|webm)(?:$|[?#&])/i.test(address);

export const isPictureFile = (address: string): boolean =>
  /\.(?:png|jpe?g|webp|gif|avif|bmp)(?:$|[?#&])/i.test(address);

export const isAudioFile = (address: string): boolean => /\.(?:mp3|wav|m4a|aac)(?:$|[?#&])/i.test(address);
